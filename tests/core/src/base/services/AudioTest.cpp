/*
 * Checks that samples queued in the player reach ALSA's default device unchanged or scaled as set,
 * and what the player answers when they cannot. The fixture turns that device into a file, so a
 * test opens the player, queues audio, waits for the end, closes the player and compares the
 * file's bytes. One test puts a pipe in the file's place to keep the queue occupied.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "quarnel/base/AudioPlayer.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {
namespace {

/// Makes ALSA's default device write to the file `output`.
class AudioPlayerTest : public testing::Test {
protected:
    // The output path is built from the folder, so the folder must stay declared before it.
    AudioPlayerTest() {
        writeText(folder / "alsa.conf",
                  "pcm.default { type file slave.pcm { type null } file \"" + output + "\" }");
        ::setenv("ALSA_CONFIG_PATH", (folder / "alsa.conf").c_str(), true);
    }
    ~AudioPlayerTest() override { ::unsetenv("ALSA_CONFIG_PATH"); }

    AudioPlayer::PlayStatusEnum play(const Bytes& samples, unsigned int bits = 16) {
        Audio audio(Audio::ENCODING_PCM, 2, 48000, bits);
        audio.write(samples.data(), samples.size());
        return player.play(audio);
    }

    void awaitSilence() {
        while (player.isPlaying()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    const TemporaryDirectory folder;
    const std::string output = folder / "output";
    AudioPlayer player;
};

TEST(Audio, CopyReplacesFormatAndSamples) {
    Audio source(Audio::ENCODING_PCM, 1, 8000, 8, false), copy;
    Buffer bytes;
    bytes.write(std::string("abc"));
    EXPECT_TRUE(source.write(bytes));
    // Copying twice still gives three bytes, so a copy replaces what its target held, and copying
    // onto itself must keep them.
    EXPECT_TRUE(source.copy(copy));
    EXPECT_TRUE(source.copy(copy));
    EXPECT_TRUE(copy.copy(copy));
    EXPECT_EQ(bytes.getLength(), 0u);
    EXPECT_EQ(copy.getLength(), 3u);
    EXPECT_EQ(copy.getSampleRate(), 8000u);
}

TEST_F(AudioPlayerTest, AppliesVolumeAndBalanceAtEveryWidth) {
    // The left sample is heard at a quarter and the right one at half. With 16 bits, 0x4000
    // becomes 0x1000, and 0xC000 (-16384) becomes 0xE000 (-8192). Samples of 8 bits are centred on
    // 0x80, so 0xC0, which is 64 above, becomes 0x90, 16 above.
    const struct {
        unsigned int bits;
        const char *samples, *heard;
    } cases[] = {{8, "c040", "9060"},
                 {16, "0040 00c0", "001000e0"},
                 {24, "000040 0000c0", "0000100000e0"},
                 {32, "00000040 00000080", "00000010000000c0"}};
    EXPECT_FALSE(player.setBalance(0.75));
    EXPECT_FALSE(player.setVolume(1));
    for (const auto& [bits, samples, heard] : cases) {
        ASSERT_TRUE(player.open(1));
        ASSERT_EQ(play(fromHex(samples), bits), AudioPlayer::PLAY_STATUS_QUEUED);
        awaitSilence();
        player.close();
        EXPECT_EQ(toHex(readFile(output)), heard);
    }
}

TEST_F(AudioPlayerTest, FullVolumeIsExactAcrossSplitFrames) {
    const Bytes samples = randomBytes(100'000, 1);
    ASSERT_TRUE(player.open(3));
    ASSERT_EQ(play({}), AudioPlayer::PLAY_STATUS_QUEUED);
    EXPECT_TRUE(player.setVolume(1.5));
    // 5001 bytes are 1250 stereo frames of four bytes and one byte more, so the second piece must
    // complete a frame that the first began.
    play({samples.begin(), samples.begin() + 5001});
    play({samples.begin() + 5001, samples.end()});
    awaitSilence();
    player.close();
    EXPECT_TRUE(readFile(output) == samples);
}

TEST_F(AudioPlayerTest, ReportsWhyNothingIsQueued) {
    EXPECT_FALSE(player.open(0));
    EXPECT_EQ(play({}), AudioPlayer::PLAY_STATUS_NOT_OPEN);
    ASSERT_TRUE(player.open(2));
    EXPECT_EQ(play({}, 12), AudioPlayer::PLAY_STATUS_DEVICE_ERROR);

    // A pipe that nobody empties holds the first piece back, as a slow device would.
    ASSERT_EQ(::mkfifo(output.c_str(), 0600), 0);
    // Opening a pipe for both directions does not wait for a partner, and nonblocking reads let
    // the listener below notice its stop request.
    const int pipe = ::open(output.c_str(), O_RDWR | O_NONBLOCK);
    const Bytes piece(2'000'000);
    EXPECT_EQ(play(piece), AudioPlayer::PLAY_STATUS_QUEUED);
    EXPECT_EQ(play(piece), AudioPlayer::PLAY_STATUS_QUEUED);
    // The player was opened for two pieces, so the third is turned away.
    EXPECT_EQ(play(piece), AudioPlayer::PLAY_STATUS_BUSY);
    EXPECT_TRUE(player.isPlaying());
    {
        // Emptying the pipe lets the held-back output go on while the player closes. The thread is
        // stopped and joined at the end of this block, before the pipe is closed.
        const std::jthread listener([pipe](std::stop_token stop) {
            char block[4096];
            while (!stop.stop_requested()) std::ignore = ::read(pipe, block, sizeof block);
        });
        player.close();
    }
    ::close(pipe);
    EXPECT_FALSE(player.isPlaying());
}

}  // namespace
}  // namespace quarnel::test
