#pragma once

#include <memory>

#include "quarnel/codecs/DirectionEnum.h"
#include "quarnel/codecs/klv/DataItem.h"
#include "quarnel/codecs/klv/FixedLengthPack.h"
#include "quarnel/codecs/klv/GlobalSet.h"
#include "quarnel/codecs/klv/Label.h"
#include "quarnel/codecs/klv/LocalSet.h"
#include "quarnel/codecs/klv/UniversalSet.h"
#include "quarnel/codecs/klv/VariableLengthPack.h"

namespace quarnel::codecs::klv {

/// Finds SMPTE ST 336 items in a byte stream, in either direction of play, and skips whatever lies
/// between them. For each block, `read` once and then `decode` until it answers `NONE`, fetching
/// the items that are wanted. For one thread at a time.
///
/// In reverse, data items at the front of a block that was cut in mid-item may be the members of a
/// universal set, and wait until an earlier block tells, or until `flush`.
class QUARNEL_API Decoder {
public:
    enum DataTypeEnum {
        NONE,
        OTHER,  ///< Consumed, but cannot be fetched.
        DATA_ITEM,
        LABEL,
        UNIVERSAL_SET,
        LOCAL_SET,
        GLOBAL_SET,
        VARIABLE_LENGTH_PACK,
        FIXED_LENGTH_PACK,
    };
    using DirectionEnum = codecs::DirectionEnum;
    // Not by `using enum`: GCC 12 crashes on such names in templates.
    static constexpr DirectionEnum FORWARD = codecs::FORWARD;
    static constexpr DirectionEnum REVERSE = codecs::REVERSE;

    Decoder();
    ~Decoder();

    bool initialize();
    /// Forgets all bytes given so far.
    void reset();

    DirectionEnum getDirection() const;
    /// A change of direction resets.
    void setDirection(DirectionEnum direction);
    /// Longer items are skipped, and so are those whose length has more bytes than this one needs.
    /// It is 0xFFFFFF at first: raise it for encoders that always write four length bytes.
    unsigned int getMaximumLength() const;
    /// False above 0x7FFFFFFF.
    bool setMaximumLength(unsigned int length);

    /// Copies the next block, or in reverse the one before all given so far, of at most 2 MiB.
    /// False for an empty block and while a decoded item is still to be fetched or passed.
    bool read(const unsigned char* data, unsigned int length);
    bool read(Buffer& data, unsigned int length);
    bool read(Buffer& data) { return read(data, data.getLength()); }

    /// Moves on to the next complete item.
    DataTypeEnum decode();
    /// In reverse, says that no earlier block will come: `decode` then gives the items that wait.
    void flush();

    /// Each takes the item that `decode` announced; false, with nothing changed, for another type.
    bool getDataItem(DataItem& item) { return fetch(DATA_ITEM, item); }
    bool getLabel(Label& label) { return fetch(LABEL, label); }
    bool getUniversalSet(UniversalSet& set) { return fetch(UNIVERSAL_SET, set); }
    bool getLocalSet(LocalSet& set) { return fetch(LOCAL_SET, set); }
    bool getGlobalSet(GlobalSet& set) { return fetch(GLOBAL_SET, set); }
    bool getVariableLengthPack(VariableLengthPack& pack) {
        return fetch(VARIABLE_LENGTH_PACK, pack);
    }
    bool getFixedLengthPack(FixedLengthPack& pack) { return fetch(FIXED_LENGTH_PACK, pack); }

private:
    struct State;

    bool fetch(DataTypeEnum type, Item& item);

    std::unique_ptr<State> _state;
};

}  // namespace quarnel::codecs::klv
