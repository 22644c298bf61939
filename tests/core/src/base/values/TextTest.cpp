/*
 * Compares digests and text conversions with Python's results and with fixed values, then probes
 * the edges of angle conversion, string helpers and logging. The digest test feeds the same random
 * bytes to a Python script and to the code here, and reads the script's answers back token by
 * token. Buffers carry a read position: the conversions to text leave it alone, while a checksum
 * consumes what it reads. The logger's stream, writer and verbosity are shared by the whole
 * process, so a test that sets them has to put them back before its local objects die.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/CRCGenerator.h"
#include "quarnel/base/ConversionUtilities.h"
#include "quarnel/base/Logger.h"
#include "quarnel/base/MD5Generator.h"
#include "quarnel/base/StringUtilities.h"
#include "tests/support/Files.h"
#include "tests/support/Process.h"

namespace quarnel {
namespace {

using namespace test;
using Convert = ConversionUtilities;

// The generator of zlib's CRC-32, highest power first. The two true flags passed with it below
// select the reflected bit order that zlib uses.
constexpr unsigned int kPolynomial = 0x04C11DB7;

TEST(Digests, EqualPythonsAtEveryLength) {
    const Bytes data = randomBytes(200, 1);
    // Each length yields four tokens without spaces, so >> can split them. encodebytes() breaks
    // lines after 57 input bytes, hence "|" in place of the line breaks. Lengths start at 1
    // because an empty base64 token would shift all later reads.
    const char* script = R"(
import base64, hashlib, sys, zlib
data = sys.stdin.buffer.read()
for length in range(1, len(data) + 1):
    part = data[:length]
    lines = b"|".join(base64.encodebytes(part).split()).decode()
    print(hashlib.md5(part).hexdigest(), zlib.crc32(part), lines, part.hex().upper())
)";
    std::istringstream expected(
        run({python(), "-c", script}, std::string(data.begin(), data.end())));
    CRCGenerator crc;
    ASSERT_TRUE(crc.initialize(kPolynomial, true, true));
    for (unsigned int length = 1; length <= data.size(); ++length) {
        const Bytes part(data.begin(), data.begin() + length);
        std::string md5, base64, hexadecimal, found;
        unsigned int checksum = 0;
        ASSERT_TRUE(expected >> md5 >> checksum >> base64 >> hexadecimal);

        MD5Generator().generate(std::string(part.begin(), part.end()), found);
        EXPECT_EQ(found, md5);
        Bytes decoded;
        // The text still contains the "|" separators from 58 bytes on, so decoding has to skip
        // them.
        EXPECT_TRUE(Convert::convertBase64ToBinary(decoded, base64));
        EXPECT_EQ(decoded, part);

        Buffer buffer(23);
        EXPECT_TRUE(Convert::convertHexadecimalToBinary(buffer, hexadecimal));
        // Replaces the digest that found still holds; appending to it would break the comparison.
        EXPECT_TRUE(Convert::convertBinaryToBase64(found, buffer, "|"));
        EXPECT_EQ(found, base64);
        EXPECT_TRUE(Convert::convertBinaryToHexadecimal(found, buffer));
        EXPECT_EQ(found, hexadecimal);
        // Asks for 1000 bytes though at most 200 are there, so generation must stop at the end of
        // the buffer. The reset below rewinds it for the static variant, which takes the
        // polynomial with each call.
        EXPECT_EQ(crc.generate(buffer, 1000, ~0u, ~0u), checksum);
        EXPECT_EQ(buffer.getLength(), 0u);
        buffer.reset();
        EXPECT_EQ(CRCGenerator::generate(buffer, length, ~0u, ~0u, kPolynomial, true, true),
                  checksum);
    }
}

TEST(Digests, PublishedCheckValues) {
    const unsigned char digits[] = "123456789";
    CRCGenerator crc;
    // Without initialize() a generator answers 0, whatever the data.
    EXPECT_EQ(crc.generate(digits, 9, ~0u, 0), 0u);
    crc.initialize(0x1EDC6F41, true, true);
    EXPECT_EQ(crc.generate(digits, 9, ~0u, ~0u), 0xE3069283u);
    crc.initialize(kPolynomial, false, false);
    // The same polynomial as zlib's, but unreflected and without the final inversion, so a mix-up
    // of flags or XOR values shows.
    EXPECT_EQ(crc.generate(digits, 9, ~0u, 0), 0x0376E6E7u);
    EXPECT_EQ(CRCGenerator::generate(digits, 9, ~0u, 0, kPolynomial, false, false), 0x0376E6E7u);
    MD5Generator::Hash hash;
    MD5Generator().generate("", hash);
    EXPECT_EQ(hash.text, "d41d8cd98f00b204e9800998ecf8427e");
}

TEST(ConversionUtilities, OddAndBrokenText) {
    Buffer buffer;
    // Each conversion appends to the same buffer. Three digits get a leading zero and become 0A
    // BC; "12g4" fails at the g but leaves its 12 behind; "/w==" is FF, the byte before it is
    // skipped, and "A===QQ" adds nothing.
    EXPECT_TRUE(Convert::convertHexadecimalToBinary(buffer, "0xAbC"));
    EXPECT_FALSE(Convert::convertHexadecimalToBinary(buffer, "12g4"));
    EXPECT_TRUE(Convert::convertBase64ToBinary(buffer, "\xFF/w==A===QQ"));
    std::string text;
    Convert::convertBinaryToHexadecimal(text, buffer);
    EXPECT_EQ(text, "0ABC12FF");
    EXPECT_EQ(Convert::toInt(" -12px"), -12);
    EXPECT_EQ(Convert::toInt("px"), 0);
    // The negative number wraps around, as it does with strtoul().
    EXPECT_EQ(Convert::toUnsignedInt("-1"), ~0u);
}

TEST(ConversionUtilities, Angles) {
    // Angles wrap at a full turn, so 7 and 7 - 2 * pi, about 0.717, must give the same byte.
    EXPECT_EQ(Convert::convertRadiansToBAMS8(7), Convert::convertRadiansToBAMS8(7 - Math::TWO_PI));
    // A turn has 256 steps, so pi is step 128, which a signed byte can hold only as -128.
    EXPECT_EQ(Convert::convertRadiansToBAMS8(Math::PI), char(-128));
    EXPECT_EQ(Convert::convertRadiansToUBAMS8(-Math::HALF_PI), 192);
    EXPECT_EQ(Convert::convertRadiansToUBAMS16(-Math::HALF_PI), 0xC000);
    EXPECT_EQ(Convert::convertRadiansToUBAMS32(-Math::HALF_PI), 0xC0000000u);
    EXPECT_EQ(Convert::convertRadiansToBAMS32(INFINITY), 0);
    // The argument's type picks the range: the same bits mean pi as an unsigned byte and -pi as a
    // char. The 32-bit unsigned value below comes back in the signed range.
    EXPECT_EQ(Convert::convertBAMSToRadians(std::uint8_t{128}), Math::PI);
    EXPECT_EQ(Convert::convertBAMSToRadians(char(-128)), -Math::PI);
    EXPECT_DOUBLE_EQ(Convert::convertBAMSToRadians(0xC0000000u), -Math::HALF_PI);
    // The letter carries the sign, since zero degrees can't show one.
    EXPECT_EQ(Convert::convertDecimalDegreesToLatitudeString(-0.5), "0-30-0.000  S");
    EXPECT_EQ(Convert::convertDecimalDegreesToLongitudeString(112.5125), "112-30-45.000  E");
    // 1.15 lies just below its decimal value in binary, so cutting off would give 8 minutes and
    // nearly 60 seconds. Rounding has to carry into the minutes.
    EXPECT_EQ(Convert::convertDecimalDegreesToLatitudeString(1.15), "1-9-0.000  N");
    for (const double angle : {-12.5125, -0.1278, -0.0025, 0.5}) {
        int degrees = 0, minutes = 0;
        double seconds = 0;
        Convert::convertDecimalDegreesToDegreesMinutesSeconds(angle, degrees, minutes, seconds);
        EXPECT_NEAR(
            Convert::convertDegreesMinutesSecondsToDecimalDegrees(degrees, minutes, seconds),
            angle > -1 ? std::abs(angle) : angle, 1e-12);
    }
    EXPECT_DOUBLE_EQ(Convert::convertDegreesMinutesSecondsToDecimalDegrees(-12, 30, 45), -12.5125);
    unsigned int exponent = 0;
    EXPECT_EQ(Math::getPowerOfTwo(1000, exponent), 1024u);
    // A value with no answer gives 0 and leaves the exponent of the previous call, 10, untouched.
    EXPECT_EQ(Math::getPowerOfTwo(2049, exponent), 0u);
    EXPECT_EQ(exponent, 10u);
}

TEST(StringUtilities, EdgesOfText) {
    using Strings = StringUtilities;
    EXPECT_EQ(Strings::trim("\t a b \r\n"), "a b");
    EXPECT_EQ(Strings::trim("xx", "x"), "");
    // The backquote and the brace are the ASCII neighbours of a and z, and the last byte lies
    // outside ASCII; all three must stay.
    EXPECT_EQ(Strings::toUppercase("`az{\xE9"), "`AZ{\xE9");
    // Separators at the ends and side by side yield empty parts: "", "a", "", "b" and "".
    EXPECT_EQ(Strings::join(Strings::split("::a::::b::", "::"), "|"), "|a||b|");
    EXPECT_TRUE(Strings::split("", ",").empty());
    EXPECT_EQ(Strings::narrow(L"a\u263A", '?'), "a?");
    std::string text = "ab";
    // The number is the length to reach and not the count of characters to add: "ab" becomes
    // "ab>", then "<<ab>", and a target of 1 cuts nothing off.
    Strings::append(text, 3, '>');
    Strings::prepend(text, 5, '<');
    Strings::append(text, 1, '!');
    EXPECT_EQ(text, "<<ab>");
    // Needs Perl-style syntax, with an inline flag and a lookbehind. The pattern must cover the
    // whole text, which is why "b" alone fails on "abc".
    EXPECT_TRUE(Strings::matchesRegEx("aBc", "(?i)a(?<=a)b."));
    EXPECT_FALSE(Strings::matchesRegEx("abc", "b"));
    EXPECT_THROW(Strings::matchesRegEx("abc", "("), std::runtime_error);
}

TEST(Logger, FiltersByLevelAndPrefersTheWriter) {
    struct : LogWriter {
        void write(const std::string& name, const std::string& method, const std::string& message,
                   unsigned int level) override {
            write(name + method + message, level);
        }
        void write(const std::string& message, unsigned int level) override {
            seen += message + std::to_string(level);
        }
        std::string seen;
    } writer;
    std::ostringstream stream;
    Logger::setStream(&stream);
    // Verbosity starts at 0, and a message passes only if its level is no higher than that.
    Logger::log("hidden", 1);
    Logger::log("Class", "method", "shown");
    Logger::setWriter(&writer);
    Logger::setVerbosityLevel(1);
    Logger::log("a", "b", "c", 1);
    Logger::log("hidden", 2);
    Logger::setVerbosityLevel(0);
    Logger::setWriter(nullptr);
    Logger::setStream(nullptr);
    // The first 24 characters are left out of the comparison. The rest must match to the end,
    // which also proves that nothing reached the stream once the writer was set.
    EXPECT_EQ(stream.str().substr(24), ": Class::method() - shown\n");
    EXPECT_EQ(writer.seen, "abc1");
}

TEST(Logger, AStreamMayRemoveItself) {
    struct : std::stringbuf {
        int sync() override {
            // Runs when log() flushes, so the logger is re-entered halfway through a message. It
            // must neither deadlock on a lock of its own nor use the stream pointer afterwards as
            // if it were still set.
            Logger::setStream(nullptr);
            return 0;
        }
    } buffer;
    std::ostream stream(&buffer);
    Logger::setStream(&stream);
    Logger::log("last");
    EXPECT_EQ(Logger::getStream(), nullptr);
}

}  // namespace
}  // namespace quarnel
