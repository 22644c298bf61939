/*
 * Gives typed access to quality ratings that the base class holds in wire form. A received set
 * enters through `update`, the getters and setters convert single items, and `encode` writes out
 * those that are present. Each getter or setter locks the base's mutex for itself alone, so two
 * getters in a row may see the items of two different updates; take a `copy` first where the items
 * must belong together.
 */
#pragma once

#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// The interpretability and quality of a stretch of video (MISB ST 1108). `update` first clears.
class QUARNEL_API IQSet : public MetadataSet {
public:
    IQSet();

    static void getDefaultLocalSetKey(unsigned char key[16]);
    using MetadataSet::getLocalSetKey;
    using MetadataSet::setLocalSetKey;

    bool update(const klv::LocalSet& set) { return updateFrom(set); }
    bool encode(klv::LocalSet& set) const { return encodeInto(set); }
    // Locks both sets in one step, so two threads that copy in opposite directions cannot
    // deadlock.
    bool copy(IQSet& target) const { return copyTo(target); }

    /// Microseconds since 1970.
    bool getMostRecentFrameTime(unsigned long long& value) const {
        return get(MOST_RECENT_FRAME_TIME, value);
    }
    bool setMostRecentFrameTime(unsigned long long value) {
        return set(MOST_RECENT_FRAME_TIME, value);
    }

    /// 0 to 14.
    bool getVideoInterpretability(unsigned char& value) const {
        return get(VIDEO_INTERPRETABILITY, value);
    }
    bool setVideoInterpretability(unsigned char value) {
        return set(VIDEO_INTERPRETABILITY, value);
    }

    /// 0 to 100.
    bool getVideoQuality(unsigned char& value) const { return get(VIDEO_QUALITY, value); }
    bool setVideoQuality(unsigned char value) { return set(VIDEO_QUALITY, value); }

    bool getIQMethodID(unsigned char& value) const { return get(IQ_METHOD_ID, value); }
    bool setIQMethodID(unsigned char value) { return set(IQ_METHOD_ID, value); }

    bool getRatingDuration(unsigned short& value) const { return get(RATING_DURATION, value); }
    bool setRatingDuration(unsigned short value) { return set(RATING_DURATION, value); }

    /// Microseconds since 1970.
    bool getCreationTime(unsigned long long& value) const { return get(CREATION_TIME, value); }
    bool setCreationTime(unsigned long long value) { return set(CREATION_TIME, value); }

private:
    // Being nested, it may use the private tags below.
    struct Definition;

    // These are the tags on the wire, so the numbers must not change. They must also stay below
    // `kTagLimit`, as `has` is false from 128 on.
    enum ItemEnum : unsigned int {
        MOST_RECENT_FRAME_TIME = 1,
        VIDEO_INTERPRETABILITY = 2,
        VIDEO_QUALITY = 3,
        IQ_METHOD_ID = 4,
        RATING_DURATION = 5,
        CREATION_TIME = 6,
    };
};

}  // namespace quarnel::misb
