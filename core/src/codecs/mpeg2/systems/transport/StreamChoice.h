#pragma once

#include <atomic>

#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"

namespace quarnel::codecs::mpeg2 {

/// The PID of the stream that is played or timed: a given one, or else the first of the right kind.
class StreamChoice {
public:
    void detect() {
        _detects = true;
        _pid = kUnknown;
    }

    void fix(unsigned short pid) {
        _detects = false;
        _pid = pid;
    }

    /// For a new source.
    void forgetDetected() {
        if (_detects) _pid = kUnknown;
    }

    /// Lets go of a detected stream when its program lists it no more, as where another recording
    /// was joined on.
    void follow(const ProgramMapTable& program) {
        unsigned short pid = 0;
        unsigned char type = 0;
        if (!get(pid) || !program.getCurrentNextIndicator()) return;
        if (program.getElementaryStreamType(type, pid)) {
            _program = program.getProgramNumber();
        } else if (_program == program.getProgramNumber()) {
            forgetDetected();
        }
    }

    bool get(unsigned short& pid) const {
        const int chosen = _pid;
        if (chosen != kUnknown) pid = static_cast<unsigned short>(chosen);
        return chosen != kUnknown;
    }

    /// Whether a packet belongs to the stream, which it may thereby choose.
    bool claims(unsigned short pid, bool isOfRightKind) {
        if (_pid == kUnknown && isOfRightKind) _pid = pid;
        return _pid == pid;
    }

private:
    static constexpr int kUnknown = -1;

    std::atomic<bool> _detects = true;
    std::atomic<int> _pid = kUnknown;
    int _program = kUnknown;
};

}  // namespace quarnel::codecs::mpeg2
