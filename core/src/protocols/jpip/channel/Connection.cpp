/*
 * Fetches view windows and metadata on a worker thread and reports progress to the Client.
 * setViewWindow() and requestAllMetadata() go through start(), which launches run(); its loop
 * posts through the Session, passes each body to handleResponse() and repeats while a limit has
 * cut the answer short. requestMainHeader() loops in the same way on the caller's thread.
 * initialize() and connect() have to come first, and new requests are refused while the worker is
 * active, since it uses _window, _mode and the session.
 */
#include "quarnel/protocols/jpip/Connection.h"

#include "core/src/codecs/stream/BufferBytes.h"
#include "core/src/protocols/jpip/channel/Session.h"
#include "core/src/protocols/text/Text.h"
#include "quarnel/protocols/jpip/Client.h"

namespace quarnel::protocols::jpip {

namespace {

/// The most that one response may bring, so that a request can be stopped soon.
constexpr unsigned int kRequestByteLimit = 20000, kMainHeaderByteLimit = 2000;
/// For a main header of 16 MB. Nothing else could stop that request.
constexpr unsigned int kMaximumMainHeaderExchanges = 8192;
constexpr unsigned int kStackSize = 128 << 10;

enum ReasonCode { kByteLimitReached = 4, kResponseLimitReached = 7 };

/// Notices a server that keeps promising more and sending the same.
class RepetitionWatch {
public:
    bool isStuck(const Buffer& body) {
        codecs::Bytes bytes = codecs::storedBytes(body);
        // Counts identical bodies in a row, so it takes 101 equal non-empty ones to be stuck; a
        // different body starts the count anew.
        _repeats = bytes == _previous ? _repeats + 1 : 0;
        _previous = std::move(bytes);
        return _repeats >= kMaximumRepeats;
    }

private:
    static constexpr unsigned int kMaximumRepeats = 100;

    codecs::Bytes _previous;
    unsigned int _repeats = 0;
};

bool fits(std::uint64_t offset, unsigned int length, unsigned int frame) {
    // The 64-bit `offset` keeps the sum from wrapping. In a frame of 100, offset 60 with length 40
    // fits, and length 41 does not.
    return length > 0 && offset + length <= frame;
}

std::string joinValue(unsigned int first, unsigned int second) {
    return std::to_string(first) + ',' + std::to_string(second);
}

template <class Pair>
void splitValue(Pair& pair, std::string_view value) {
    const auto [first, second, found] = text::cut(value, ',');
    if (!second.empty()) {
        pair = {text::toInteger<unsigned int>(first), text::toInteger<unsigned int>(second)};
    }
}

std::string fieldsOf(const ViewWindow& window) {
    // A 512 by 512 region at the origin of a 1024 by 768 frame gives
    // "fsiz=1024,768,closest&roff=0,0&rsiz=512,512".
    return "fsiz=" + joinValue(window.frame.getWidth(), window.frame.getHeight()) +
           ",closest&roff=" + joinValue(window.offset.getX(), window.offset.getY()) +
           "&rsiz=" + joinValue(window.region.getWidth(), window.region.getHeight());
}

}  // namespace

Connection::Connection() : _session(std::make_unique<Session>()) {}

Connection::~Connection() {
    disconnect();
}

bool Connection::initialize(Client* client) {
    if (_client || !client) return false;
    _client = client;
    return true;
}

bool Connection::connect(const std::string& host, const std::string& target, unsigned short port,
                         unsigned int codeStream, const std::string& transport,
                         unsigned int connectTimeout, Cache* cache) {
    if (!isInitialized() || isConnected() || !cache || isActive()) return false;
    // Clears away what a lost connection left behind before the session is opened again.
    disconnect();
    if (!_session->open({host, target, port, codeStream, transport}, *cache, connectTimeout)) {
        disconnect();
        return false;
    }
    _reasonCode = 0;
    return true;
}

bool Connection::disconnect() {
    Transport& transport = _session->transport();
    // The worker must have ended before the session is closed under it. The deadline is set again
    // after the wait because close() may still exchange a closing request with the server, and it
    // is lifted at the end so that it doesn't weigh on the next connection.
    abort();
    transport.setDeadline();
    waitUntilInactive();
    transport.setDeadline();
    _session->close();
    transport.clearDeadline();
    return true;
}

bool Connection::isConnected() const {
    return _session->isConnected();
}

unsigned int Connection::getCodeStreamIndex() const {
    return _session->codeStream();
}

void Connection::setDataTimeout(unsigned int milliseconds) {
    _session->transport().setTimeout(milliseconds);
}

bool Connection::setHTTPHeaderItems(const std::list<std::string>& items) {
    return _session->setHTTPHeaderItems(items);
}

bool Connection::setViewWindow(const Size& frame, const Size& region,
                               const Point<unsigned int>& offset) {
    if (isActive() || !fits(offset.getX(), region.getWidth(), frame.getWidth()) ||
        !fits(offset.getY(), region.getHeight(), frame.getHeight())) {
        return false;
    }
    _window = {frame, region, offset};
    return start(MODE_VIEW_WINDOW);
}

bool Connection::requestAllMetadata() {
    return start(MODE_METADATA);
}

bool Connection::start(ModeEnum mode) {
    if (isActive() || !(isConnected() || _session->reconnect())) return false;
    if (mode == MODE_VIEW_WINDOW) _client->setRequested(_window);
    _mode = mode;
    _aborted = false;
    // Reported before the thread starts, or the final status of a quick worker could come first.
    _client->statusUpdated(Client::STATUS_IN_PROGRESS);
    if (Thread::start(0, kStackSize)) return true;
    _client->statusUpdated(Client::STATUS_FAILED);
    return false;
}

void Connection::run() {
    const std::string fields = _mode == MODE_VIEW_WINDOW ? fieldsOf(_window) : "metareq=[*/a]R0";
    Response response;
    RepetitionWatch watch;
    Progress progress = Progress::kUnfinished;
    while (progress == Progress::kUnfinished && !_aborted) {
        // Holds until handleResponse() says otherwise, so leaving by the break below is never
        // reported as complete.
        progress = Progress::kFailed;
        if (!_session->post(response, fields, kRequestByteLimit, true) ||
            watch.isStuck(response.body)) {
            break;
        }
        if (_mode == MODE_VIEW_WINDOW) grantViewWindow(response);
        progress = handleResponse(response);
    }
    const Client::StatusEnum shortfall = _aborted ? Client::STATUS_ABORTED : Client::STATUS_FAILED;
    _client->statusUpdated(progress == Progress::kFinished ? Client::STATUS_COMPLETE : shortfall);
}

void Connection::grantViewWindow(const Response& response) {
    // Starts from the window granted before, so a field that the server doesn't mention keeps its
    // value.
    ViewWindow granted = _client->getGranted();
    for (const auto& [name, value] : response.headers) {
        if (name == "jpip-fsiz") splitValue(granted.frame, value);
        if (name == "jpip-rsiz") splitValue(granted.region, value);
        if (name == "jpip-roff") splitValue(granted.offset, value);
    }
    _client->setGranted(granted);
}

Connection::Progress Connection::handleResponse(Response& response) {
    // A zero byte, the reason and a one-byte length of 0. A body no longer than this brings no
    // data, so the request counts as finished even if the reason is a limit; otherwise the loop
    // would go on asking for nothing.
    constexpr unsigned int kEndMessageLength = 3;
    const bool broughtData = response.body.getLength() > kEndMessageLength;
    const auto reason = _session->handleMessages(response.body);
    if (!reason) return Progress::kFailed;
    _reasonCode = *reason;
    const bool limited = *reason == kByteLimitReached || *reason == kResponseLimitReached;
    return limited && broughtData ? Progress::kUnfinished : Progress::kFinished;
}

bool Connection::requestMainHeader() {
    // A channel is enough here, since post() reconnects by itself when the connection is lost.
    if (isActive() || !_session->hasChannel()) return false;
    Response response;
    RepetitionWatch watch;
    for (unsigned int count = 0; count < kMaximumMainHeaderExchanges; ++count) {
        if (!_session->post(response, fieldsOf({}), kMainHeaderByteLimit, false) ||
            watch.isStuck(response.body)) {
            break;
        }
        const Progress progress = handleResponse(response);
        // Tested before the progress, since the answer that ends the request may be the one that
        // brings the header.
        if (_session->cache().hasMainHeaderDataBin(getCodeStreamIndex())) return true;
        if (progress != Progress::kUnfinished) break;
    }
    return false;
}

}  // namespace quarnel::protocols::jpip
