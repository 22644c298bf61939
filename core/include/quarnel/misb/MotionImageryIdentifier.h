#pragma once

#include <array>
#include <mutex>
#include <string>

#include "quarnel/base/Timestamp.h"
#include "quarnel/base/UUID.h"
#include "quarnel/codecs/klv/DataItem.h"

namespace quarnel::misb {

/// The 80-character name of a motion imagery product: when it was acquired, from which stream and
/// platform, and when it was produced. A getter is false for a part that is not set. Safe to share
/// between threads.
class QUARNEL_API MotionImageryIdentifier {
public:
    MotionImageryIdentifier() { clear(); }

    /// False, with nothing changed, for a malformed text.
    bool update(const std::string& text);
    /// Joins the parts as they are; true when that makes 80 characters.
    bool encode(std::string& text) const;
    void clear();
    bool copy(MotionImageryIdentifier& target) const;

    bool getAcquisitionStartDateTime(Timestamp& time) const { return getDateTime(START, time); }
    void setAcquisitionStartDateTime(const Timestamp& time) { setDateTime(START, time); }
    bool getAcquisitionEndDateTime(Timestamp& time) const { return getDateTime(END, time); }
    void setAcquisitionEndDateTime(const Timestamp& time) { setDateTime(END, time); }
    bool getMotionImageryStreamID(UUID& id) const;
    bool setMotionImageryStreamID(const UUID& id);
    void getPlatformType(std::string& type) const { type = get(PLATFORM); }
    /// Padded with "_" to 12 characters; false for more.
    bool setPlatformType(const std::string& type);
    bool getProductionDateTime(Timestamp& time) const;
    void setProductionDateTime(const Timestamp& time);

    /// A stream ID alone, as a KLV data item.
    static bool encode(codecs::klv::DataItem& item, const UUID& id);
    static bool decode(UUID& id, const codecs::klv::DataItem& item);

private:
    enum Field { START, END, STREAM, PLATFORM, PRODUCTION, FIELD_COUNT };
    using Fields = std::array<std::string, FIELD_COUNT>;

    std::string get(Field field) const;
    void set(Field field, std::string text);
    bool getDateTime(Field field, Timestamp& time) const;
    void setDateTime(Field field, const Timestamp& time);

    mutable std::mutex _mutex;
    Fields _fields;
};

}  // namespace quarnel::misb
