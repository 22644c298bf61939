/*
 * Stands in for the application side of a client: a handler that stores media, commands that bring
 * their own reply, and a listener that copies events. The client library drives the callbacks
 * while the tests poll and read the results, so a mutex guards the stored bytes and another the
 * logged events. Viewer::play ties the parts into one run: start, wait until the acquisition ends,
 * then empty the collector.
 */
#include "tests/core/src/strell/client/Doubles.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "tests/support/server/TestServer.h"

namespace quarnel::test {

using namespace strell;

Bytes Collector::take() {
    const std::lock_guard lock(_mutex);
    return std::exchange(_bytes, {});
}

std::size_t Collector::size() const {
    const std::lock_guard lock(_mutex);
    return _bytes.size();
}

bool Collector::receiveMedia(const unsigned char* data, unsigned int length,
                             unsigned int& lengthRead, bool endOfMedia) {
    // Runs before the lock is taken, so the hook may itself call size() or take().
    if (onMedia && !onMedia()) return false;
    const std::lock_guard lock(_mutex);
    // The min keeps the subtraction from wrapping when `limit` has been set below what is already
    // held; nothing more is taken then.
    const std::size_t wanted = limit - std::min<std::size_t>(limit, _bytes.size());
    lengthRead = std::min<std::size_t>(length, wanted);
    // Of 1000 bytes in packets of 188, 940 are taken and 60 are left over. At the end of the media
    // nothing could complete a packet, so the rest is taken as well.
    if (!endOfMedia) lengthRead -= lengthRead % packetLength;
    // A block is in media order even in reverse, so the part nearest to the bytes already held is
    // its tail, which goes in front of them.
    const unsigned char* first = _isReverse ? data + length - lengthRead : data;
    _bytes.insert(_isReverse ? _bytes.begin() : _bytes.end(), first, first + lengthRead);
    endsOfMedia += endOfMedia;
    return true;
}

void Collector::mediaAcquisitionDirectionSet(MediaSource::DirectionEnum) {
    unshown = 0;
    take();
}

void Collector::mediaAcquisitionStarted() {
    auto direction = MediaSource::FORWARD;
    EXPECT_TRUE(getConduit()->getMediaAcquisitionDirection(direction));
    _isReverse = direction == MediaSource::REVERSE;
}

void Collector::receiveCommand(Command& command) {
    command.getPayload()->copy(*command.getReply()->getPayload());
    command.getReply()->setReturnStatus(Reply::SUCCEEDED);
}

TextCommand::TextCommand(unsigned int id, unsigned int destination, const std::string& text,
                         unsigned int destinationConduit)
    : command(id, destination, &reply, &payload, destinationConduit) {
    payload.write(text);
}

std::string TextCommand::answer() {
    if (reply.getReturnStatus() == Reply::PENDING) return "pending";
    if (reply.getReturnStatus() == Reply::FAILED) return "failed";
    std::string text;
    replyPayload.read(text, replyPayload.getLength());
    return text;
}

std::string Remote::ask(TextCommand&& text) {
    return sendCommand(text.command, true) ? text.answer() : "not sent";
}

std::vector<EventLog::Entry> EventLog::entries() const {
    const std::lock_guard lock(_mutex);
    return _entries;
}

bool EventLog::sees(unsigned int id) const {
    return eventually([&] { return std::ranges::count(entries(), id, &Entry::id) > 0; });
}

void EventLog::eventAvailable(unsigned int number, Event::TypeEnum type) {
    Buffer payload;
    Event event(0, nullptr);
    EXPECT_FALSE(getEvent(number, type == Event::CLIENT ? Event::SERVER : Event::CLIENT, event));
    // The first attempt offers no buffer. If it is refused, the same number is asked for again
    // with one, so a refusal must not use up the event.
    if (!getEvent(number, type, event)) {
        event = Event(0, &payload);
        EXPECT_TRUE(getEvent(number, type, event));
    }
    Bytes bytes(payload.getLength());
    payload.read(bytes.data(), payload.getLength());
    const std::lock_guard lock(_mutex);
    _entries.push_back({event.getType(), event.getID(), bytes});
}

Bytes Viewer::play() {
    // The counter runs on from play to play, so only the difference tells that this run ended
    // exactly once.
    const int ends = media.endsOfMedia;
    EXPECT_TRUE(conduit.startMediaAcquisition());
    EXPECT_TRUE(eventually([&] { return !conduit.isAcquiringMedia(); }));
    EXPECT_EQ(media.endsOfMedia, ends + 1);
    return media.take();
}

unsigned long long Viewer::offset() {
    unsigned long long position = 0;
    EXPECT_NE(conduit.getOffset(position), ClientConduit::FAILED);
    return position;
}

Bytes slice(const Bytes& bytes, std::size_t begin, std::size_t end) {
    return {bytes.begin() + begin, bytes.begin() + end};
}

}  // namespace quarnel::test
