#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <string>

#include "quarnel/base/Point.h"
#include "quarnel/base/Size.h"
#include "quarnel/base/Thread.h"
#include "quarnel/protocols/jpip/Cache.h"

namespace quarnel::protocols::jpip {

class Client;
class Session;
struct Response;

/// A region of the image, in a frame that stands for the whole image at some resolution.
struct ViewWindow {
    Size frame;
    Size region;
    Point<unsigned int> offset;
};

/// The network half of a `Client`, which documents these operations: it holds a session, runs the
/// requests, one at a time and most on a thread of their own, and fills the cache.
class QUARNEL_API Connection : public Thread {
public:
    static constexpr unsigned int BUFFER_LENGTH = 4096;
    static constexpr char HTTP[] = "http";
    static constexpr char HTTP_TCP[] = "http-tcp";
    static constexpr char JPP_STREAM[] = "jpp-stream";
    static constexpr char JPT_STREAM[] = "jpt-stream";

    Connection();
    ~Connection() override;

    /// Borrows the client. False the second time.
    bool initialize(Client* client);
    bool isInitialized() const { return _client != nullptr; }

    /// Borrows the cache until `disconnect`.
    bool connect(const std::string& host, const std::string& target, unsigned short port,
                 unsigned int codeStream, const std::string& transport, unsigned int connectTimeout,
                 Cache* cache);
    bool disconnect();
    bool isConnected() const;
    /// As the server granted it.
    unsigned int getCodeStreamIndex() const;
    unsigned int getReasonCode() const { return _reasonCode; }

    bool setViewWindow(const Size& frame, const Size& region, const Point<unsigned int>& offset);
    bool requestAllMetadata();
    bool requestMainHeader();
    void abort() { _aborted = true; }

    void setDataTimeout(unsigned int milliseconds);
    bool setHTTPHeaderItems(const std::list<std::string>& items);

protected:
    void run() override;

private:
    enum ModeEnum { MODE_VIEW_WINDOW = 0, MODE_METADATA = 1 };
    /// How things stand after one exchange of a request.
    enum class Progress { kFinished, kUnfinished, kFailed };

    bool start(ModeEnum mode);
    Progress handleResponse(Response& response);
    void grantViewWindow(const Response& response);

    Client* _client = nullptr;
    const std::unique_ptr<Session> _session;
    ModeEnum _mode = MODE_VIEW_WINDOW;
    ViewWindow _window;
    std::atomic<bool> _aborted = false;
    std::atomic<unsigned int> _reasonCode = 0;
};

}  // namespace quarnel::protocols::jpip
