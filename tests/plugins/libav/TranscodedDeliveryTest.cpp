// The media server's transcoding processor with real codecs.

#include <gmock/gmock.h>

#include "quarnel/strell/tools/MPEG2TSCommandEnum.h"
#include "quarnel/strell/tools/MPEG2TSTranscoderMediaProcessor.h"
#include "quarnel/thirdparty/mainconcept/h264/VideoDecoder.h"
#include "quarnel/thirdparty/mainconcept/mpeg2/VideoEncoder.h"
#include "tests/support/media/Clip.h"
#include "tests/support/media/Probe.h"

namespace quarnel::test {
namespace {

using namespace strell;
using MPEG2 = thirdparty::mainconcept::mpeg2::VideoEncoder;

TEST(TranscodedDelivery, DecodesInFfmpegAtTheNewSize) {
    const Size size(96, 64);
    thirdparty::mainconcept::h264::VideoDecoder decoder;
    MPEG2 encoder;
    ASSERT_TRUE(encoder.initialize(MPEG2::FORMAT_PAL, size, 10, 1, 500'000, false));
    tools::MPEG2TSTranscoderMediaProcessor processor(&decoder, &encoder, size);
    ASSERT_TRUE(processor.initialize());

    ArchiveInformation archive;
    Reply reply(nullptr);
    Command enable(tools::ENABLE_TRANSCODING, Command::MEDIA_PROCESSOR, &reply, nullptr);
    processor.acquiredArchive(archive, TCP);
    processor.receiveCommand(enable);

    const Bytes stream = Clip(ClipRecipe{.frames = 60}).bytes();
    Buffer output;
    for (std::size_t at = 0; at < stream.size();) {
        unsigned int taken = 0;
        unsigned int byteRate = 0;
        processor.processMedia(&stream[at], std::min<std::size_t>(4096, stream.size() - at), at,
                               taken, output, byteRate);
        ASSERT_GT(taken, 0u);
        at += taken;
    }

    Bytes bytes(output.getLength());
    output.read(bytes.data(), bytes.size());
    const Clip sent(bytes);
    const ProbeRecord expected{{"codec_name", "mpeg2video"}, {"width", "96"}, {"height", "64"}};
    EXPECT_THAT(probe(sent.path(), "stream").at(0), testing::IsSupersetOf(expected));
    // The codecs hold the last pictures back, the more the more cores they use.
    EXPECT_GE(frameHashes(sent.path()).size(), 30u);
}

}  // namespace
}  // namespace quarnel::test
