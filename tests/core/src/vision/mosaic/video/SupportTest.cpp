/*
 * Checks the helpers around the renderer on their own: the stream adaptor that cuts text into log
 * lines, two ways of passing on progress, the search for corner records by time, and the frame
 * step of the movie source. Each test feeds in a short fixed sequence and compares what comes out.
 */
#include <sstream>

#include "core/src/vision/mosaic/video/support/LogStdStreamAdaptor.h"
#include "core/src/vision/mosaic/video/support/MixinProgress.h"
#include "quarnel/base/Logger.h"
#include "tests/core/src/vision/mosaic/video/Fixtures.h"

namespace Tarrow {
namespace {

TEST(LogStdStreamAdaptor, SendsLinesWhileItLives) {
    Recorder recorder;
    std::ostringstream text;
    std::ostream& stream = text;
    {
        const LogStdStreamAdaptor adaptor(stream, &recorder, "X: ");
        // \r and \n each end a line, so the pair adds the empty "X: ". The unfinished text is
        // dropped with the adaptor.
        stream << "a\nb" << 1 << "\r\nunfinished";
    }
    stream << "after";
    EXPECT_THAT(recorder.lines, ElementsAre("X: a", "X: b1", "X: "));
    EXPECT_EQ(text.str(), "after");
}

TEST(MixinProgress, SendsChangesOnly) {
    Recorder recorder;
    MixinProgress mixin;
    mixin.setProgressCallback(&recorder);
    // The leading 1 is not sent, as if a new mixin already stood at 1.
    for (const double fraction : {1.0, 0.0, 0.0, 0.5, 0.5, 1.0}) mixin.progress(fraction);
    EXPECT_THAT(recorder.fractions, ElementsAre(0, 0.5, 1));
}

TEST(TarrowProgressCallback, JoinsPassesInTheLog) {
    std::ostringstream log;
    quarnel::Logger::setStream(&log);
    TarrowProgressCallback callback;
    callback.setPassCount(2);
    // Each pass covers half the range: the first gives 0, 12.5, 25 and 50%, the second 50, 75 and
    // 100%. The log leaves out 12.5 and the repeated 50.
    for (const double fraction : {0.0, 0.25, 0.5, 1.0, 0.0, 0.5, 1.0}) callback.progress(fraction);
    // Takes the local stream out of the logger before it goes out of scope.
    quarnel::Logger::setStream(nullptr);

    std::vector<std::string> texts;
    std::istringstream lines(log.str());
    for (std::string line; std::getline(lines, line);) {
        texts.push_back(line.substr(line.find(": ") + 2));
    }
    EXPECT_THAT(texts, ElementsAre("Progress: 0%", " 25%", " 50%", " 75%", " 100%"));
}

TEST(TarrowMetadataDB, FindsTheRecordAtOrAfterATime) {
    TarrowMetadataDB database;
    for (const Ticks time : {10, 15, 20}) {
        FrameCornerRecord record;
        record.setTimestamp(time);
        // Without a corner the record at 15 is not kept, so time 11 finds index 1, the record at
        // 20.
        if (time != 15) record.setCorner(FrameCornerRecord::ELowerLeft, 1, 2);
        database.add(record);
    }
    for (const auto& [time, expected] : {std::pair(3, 0), {10, 0}, {11, 1}, {20, 1}, {21, -1}}) {
        int index = -1;
        EXPECT_EQ(database.findIndex(time, index), expected >= 0);
        EXPECT_EQ(index, expected) << time;
    }
    EXPECT_FALSE(database.getCornerRecord(-1));
    EXPECT_FALSE(database.getCornerRecord(2));
}

TEST(TarrowMovieSource, StepsOverFrames) {
    Pan pan(10, Pan::straight(1));
    TarrowMovieSource movie(pan);
    for (const auto& [step, frame] : {std::pair(0, 0), {1, 1}, {3, 4}}) {
        // Steps 0 and 1 both read the next frame; step 3 after frame 1 passes over frames 2 and 3.
        EXPECT_EQ(movie.setFrameStep(step), std::max(step - 1, 0));
        IImageWrapper* image = nullptr;
        Ticks timestamp = 0;
        ASSERT_TRUE(movie.getNextImage(image, timestamp));
        EXPECT_EQ(timestamp, Pan::timestampOf(frame));
    }
}

}  // namespace
}  // namespace Tarrow
