#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell::tools {

/// Lets a media handler decode on a thread of its own, so that reception does not wait for the
/// display clock. The handler starts the thread, passes it each block with `bufferMedia`, and gets
/// the blocks back in order. Its destructor must call `exitThread`.
class QUARNEL_API MediaHandlerBufferThread : public Thread {
public:
    explicit MediaHandlerBufferThread(unsigned int maximumBufferLength)
        : _maximumLength(maximumBufferLength) {}
    ~MediaHandlerBufferThread() override;

    /// In bytes. A longer block is buffered alone.
    unsigned int getMaximumBufferLength() const { return _maximumLength; }
    void setMaximumBufferLength(unsigned int bytes);

protected:
    /// Waits for room. False, with the block lost, when there is none and handling is off.
    bool bufferMedia(const unsigned char* data, unsigned int length, bool endOfMedia);
    /// The bytes that wait to be handed over.
    unsigned int getBufferLength() const { return _length; }
    bool isCurrentThread() const;

    // Each of these waits until the thread has finished its present step.

    /// Withdraws an end of the media that is still pending, since more may follow.
    void startMediaHandling();
    /// After the end of the media, handling first goes on until the buffer is empty.
    void stopMediaHandling();
    /// A change discards the buffer, and the rest of the block that is being decoded.
    void setDirection(MediaSource::DirectionEnum direction);
    /// Also waits for the thread's end.
    void exitThread();
    /// Runs `action` while the thread keeps away from the handler. It must not call any of the
    /// above.
    void betweenSteps(const std::function<void()>& action);

    /// Gets the next block, and says whether it is to be decoded. A `length` of 0 tells that the
    /// buffer has run empty.
    virtual bool receiveBufferedMedia(const unsigned char* data, unsigned int length) = 0;
    /// Decodes some of the block; true when more data is needed.
    virtual bool decodeBufferedMedia() = 0;
    virtual void endOfBufferedMedia() {}

    void run() override;

private:
    using Lock = std::unique_lock<std::mutex>;

    struct State {
        MediaSource::DirectionEnum direction = MediaSource::FORWARD;
        bool handling = false;
        bool decoding = false;  ///< The handler has a block that it has not used up.
        bool endPending = false;
        bool idle = false;  ///< The handler has been told that the buffer is empty.
        bool exiting = false;
    };

    void clearBuffer();
    void step(Lock& lock);

    std::mutex _mutex;
    std::condition_variable _changed;
    State _state;
    std::deque<std::vector<unsigned char>> _blocks;
    bool _inStep = false;
    unsigned int _waitingCallers = 0;
    std::atomic<unsigned int> _length = 0;
    std::atomic<unsigned int> _maximumLength;
};

}  // namespace quarnel::strell::tools
