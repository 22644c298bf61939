/*
 * Presents a chat message as typed accessors over the items that the inherited MetadataSet holds.
 * An accessor forwards its value and an item number to the base's get or set, while update, encode
 * and copy hand whole sets to updateFrom, encodeInto and copyTo. No data field is declared here,
 * so the base keeps the whole state.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// A chat message with its author, room and times (MISB ST 0808). The universal form carries only
/// texts below 256 bytes.
class QUARNEL_API AncillaryTextMetadata : public MetadataSet {
public:
    AncillaryTextMetadata();

    // An array parameter is really a pointer, so the compiler does not check the 16: the caller
    // must pass room for that many bytes.
    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;
    static void getDefaultUniversalSetKey(unsigned char key[16]);
    using MetadataSet::getUniversalSetKey;
    using MetadataSet::setUniversalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    bool update(const klv::UniversalSet& set) { return updateFrom(set); }
    bool encode(klv::UniversalSet& set) const { return encodeInto(set); }
    bool copy(AncillaryTextMetadata& target) const { return copyTo(target); }

    bool getAuthor(std::string& value) const { return get(AUTHOR, value); }
    bool setAuthor(const std::string& value) { return set(AUTHOR, value); }

    bool getPOSIXMicroseconds(unsigned long long& value) const {
        return get(POSIX_MICROSECONDS, value);
    }
    bool setPOSIXMicroseconds(unsigned long long value) { return set(POSIX_MICROSECONDS, value); }

    bool getMessageBody(std::string& value) const { return get(MESSAGE_BODY, value); }
    bool setMessageBody(const std::string& value) { return set(MESSAGE_BODY, value); }

    bool getChatRoomName(std::string& value) const { return get(CHAT_ROOM_NAME, value); }
    bool setChatRoomName(const std::string& value) { return set(CHAT_ROOM_NAME, value); }

    /// Microseconds since 1970.
    bool getMessageCreationTime(unsigned long long& value) const {
        return get(MESSAGE_CREATION_TIME, value);
    }
    // Item 5, apart from the time in item 2: the two are set and read independently.
    bool setMessageCreationTime(unsigned long long value) {
        return set(MESSAGE_CREATION_TIME, value);
    }

private:
    struct Definition;

    // Accessors name items by these numbers, written out so that reordering the lines cannot
    // change one.
    enum ItemEnum : unsigned int {
        AUTHOR = 1,
        POSIX_MICROSECONDS = 2,
        MESSAGE_BODY = 3,
        CHAT_ROOM_NAME = 4,
        MESSAGE_CREATION_TIME = 5,
    };
};

}  // namespace quarnel::misb
