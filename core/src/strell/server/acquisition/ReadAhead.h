#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <vector>

#include "quarnel/base/Thread.h"
#include "quarnel/strell/protocol/MediaSource.h"

namespace quarnel::strell {

/// Takes the datagrams of a live source on a thread of its own, so that none is lost while their
/// recorder waits for the disk or the database. When its memory is full, they queue in the socket.
class ReadAhead : public MediaSource, private Thread {
public:
    /// Borrows an open source, and reads it `readLength` bytes at a time.
    ReadAhead(MediaSource& source, unsigned int readLength);
    ~ReadAhead() override { close(); }

    /// Starts and stops the reading. What is held stays, and the source stays open.
    bool open() override;
    void close() override;
    bool isOpen() const override { return isActive(); }
    bool isEmpty();

    /// One datagram, if one comes in a moment. `length` is at least the read length.
    StatusEnum acquire(unsigned char* buffer, unsigned int length, unsigned int& acquired,
                       bool serverControlled) override;
    bool setDirection(DirectionEnum, bool, int) override { return false; }

private:
    void run() override;

    MediaSource& _source;
    std::vector<unsigned char> _block;
    std::atomic<bool> _stopping = false;

    std::mutex _mutex;
    std::condition_variable _changed;
    std::deque<std::vector<unsigned char>> _datagrams;
    std::size_t _memory = 0;
    StatusEnum _verdict = SUCCESS;  ///< Why the reading has ended by itself.
};

}  // namespace quarnel::strell
