/*
 * Tests how capture files are read, repaired in memory and written, together with the timecodes
 * and burnt-in counters that belong to their frames. The fixture generates a small valid take;
 * tests cut, extend or damage its bytes, write them back and compare the header as stored with the
 * patched one. The remaining tests need no file: they fill frame headers, pictures or properties
 * directly and check what is derived from them.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <sstream>

#include "capture/project/TimecodeData.h"
#include "capture/timecode/TimecodeText.h"
#include "capture/timecode/TimingCodes.h"
#include "capture/utils/File64.h"
#include "capture/vesk/BurnIn.h"
#include "capture/vesk/CapturePrefix.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"
#include "tests/support/capture/CaptureFile.h"
#include "tests/support/log/LogCapture.h"

namespace {

using namespace quarnel::test;
using namespace VeskCaptureHeader;
using testing::HasSubstr;

/// Frames 997 to 1032, of which 997, 1007, 1017 and 1027 are I-frames.
constexpr const char* kTake = R"("size": [160, 32], "frames": 30, "channel": 2, "lock_pin": 5)";

class CaptureFile : public testing::Test {
protected:
    // Extra fields are appended as text to kTake, so they have to begin with a comma.
    Bytes Make(const std::string& moreFields = "") {
        makeCaptureFiles({{m_Path, kTake + moreFields}});
        return readFile(m_Path);
    }

    // Replaces the file's content and opens it anew, so reading starts at position 0. The fixture
    // owns the descriptor, and the returned number is good until the next call.
    int Open(const Bytes& bytes) {
        writeFile(m_Path, bytes);
        m_File = VFileDescriptor(FileOpen64(m_Path.c_str(), O_RDWR));
        return m_File.Get();
    }

    std::int64_t Position() const {
        std::int64_t position = -1;
        FileTell64(m_File.Get(), &position);
        return position;
    }

    // Fills both headers from one read: m_Header keeps what the file states, m_Patched what its
    // records bear out.
    bool ReadPrefix(const Bytes& bytes) {
        return VeskReadCaptureFilePrefix(Open(bytes), m_Header, m_Patched, &m_Properties,
                                         m_LastReadable, true, true);
    }

    TemporaryDirectory m_Folder;
    std::string m_Path = m_Folder / "take.vesk";
    VFileDescriptor m_File;
    VVeskCaptureFileHeader m_Header, m_Patched;
    VVeskProperties m_Properties;
    bool m_LastReadable = false;
    LogCapture m_Log;
};

TEST_F(CaptureFile, AFinishedFileReadsAsWrittenWithoutAWord) {
    const Bytes bytes = Make();
    ASSERT_TRUE(ReadPrefix(bytes));
    EXPECT_EQ(m_Patched, m_Header);
    ASSERT_EQ(ReadCaptureFileHeader(Open(bytes), m_Header, nullptr, true, true), 0);
    // The patched header is still that of the first read, while m_Header has just been filled by
    // the other function, so this compares the two ways of reading.
    EXPECT_EQ(m_Patched, m_Header);
    EXPECT_THAT(m_Log.texts(), testing::IsEmpty());
    // Reading leaves the descriptor at the first frame, ready for the records to follow.
    EXPECT_EQ(Position(), m_Header.m_FirstFrameFileOffset);
    EXPECT_EQ(GetValueOr(m_Properties, "system.framerate"), "30");

    VVeskFrameHeader last;
    ASSERT_EQ(ReadFrameHeaderAt(m_File.Get(), m_Header.m_LastFrameFileOffset, last), 0);
    std::ostringstream text;
    PrintFrameHeader(PrintCaptureFileHeader(text, m_Header), last);
    // The 30 frames are 1000 to 1029. Three more records on either side make it 997 to 1032.
    for (const char* expected :
         {" StopCaptureFrameNumber=1029 StartCaptureFrameNumber=1000 FirstFrameNumber=997 "
          "LastFrameNumber=1032 Completed=2 Uid=24301 LastGuaranteedFrameNumber=1031 ",
          "h.m_JamsyncTimecode=10:20:30:0:0:0:0:255:0\n",
          "\n     h.m_FrameNumber=1032\n     h.m_ChannelNumber=2\n     h.m_SizeX=160\n",
          "h.m_LockPin=5\n     h.m_LoggerId=00:1a:2b:3c:4d:5e\n"}) {
        EXPECT_THAT(text.str(), HasSubstr(expected));
    }
    EXPECT_EQ(last.GetFrameTime(), 1032 * 36'000'000LL);
    EXPECT_EQ(TimecodeToString(last.GetTimecode(5), true, false), "10:21:03:15 (30Hz)");
}

TEST_F(CaptureFile, ACutFileEndsAtItsLastCompleteRecord) {
    for (const char* finished : {"true", "false"}) {
        SCOPED_TRACE(finished);
        Bytes bytes = Make(std::string(R"(, "finished": )") + finished);
        // One missing byte makes record 1032 incomplete, which leaves 1031 as the last. Whether
        // the take was marked as finished must make no difference.
        bytes.pop_back();

        // The header's short cut lies behind all the I-frames.
        ASSERT_TRUE(ReadPrefix(bytes));
        EXPECT_EQ(m_Patched.m_LastFrameNumber, 1031u);
        // I-frame 1027 is still there, yet the guarantee goes back to the I-frame before it. The
        // same happens after the second cut, where 1017 is the last I-frame and 1007 is
        // guaranteed.
        EXPECT_EQ(m_Patched.m_LastGuaranteedFrameNumber, 1017u);
        EXPECT_EQ(m_Patched.m_StopCaptureFrameNumber, 1017u);
        // Patching concerns the header in memory; the file keeps its bytes.
        EXPECT_EQ(readFile(m_Path), bytes);

        VVeskCaptureFileHeader inPlace;
        ASSERT_EQ(ReadCaptureFileHeader(Open(bytes), inPlace, nullptr, true, false), 0);
        // With these arguments the reader corrects the same fields except the stop frame, which
        // stays as the file states it. The expectation is adjusted to that.
        m_Patched.m_StopCaptureFrameNumber = m_Header.m_StopCaptureFrameNumber;
        EXPECT_EQ(inPlace, m_Patched);

        // Takes the last byte of record 1027, the one in front of the near-last offset. That
        // offset now points behind the end of the file and is therefore cleared.
        bytes.resize(m_Header.m_NearLastFrameOffset - 1);
        ASSERT_TRUE(ReadPrefix(bytes));
        EXPECT_EQ(m_Patched.m_NearLastFrameOffset, 0u);
        EXPECT_EQ(m_Patched.m_LastFrameNumber, 1026u);
        EXPECT_EQ(m_Patched.m_LastGuaranteedFrameNumber, 1007u);

        // Too short for even one complete record, so there is no last frame to end at.
        bytes.resize(m_Header.m_FirstFrameFileOffset + 200);
        EXPECT_EQ(ReadCaptureFileHeader(Open(bytes), inPlace, nullptr, true, true), -1);
        EXPECT_EQ(errno, EINVAL);
    }
}

TEST_F(CaptureFile, ZerosThatAPowerLossLeavesAreNoRecords) {
    Bytes bytes = Make(R"(, "finished": false)");
    ASSERT_TRUE(ReadPrefix(bytes));
    const VVeskCaptureFileHeader expected = m_Patched;
    // The added bytes are zeros. Counting them as records would move the last frame.
    bytes.resize(bytes.size() + 1000);
    ASSERT_TRUE(ReadPrefix(bytes));
    EXPECT_EQ(m_Patched, expected);
}

TEST_F(CaptureFile, TheFirstWordTellsTheLayout) {
    // The word is stored lowest byte first, so this is 100: a layout accepted without reading a
    // header, with the position back at 0 so that the caller can read from the start.
    EXPECT_EQ(ReadCaptureFileHeader(Open(fromHex("64000000 ff")), m_Header, nullptr, true, true),
              0);
    EXPECT_EQ(Position(), 0);
    EXPECT_EQ(ReadCaptureFileHeader(Open(fromHex("07000000")), m_Header, nullptr, true, true), 1);
    // Here the word is 101, which announces a header, but a single byte follows.
    EXPECT_FALSE(ReadPrefix(fromHex("65000000 ff")));
    EXPECT_THAT(m_Log.texts(), testing::ElementsAre("unrecognised formatid: o_Header.m_FormatId=7",
                                                    "Failed to read header e=1"));
    EXPECT_EQ(ReadCaptureFileHeader(-1, m_Header, nullptr, true, true), -1);
}

TEST_F(CaptureFile, TheWriterLaysOutWhatARecorderWould) {
    const int fd = Open({});
    std::uint64_t at = 1;
    // The properties go in empty, and the writer adds its own to them. That is why they can be
    // compared with those read back below.
    ASSERT_EQ(WriteCaptureFilePrefix(fd, m_Properties, 3, "", {2, 10, 20, 30, 15}, 50, 9, at), 0);
    const std::int64_t end = Position();
    // Each setter gives 0 on success, so the combined value is 0 only if none failed. The numbers
    // 1 to 7 differ, which would reveal a value stored in the wrong field.
    EXPECT_EQ(SetLastFrameFileOffset(fd, at, 1) | SetStopCaptureFrameNumber(fd, at, 2) |
                  SetStartCaptureFrameNumber(fd, at, 3) | SetFirstFrameNumber(fd, at, 4) |
                  SetLastFrameNumber(fd, at, 5) | SetCompleted(fd, at) |
                  SetLastGuaranteedFrameNumber(fd, at, 6) | SetNearLastFrameOffset(fd, at, 7),
              0);
    // The setters write inside the header but leave the position behind the prefix, where the
    // first record goes.
    EXPECT_EQ(Position(), end);

    const Bytes bytes = readFile(m_Path);
    EXPECT_EQ(bytes.size(), 256u + 4 + 4 * 8 + 110 + 25);  // header, count, lengths, names, values
    // The bytes ab01 are 0x1ab = 427, the size of the whole prefix and thus the offset of the
    // first frame. The 9 comes from the writer's argument, and completion is stored as 2. Zeros at
    // offsets 4 and 52 keep the eight-byte fields on multiples of eight.
    EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 64),
              fromHex("65000000 00000000 ab01000000000000 0100000000000000 02000000 03000000"
                      "04000000 05000000 02000000 09000000 06000000 00000000 0700000000000000"));
    VVeskProperties read;
    ASSERT_EQ(ReadCaptureFileHeader(Open(bytes), m_Header, &read, false, false), 0);
    EXPECT_EQ(read.GetValues(), m_Properties.GetValues());
    EXPECT_EQ(GetValueOr(read, "this_capture.start_timecode"), "10:20:30:15 (25Hz PAL)");
}

TEST_F(CaptureFile, PropertyTextsAreBounded) {
    // Writer and reader must share the limit of 8192 bytes; otherwise a text could be written that
    // cannot be read back.
    for (const auto& [length, expected] : {std::pair{8192, 0}, {8193, -1}}) {
        EXPECT_EQ(WriteNameAndValue(Open({}), std::string(length, 'n'), {}), expected);
        // Built by hand, because the writer refuses the longer name: length, name, and a zero
        // length for the value.
        Bytes stored(4 + length + 4);  // with an empty value
        std::memcpy(stored.data(), &length, 4);
        EXPECT_EQ(ReadProperty(Open(stored), m_Properties), expected);
    }
}

TEST_F(CaptureFile, DamagedHeadersFailOrEndAtARecordInsideTheFile) {
    const Bytes valid = Make();
    Mutator mutator(5);
    for (int round = 0; round < 500; ++round) {
        const Bytes bytes = mutator.mutate(valid);
        // Damage may make the read fail or turn the first word into another layout. Neither leaves
        // a header whose last frame could be checked.
        if (!ReadPrefix(bytes) || m_Header.m_FormatId != 101) continue;
        VVeskFrameHeader last;
        ASSERT_EQ(ReadFrameHeaderAt(m_File.Get(), m_Patched.m_LastFrameFileOffset, last), 0);
        // The last record must end inside the file, not just begin there.
        ASSERT_LE(m_Patched.m_LastFrameFileOffset + last.GetRecordSize(), bytes.size());
    }
}

TEST(TimecodeRecord, FollowsTheTimecodeThatTheRecorderIsLockedTo) {
    for (const auto& [frequency, standard] : {std::pair(ELtcFrequency24, ETimecodeStandard24),
                                              {ELtcFrequency23_97, ETimecodeStandard23_97},
                                              {ELtcFrequency29_97, ETimecodeStandard29_97}}) {
        for (const auto multiplier : {ELtcMultiplier1, ELtcMultiplier2, ELtcMultiplier2_5}) {
            VVeskFrameHeader header;
            header.m_TickFrequencyOrLtcFrequencyCode = frequency;
            header.m_FramePeriodInTicksOrLtcMultipler = multiplier;
            // Without a stated standard the result has to come from the LTC frequency. The
            // multiplier must not influence it.
            header.m_JamsyncTimecode.timecode_standard =
                VVeskFrameHeaderTimecode::kStandardNotGiven;
            EXPECT_EQ(header.GetTimecodeStandard(), standard) << multiplier;
        }
    }
}

TEST(TimecodeRecord, NamesAStandardOnlyForTimecodeRates) {
    const std::pair<const char*, int> cases[] = {{"23.97", 1}, {"24", 0},     {"25", 2},
                                                 {"29.97", 4}, {"30", 3},     {"60", -1},
                                                 {"", -1},     {"29.970", -1}};
    for (const auto& [rate, expected] : cases) {
        VVeskFrameHeader header;
        // No case expects 9, so a standard that was left unset is noticed.
        int standard = 9;
        // The rate text is compared as written: 29.97 names a standard, 29.970 does not.
        Fenra::VTimecodeData record{-3, -2, 51, 1, 2, 3, 4};
        record.LtcRateProperty = rate;
        record.ToFrameHeader(header, standard);
        EXPECT_EQ(standard, expected) << rate;
        EXPECT_EQ(TimecodeToString(header.GetTimecode(0, 2), false, true), "01:02:04:04+50");
    }
}

TEST(BurnIn, ReadsWhatWasDrawnAndNothingOutsideThePicture) {
    Bytes picture(1280 * 720 * 3);
    // With false as the last argument, even a black picture yields a number.
    EXPECT_EQ(FenraCharacterRecogniser(picture.data(), 3, 0, 0, false), 11111111);
    // The second number is drawn over the first, so drawing must also cover what was there before.
    for (const char* digits : {"00012345", "67890000"}) {
        // The last digit hangs two pixels over the picture's very end.
        ASSERT_TRUE(DrawBurnInDigits(picture.data(), picture.size(), 1154, 704, digits));
        int distance = -1;
        EXPECT_EQ(FenraCharacterRecogniser(picture.data(), 3, 1280, 720, 1154, 704, 8, 16, 16,
                                           distance, false),
                  std::stoi(digits));
        EXPECT_EQ(distance, 0);
    }
    const LogCapture log;
    // Eight digits of 16 pixels take 128. From 1154 they end at 1282, the two pixels of tolerance;
    // from 1155 they end at 1283 and are refused. Row 705 would need 721 rows, and INT_MAX would
    // overflow if the width were simply added.
    for (const auto& [x, y] : {std::pair{1155, 0}, {0, 705}, {-1, 0}, {INT_MAX, INT_MAX}}) {
        EXPECT_EQ(FenraCharacterRecogniser(picture.data(), 3, x, y, true), -1);
    }
    EXPECT_THAT(log.texts().at(0), HasSubstr("i_DigitWidth * i_Digits <= MaxX"));

    std::ranges::fill(picture, 200);
    EXPECT_EQ(FenraCharacterRecogniser(picture.data(), 3, 0, 0, true), -1);
    // With true the call also draws into the picture: its first byte becomes 128, while pixel (1,
    // 1) keeps its 200.
    EXPECT_THAT((Bytes{picture[0], picture[3 * 1281]}), testing::ElementsAre(128, 200));
}

TEST(BurnIn, ReadsOnlyClearDigitsOnAnyBackground) {
    Bytes drawn(1280 * 16 * 3);
    ASSERT_TRUE(DrawBurnInDigits(drawn.data(), drawn.size(), 0, 0, "13897640"));
    // The shade adds 0 to 15, well below a contrast of 60. At contrast 0 the shade is all that
    // remains, and no number may be read from it.
    for (const auto& [background, contrast, expected] :
         {std::tuple{0, 255, 13897640}, {0, 60, 13897640}, {180, 70, 13897640}, {0, 0, -1}}) {
        auto picture = ByteImage::packed(128, 16);
        for (int pixel = 0; pixel < 128 * 16; ++pixel) {
            const int x = pixel % 128, y = pixel / 128;
            const int shade = (x * 7 + y * 5) % 16;  // as coding noise or skin adds
            // The cap matters on the bright background, where 180 + 15 + 70 = 265 would wrap
            // around in a byte.
            picture(x, y) = static_cast<std::uint8_t>(
                std::min(background + shade + drawn[3 * (y * 1280 + x)] * contrast / 255, 255));
        }
        EXPECT_EQ(ReadBurnInCounter(picture, 0, 0), expected) << background;
    }
}

TEST(BurnIn, OldFirmwareStatesThePositionTooFarLeft) {
    VVeskProperties properties;
    const std::string counter = "hardware.fpga.framecount_burn_in.2";
    properties.SetProperty(counter + ".enabled", {"1"});
    properties.SetProperty(counter + ".pos.x", {"100"});
    properties.SetProperty(counter + ".pos.y", {"650"});
    int x = 0, y = 0;
    // Up to the first of these versions four pixels are added to the stated 100; from the second
    // on it is taken as it is.
    for (const auto& [version, expected] :
         {std::pair{"201210121351", 104}, {"201210121352", 100}}) {
        properties.SetProperty("system.bundle.version", {version});
        ASSERT_TRUE(GetFrameCountBurnInPosition(properties, 2, x, y));
        EXPECT_EQ(std::pair(x, y), std::pair(expected, 650));
    }
    EXPECT_FALSE(GetFrameCountBurnInPosition(properties, 1, x, y));
    // Only the text 1 has switched the counter on above; the word true does not.
    properties.SetValue(counter + ".enabled", "true");
    EXPECT_FALSE(GetFrameCountBurnInPosition(properties, 2, x, y));
}

}  // namespace
