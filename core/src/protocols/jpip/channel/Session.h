#pragma once

#include <list>
#include <mutex>
#include <optional>
#include <string>

#include "core/src/protocols/jpip/channel/Transport.h"
#include "quarnel/protocols/jpip/Cache.h"

namespace quarnel::protocols::jpip {

/// Keeps a channel for one target open, across lost connections, and composes the HTTP requests on
/// it. The const operations and the setters are for any thread, the rest for one at a time.
class Session {
public:
    /// What the application asked for.
    struct Target {
        std::string host, path;
        unsigned short port = 0;
        unsigned int codeStream = 0;
        std::string transport;
    };

    Transport& transport() { return _transport; }
    bool setHTTPHeaderItems(const std::list<std::string>& items);

    bool open(const Target& target, Cache& cache, unsigned int connectTimeout);
    void close();
    /// Rejoins the channel, unless it owes an answer, or else opens a new one.
    bool reconnect();
    bool hasChannel() const { return _channel.isOpen(); }
    bool isConnected() const { return _transport.isOpen(); }
    unsigned int codeStream() const { return _codeStream; }
    const Cache& cache() const { return *_cache; }

    /// One exchange, which is tried once more if it loses the connection. With `withModel` it
    /// carries the next piece of the cache model that the channel has not been told yet. Follow it
    /// with `handleMessages`, or the answer counts as lost.
    bool post(Response& response, const std::string& fields, unsigned int byteLimit,
              bool withModel);
    /// Feeds the cache. The reason why the response ends; nothing, with the cache untouched, when
    /// it does not read to its end.
    std::optional<unsigned int> handleMessages(Buffer& body);

private:
    bool newChannel(unsigned int connectTimeout);
    bool reconnectExisting();
    void closeChannel();
    bool postOnce(Response& response, const std::string& fields, unsigned int byteLimit,
                  bool withModel);
    std::string getModel();
    std::string channelFields(unsigned int byteLimit) const;
    /// The application's header lines and the empty one.
    std::string endOfHead() const;

    Transport _transport;
    Target _target;
    Channel _channel;
    std::atomic<unsigned int> _codeStream = 0;
    Cache* _cache = nullptr;
    /// What is still to be told; nothing until the cache has been asked.
    std::optional<std::string> _pendingModel;
    /// A request went out whose answer has not been read whole. The server may count that as
    /// delivered, and never repeat it on this channel.
    bool _answerOwed = false;
    mutable std::mutex _headerItemsMutex;
    std::string _headerItems;
};

}  // namespace quarnel::protocols::jpip
