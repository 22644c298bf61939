/*
 * Checks the buffer, which keeps its bytes in blocks, against a flat string that goes through the
 * same operations, and then checks its serial form. The helpers append and contents move plain
 * bytes, while serialForm and parse go through the serializers. Reading and seeking only move an
 * offset: bytes already read remain until clearReadBytes, so contents returns those as well. The
 * later tests give the deserializers damaged, cut-off or exaggerated input and watch what they
 * store and ask for.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <set>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/FileDeserializer.h"
#include "quarnel/base/FileSerializer.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel {
namespace {

using namespace test;

void append(Buffer& buffer, const Bytes& bytes) {
    buffer.write(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

Bytes contents(const Buffer& buffer) {
    // Offset plus unread length is everything still held. The copy does not move the read
    // position, so this can be called between the steps of a test.
    Bytes bytes(buffer.getReadOffset() + buffer.getLength());
    EXPECT_TRUE(bytes.empty() || buffer.copy(bytes.data()));
    return bytes;
}

Bytes serialForm(const Serial& object) {
    Buffer wire;
    EXPECT_TRUE(BufferSerializer(&wire).serialize(object));
    return contents(wire);
}

template <class T>
bool parse(T& object, const Bytes& form) {
    Buffer wire;
    append(wire, form);
    return BufferDeserializer(&wire).deserialize(object);
}

/// What a buffer must behave like.
struct Model {
    std::string bytes;
    // Must not exceed bytes.size(), or substr would throw. The operations below keep to this.
    std::size_t read = 0;
};

void applyRandomOperation(Buffer& buffer, Model& model, Mutator& random) {
    const auto count = static_cast<unsigned int>(random.below(40));
    // The count serves as both length and seed.
    const Bytes fresh = randomBytes(count, count);
    const std::string text(fresh.begin(), fresh.end());
    // What a read of count bytes has to return: substr cuts it off at the end, just as the buffer
    // must.
    const std::string unread = model.bytes.substr(model.read, count);
    std::string taken;
    // Blocks of 3 differ from the lengths under test, so a transfer crosses block borders at
    // different places on the two sides.
    Buffer other(3);
    switch (random.below(9)) {
        case 0:
            append(buffer, fresh);
            model.bytes += text;
            break;
        case 1:
            EXPECT_EQ(buffer.write(text), int(count));
            model.bytes += text;
            break;
        case 2:
            EXPECT_EQ(buffer.read(taken, count), int(unread.size()));
            EXPECT_EQ(taken, unread);
            model.read += unread.size();
            break;
        case 3:
            // Writing from another buffer consumes the source, so the model's read position moves
            // although buffer is only an argument.
            EXPECT_EQ(other.write(buffer, count), int(unread.size()));
            other.peek(taken, UINT32_MAX);
            EXPECT_EQ(taken, unread);
            model.read += unread.size();
            break;
        case 4:
            // Counts from the start of the bytes held. The position just after the last byte is
            // allowed; anything beyond is refused and moves nothing.
            EXPECT_EQ(buffer.seek(count), count <= model.bytes.size());
            if (count <= model.bytes.size()) model.read = count;
            break;
        case 5:
            // With false the count goes backwards from the current position: at 10, going back 12
            // is refused and the position stays 10.
            EXPECT_EQ(buffer.seek(count, false), count <= model.read);
            if (count <= model.read) model.read -= count;
            break;
        case 6:
            buffer.clearReadBytes();
            // The read offset returns to 0 along with the dropped bytes.
            model = {model.bytes.substr(model.read)};
            break;
        // The buffer is replaced by its own serial form, and the model stays as it is: contents
        // and read offset must both survive.
        case 7: EXPECT_TRUE(parse(buffer, serialForm(buffer))); break;
        default:
            // Clears for counts 0 to 3 only, about one time in ten, so that the buffer can grow
            // over many blocks in between.
            if (count > 3) break;
            buffer.clear();
            model = {};
    }
}

TEST(Buffer, BehavesLikeAFlatArray) {
    Mutator random(1);
    for (const unsigned int blockLength : {1, 4, 7, 256}) {
        Buffer buffer(blockLength);
        Model model;
        // Stops at the first difference, since later steps would only repeat it.
        for (int step = 0; step < 3000 && !HasFailure(); ++step) {
            applyRandomOperation(buffer, model, random);
            EXPECT_EQ(buffer.getReadOffset(), model.read);
            EXPECT_EQ(contents(buffer), Bytes(model.bytes.begin(), model.bytes.end()));
        }
    }
}

TEST(Buffer, CopiesIntoItselfAndRefusesWrappingSeeks) {
    Buffer buffer(2);
    buffer.write("abc");
    // Appends the buffer to itself, so the source grows while it is being read. Blocks of 2 make
    // the copy start inside a half-filled block.
    EXPECT_TRUE(buffer.copy(buffer));
    EXPECT_EQ(toHex(contents(buffer)), "616263616263");
    EXPECT_TRUE(buffer.seek(2));
    // In 32 bits, 2 + 4294967295 wraps to 1, which would look like a valid position.
    EXPECT_FALSE(buffer.seek(UINT32_MAX, true));
    EXPECT_FALSE(buffer.clear(0));
    // Six bytes less the two passed over: neither refused call has changed anything.
    EXPECT_EQ(buffer.getLength(), 4u);
}

TEST(Buffer, SteadyUseKeepsItsBlocks) {
    Buffer buffer(64);
    Bytes data(1000);
    std::set<const unsigned char*> addresses;
    std::vector<Bytes> rivals;  // These would take over any block that was freed.
    for (int round = 0; round < 200; ++round) {
        append(buffer, data);
        // Advances one byte at a time, so the set gathers the address of each byte used and not
        // just of each block.
        for (; buffer.getLength() > 0; buffer.seek(1, true)) {
            addresses.insert(buffer.peekContiguous().data());
        }
        buffer.clearReadBytes();
        rivals.emplace_back(64);
    }
    // Allows the 1000 bytes of one round and three spare blocks, 1192 addresses. Taking new blocks
    // each round would soon pass that.
    EXPECT_LE(addresses.size(), data.size() + 3 * 64);
}

TEST(Buffer, SerialFormKeepsTheGeometryAndHidesUnusedBytes) {
    Buffer buffer(4);
    append(buffer, fromHex("a0a1a2a3"));
    // Six numbers come first: block length, begin offset, read offset, read block, write offset in
    // the last block, and number of blocks. Then the blocks follow in full.
    EXPECT_EQ(serialForm(buffer),
              fromHex("00000004 00000000 00000000 00000000 00000004 00000001 a0a1a2a3"));
    buffer.clear();
    buffer.write("abcd");
    // The second block holds no data yet and is written as zeros, so leftovers in memory do not
    // get out.
    EXPECT_EQ(serialForm(buffer),
              fromHex("00000004 00000000 00000000 00000000 00000000 00000002 61626364 00000000"));
    buffer.write("ef");
    buffer.seek(1);
    buffer.clearReadBytes();
    buffer.seek(4);
    // After the clearing, b to f remain and begin at offset 1. Seeking to 4 reaches f, which is
    // block 1, offset 1. Writing goes on at offset 2 of that block. The dropped a and the two
    // unused bytes appear as zeros.
    EXPECT_EQ(serialForm(buffer),
              fromHex("00000004 00000001 00000001 00000001 00000002 00000002 00626364 65660000"));
}

TEST(Buffer, UnsoundFormsLeaveItEmpty) {
    // Each form breaks one rule among the six numbers, except the last, which promises three
    // blocks of 2 bytes and brings only 4 bytes.
    for (const char* form : {
             "00000000 00000000 00000000 00000000 00000000 00000001",       // no block length
             "00000002 00000000 00000000 00000000 00000000 00000000",       // no block
             "00000002 00000000 00000000 00000001 00000002 00000001 0102",  // read block missing
             "00000002 00000000 00000000 00000000 00000003 00000001 0102",  // write beyond it
             "00000002 00000002 00000001 00000000 00000002 00000001 0102",  // read before begin
             "00000002 00000000 00000002 00000000 00000001 00000001 0102",  // read after write
             "00000002 00000000 00000000 00000000 00000001 00000003 01020304",  // cut off
         }) {
        // Starts with contents and a block length of its own: a failed parse must drop the first,
        // keep the second and leave a buffer that can be written to.
        Buffer buffer(5);
        buffer.write("old contents");
        EXPECT_FALSE(parse(buffer, fromHex(form))) << form;
        EXPECT_TRUE(contents(buffer).empty());
        EXPECT_EQ(buffer.getBlockLength(), 5u);
        EXPECT_EQ(buffer.write("usable again"), 12);
    }
}

TEST(Buffer, RegroupsAFormOfManyTinyBlocks) {
    // With length 1, each of the 20,000 bytes has a block to itself. The receiver must not take
    // over that layout, but use its default length.
    for (const unsigned int blockLength : {1, 7}) {
        Buffer original(blockLength);
        append(original, randomBytes(20'000, 1));
        // Ten bytes are one block of 7 and 3 more, so the begin offset is not zero in that case.
        // The later seek counts from the new beginning.
        original.seek(10);
        original.clearReadBytes();
        original.seek(999);

        Buffer wire, received;
        BufferSerializer(&wire).serialize(original);
        ASSERT_TRUE(BufferDeserializer(&wire).deserialize(received));
        EXPECT_EQ(wire.getLength(), 0u);
        EXPECT_EQ(received.getBlockLength(), Buffer::DEFAULT_BLOCK_LENGTH);
        EXPECT_EQ(contents(received), contents(original));
        EXPECT_EQ(received.getReadOffset(), 999u);
    }
}

TEST(Buffer, SurvivesDamagedForms) {
    Buffer original(8);
    append(original, randomBytes(50, 1));
    original.seek(20);
    const Bytes valid = serialForm(original);
    Mutator mutator(2);
    for (int round = 0; round < 3000; ++round) {
        const Bytes damaged = mutator.mutate(valid);
        Buffer buffer;
        // The result does not matter, as some damage still leaves a valid form. The buffer just
        // must not hold more bytes than it was sent.
        parse(buffer, damaged);
        EXPECT_LE(contents(buffer).size(), damaged.size());
    }
}

/// Yields one byte a call, and notes the most that was ever asked for.
struct Trickle : Deserializer {
    explicit Trickle(std::string_view hex) : bytes(fromHex(hex)) {}

    int read(unsigned char* data, unsigned int length) override {
        // Noted before the end is checked, so a request that finds nothing counts too.
        largestRequest = std::max(largestRequest, length);
        // One byte a call forces the caller to loop until a value is complete. The length is taken
        // to be at least 1.
        if (next == bytes.size()) return -1;
        *data = bytes[next++];
        return 1;
    }

    Bytes bytes;
    std::size_t next = 0;
    unsigned int largestRequest = 0;
};

TEST(Deserializer, AFalseLengthClaimsLittleMemory) {
    std::string text;
    // A sound string of 2 bytes, then one that claims 4,294,967,280 bytes and has one.
    Trickle strings("00000002 6162 fffffff0 63");
    EXPECT_TRUE(strings.deserialize(text));
    EXPECT_FALSE(strings.deserialize(text));
    // The failed read has not touched the earlier value.
    EXPECT_EQ(text, "ab");
    EXPECT_LE(strings.largestRequest, 65'536u);

    Buffer buffer;
    // Here the false number is the block length, with one block announced and a single byte of it
    // present.
    Trickle blocks("fffffff0 00000000 00000000 00000000 00000000 00000001 00");
    EXPECT_FALSE(blocks.deserialize(buffer));
    EXPECT_LE(blocks.largestRequest, 65'536u);
}

TEST(Deserializer, APartialValueStaysInTheBuffer) {
    Buffer wire;
    wire.write("abc");
    int value = 0;
    EXPECT_FALSE(BufferDeserializer(&wire).deserialize(value));
    // An int takes four bytes. The three present are not consumed, so the read can be repeated
    // when more have arrived.
    EXPECT_EQ(wire.getLength(), 3u);
}

TEST(FileSerializer, ReportsTheEndOfAFileAndAFullDisk) {
    const TemporaryDirectory folder;
    const std::string text(200'000, 'x');
    {
        // The inner scope closes the file, so the bytes are on disk before it is opened for
        // reading.
        std::ofstream file(folder / "record");
        EXPECT_TRUE(FileSerializer(&file).serializeAll(text, short{1}));
    }
    std::ifstream file(folder / "record");
    std::string found;
    int tooLong = 0;
    // The file ends with the two bytes of a short where an int needs four. The string before it
    // has been read completely and is kept.
    EXPECT_FALSE(FileDeserializer(&file).deserializeAll(found, tooLong));
    EXPECT_EQ(found, text);

    // On Linux this device opens normally and refuses each write for lack of space, so the failure
    // has to be noticed while writing.
    std::ofstream full("/dev/full");
    EXPECT_FALSE(FileSerializer(&full).serialize(text));
}

}  // namespace
}  // namespace quarnel
