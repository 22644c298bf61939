#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "quarnel/codecs/jpeg2000/TilePartHeader.h"
#include "quarnel/protocols/jpip/ComponentConverter.h"
#include "quarnel/protocols/jpip/Connection.h"

namespace quarnel::protocols::jpip {

class StatusListener;
class WindowDecoder;

/// Browses one JPEG 2000 image on a JPIP server (ISO/IEC 15444-9): fetches view windows into a
/// cache in the background, and makes images and files of whatever that holds. For one thread at a
/// time. Time-outs are in milliseconds.
class QUARNEL_API Client {
public:
    /// Of the last view-window or metadata request.
    enum StatusEnum {
        STATUS_COMPLETE = 0,
        STATUS_FAILED = 1,
        STATUS_ABORTED = 2,
        STATUS_IN_PROGRESS = 3
    };
    enum TransportProtocolEnum : int { TRANSPORT_HTTP = 0, TRANSPORT_HTTP_TCP = 1 };

    Client();
    ~Client();

    bool initialize();
    bool isInitialized() const { return _connection.isInitialized(); }

    /// Opens a channel for `target`, a path without its leading "/" that is sent as it is. `cache`
    /// is borrowed, and emptied unless it is for this host and target; with null the client uses
    /// its own. A time-out of 0 leaves the limit to the system.
    bool connect(const std::string& host, const std::string& target, unsigned short port,
                 unsigned int codeStream = 0, TransportProtocolEnum transport = TRANSPORT_HTTP,
                 Cache* cache = nullptr, unsigned int connectTimeout = 0);
    /// Stops a running request and closes the channel, which takes a few data time-outs at most.
    bool disconnect();
    bool isConnected() const { return _connection.isConnected(); }

    /// The longest silence while sending or receiving; 20 seconds at first.
    void setDataTimeout(unsigned int timeout) { _connection.setDataTimeout(timeout); }
    /// Header lines for every request. False, with nothing changed, for an empty one or a control
    /// character.
    bool setHTTPHeaderItems(const std::list<std::string>& items) {
        return _connection.setHTTPHeaderItems(items);
    }

    /// These two start a request, and are refused while `isActive`. Its outcome is the status.
    bool setViewWindow(const Size& frame, const Size& region, const Point<unsigned int>& offset);
    bool requestAllMetadata();
    /// Blocks until the cache has the main header.
    bool requestMainHeader();
    /// Returns at once. The request stops before its next exchange.
    void abort() { _connection.abort(); }
    /// Stays true until the listeners have been told the final status.
    bool isActive() const { return _connection.isActive(); }
    StatusEnum getStatus() const { return _status; }
    /// Why the last response ended (ISO/IEC 15444-9 D.3).
    unsigned int getReasonCode() const { return _connection.getReasonCode(); }

    /// The view window as the server granted it, and until it answers, as it was requested.
    Size getFullSize() const { return getGranted().frame; }
    Size getRegionSize() const { return getGranted().region; }
    Point<unsigned int> getRegionOffset() const { return getGranted().offset; }

    /// All that follows reads only the cache, and may be called while a request runs.
    bool getMainHeader(codecs::jpeg2000::MainHeader& header);
    bool getTilePartHeader(codecs::jpeg2000::TilePartHeader& header, unsigned int tile);
    /// Appends the file's boxes without the codestream. One that has not arrived is left out.
    bool getMetadata(Buffer& boxes);
    /// Appends a JP2 file, or without metadata a bare codestream. Packets that have not arrived
    /// whole become empty ones.
    bool getJPEG2000(Buffer& file);

    /// Decodes the view window that was last requested, at the resolution granted. 0 `layers` are
    /// all.
    bool getImage(Image& image, unsigned int layers);
    bool getImage(Image& image, unsigned int layers, ComponentConverter& converter);
    /// Decodes any window, at the largest resolution that is no wider or no higher than `frame`.
    bool getImage(Image& image, unsigned int layers, const Size& frame, const Size& region,
                  const Point<unsigned int>& offset);
    bool getImage(Image& image, unsigned int layers, const Size& frame, const Size& region,
                  const Point<unsigned int>& offset, ComponentConverter& converter);

    /// Listeners are borrowed, and called in the order in which they were added.
    void add(StatusListener* listener);
    void remove(StatusListener* listener);

private:
    friend class Connection;

    void setRequested(const ViewWindow& window);
    ViewWindow getGranted() const;
    void setGranted(const ViewWindow& window);
    void statusUpdated(StatusEnum status);

    Cache* _cache = nullptr;  ///< Null while not connected, like the decoder.
    std::unique_ptr<Cache> _ownCache;
    std::unique_ptr<WindowDecoder> _decoder;
    unsigned int _codeStream = 0;
    ComponentConverter _converter;
    ViewWindow _requested;

    mutable std::mutex _grantedMutex;
    ViewWindow _granted;
    std::atomic<StatusEnum> _status = STATUS_COMPLETE;
    std::mutex _listenersMutex;
    std::vector<StatusListener*> _listeners;
    Connection _connection;
};

}  // namespace quarnel::protocols::jpip
