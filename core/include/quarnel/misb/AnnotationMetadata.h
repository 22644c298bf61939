/*
 * Keeps the fields of one annotation in the inherited MetadataSet and moves them to and from a
 * universal set. Accessors pass a field number to the base's get or set. What encode writes
 * depends on the event, so the event and the items it requires must be set first. Static helpers
 * handle three data items that stand apart from this state.
 */
#pragma once

#include "quarnel/codecs/klv/DataItem.h"
#include "quarnel/misb/MetadataSet.h"

namespace quarnel::misb {

/// One graphic drawn over the video (MISB ST 0602). `update` first clears. Texts travel only when
/// they are below 256 bytes.
class QUARNEL_API AnnotationMetadata : public MetadataSet {
public:
    // The values are the characters '1' to '5', so in ASCII NEW is 49, not 1, and STATUS is 53.
    // Those after NEW follow by counting, so a name inserted in between would change the ones
    // behind it.
    enum EventEnum : unsigned char { NEW = '1', MOVE, EDIT, KILL, STATUS };

    // Other than 0, the values are distinct powers of two. The constants are short and widen
    // without loss to the int that setAnnotationSource takes.
    static constexpr short SOURCE_MANUAL = 0;
    static constexpr short SOURCE_BE_RWAC = 1;
    static constexpr short SOURCE_USER_LATITUDE_LONGITUDE = 2;
    static constexpr short SOURCE_USER_AOI = 4;
    static constexpr short SOURCE_PIXEL_INTELLIGENCE = 8;

    // setMIMEMediaType takes a plain string, so the compiler does not hold callers to these four.
    static inline const std::string MIME_MEDIA_TYPE_CGM = "image/cgm";
    static inline const std::string MIME_MEDIA_TYPE_BMP = "image/x-ms-bmp";
    static inline const std::string MIME_MEDIA_TYPE_JPG = "image/jpeg";
    static inline const std::string MIME_MEDIA_TYPE_PNG = "image/png";

    AnnotationMetadata();

    static void getDefaultUniversalSetKey(unsigned char key[16]);
    using MetadataSet::getUniversalSetKey;
    using MetadataSet::setUniversalSetKey;

    bool update(const klv::UniversalSet& set);
    /// Writes the items that belong to the event. False, with `set` untouched, unless `isValid`.
    bool encode(klv::UniversalSet& set) const;
    /// Whether the ID, the event and all items that the event requires are present.
    bool isValid() const;
    bool copy(AnnotationMetadata& target) const { return copyTo(target); }

    bool getID(unsigned int& value) const { return get(ID, value); }
    bool setID(unsigned int value) { return set(ID, value); }

    bool getEventIndicator(EventEnum& value) const { return get(EVENT_INDICATOR, value); }
    bool setEventIndicator(EventEnum value) { return set(EVENT_INDICATOR, value); }

    bool getMIMEMediaType(std::string& value) const { return get(MIME_MEDIA_TYPE, value); }
    bool setMIMEMediaType(const std::string& value) { return set(MIME_MEDIA_TYPE, value); }

    bool getMIMEData(Buffer& value) const { return get(MIME_DATA, value); }
    bool setMIMEData(const Buffer& value) { return set(MIME_DATA, value); }

    bool getModificationHistory(std::string& value) const {
        return get(MODIFICATION_HISTORY, value);
    }
    bool setModificationHistory(const std::string& value) {
        return set(MODIFICATION_HISTORY, value);
    }

    bool getXViewportPosition(short& value) const { return get(X_VIEWPORT_POSITION, value); }
    // The type is signed, so negative positions can be expressed, down to -32768.
    bool setXViewportPosition(short value) { return set(X_VIEWPORT_POSITION, value); }

    bool getYViewportPosition(short& value) const { return get(Y_VIEWPORT_POSITION, value); }
    bool setYViewportPosition(short value) { return set(Y_VIEWPORT_POSITION, value); }

    bool getAnnotationSource(int& value) const { return get(ANNOTATION_SOURCE, value); }
    bool setAnnotationSource(int value) { return set(ANNOTATION_SOURCE, value); }

    bool getDescription(std::string& value) const { return get(DESCRIPTION, value); }
    bool setDescription(const std::string& value) { return set(DESCRIPTION, value); }

    bool getZOrder(unsigned int& value) const { return get(Z_ORDER, value); }
    bool setZOrder(unsigned int value) { return set(Z_ORDER, value); }

    /// The three data items that accompany annotations. Each getter is false for any other item.
    static bool getByteOrder(const klv::DataItem& item, short& value);
    static bool getActiveLinesPerFrame(const klv::DataItem& item, unsigned short& value);
    static bool getActiveSamplesPerLine(const klv::DataItem& item, unsigned short& value);
    // Lines come before samples and both are unsigned short, so swapped arguments still compile:
    // for a picture 1920 wide and 1080 high, pass 1080 and then 1920. There is no parameter for
    // the byte order itself, so the caller does not choose it.
    static bool encode(klv::DataItem& byteOrder, klv::DataItem& activeLines,
                       klv::DataItem& activeSamples, unsigned short linesPerFrame,
                       unsigned short samplesPerLine);

private:
    struct Definition;

    // Indexes for get and set, counted from 0. A universal set identifies its items by 16-byte
    // keys, so these numbers are not what a receiver sees.
    enum FieldEnum : unsigned int {
        ID = 0,
        EVENT_INDICATOR = 1,
        MIME_MEDIA_TYPE = 2,
        MIME_DATA = 3,
        MODIFICATION_HISTORY = 4,
        X_VIEWPORT_POSITION = 5,
        Y_VIEWPORT_POSITION = 6,
        ANNOTATION_SOURCE = 7,
        DESCRIPTION = 8,
        Z_ORDER = 9,
    };

    bool isComplete() const;
};

}  // namespace quarnel::misb
