/*
 * Sends messages through the logging macros and compares what a LogCapture receives, or what
 * standard error shows when none is in place. A statement is first held against the level, then
 * its text is formatted from arguments or gathered from a stream. The log is shared by the whole
 * process, so a level set by one thread acts on the others too.
 */
#include "libs/diagnostics/Log.h"

#include <gmock/gmock.h>

#include <stdexcept>
#include <thread>

#include "tests/support/log/LogCapture.h"

namespace {

using quarnel::test::LogCapture;
using testing::ElementsAre;
using testing::HasSubstr;
using Level = Zelm::ILogCategorised;
using Message = LogCapture::Message;

struct Unprintable {
    friend std::ostream& operator<<(std::ostream&, Unprintable) { throw std::runtime_error("no"); }
};

TEST(Log, LevelsApplyAtOnceAndSkippedStatementsEvaluateNothing) {
    // Pairs a level with how many of the five statements below it lets through: 2 admits the first
    // two, and 7 no more than 5 does.
    const std::pair<int, int> wantedAtLevel[] = {{-1, 0}, {0, 0}, {2, 2}, {4, 4}, {5, 5}, {7, 5}};
    for (const auto& [level, wanted] : wantedAtLevel) {
        const LogCapture log(level);
        int evaluated = 0;
        VANTRACE_ALWAYS("Fenra", "%d", ++evaluated);
        VANTRACE_ERROR("Fenra", "%d", ++evaluated);
        VANTRACE_WARN("Fenra", "%d", ++evaluated);
        VANTRACE_STREAM("Fenra", Default) << ++evaluated << std::flush;
        VANTRACE_DEBUG("Fenra", "%d", ++evaluated);
        EXPECT_EQ(evaluated, wanted);
        ASSERT_EQ(std::ssize(log.messages()), wanted);
        for (const Message& message : log.messages()) {
            // The text is the counter's value, so the third statement has to print 3 and have
            // level 3.
            EXPECT_EQ(message.text, std::to_string(message.level));
        }
    }
}

TEST(Log, CategoryLevelsFollowDottedNames) {
    const LogCapture capture(Level::Error);
    auto& log = Zelm::GlobalLog();
    const auto* early = log.GetCategory("Rig.Early");
    // Set after `early` was looked up, so the existing category has to change in place. Names
    // match by whole dotted parts: `Rigid` begins with `Rig` but keeps the general level.
    log.SetCategoryLevel("Rig", Level::Debug);
    EXPECT_EQ(early, log.GetCategory("Rig.Early"));
    EXPECT_EQ(early->GetLevel(), Level::Debug);
    EXPECT_EQ(log.GetCategory("Rig.Late.Deep")->GetLevel(), Level::Debug);
    EXPECT_EQ(log.GetCategory("Rigid")->GetLevel(), Level::Error);
    log.SetLevel(Level::Off);
    EXPECT_EQ(early->GetLevel(), Level::Off);
}

TEST(Log, FormatsForgivingly) {
    const LogCapture log;
    VANTRACE_INFO("Fenra", "%s | %03d %.2f", std::string("Title"), 7, 0.5);
    VANTRACE_INFO("Fenra", "%2% %1%", "a", 'b');
    VANTRACE_INFO("Fenra", "missing %d [%d]", 1);
    VANTRACE_INFO("Fenra", "surplus %d", 1, 2);
    VANTRACE_INFO("Fenra", "malformed %d %", 1);
    // With no arguments at all the text is not treated as a format, so its `%s` stays.
    VANTRACE_INFO("Fenra", "plain 100%s");
    EXPECT_THAT(log.texts(), ElementsAre("Title | 007 0.50", "b a", "missing 1 []", "surplus 1",
                                         testing::StartsWith("malformed 1"), "plain 100%s"));
}

TEST(Log, ReplacesAMessageThatCannotBeFormatted) {
    // Debug has to be admitted, or the argument would not be printed and could not throw.
    const LogCapture log(Level::Debug);
    VANTRACE_DEBUG("Fenra", "%s | No ROM loaded.", Unprintable());
    EXPECT_THAT(log.messages(),
                ElementsAre(Message{"Fenra", Level::Error,
                                    "Cannot Format Log Message \"%s | No ROM loaded.\""}));
}

TEST(Log, StreamMessagesShareNeitherTextNorFormatting) {
    const LogCapture log;
    // This has no flush, yet must not run into the next message, whose 255 would also read `ff` if
    // the hex flag stayed.
    VANTRACE_STREAM("A", Warn) << std::hex << 255;
    VANTRACE_STREAM("B", Default) << 255 << std::flush;
    EXPECT_THAT(log.messages(),
                ElementsAre(Message{"A", Level::Warn, "ff"}, Message{"B", Level::Default, "255"}));
}

TEST(Log, ThreadsDoNotMixTheirMessages) {
    const LogCapture log;
    std::vector<std::jthread> threads;
    for (const char letter : {'a', 'b', 'c', 'd'}) {
        threads.emplace_back([letter] {
            for (int i = 0; i < 200; ++i) {
                VANTRACE_STREAM("Threads", Default) << letter << letter << std::flush;
                // Both levels admit the messages, so switching between them during the writes may
                // lose none of the 4 * 200.
                Zelm::GlobalLog().SetLevel(Level::Default + i % 2);
            }
        });
    }
    threads.clear();
    EXPECT_THAT(log.texts(), testing::SizeIs(800));
    EXPECT_THAT(log.texts(), testing::Each(testing::AnyOf("aa", "bb", "cc", "dd")));
}

TEST(Log, StreamsWorkWhileAThreadEnds) {
    static const std::string text(100, 'x');
    struct Farewell {
        ~Farewell() { VANTRACE_STREAM("Late", Default) << text << std::flush; }
    };
    const LogCapture log;
    std::thread([] {
        thread_local Farewell farewell;  // outlives the stream, which is made after it
        VANTRACE_STREAM("Early", Default) << text;
    }).join();
    EXPECT_THAT(log.texts(), ElementsAre(text, text));
}

TEST(Log, WritesToStandardErrorByDefault) {
    testing::internal::CaptureStderr();
    VANTRACE_WARN("Fenra", "Mind the gap.");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "[warning] Fenra: Mind the gap.\n");
}

TEST(Log, FailedChecksAreReportedAndExecutionGoesOn) {
    const LogCapture log;
    EXPECT_TRUE(VANTRACE_CHECK(1 < 2));
    EXPECT_FALSE(VANTRACE_CHECK(2 < 1));

    // Static, so that the handler can reach it without a capture.
    static std::string reported;
    Vantrace::SetAssertFailHandler(
        [](const char* expression, const char*, std::uint32_t) { reported = expression; });
    VANTRACE_CHECK(3 < 1);
    Vantrace::SetAssertFailHandler(nullptr);
    EXPECT_EQ(reported, "3 < 1");
    // The failure given to the handler is not logged as well: the one message is from before it
    // was set.
    EXPECT_THAT(log.texts(), ElementsAre(HasSubstr("2 < 1")));
}

}  // namespace
