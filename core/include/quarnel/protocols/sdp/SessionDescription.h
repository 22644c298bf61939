#pragma once

#include "quarnel/base/Buffer.h"
#include "quarnel/protocols/sdp/MediaDescription.h"
#include "quarnel/protocols/sdp/TimeDescription.h"

namespace quarnel::protocols::sdp {

/// A session description (RFC 4566). Reading rejects no text and only groups its lines; writing
/// puts them in the order of the standard and leaves out those that it has no place for.
class QUARNEL_API SessionDescription : public Description {
public:
    bool getProtocolVersion(unsigned int& version) const;
    bool setProtocolVersion(unsigned int version) { return set("v", std::to_string(version)); }

    bool getOrigin(std::string& userName, std::string& sessionID, std::string& sessionVersion,
                   std::string& networkType, std::string& addressType, std::string& address) const;
    bool setOrigin(const std::string& userName, const std::string& sessionID,
                   const std::string& sessionVersion, const std::string& networkType,
                   const std::string& addressType, const std::string& address);

    bool getSessionName(std::string& name) const { return get(name, "s"); }
    bool setSessionName(const std::string& name) { return set("s", name); }
    bool getSessionInformation(std::string& text) const { return get(text, "i"); }
    bool setSessionInformation(const std::string& text) { return set("i", text); }
    bool getURI(std::string& uri) const { return get(uri, "u"); }
    bool setURI(const std::string& uri) { return set("u", uri); }
    bool getEmailAddress(std::string& address) const { return get(address, "e"); }
    bool setEmailAddress(const std::string& address) { return set("e", address); }
    bool getPhoneNumber(std::string& number) const { return get(number, "p"); }
    bool setPhoneNumber(const std::string& number) { return set("p", number); }

    /// Appends to both lists. Offsets are plain seconds: a unit letter is not applied.
    bool getTimezoneAdjustments(std::list<std::uint64_t>& times,
                                std::list<std::int64_t>& offsets) const;
    /// False when the lists are empty or differ in length.
    bool setTimezoneAdjustments(const std::list<std::uint64_t>& times,
                                const std::list<std::int64_t>& offsets);

    bool getTimeDescriptions(std::vector<TimeDescription>& descriptions) const;
    bool addTimeDescription(const TimeDescription& description);
    bool getMediaDescriptions(std::vector<MediaDescription>& descriptions) const;
    bool addMediaDescription(const MediaDescription& description);

    void clear() { *this = {}; }

    bool read(const std::string& text);
    bool read(const unsigned char* text, unsigned int length);
    /// Takes up to `length` bytes; false when there is none.
    bool read(Buffer& text, unsigned int length);
    /// Both append, and are false when the version, the origin or the session name is missing.
    bool write(std::string& text) const;
    bool write(Buffer& text) const;

private:
    std::vector<TimeDescription> _times;
    std::vector<MediaDescription> _media;
};

}  // namespace quarnel::protocols::sdp
