/*
 * Holds the MPEG-2 decoder that works on a device's surfaces to the pictures and user data of the
 * software decoder. The fixture puts a recording device into a manager and gives that to the
 * decoder; streams from ffmpeg or a random generator are then played through both decoders and
 * compared. The recording device passes each picture on to a ProcessorDevice, so a test can look
 * at what was asked of the device as well as at what came out. Other tests replace or remove the
 * device, damage the input or draw the surfaces.
 */
#include "quarnel/codecs/mpeg2/video/DXVAVideoDecoder.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "plugins/surfaces/ProcessorDevice.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/display/directx/Display.h"
#include "quarnel/thirdparty/mainconcept/h264/DXVAVideoDecoder.h"
#include "tests/plugins/support/Video.h"
#include "tests/support/Mutator.h"
#include "tests/support/media/RandomStream.h"

namespace quarnel::test {
namespace {

using codecs::mpeg2::DXVAVideoDecoder;
using codecs::mpeg2::VideoDecoder;
using display::MPEG2CodedPicture;
using testing::Each;
using testing::IsEmpty;
using SharedSurface = std::shared_ptr<display::Surface>;

constexpr std::uint8_t kSequenceEnd[] = {0, 0, 1, 0xB7};

/// Notes what a device is told to decode.
class RecordingDevice : public plugins::ProcessorDevice {
public:
    // `slices` and `bytes` are copied while decode() runs, since the views inside `picture` may
    // point at memory that is used again after the call.
    struct Record {
        MPEG2CodedPicture picture;  ///< Without what it borrows.
        std::vector<MPEG2CodedPicture::Slice> slices;
        Bytes bytes;
    };
    std::vector<Record> records;

    std::unique_ptr<display::MPEG2SurfaceDecoder> createMPEG2Decoder(
        const std::vector<display::Surface*>& surfaces) override {
        // Wraps the real decoder instead of replacing it, so pictures still come out. The wrapper
        // keeps a reference to `records`, so the device has to outlive it.
        return std::make_unique<Decoder>(ProcessorDevice::createMPEG2Decoder(surfaces), records);
    }

private:
    struct Decoder : display::MPEG2SurfaceDecoder {
        Decoder(std::unique_ptr<MPEG2SurfaceDecoder> decoder, std::vector<Record>& records)
            : decoder(std::move(decoder)), records(records) {}

        bool decode(const MPEG2CodedPicture& picture) override {
            records.push_back({picture,
                               {picture.slices.begin(), picture.slices.end()},
                               {picture.bytes.begin(), picture.bytes.end()}});
            return decoder->decode(picture);
        }

        std::unique_ptr<MPEG2SurfaceDecoder> decoder;
        std::vector<Record>& records;
    };
};

class MPEG2SurfaceDecoder : public testing::Test {
protected:
    MPEG2SurfaceDecoder() {
        // The device has to be in place first: initialize() fails on a manager without one, as
        // WaitsForAnIntraPictureAfterADeviceIsReplaced shows at its end.
        _manager.resetDevice(_device);
        EXPECT_TRUE(_decoder.initialize(&_manager));
    }

    static Bytes encode(const std::string& options = {}) {
        // The huge scene change threshold keeps ffmpeg from adding intra pictures of its own, so
        // they stay at 0, 6, 12 and so on, which several tests count on. `options` come last and
        // can therefore override those before them.
        Bytes stream = Clip({.format = "mpeg2video",
                             .video = "mpeg2video",
                             .keyInterval = 6,
                             .bFrames = 2,
                             .options = "-b:v 2M -sc_threshold 1000000000 " + options})
                           .bytes();
        stream.insert(stream.end(), std::begin(kSequenceEnd), std::end(kSequenceEnd));
        return stream;
    }

    static Pictures playInSoftware(const Bytes& stream, codecs::DirectionEnum direction) {
        VideoDecoder decoder;
        decoder.setDirection(direction);
        return play(decoder, stream);
    }

    std::shared_ptr<RecordingDevice> _device = std::make_shared<RecordingDevice>();
    display::DeviceManager _manager;
    DXVAVideoDecoder _decoder;
};

TEST_F(MPEG2SurfaceDecoder, GivesThePicturesOfTheSoftwareDecoder) {
    const Bytes streams[] = {
        encode(),
        encode("-colorspace bt709"),
        encode("-flags +ildct+ilme -alternate_scan 1 -non_linear_quant 1 -intra_vlc 1 -dc 10 -qmax "
               "28"),
        encode("-s 174x130 -inter_matrix " +
               [] {
                   // Weights 16, 17 and so on up to 79, all different, so that a matrix handed
                   // over in the wrong order would change the picture.
                   std::string weights = "16";
                   for (int i = 1; i < 64; ++i) weights += "," + std::to_string(16 + i);
                   return weights;
               }()),
        makeRandomStream({.fieldPictures = true}),
        makeRandomStream({.concealmentVectors = true}),
    };
    for (const Bytes& stream : streams) {
        for (const auto direction :
             {codecs::DirectionEnum::FORWARD, codecs::DirectionEnum::REVERSE}) {
            _decoder.setDirection(direction);
            const Pictures expected = playInSoftware(stream, direction);
            EXPECT_FALSE(expected.empty());
            EXPECT_TRUE(play(_decoder, stream) == expected)
                << "stream " << &stream - streams << ", direction " << static_cast<int>(direction);
        }
    }
    // This decoder gives only intra pictures in reverse: a request for all of them is refused and
    // leaves the scan on.
    EXPECT_FALSE(_decoder.scanInReverse(false));
    EXPECT_TRUE(_decoder.isScanningInReverse());
}

TEST_F(MPEG2SurfaceDecoder, TellsTheDeviceAllSlices) {
    // One for each macroblock, of which there are more than the 175 rows that a picture can have.
    const Bytes stream = encode("-s 320x240 -ps 1");
    EXPECT_TRUE(play(_decoder, stream) == playInSoftware(stream, codecs::DirectionEnum::FORWARD));
    ASSERT_EQ(_device->records.size(), 30u);
    const auto& [picture, slices, bytes] = _device->records.front();
    ASSERT_EQ(slices.size(), 300u);
    // The frame is 20 macroblocks wide and 15 high, which makes 300 slices; slice 47 lies in row
    // 2, column 7.
    for (unsigned int i = 0; i < slices.size(); ++i) {
        EXPECT_EQ(slices[i].row, i / 20);
        EXPECT_EQ(slices[i].column, i % 20);
        EXPECT_EQ(slices[i].macroblocks, 1u);
        // 32 bits of start code, five of quantizer_scale_code and the one bit that ends the
        // header. The scale code is the top of the byte after the start code, hence the shift by 3
        // below.
        EXPECT_EQ(slices[i].headerBits, 38u);
        EXPECT_EQ(slices[i].quantizerScaleCode, bytes[slices[i].offset + 4] >> 3);
    }
    EXPECT_EQ(slices.back().offset + slices.back().length, bytes.size());
}

TEST_F(MPEG2SurfaceDecoder, TellsTheDeviceBothFieldsOfAFrame) {
    play(_decoder, makeRandomStream({.fieldPictures = true}));
    ASSERT_GE(_device->records.size(), 2u);
    const auto &first = _device->records[0], &second = _device->records[1];
    EXPECT_FALSE(first.picture.isSecondField);
    EXPECT_TRUE(second.picture.isSecondField);
    EXPECT_EQ(first.picture.target, second.picture.target);
}

TEST_F(MPEG2SurfaceDecoder, ShowsNothingThatTheDeviceCannotDecode) {
    Bytes mpeg1 = Clip({.format = "mpeg1video", .video = "mpeg1video"}).bytes();
    for (const Bytes& stream : {encode("-pix_fmt yuv422p"), mpeg1}) {
        _decoder.reset();
        const Pictures pictures = play(_decoder, stream);
        // The frames are still counted but come out empty, and the device is never asked to
        // decode.
        EXPECT_GE(pictures.size(), 28u);
        EXPECT_THAT(pictures, Each(IsEmpty()));
    }
    EXPECT_THAT(_device->records, IsEmpty());
}

TEST_F(MPEG2SurfaceDecoder, ShowsNoOldPictureForALastFieldWithoutItsPartner) {
    const Bytes fields = makeRandomStream({.fieldPictures = true});
    // Gives the stream up to the start code of picture `count`, counted from 0, so take(5) holds
    // five fields. Each search starts one byte past the last hit, or it would find the same code
    // again.
    const auto take = [&](int count) {
        constexpr std::uint8_t kPicture[] = {0, 0, 1, 0};
        auto end = fields.begin();
        for (int found = 0; found <= count; ++found) {
            end = std::search(end + 1, fields.end(), kPicture, std::end(kPicture));
        }
        return Bytes(fields.begin(), end);
    };
    Bytes damaged = take(6);
    // take(5) ends where the sixth field's start code begins. Byte 5 from there holds the last two
    // bits of the temporal reference, then the three of the coding type, which the mask 0xC7
    // clears.
    damaged[take(5).size() + 5] &= 0xC7;  // no picture_coding_type
    for (const Bytes& last : {take(5), damaged}) {
        // In groups of three references, each frame replaces the one of the same number.
        Bytes stream = take(6);
        for (const Bytes& more : {last, Bytes(kSequenceEnd, std::end(kSequenceEnd))}) {
            stream.insert(stream.end(), more.begin(), more.end());
        }
        _decoder.reset();
        const Pictures pictures = play(_decoder, stream);
        ASSERT_GE(pictures.size(), 5u);
        // Picture 3 is the first of the second run and whole. The last one has just one usable
        // field, so it must come out empty rather than show the older frame.
        EXPECT_FALSE(pictures[3].empty());
        EXPECT_TRUE(pictures.back().empty());
    }
}

TEST_F(MPEG2SurfaceDecoder, ShowsFramesWhenAllIntraFramesAreSkipped) {
    const Bytes stream = encode();
    VideoDecoder software;
    software.initialize();
    for (VideoDecoder* decoder : {&software, static_cast<VideoDecoder*>(&_decoder)}) {
        decoder->setFramesToSkip(2);
    }
    // Two of three frames are skipped, so 2, 5, 8 and so on are shown. Intra frames lie at
    // multiples of 6, so none is shown, yet the others need them decoded.
    const Pictures expected = play(software, stream);
    EXPECT_EQ(expected.size(), 10u);
    EXPECT_TRUE(play(_decoder, stream) == expected);

    _decoder.reset();
    _decoder.setFramesToSkip(2);
    _decoder.setReturnOnSkippedFrames(true);
    const Pictures reported = play(_decoder, stream);
    ASSERT_EQ(reported.size(), 30u);
    for (std::size_t i = 0; i < reported.size(); ++i) {
        // Skipped frames are reported as empty pictures; picture 5 is then expected[1].
        EXPECT_TRUE(reported[i] == (i % 3 == 2 ? expected[i / 3] : Bytes())) << i;
    }
}

TEST_F(MPEG2SurfaceDecoder, FollowsAVisibleSizeThatChangesWithinTheSameMacroblocks) {
    Bytes stream = encode("-s 176x130");
    const Bytes taller = encode();
    // 130 and 144 lines both take nine rows of macroblocks, so only the visible size changes.
    // Without the end code the second sequence follows directly on the first.
    stream.resize(stream.size() - std::size(kSequenceEnd));
    stream.insert(stream.end(), taller.begin(), taller.end());
    Pictures expected = playInSoftware(stream, codecs::DirectionEnum::FORWARD);
    ASSERT_EQ(expected.size(), 60u);
    expected[29].clear();  // would come after the change
    EXPECT_TRUE(play(_decoder, stream) == expected);
}

TEST_F(MPEG2SurfaceDecoder, WaitsForAnIntraPictureAfterADeviceIsReplaced) {
    const Bytes stream = encode();
    const Pictures expected = playInSoftware(stream, codecs::DirectionEnum::FORWARD);
    std::size_t shown = 0;
    const Pictures pictures = play(_decoder, stream, 100, Image::YUV420, [&] {
        // Replaced while the eighth picture is taken, so the references are gone. The next intra
        // picture is 12, which leaves 8 to 11 empty. Reads of 100 bytes keep the decoder from
        // running far ahead.
        if (++shown == 8) _manager.resetDevice(std::make_shared<plugins::ProcessorDevice>());
    });
    ASSERT_EQ(pictures.size(), expected.size());
    for (std::size_t i = 0; i < pictures.size(); ++i) {
        const bool isLost = i >= 8 && i < 12;
        EXPECT_TRUE(pictures[i] == (isLost ? Bytes() : expected[i])) << i;
    }

    _manager.resetDevice(nullptr);
    _decoder.reset();
    EXPECT_THAT(play(_decoder, stream), Each(IsEmpty()));
    EXPECT_FALSE(_decoder.initialize(&_manager));
}

TEST_F(MPEG2SurfaceDecoder, GivesTheUserDataOfTheSoftwareDecoder) {
    // Numbered, before the first slice of each picture.
    Bytes stream = encode();
    constexpr std::uint8_t kFirstSlice[] = {0, 0, 1, 1};
    std::uint8_t unit[] = {0, 0, 1, 0xB2, 'n', '0'};
    for (auto slice = stream.begin();; ++unit[5]) {
        slice = std::search(slice, stream.end(), std::begin(kFirstSlice), std::end(kFirstSlice));
        if (slice == stream.end()) break;
        // Inserting moves the bytes, so the search goes on from the returned position, past the
        // new unit and the first byte of the slice code it was put before.
        slice = stream.insert(slice, std::begin(unit), std::end(unit)) + sizeof unit + 1;
    }

    const auto listen = [&](VideoDecoder& decoder, bool reportSkipped) {
        std::vector<std::pair<int, std::string>> heard;
        decoder.reset();
        decoder.setFramesToSkip(1);
        decoder.setReturnOnSkippedFrames(reportSkipped);
        decoder.read(stream.data(), stream.size());
        while (true) {
            Image image;
            Buffer userData;
            const int type = decoder.decode(image, userData);
            if (type == VideoDecoder::DECODED_NONE) return heard;
            std::string text(userData.getLength(), ' ');
            userData.read(reinterpret_cast<unsigned char*>(text.data()), text.size());
            heard.emplace_back(type, text);
        }
    };
    VideoDecoder software;
    software.initialize();
    for (const bool reportSkipped : {false, true}) {
        const auto expected = listen(software, reportSkipped);
        EXPECT_GE(expected.size(), 30u);
        EXPECT_EQ(listen(_decoder, reportSkipped), expected);
    }
}

TEST_F(MPEG2SurfaceDecoder, NeedsADevice) {
    DXVAVideoDecoder decoder;
    codecs::VideoDecoder& base = decoder;
    EXPECT_FALSE(base.initialize());
    EXPECT_FALSE(decoder.initialize(nullptr));
    EXPECT_FALSE(decoder.initialize(display::WindowHandle()));
    EXPECT_FALSE(decoder.initialize(display::WindowHandle(/*no such window*/ 1)));
    EXPECT_FALSE(DXVAVideoDecoder::checkCapabilities(nullptr));
    SharedSurface surface;
    EXPECT_FALSE(decoder.decode(surface));

    const Bytes stream = encode();
    ASSERT_TRUE(decoder.initialize(display::WindowHandle::offScreen(Size(320, 240))));
    EXPECT_TRUE(play(decoder, stream) == playInSoftware(stream, codecs::DirectionEnum::FORWARD));
}

/// Has a display draw the first frame that `decoder` gives, and compares it with the frame.
template <class SurfaceDecoder>
void drawFirstFrame(const Bytes& stream) {
    const Size size(176, 144);
    // The window has the size of the video, so pixels are compared one to one. Decoder and display
    // share a device manager, so the surface belongs to the device that draws it; the display is
    // declared first and so outlives the decoder.
    display::directx::Display display(display::WindowHandle::offScreen(size));
    ASSERT_TRUE(display.initialize());
    SurfaceDecoder decoder;
    ASSERT_TRUE(decoder.initialize(display.getDeviceManager()));
    ASSERT_TRUE(decoder.read(stream.data(), stream.size()));
    SharedSurface surface;
    ASSERT_TRUE(decoder.decode(surface));
    ASSERT_TRUE(display.draw(surface.get()));

    Image drawn, frame, expected;
    ASSERT_TRUE(display.captureBackBuffer(drawn, Image::BGR24));
    ASSERT_TRUE(display::directx::Display::copySurface(frame, surface.get()));
    ASSERT_TRUE(frame.convert(expected, Image::BGR24));
    ASSERT_EQ(drawn.getSize(), size);
    int largest = 0;
    const Bytes a = packedPixels(drawn), b = packedPixels(expected);
    for (std::size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::abs(a[i] - b[i]));
    // The display and Image::convert turn the frame into BGR by separate ways, so a difference of
    // 2 is allowed for rounding.
    EXPECT_LE(largest, 2);
}

TEST_F(MPEG2SurfaceDecoder, GivesSurfacesThatADisplayDraws) {
    drawFirstFrame<DXVAVideoDecoder>(encode());
    drawFirstFrame<thirdparty::mainconcept::h264::DXVAVideoDecoder>(
        Clip({.format = "h264"}).bytes());
}

TEST_F(MPEG2SurfaceDecoder, SurvivesDamage) {
    const Bytes fields = makeRandomStream({.fieldPictures = true});
    const Bytes frames = encode("-s 64x48");
    Mutator mutator(5);
    // Passes if nothing crashes or hangs. The seed is fixed, so a failing round can be repeated.
    // The decoder is kept over all rounds, so what one damaged stream leaves behind meets the
    // next.
    for (int round = 0; round < 200; ++round) {
        _decoder.setDirection(static_cast<codecs::DirectionEnum>(round % 2));
        play(_decoder, mutator.mutate(round % 3 ? frames : fields), 1 + mutator.below(2000));
    }
}

}  // namespace
}  // namespace quarnel::test
