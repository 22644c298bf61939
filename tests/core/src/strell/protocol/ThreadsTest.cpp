// The queue, and the classes of the protocol that run threads of their own.

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>

#include "core/src/strell/protocol/CommandIntake.h"
#include "quarnel/base/FileUtilities.h"
#include "quarnel/base/SlicedFile.h"
#include "quarnel/strell/protocol/ImportDeliveryThread.h"
#include "quarnel/strell/protocol/MediaBuffer.h"
#include "tests/support/Files.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::strell {
namespace {

using namespace std::chrono_literals;
using namespace test;

TEST(ThreadMessageQueue, KeepsOrderWithinItsBound) {
    ThreadMessageQueue<int> queue(2);
    int first = 0, second = 0, third = 0;
    EXPECT_TRUE(queue.push(&first));
    EXPECT_TRUE(queue.push(&second));
    EXPECT_FALSE(queue.push(&third));
    ThreadMessageQueue<int>::Element element = queue.pop();
    EXPECT_EQ(element.message.get(), &first);
    EXPECT_EQ(element.senderThreadID, Thread::getCurrentThreadID());

    queue.close();
    // One place is free again by now, so it is the closing that refuses this push. What was queued
    // before can still be taken, and after that pop() returns an empty message instead of waiting.
    EXPECT_FALSE(queue.push(&third));
    EXPECT_TRUE(queue.tryPop(element));
    EXPECT_FALSE(queue.pop().message);
}

TEST(CommandHandler, FailsWhatItLeavesPendingAndIsNotHeldUpByASlowCommand) {
    struct Slow : CommandHandler {
        // False only for command 5, the one that receiveCommand() holds up.
        bool block(unsigned int id) override { return id != 5; }
        void receiveCommand(Command& command) override {
            // A promise gives out its future once, so only one command with ID 5 may be submitted
            // to this handler.
            if (command.getID() == 5) release.get_future().wait();
        }
        std::promise<void> release;
    } handler;
    ThreadMessageQueue<Command> answered;
    Reply slowReply(nullptr), quickReply(nullptr);
    Command slow(5, 0, &slowReply, nullptr), quick(6, 0, &quickReply, nullptr);
    CommandIntake::submit(handler, slow, answered);
    CommandIntake::submit(handler, quick, answered);
    // Command 5 cannot finish before this, so the release has to come ahead of drain().
    handler.release.set_value();
    CommandIntake::drain(handler);

    // The quick command was submitted second but is answered first. Neither got a status from
    // receiveCommand(), which is why both replies end as FAILED.
    for (const Command* command : {&quick, &slow}) {
        EXPECT_EQ(answered.pop().message.get(), command);
        EXPECT_EQ(command->getReply()->getReturnStatus(), Reply::FAILED);
    }
}

class LiveBuffer : public testing::Test {
protected:
    /// Gives the texts that the test feeds it; an empty one ends it.
    struct Feed : MediaSource {
        Feed() : MediaSource(0, true, false) {}
        bool open() override { return true; }
        bool setDirection(DirectionEnum, bool, int) override { return false; }
        // Waits up to 5 ms for a text. No text gives SUCCESS with a count of 0, meaning nothing
        // yet, while an empty text gives END_OF_MEDIA. The room in `data` is not checked, so tests
        // must feed short texts.
        StatusEnum acquire(unsigned char* data, unsigned int, unsigned int& count, bool) override {
            ThreadMessageQueue<std::string>::Element next;
            count = 0;
            if (!texts.tryPop(next, 5ms)) return SUCCESS;
            count = std::ranges::copy(*next.message, data).out - data;
            return count == 0 ? END_OF_MEDIA : SUCCESS;
        }
        ThreadMessageQueue<std::string> texts;
    };

    // Returns once the buffer has taken the text, or has stopped. The target offset is worked out
    // before the push, because the buffer's thread may move the end as soon as the text is queued.
    // An empty text adds nothing to wait for, so there only the stop counts.
    void feed(const std::string& text) {
        const unsigned long long end = buffer.getEndOffset() + text.size();
        source.texts.push(std::make_shared<std::string>(text));
        while (buffer.isActive() && (text.empty() || buffer.getEndOffset() < end)) Thread::sleep(1);
    }
    // A negative length reads backwards from the reader's position. The array limits a read to 100
    // bytes either way.
    std::string read(int length) {
        unsigned char data[100];
        const int count = buffer.read(data, length, reader);
        return count < 0 ? "failed" : std::string(data, data + count);
    }

    // Members are destroyed in reverse order: the buffer goes before the source it calls and the
    // folder that holds its files.
    TemporaryDirectory folder;
    Feed source;
    MediaBuffer buffer;
    unsigned int reader = 0;
};

TEST_F(LiveBuffer, IsReadAcrossSlicesAndLeavesASlicedFile) {
    // The slices must outlive stop(), because the test opens them as a SlicedFile afterwards.
    buffer.setDeleteFilesOnStop(false);
    ASSERT_TRUE(buffer.start(folder / "all.xml", "one", &source));
    ASSERT_TRUE(buffer.open(reader));
    EXPECT_EQ(read(10), "");
    feed("abcd");
    EXPECT_FALSE(buffer.newSlice("one"));
    ASSERT_TRUE(buffer.newSlice("two"));
    feed("efgh");
    feed("");

    // The reader goes to 6, back to 2, and then to 0, where only two of the four bytes asked for
    // remain. Seeking to -1 or to 9 is refused, as the media spans 0 to 8; three before the end is
    // 5, which leaves "fgh".
    EXPECT_EQ(read(6), "abcdef");
    EXPECT_EQ(read(-4), "cdef");
    EXPECT_EQ(read(-4), "ab");
    EXPECT_FALSE(buffer.seek(-1, MediaBuffer::CURRENT, reader));
    EXPECT_FALSE(buffer.seek(9, reader));
    ASSERT_TRUE(buffer.seek(-3, MediaBuffer::END, reader));
    EXPECT_EQ(read(10), "fgh");
    EXPECT_EQ(read(10), "");

    buffer.stop();
    SlicedFile file;
    ASSERT_TRUE(file.open(folder / "all.xml", SlicedFile::READ));
    EXPECT_EQ(file.getLength(), 8U);
}

TEST_F(LiveBuffer, MovesAReaderOffTheSliceThatTheRingDrops) {
    ASSERT_TRUE(buffer.start(folder / "ring", "", ".dat", 1, 1, &source));
    ASSERT_TRUE(buffer.open(reader));
    EXPECT_FALSE(buffer.newSlice("named"));
    for (const char* slice : {"aa", "bbb", "cccc"}) {
        // Waits just over a second before each text, so that the texts land in slices of their
        // own.
        Thread::sleep(1001);
        feed(slice);
    }
    EXPECT_FALSE(FileUtilities::fileExists(folder / "ring/slice-0.dat"));
    EXPECT_EQ(readText(folder / "ring/slice-1.dat"), "bbb");
    EXPECT_EQ(buffer.getStartOffset(), 9U);
    // The reader has read nothing and stood at 0. It is moved over "aa" and "bbb", 2 + 3 = 5
    // bytes, and so goes on with "cccc", although the start offset is already at 9.
    EXPECT_EQ(buffer.getOffsetAdjustment(reader), 5U);
    EXPECT_EQ(read(10), "cccc");
    buffer.stop();
    EXPECT_FALSE(FileUtilities::directoryExists(folder / "ring"));
}

TEST_F(LiveBuffer, StopsAndTellsItsReadersWhenAWriteFails) {
    // Writing to /dev/full fails as on a full disk. The link has to exist before newSlice() opens
    // a slice of that name.
    ASSERT_EQ(symlink("/dev/full", (folder / "full").c_str()), 0);
    ASSERT_TRUE(buffer.start(folder / "all.xml", "one", &source));
    ASSERT_TRUE(buffer.open(reader));
    feed("kept");
    ASSERT_TRUE(buffer.newSlice("full"));
    feed("lost");
    EXPECT_FALSE(buffer.isActive());
    // Bytes stored before the failure are still delivered; only the read after them reports it.
    EXPECT_EQ(read(10), "kept");
    EXPECT_EQ(read(10), "failed");
}

TEST(ImportDeliveryThread, SendsItsFileToTheServerAlone) {
    const TemporaryDirectory folder;
    const Bytes media = randomBytes(3 * ImportDeliveryThread::BUFFER_LENGTH, 1);
    writeFile(folder / "media", media);
    ImportDeliveryThread sender;
    sender.setEndpoints("127.0.0.1", "127.0.0.2");
    unsigned long long length = 0;
    std::string error;
    ASSERT_TRUE(sender.start(folder / "media", false, 0, length, error)) << error;
    EXPECT_EQ(length, media.size());
    EXPECT_FALSE(sender.start(folder / "media", false, 0, length, error));
    EXPECT_EQ(error, "A remote import is already active.");
    ASSERT_TRUE(sender.startMediaDelivery());

    const auto fetchFrom = [&](const char* address) {
        Socket socket;
        EXPECT_TRUE(socket.create(Socket::TYPE_TCP));
        // The sender sees this address as the client's, which lets one machine play both the
        // server and a stranger. Port 0 lets the system choose a free one.
        EXPECT_TRUE(socket.bind(address, 0));
        EXPECT_TRUE(socket.connect("127.0.0.1", sender.getPort()));
        Bytes all;
        unsigned char block[4096];
        for (int count = 0; (count = socket.receive(block, sizeof block)) > 0;) {
            all.insert(all.end(), block, block + count);
        }
        return all;
    };
    // The stranger can connect but gets no bytes. It comes first to show that its visit does not
    // use up the delivery meant for 127.0.0.2.
    EXPECT_EQ(fetchFrom("127.0.0.3"), Bytes());
    EXPECT_EQ(fetchFrom("127.0.0.2"), media);
    EXPECT_FALSE(sender.startMediaDelivery());
}

}  // namespace
}  // namespace quarnel::strell
