/*
 * Checks that session descriptions survive reading and writing. One test compares typed values
 * with a known text, one feeds lines in disorder, and one uses randomly damaged text. In each case
 * the written form is the measure: it must follow the standard order and stay the same when read
 * again.
 */
#include <gmock/gmock.h>

#include "quarnel/protocols/sdp/SessionDescription.h"
#include "tests/support/Mutator.h"

namespace quarnel::protocols::sdp {
namespace {

using testing::ElementsAre;

// After the examples of RFC 4566 section 5.
const std::string kExample =
    "v=0\r\no=jdoe 2890844526 2890842807 IN IP4 10.47.16.5\r\ns=Seminar\r\n"
    "c=IN IP4 224.2.17.12/127\r\nb=CT:128\r\nt=2873397496 2873404696\r\nr=7d 1h 0 25h\r\n"
    "z=2882844526 -3600 2898848070 0\r\na=recvonly\r\nm=audio 49170 RTP/AVP 0 8\r\n"
    "m=video 51372 RTP/AVP 99\r\ni=Camera\r\na=rtpmap:99 H264/90000\r\n";

TEST(SessionDescription, ReadsTypedValuesAndWritesTheSameText) {
    SessionDescription session;
    ASSERT_TRUE(session.read(kExample));

    std::string network, type, address, rest;
    ASSERT_TRUE(session.getConnectionData(network, type, address, rest));
    EXPECT_EQ(address, "224.2.17.12/127");
    std::list<std::uint64_t> times;
    std::list<std::int64_t> offsets;
    ASSERT_TRUE(session.getTimezoneAdjustments(times, offsets));
    EXPECT_THAT(offsets, ElementsAre(-3600, 0));

    std::vector<TimeDescription> schedule;
    std::list<std::vector<std::uint64_t>> repeats;
    ASSERT_TRUE(session.getTimeDescriptions(schedule));
    ASSERT_TRUE(schedule[0].getRepeatTimes(repeats));
    // Units are turned into seconds: 7d is 7 × 86400 = 604800, 1h is 3600 and 25h is 90000.
    EXPECT_THAT(repeats, ElementsAre(ElementsAre(604800, 3600, 0, 90000)));
    // SDP counts from 1900, so 2,208,988,800 seconds are taken off to reach the Unix epoch. Zero,
    // which stands for an unbounded time, is not shifted and stays at 1970.
    EXPECT_EQ(TimeDescription::convert(2873397496).getString(), "1991-01-20 21:58:16");
    EXPECT_EQ(TimeDescription::convert(0).getString(), "1970-01-01 00:00:00");

    std::vector<MediaDescription> media;
    std::vector<std::string> formats;
    std::list<std::string> attributes;
    ASSERT_TRUE(session.getMediaDescriptions(media));
    ASSERT_EQ(media.size(), 2u);
    EXPECT_TRUE(media[0].getFormat(formats));
    EXPECT_THAT(formats, ElementsAre("0", "8"));
    // The session's own recvonly is not passed down to a medium without attributes.
    EXPECT_FALSE(media[0].getAttributes(attributes));
    EXPECT_TRUE(media[1].getAttributes(attributes));
    EXPECT_THAT(attributes, ElementsAre("rtpmap:99 H264/90000"));

    std::string written;
    EXPECT_TRUE(session.write(written));
    EXPECT_EQ(written, kExample);
}

TEST(SessionDescription, WritesDisorderlyLinesInTheStandardOrder) {
    SessionDescription session;
    // The unknown type, the line without '=' and the second connection line are dropped.
    // Attributes go to the section being read: "one" to the medium, but "two" to the session,
    // since the t line before it leads back there.
    session.read(
        "x=1\nnoise\nm=video 0  RTP/AVP\na=one\nc=IN IP4 a\nc=IN IP4 b\n\nt=0 0\n"
        "a=two\no=- 1 0 IN IP4\nv=0");
    std::string text;
    // Writing fails while the session name is missing. The origin cannot be split either, as it
    // has five fields of six, yet its line is later written as it stands.
    EXPECT_FALSE(session.write(text));
    EXPECT_FALSE(session.getOrigin(text, text, text, text, text, text));

    session.setSessionName("x");
    EXPECT_TRUE(session.write(text));
    EXPECT_EQ(text,
              "v=0\r\no=- 1 0 IN IP4\r\ns=x\r\nt=0 0\r\na=two\r\n"
              "m=video 0  RTP/AVP\r\nc=IN IP4 a\r\na=one\r\n");
}

TEST(SessionDescription, WhatItWritesOfDamagedTextReadsBackTheSame) {
    test::Mutator mutator(1);
    for (int round = 0; round < 500; ++round) {
        const test::Bytes damaged = mutator.mutate(test::Bytes(kExample.begin(), kExample.end()));
        SessionDescription session;
        session.read(std::string(damaged.begin(), damaged.end()));
        std::string first, second;
        // Damage may remove something that writing requires, so a refusal is fine. Once text has
        // been written, though, it must be readable and come out unchanged.
        if (!session.write(first)) continue;
        EXPECT_TRUE(session.read(first));
        EXPECT_TRUE(session.write(second));
        EXPECT_EQ(first, second);
    }
}

}  // namespace
}  // namespace quarnel::protocols::sdp
