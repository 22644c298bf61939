/*
 * Serves one RTSP client: reads its requests line by line, answers them in order, and owns the
 * sessions that send media to it. `serve` runs on the connection's own thread and gathers lines
 * into a `Request`; `answer` then checks the method and URL and picks a handler. SETUP adds to the
 * session list, TEARDOWN takes from it, and the end of the connection empties it. `stop` may be
 * called from another thread: it only raises the flag and shuts the socket down, and the
 * destructor then waits for the thread to end.
 */
#include "core/src/protocols/rtsp/ConnectionThread.h"

#include "core/src/protocols/rtsp/TextChannel.h"
#include "core/src/protocols/text/Text.h"

namespace quarnel::protocols::rtsp {
namespace {

constexpr char kMethods[] = "OPTIONS, DESCRIBE, SETUP, TEARDOWN, PLAY, PAUSE";
constexpr char kDescriptionType[] = "application/sdp";

Reply notAllowed() {
    return {Reply::kMethodNotAllowed, {{"Allow", kMethods}}};
}

Reply aboutSession(Reply::Status status, const std::string& name) {
    return {status, {{"Session", name}}};
}

/// The name alone: some clients return it with the parameters that may follow it.
std::string sessionOf(const Request& request) {
    // "1234;timeout=60" gives "1234". A missing header gives an empty name, which `setup` takes as
    // a wish for a new session.
    return std::string(text::trim(text::cut(request.first("session").value_or(""), ';').before));
}

/// RFC 2326 sections 12.34 and 12.35: the value that is used answers one that was asked for.
std::string normalRateFor(const Request& request, std::string_view header) {
    // An empty value keeps the header out of the reply, since `Reply::format` skips those.
    return request.first(header) ? "1" : "";
}

void setOriginAddress(sdp::SessionDescription& description, const std::string& address) {
    std::string user, id, version, networkType, addressType, unspecified;
    // `setOrigin` replaces the whole origin, so the other fields are read first and handed back.
    if (description.getOrigin(user, id, version, networkType, addressType, unspecified)) {
        description.setOrigin(user, id, version, networkType, addressType, address);
    }
}

}  // namespace

ConnectionThread::ConnectionThread(Server& server, std::unique_ptr<Socket> socket)
    : _server(server), _socket(std::move(socket)) {
    _socket->getAddress(_localAddress);
    _socket->getPeerAddress(_peerAddress);
}

ConnectionThread::~ConnectionThread() {
    stop();
    waitUntilInactive();
}

void ConnectionThread::stop() {
    _stopping = true;
    _socket->shutdown();
}

void ConnectionThread::run() {
    serve();
    // Ends the sessions at once: `DaemonThread` removes a finished connection only on a later turn
    // of its loop.
    _sessions.clear();
    _socket->shutdown();
}

void ConnectionThread::serve() {
    TextChannel channel(*_socket, kPatience);
    Request request;
    const std::chrono::milliseconds timeout(_server._requestTimeout);
    auto deadline = Clock::now() + timeout;
    // One header over the limit ends the connection without a reply.
    while (!_stopping && request.headers.size() <= Server::MAXIMUM_HEADERS) {
        const auto line = channel.takeLine();
        if (!line) {
            if (Clock::now() > deadline || channel.receive() == TextChannel::Arrival::End) return;
        } else if (request.addLine(*line)) {
            if (!channel.send(answer(request).format(request))) return;
            request = {};
            deadline = Clock::time_point::max();  // A player may be silent while it plays.
        } else if (request.hasRequestLine) {
            // The first line of a later request starts its clock, and `min` keeps further lines
            // from extending it: with a timeout of 10 seconds, a request line at second 100 sets
            // 110, and a header at 105 leaves it there.
            deadline = std::min(deadline, Clock::now() + timeout);
        }
    }
}

Reply ConnectionThread::answer(const Request& request) {
    using Handler = Reply (ConnectionThread::*)(const Request&, const Target&);
    static constexpr std::pair<std::string_view, Handler> kHandlers[] = {
        {"DESCRIBE", &ConnectionThread::describe}, {"SETUP", &ConnectionThread::setup},
        {"PLAY", &ConnectionThread::control},      {"PAUSE", &ConnectionThread::control},
        {"TEARDOWN", &ConnectionThread::control},
    };

    // No option is supported, so a Require header always fails, whatever the method.
    if (const auto option = request.first("require")) {
        return {Reply::kOptionNotSupported, {{"Unsupported", *option}}};
    }
    // Answered before the URL is parsed, because OPTIONS may name "*" instead of a file.
    if (request.method == "OPTIONS") return {Reply::kOK, {{"Public", kMethods}}};
    for (const auto& [method, handler] : kHandlers) {
        if (method != request.method) continue;
        const auto target = parseURL(request.url);
        return target ? (this->*handler)(request, *target) : Reply{Reply::kNotFound};
    }
    return notAllowed();
}

Reply ConnectionThread::describe(const Request& request, const Target& target) {
    if (!text::contains(request.first("accept").value_or(kDescriptionType), kDescriptionType)) {
        return notAllowed();
    }
    Media media;
    if (const auto status = media.open(target.fullPath, _server); status != Reply::kOK) {
        return {status};
    }
    sdp::SessionDescription description;
    if (!media.packetizer->generateSessionDescription(description)) return {Reply::kNotFound};
    setOriginAddress(description, _localAddress);

    std::string body;
    if (!description.write(body)) return {Reply::kInternalError};
    // The trailing slash makes players resolve a relative stream name below the file: "clip.ts/"
    // and "video" give "clip.ts/video".
    return {Reply::kOK,
            {{"Content-Base", request.url + '/'},
             {"Content-Type", kDescriptionType},
             {"Content-Length", std::to_string(body.size())}},
            body};
}

Reply ConnectionThread::setup(const Request& request, const Target& target) {
    const std::string name = sessionOf(request);
    if (name.empty()) return createSession(request, target);

    const auto session = findSession(name);
    if (session == _sessions.end()) return aboutSession(Reply::kSessionNotFound, name);
    if (session->getState() != SendThread::State::Ready) {
        return aboutSession(Reply::kNotValidInThisState, name);
    }
    return setupStream(*session, request, target);
}

Reply ConnectionThread::createSession(const Request& request, const Target& target) {
    std::string name;
    if (_sessions.size() == Server::MAXIMUM_SESSIONS_PER_CONNECTION ||
        !_server.generateSessionName(name)) {
        return {Reply::kInternalError};
    }
    // Joins the list before it is opened, so every failure below has to take it out again.
    SendThread& session = _sessions.emplace_back(name, _localAddress, _server);
    // The URL of a file in a folder looks like that of a stream.
    const bool isOpen = session.open(target.mediaPath) || session.open(target.fullPath);
    Reply reply =
        isOpen && session.start() ? setupStream(session, request, target) : Reply{Reply::kNotFound};
    if (reply.status != Reply::kOK) _sessions.pop_back();
    return reply;
}

Reply ConnectionThread::setupStream(SendThread& session, const Request& request,
                                    const Target& target) {
    const std::string& name = session.getSessionName();
    // A session on "a/clip.ts" accepts that path for the whole file, or "a/clip.ts/video" for its
    // stream "video". Any other file needs a session of its own.
    const bool isWholeFile = session.getPath() == target.fullPath;
    if (!isWholeFile && session.getPath() != target.mediaPath) {
        return aboutSession(Reply::kAggregateNotAllowed, name);
    }
    const std::string wanted = request.last("transport").value_or("");
    // Choices are tried in the client's order, and the first that the session accepts wins.
    for (const std::string_view choice : text::split(wanted, ',')) {
        const auto transport =
            session.setup(_peerAddress, isWholeFile ? "" : target.streamName, choice);
        if (transport) return {Reply::kOK, {{"Session", name}, {"Transport", *transport}}};
    }
    // Players that hear this ask for UDP next.
    return {text::contains(wanted, "TCP") ? Reply::kUnsupportedTransport : Reply::kNotFound};
}

Reply ConnectionThread::control(const Request& request, const Target& target) {
    const std::string name = sessionOf(request);
    const auto session = findSession(name);
    if (session == _sessions.end()) return aboutSession(Reply::kSessionNotFound, name);
    // Playback is controlled for the session as a whole, not stream by stream.
    if (session->isStreamSetUp(target.streamName)) {
        return aboutSession(Reply::kOnlyAggregateAllowed, name);
    }
    if (session->getPath() != target.fullPath) return {Reply::kNotFound};

    if (request.method == "PLAY") {
        const auto playback = session->play(request.last("range").value_or(""));
        if (!playback) return aboutSession(Reply::kInvalidRange, name);
        return {Reply::kOK,
                {{"Session", name},
                 {"Range", playback->range},
                 {"Scale", normalRateFor(request, "scale")},
                 {"Speed", normalRateFor(request, "speed")},
                 {"RTP-Info", playback->rtpInfo}}};
    }
    if (request.method == "PAUSE") {
        session->pause();
        return aboutSession(Reply::kOK, name);
    }
    // Only TEARDOWN is left, as `answer` sends no other method here. Erasing destroys the session,
    // and `session` is invalid afterwards.
    _sessions.erase(session);
    return {Reply::kOK};
}

// Knows only this connection's sessions: a name from another connection gives `end()`.
ConnectionThread::Sessions::iterator ConnectionThread::findSession(const std::string& name) {
    return std::ranges::find(_sessions, name, &SendThread::getSessionName);
}

}  // namespace quarnel::protocols::rtsp
