#pragma once

#include <chrono>
#include <deque>
#include <map>
#include <string>

#include "core/src/codecs/stream/MediaClock.h"
#include "core/src/protocols/rtp/Bytes.h"
#include "quarnel/protocols/rtp/RTPPacket.h"

namespace quarnel::protocols::rtsp {

/// Says when each packet of a session leaves. It gathers packets up to the first with a later time
/// than any before, and spreads them evenly over the period that this closes: a picture's, or that
/// of several if they are reordered. In one burst they would overflow a player's socket. What it
/// holds takes no more memory than the packets' bytes, and only until they leave.
class Outbox {
public:
    using Ticks = codecs::MediaClock::Ticks;

    struct Item {
        Buffer payload{2048};
        rtp::RTPPacket packet{&payload};
        std::string stream;
    };

    /// Makes the times count from the next packet on. Those that are held leave with that one.
    void restart();
    void clear();
    bool isEmpty() const { return _sent == _held.size(); }
    bool isGathering() const { return !_isClosed; }

    /// While gathering: the item to fill, which `add` then takes in.
    Item& prepare();
    void add();
    /// Ends the gathering for want of packets. It must not be empty.
    void close() { _isClosed = true; }

    /// When the next packet is due or, while gathering, the period begins.
    Ticks getDueTime() const;
    /// When the earliest picture was due of those that the next packet can belong to.
    Ticks getPeriodBegin() const { return _begin; }
    /// After the gathering: whether only the packet is left that has ended it with a later time.
    bool isPeriodOver() const { return _end > _begin && _sent + 1 == _held.size(); }
    /// How many packets are still to leave for each picture to be whole of which some have left.
    std::size_t countUnfinished() const;
    /// After the gathering: the next packet, valid until `prepare`.
    Item& take();

private:
    struct Held {
        rtp::Bytes packet;  ///< Empty once it has left.
        std::uint32_t timestamp;
        std::string stream;
    };

    Item _item;  ///< That which `prepare` or `take` has lent.
    std::deque<Held> _held;
    std::size_t _sent = 0;
    bool _isClosed = false;

    std::map<std::string, codecs::MediaClock> _clocks;  ///< Each programme may have its own.
    Ticks _begin{0};
    Ticks _end{0};
    Ticks _spread{0};  ///< That of the last period, where the end of this one is unknown.
};

}  // namespace quarnel::protocols::rtsp
