/*
 * Exercises failed checks and the diagnostic stream. A failure goes to standard error when no
 * handler is set, and otherwise to the innermost living one, after which the code goes on unless
 * that handler throws. The stream drops its text until it is given a buffer, and then gathers what
 * several threads write.
 */
#include <gmock/gmock.h>

#include <sstream>
#include <thread>

#include "libs/checks/tnl_diagnostic_stream.h"
#include "tests/libs/checks/RecordedFailures.h"

namespace quarnel::test {
namespace {

using testing::ElementsAre;

TEST(Check, WithoutAHandlerReportsAndGoesOn) {
    testing::internal::CaptureStderr();
    EXPECT_TRUE(QUARNEL_CHECK(1 < 2));
    checks::reportFailure("a > 0", "x.cpp", 7);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "x.cpp:7: Assert failure: a > 0\n");
}

TEST(Check, ScopesNestAndOutliveAnException) {
    RecordedFailures outer;
    try {
        // Unwinding destroys this handler, which has to put `outer` back in charge, or the two
        // failures below would not be recorded.
        const checks::ScopedFailureHandler inner([](const char*, const char*, int) { throw 1; });
        QUARNEL_CHECK(2 < 1);
        ADD_FAILURE();
    } catch (int) {
    }
    EXPECT_FALSE(QUARNEL_CHECK(3 < 1 && "too large"));
    QUARNEL_CHECK_AS(false, "other words");
    EXPECT_THAT(outer.expressions, ElementsAre("3 < 1 && \"too large\"", "other words"));
}

TEST(DiagnosticStream, IsSilentUntilGivenABuffer) {
    testing::internal::CaptureStderr();
    tnl_diagnostic_stream() << "lost" << std::endl;
    std::stringbuf buffer;
    EXPECT_EQ(tnl_set_diagnostic_buffer(&buffer), nullptr);
    tnl_diagnostic_stream() << 1.5;
    std::thread([] { tnl_diagnostic_stream() << " kept"; }).join();
    EXPECT_EQ(tnl_set_diagnostic_buffer(nullptr), &buffer);
    tnl_diagnostic_stream() << "lost";
    EXPECT_EQ(buffer.str(), "1.5 kept");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}

}  // namespace
}  // namespace quarnel::test
