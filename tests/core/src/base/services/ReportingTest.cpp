/*
 * Checks how failed assertions, log messages and log records are reported, and how text is
 * converted between wide characters and UTF-8. Assertion handlers and the log stream are global,
 * so a test that installs a local one must take it back before the object goes out of scope.
 * Records are compared as hexadecimal text of their items, and damaged UTF-8 is compared with
 * Python's answer.
 */
#include <gmock/gmock.h>

#include <sstream>
#include <thread>

#include "quarnel/base/AssertHandlerToDialog.h"
#include "quarnel/base/LogRecord.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/LoggingClass.h"
#include "quarnel/base/WideStrings.h"
#include "tests/libs/checks/RecordedFailures.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::test {
namespace {

using testing::HasSubstr;

std::string errorsOf(const auto& action) {
    testing::internal::CaptureStderr();
    action();
    return testing::internal::GetCapturedStderr();
}

// The items start after a header of 72 bytes. Each has a type in four bytes, a length in two and
// then its data, with the low byte first.
std::string itemsOf(const Zelm::ILogRecord& record) {
    return toHex(std::span(record.getBytes(), record.getSize()).subspan(72));
}

TEST(Assert, DefaultHandlersReportWithoutWaiting) {
    const std::string errors = errorsOf([] {
        for (int trip = 0; trip < 3; ++trip) ReportAssertWarning("a > 0", "x.cpp", 7);
        EXPECT_THROW(ReportAssertFailure("b", "y.cpp", 8), Pandrel::Debug::VAssertException);
    });
    EXPECT_THAT(errors, HasSubstr("File: x.cpp\nLine: 7\nExpression: a > 0\n"));
    // Trips are counted per place, so the third report of the same line says 3.
    EXPECT_THAT(errors, HasSubstr("Assert has tripped 3 time(s)\n"));
    EXPECT_THAT(errors, HasSubstr("an unrecoverable error"));

    // Without a handler, a failure is written as a single line and the call returns, where the
    // default handler throws.
    IAssertHandler* const previous = SetAssertFailureHandler(nullptr);
    EXPECT_EQ(errorsOf([] { ReportAssertFailure("b", "y.cpp", 8); }),
              "y.cpp:8: Assert failure: b\n");
    EXPECT_EQ(SetAssertFailureHandler(previous), nullptr);
}

TEST(Assert, LibraryChecksReachTheHookUnlessTheirThreadTakesThem) {
    struct Host : IAssertHandler {
        void handle(const char* message, const char*, std::int32_t) override { seen += message; }
        std::string seen;
    } host;
    IAssertHandler* const previous = SetAssertFailureHandler(&host);
    QUARNEL_CHECK_AS(false, "a");
    {
        // While this object lives, it takes the failures of its own thread. The failure d comes
        // from another thread and still reaches the host, which therefore sees a, d and e.
        RecordedFailures own;
        QUARNEL_CHECK_AS(false, "b");
        ReportAssertFailure("c", "x.cpp", 1);
        std::thread([] { QUARNEL_CHECK_AS(false, "d"); }).join();
        EXPECT_THAT(own.expressions, testing::ElementsAre("b", "c"));
    }
    ReportAssertFailure("e", "x.cpp", 2);
    SetAssertFailureHandler(previous);
    EXPECT_EQ(host.seen, "ade");
}

TEST(Assert, AnIgnoredPlaceStaysSilent) {
    struct Ignoring : VAssertHandlerToWarnDialog {
        EAction present(const std::string&, const std::string&) override {
            ++reports;
            return IgnoreForThisRun;
        }
        int reports = 0;
    } handler;
    for (const int line : {1, 1, 2, 1}) handler.handle("m", "f", line);
    EXPECT_EQ(handler.reports, 2);
}

TEST(Logger, GoesOnAfterItsStreamHasFailed) {
    std::ostringstream stream;
    Logger::setStream(&stream);
    // The logger has to clear this state before it writes, because a stream with an error flag
    // drops its output.
    stream.setstate(std::ios::badbit);
    Logger::log("after");
    Logger::setStream(nullptr);
    EXPECT_THAT(stream.str(), testing::EndsWith(": after\n"));
}

TEST(LoggingClass, FiltersByLevelAndIdentifier) {
    struct Component : Zelm::LoggingClass {
        std::string getName() const override { return "T"; }
    } component;
    struct Categories : Zelm::ILogCategories {
        // One component uses one name, so a single entry is enough, and its address stays valid as
        // long as the sink holds the categories.
        Zelm::LogCategory* getCategory(const wchar_t* name) override { return &(only = {name}); }
        Zelm::LogCategory only;
    };
    struct Sink : Zelm::ILogSink {
        void log(const Zelm::ILogRecord& record) override {
            // The record is only borrowed for the call, so the header is copied.
            headers.push_back(*record.getHeader());
            lastItems = itemsOf(record);
        }
        std::shared_ptr<Zelm::ILogCategories> getCategories() override { return categories; }
        std::shared_ptr<Categories> categories = std::make_shared<Categories>();
        std::vector<Zelm::LogRecordHeader> headers;
        std::string lastItems;
    } sink;

    // Without a sink, messages go to the standard error output, and level 3 is already above the
    // initial limit.
    EXPECT_EQ(errorsOf([&] { component.log(3, "no"), component.log(1, "yes"); }), "T: yes\n");
    component.enableLogging(&sink);
    component.setLogLevel(2);
    component.log(3, "dropped");
    // An identifier is logged once until it is forgotten, so A and B pass and the call between
    // them does not.
    component.logOnce(7, 2, "A");
    component.logOnce(7, 2, "dropped");
    component.forgetLogOnce(7);
    component.logOnce(7, 1, "B");

    ASSERT_EQ(sink.headers.size(), 3u);
    // The last record carries the component's name and then the message, each as a string item of
    // length 1.
    EXPECT_EQ(sink.lastItems, toHex(fromHex("06000000 0100 54  06000000 0100 42")));
    EXPECT_EQ(sink.headers[0].level, 4);
    EXPECT_EQ(sink.headers[0].itemCount, 2);
    EXPECT_STREQ(sink.headers[0].category, L"T");
    EXPECT_EQ(sink.headers[1].sequenceNumber, sink.headers[0].sequenceNumber + 1);
}

TEST(LogRecord, NestsAndLimitsItems) {
    using Value = std::variant<std::int32_t, std::array<std::uint8_t, 16>, bool>;
    Zelm::VLogRecord record;
    // The container's length is filled in at the end: 6 + 2 bytes for the text and 6 + 4 for the
    // number make 18, or 0x12.
    const std::size_t container = record.beginContainer(9);
    (record << L"é" << Value(-2)).endContainer(container);
    EXPECT_EQ(itemsOf(record),
              toHex(fromHex("09000000 1200  06000000 0200 c3a9  07000000 0400 feffffff")));
    record << std::make_error_code(std::errc::io_error);
    // Only the container and the error code count, not the items nested in the container.
    EXPECT_EQ(record.getHeader()->itemCount, 2);

    EXPECT_THROW(record << Value(true), std::bad_cast);
    EXPECT_THROW(record << std::string(65536, 'x'), std::overflow_error);
    const std::size_t tooLarge = record.beginContainer();
    // This is the longest string that two length bytes can describe. With its own 6 bytes it makes
    // 65,541, too much for the container around it.
    record << std::string(65535, 'x');
    EXPECT_THROW(record.endContainer(tooLarge), std::overflow_error);
}

TEST(LogRecord, TakesFromAStreamOnlyWhatArrives) {
    // With a claim of 2, the third byte stays in the stream. With the huge claim, the three bytes
    // that exist are kept and the stream ends up failed.
    for (const std::uint32_t claimed : {2u, 0xFFFFFFFFu}) {
        const Zelm::LogRecordHeader header{.payloadLength = claimed};
        std::istringstream stream(std::string(reinterpret_cast<const char*>(&header), 72) + "abc");
        EXPECT_EQ(itemsOf(Zelm::VLogRecord(stream)), claimed == 2 ? "6162" : "616263");
        EXPECT_EQ(stream.good(), claimed == 2);
    }
}

TEST(WideStrings, RepairsDamagedTextAsPythonDoes) {
    // The characters lie at the edges of the encoding: one to four bytes, the highest code point,
    // the last one before the surrogates and the first that needs three bytes.
    const std::string valid = "aé€😀\U0010FFFF\uD7FF\u0800";
    Mutator mutator(3);
    std::string text;
    for (int round = 0; round < 3000; ++round) {
        for (const char byte : mutator.mutate(Bytes(valid.begin(), valid.end()))) text += byte;
    }
    const char* const script =
        "import sys; sys.stdout.buffer.write(sys.stdin.buffer.read().decode(errors='replace')"
        ".encode())";
    EXPECT_TRUE(wideToUtf8(utf8ToWide(text)) == run({python(), "-c", script}, text));
    EXPECT_EQ(utf8ToWide("é😀"), L"é😀");
    // A surrogate pair becomes one character even where wide characters have 32 bits, and a
    // surrogate left alone is replaced.
    EXPECT_EQ(wideToUtf8(std::wstring{0xD83D, 0xDE00, 0xD83D}), "😀\uFFFD");
}

TEST(WideStrings, BufferAndPrefixedForms) {
    char buffer[3];
    // The result is the length the whole text needs, even though only half of it fits.
    EXPECT_EQ(wideCStringToUtf8Buffer(L"€€", buffer, sizeof buffer), 6u);
    EXPECT_EQ(wideToUtf8Buffer(L"€€", 1, buffer, sizeof buffer), 3u);
    // The text fills the buffer completely, so there is no terminating zero and the length must be
    // given.
    EXPECT_EQ(std::string_view(buffer, 3), "€");
    EXPECT_EQ(widenWithLocale({"ab\0c", 4}), L"ab");

    Bytes bytes;
    appendLengthPrefixedUtf8(L"A", bytes);
    EXPECT_EQ(toHex(bytes), "0100000041");
    std::wstring text;
    EXPECT_TRUE(readLengthPrefixedUtf8(bytes.data(), 5, text));
    // One byte too few, or a length beyond the data, is refused, and the text keeps its earlier
    // value.
    EXPECT_FALSE(readLengthPrefixedUtf8(bytes.data(), 4, text));
    EXPECT_FALSE(readLengthPrefixedUtf8(fromHex("ffffffff41").data(), 5, text));
    EXPECT_EQ(text, L"A");
}

}  // namespace
}  // namespace quarnel::test
