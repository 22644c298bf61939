/*
 * Tests small independent helpers: the thread pool, number parsing, UTF-8 conversion, string
 * adapters, colours, debug output and integral images. Expected values are either worked out by
 * hand or, for invalid UTF-8, taken from a Python process that decodes the same bytes. Several
 * tests reuse a variable from one check to the next, so the order of their lines matters.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <latch>

#include "capture/utils/Colour.h"
#include "capture/utils/DebugOutput.h"
#include "capture/utils/IntegralImages.h"
#include "capture/utils/Numbers.h"
#include "capture/utils/String.h"
#include "capture/utils/ThreadPool.h"
#include "capture/utils/ThreadRandom.h"
#include "capture/utils/Utf8.h"
#include "capture/utils/WorkerThread.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace testing;
using UtilsThreading::VThreadPool;

TEST(ThreadPool, KeepsTheOrderAndSurvivesAFailingJob) {
    LogCapture log;
    // Needs no lock, since the pool's one thread fills it and the test reads it after the wait. It
    // is declared before the pool so that it outlives the jobs.
    std::vector<int> order;
    VThreadPool pool(1);
    pool.Post([] { throw std::runtime_error("broken"); });
    for (int job = 0; job < 3; ++job) pool.PostWhenIdle([&order, job] { order.push_back(job); });
    pool.WaitUntilIdle();
    EXPECT_THAT(order, ElementsAre(0, 1, 2));
    EXPECT_THAT(log.texts(), ElementsAre(ContainsRegex("Pool Thread 1 of 1.*broken")));
}

TEST(ThreadPool, RunsJobsTogetherAndWaitsForThoseThatTheyPost) {
    // Each job blocks until four have arrived, so the test hangs unless four run at the same time.
    // This also gives each thread exactly one of these jobs, and so a random engine that has not
    // been used before.
    std::latch together(4);
    std::atomic<int> finished = 0;
    VThreadPool pool(4);
    for (int job = 0; job < 4; ++job) {
        pool.Post([&] {
            together.arrive_and_wait();
            EXPECT_EQ(GetThreadRandomEngine()(), 3499211612u);  // MT19937's first number
            for (int more = 0; more < 500; ++more) pool.Post([&] { ++finished; });
        });
    }
    // Must also wait for the 4 * 500 jobs that the running jobs post.
    pool.WaitUntilIdle();
    EXPECT_EQ(finished, 2000);
}

TEST(Numbers, TakeOnlyWholeDecimalTextsAndTheSpecialSpellings) {
    double value = 0;
    const std::pair<const char*, double> accepted[] = {
        {" 2.5", 2.5}, {"+1e3", 1000}, {"-1.#INF000", -INFINITY}, {".5", 0.5}};
    for (const auto& [text, expected] : accepted) {
        EXPECT_TRUE(StringToDouble(text, value) && value == expected) << text;
    }
    // The value must stay at the 0.5 that the last accepted text left. A space is allowed in front
    // of a number but not behind it.
    for (const char* text : {"", " ", "2.5 ", "2.5x", "inf", "nan", "0x10", "1e", "+-1", "1,5"}) {
        EXPECT_TRUE(!StringToDouble(text, value) && value == 0.5) << text;
    }
    float single = 0;
    EXPECT_TRUE(StringToFloat("1.#IND", single));
    // NaN equals nothing, itself included, so its kind and sign are tested separately. The sign is
    // negative although the text has no minus.
    EXPECT_TRUE(std::isnan(single));
    EXPECT_TRUE(std::signbit(single));
}

TEST(Utf8, ReplacesInvalidSequencesAsPythonDoes) {
    const Bytes noise = randomBytes(50'000, 1);
    // The random bytes are mostly invalid; the end adds valid sequences of two, three and four
    // bytes.
    const std::string text = std::string(noise.begin(), noise.end()) + "é€😀";
    const char* script =
        "import sys; sys.stdout.buffer.write(sys.stdin.buffer.read().decode(errors='replace')"
        ".encode())";
    EXPECT_TRUE(WideToUtf8(Utf8ToWide(text)) == run({python(), "-c", script}, text));
    // The first two units are a surrogate pair and become one character; the third has no partner
    // and is replaced.
    EXPECT_EQ(WideToUtf8(std::wstring{0xD83D, 0xDE00, 0xD83D}), "😀\uFFFD");
}

TEST(Utf8, RespectsBufferAndRecordSizes) {
    char small[2] = {};
    // The result is the length that the text needs, three bytes without a terminator, even though
    // the buffer has two.
    EXPECT_EQ(WideToUtf8BufferZ(L"€", small, 2), 3);
    std::vector<char> record;
    AppendUtf8Record(L"é", record);
    // A record is a four-byte length, lowest byte first, and then the text. With five of the six
    // bytes the text is incomplete and the read must fail.
    EXPECT_THAT(record, ElementsAre(2, 0, 0, 0, '\xC3', '\xA9'));
    std::wstring text;
    EXPECT_FALSE(ReadUtf8Record(record.data(), 5, text));
    EXPECT_TRUE(ReadUtf8Record(record.data(), 6, text));
    EXPECT_EQ(text, L"é");
}

TEST(String, CopiesThroughTheInterface) {
    std::string target = "old";
    VStringStdAdapterConst readOnly(target);
    VStringStdAdapter writable(target);
    VStringStd own;
    own = "new";
    CopyIString(readOnly, own);
    EXPECT_EQ(target, "old");
    CopyIString(writable, own);
    // Gives the string another value, so that the last check proves a copy from the adapter. That
    // adapter refers to the target and therefore shows its new text.
    own = std::string("other");
    own = readOnly;
    EXPECT_STREQ(own.c_str(), "new");
}

TEST(Colour, WalksAroundTheHueCircle) {
    const std::array<double, 3> expected[] = {{1, 0, 0},    {1, 0.75, 0}, {0.5, 1, 0},
                                              {0, 1, 0.25}, {0, 1, 1},    {0, 0.25, 1},
                                              {0.5, 0, 1},  {1, 0, 0.75}, {1, 0, 0}};
    // Steps of an eighth are exact in binary, which allows comparing without a tolerance. Step 1
    // is 0.75 of the way through the first of six sectors, hence green at 0.75; step 8 is back at
    // red.
    for (int step = 0; step <= 8; ++step) {
        std::array<double, 3> rgb{};
        hsv_to_rgb(step / 8.0, 1, 1, &rgb[0], &rgb[1], &rgb[2]);
        EXPECT_EQ(rgb, expected[step]) << step;
    }
}

TEST(DebugOutput, HandsOverFullBuffers) {
    internal::CaptureStderr();
    DebugOutputStream() << std::string(600, 'x');
    // The remaining 88 characters do not fill a buffer and are not in the captured text.
    EXPECT_EQ(internal::GetCapturedStderr().size(), 512u);
}

TEST(IntegralImages, GiveExactWindowsAfterWrapping) {
    tic_image<std::uint8_t> image(400, 300);
    image.fill(255);
    // Lies in the last corner of the view below, so a window that misses the final row or column
    // gives another sum.
    image(399, 299) = 1;
    VIntegralImage sums, squares;
    ComputeIntegralImages(image.view_if_inside(100, 0, 300, 300), sums, squares);
    EXPECT_EQ(sums(300, 300), 255 * 89'999 + 1);
    // The squares add up to 65025 * 89999 + 1 = 5852184976, more than 32 bits hold. Unsigned
    // subtraction wraps in the same way, so the 2 x 2 window still comes out as 3 * 65025 + 1 =
    // 195076.
    const auto corners = squares.cast<std::uint32_t>();
    EXPECT_EQ(corners(300, 300) - corners(298, 300) - corners(300, 298) + corners(298, 298),
              3 * 255 * 255 + 1u);
}

}  // namespace
