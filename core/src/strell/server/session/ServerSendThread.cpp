#include "core/src/strell/server/session/ServerSendThread.h"

#include "core/src/strell/protocol/Framing.h"
#include "quarnel/base/Serializer.h"

namespace quarnel::strell {

namespace {

constexpr unsigned int kMaximumOutstandingCommands = 64;
constexpr std::size_t kBacklogThatPausesReading = 1 << 20;
constexpr std::size_t kBacklogThatDisconnects = 32 << 20;
constexpr std::chrono::seconds kLongestFlush{5};

class MessageSerializer : public Serializer {
public:
    std::vector<unsigned char> bytes;

private:
    int write(const unsigned char* data, unsigned int length) override {
        bytes.insert(bytes.end(), data, data + length);
        return static_cast<int>(length);
    }
};

}  // namespace

ServerSendThread::~ServerSendThread() {
    close();
    waitUntilInactive();
}

bool ServerSendThread::admitCommand() {
    std::unique_lock lock(_mutex);
    _changed.wait(lock, [this] {
        return _closed || (_outstandingCommands < kMaximumOutstandingCommands &&
                           _replyBytes < kBacklogThatPausesReading);
    });
    if (_closed) return false;
    ++_outstandingCommands;
    return true;
}

void ServerSendThread::queueReply(const Command& command) {
    MessageSerializer message;
    if (!writeReplyMessage(message, command)) close();
    const std::lock_guard lock(_mutex);
    --_outstandingCommands;
    _changed.notify_all();
    enqueue({std::move(message.bytes), false});
}

void ServerSendThread::queueEvent(const Event& event) {
    // Every message of a server carries a payload.
    Buffer payload;
    Event copy(0, &payload);
    MessageSerializer message;
    if (!event.copy(copy) || !writeEventMessage(message, copy)) return;

    std::unique_lock lock(_mutex);
    if (_eventBytes < kBacklogThatDisconnects) return enqueue({std::move(message.bytes), true});
    lock.unlock();
    close();
}

std::size_t& ServerSendThread::backlogOf(const Message& message) {
    return message.isEvent ? _eventBytes : _replyBytes;
}

void ServerSendThread::enqueue(Message message) {
    if (_closed) return;
    backlogOf(message) += message.bytes.size();
    _messages.push_back(std::move(message));
    _changed.notify_all();
}

void ServerSendThread::close() {
    const std::lock_guard lock(_mutex);
    _closed = true;
    _socket->shutdown();
    _changed.notify_all();
}

void ServerSendThread::flushAndClose() {
    std::unique_lock lock(_mutex);
    _changed.wait_for(lock, kLongestFlush, [this] { return _closed || _messages.empty(); });
    lock.unlock();
    close();
}

bool ServerSendThread::isClosed() const {
    const std::lock_guard lock(_mutex);
    return _closed;
}

void ServerSendThread::run() {
    std::unique_lock lock(_mutex);
    for (;;) {
        _changed.wait(lock, [this] { return _closed || !_messages.empty(); });
        if (_closed) break;
        const Message& message = _messages.front();
        lock.unlock();
        if (!write(message.bytes)) close();
        lock.lock();
        backlogOf(message) -= message.bytes.size();
        _messages.pop_front();
        _changed.notify_all();
    }
    // The session ends with this thread. Once the server has stopped, no handler may still be
    // running a command: its owner is then free to destroy it.
    _changed.wait(lock, [this] { return _outstandingCommands == 0; });
}

bool ServerSendThread::write(const std::vector<unsigned char>& bytes) {
    for (std::size_t done = 0; done < bytes.size();) {
        const int sent = _socket->send(&bytes[done], bytes.size() - done);
        if (sent <= 0) return false;
        done += sent;
    }
    return true;
}

}  // namespace quarnel::strell
