#pragma once

#include <string>

#include "quarnel/base/Buffer.h"
#include "quarnel/base/Timestamp.h"
#include "quarnel/codecs/h264/SEIMessage.h"

namespace quarnel::misb {

/// The precision time stamp of a video frame (MISB ST 0604), as MPEG-2 picture user data or as an
/// H.264 SEI message. Its serial form is that of a plain `Timestamp`.
class QUARNEL_API UserDataTimestamp : public Timestamp {
public:
    static std::string getDefaultIdentificationString() { return "MISPmicrosectime"; }

    UserDataTimestamp() : UserDataTimestamp(0, 0x1F) {}
    UserDataTimestamp(unsigned long long microseconds, unsigned char status,
                      const std::string& identification = getDefaultIdentificationString());

    /// False, with time and status unchanged, unless the next 28 bytes are a time stamp with this
    /// object's identification string. Other user data of the picture, such as captions, may come
    /// before it, as `mpeg2::VideoDecoder` joins them.
    bool update(Buffer& data);
    bool update(const codecs::h264::SEIMessage& message);
    /// Appends the 28 bytes.
    bool encode(Buffer& data) const;
    bool encode(codecs::h264::SEIMessage& message) const;

    /// Since 1970.
    unsigned long long getMicroseconds() const;
    void setMicroseconds(unsigned long long microseconds);

    unsigned char getStatus() const { return _status; }
    void setStatus(unsigned char status) { _status = status; }
    bool getGPSFlag() const { return _status & GPS; }
    void setGPSFlag(bool value) { setFlag(GPS, value); }
    bool getDiscontinuityFlag() const { return _status & DISCONTINUITY; }
    void setDiscontinuityFlag(bool value) { setFlag(DISCONTINUITY, value); }
    bool getDirectionFlag() const { return _status & DIRECTION; }
    void setDirectionFlag(bool value) { setFlag(DIRECTION, value); }

    std::string getIdentificationString() const { return _identification; }
    /// Cut, or padded with spaces, to 16 characters.
    void setIdentificationString(const std::string& identification);

private:
    enum Flag : unsigned char { GPS = 0x80, DISCONTINUITY = 0x40, DIRECTION = 0x20 };

    void setFlag(Flag flag, bool value) { _status = value ? _status | flag : _status & ~flag; }

    std::string _identification;
    unsigned char _status;
};

}  // namespace quarnel::misb
