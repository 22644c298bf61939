#pragma once

#include <bit>
#include <mutex>

#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb::photogrammetry {

struct Layout;

/// A pack of MISB ST 0801: a timestamp, a version and then elements at fixed offsets, of which any
/// number may be missing at the end. A sigma is a standard deviation and a rho a correlation.
/// Numbers are carried in the caller's units. Safe to share between threads.
///
///  - A getter is false for an element beyond the end. A received infinity or NaN is given as such.
///  - A setter is false, and changes nothing, out of range and while an earlier element is missing.
///    Each class lists its elements in that order.
///  - A setter of several elements stops at the first that fails, and is not atomic.
class QUARNEL_API TruncationPack {
public:
    /// A null key gives zeros.
    TruncationPack(const unsigned char* key, unsigned int maximumLength);
    virtual ~TruncationPack();

    unsigned int getLength() const;
    /// How long the setters may make the value.
    unsigned int getMaximumLength() const;
    void clear();

    /// Takes the value whole, whatever its length. False, with nothing changed, for another key.
    bool update(const klv::FixedLengthPack& pack);
    bool encode(klv::FixedLengthPack& pack) const;
    /// False for a pack of another kind.
    bool copy(TruncationPack& destination) const;

    bool getTimestamp(unsigned long long& value) const { return getValue(value, kTimestampOffset); }
    bool setTimestamp(unsigned long long value) { return setValue(value, kTimestampOffset); }
    bool getVersion(unsigned short& value) const { return getValue(value, kVersionOffset); }
    bool setVersion(unsigned short value) { return setValue(value, kVersionOffset); }

protected:
    using Lock = std::lock_guard<std::mutex>;

    /// `layout` is borrowed for good.
    explicit TruncationPack(const Layout& layout);

    static void copyKeyOf(const Layout& layout, unsigned char* key);
    static bool isKeyOf(const Layout& layout, const unsigned char* key);

    // By an element's tag in the layout. False for one that the layout lacks.
    template <class T>
    bool get(unsigned int element, T& value) const {
        double number = 0;
        if (!getElement(element, number)) return false;
        value = static_cast<T>(number);
        return true;
    }
    bool set(unsigned int element, double value);
    template <class... Values>
    bool setFrom(unsigned int element, Values... values) {
        return (set(element++, values) && ...);
    }

    // By offset. Numbers travel most significant byte first.
    bool getValue(unsigned char* bytes, unsigned int offset, unsigned int width,
                  bool reverse) const;
    bool setValue(const unsigned char* bytes, unsigned int offset, unsigned int width,
                  bool reverse);
    template <class T>
    bool getValue(T& value, unsigned int offset) const {
        return getValue(reinterpret_cast<unsigned char*>(&value), offset, sizeof(T), kLittleEndian);
    }
    template <class T>
    bool setValue(T value, unsigned int offset) {
        return setValue(reinterpret_cast<unsigned char*>(&value), offset, sizeof(T), kLittleEndian);
    }

    // These expect the lock to be held.
    /// May this pack be copied onto one with `key`, or take the value of one? By default only for
    /// its own key.
    virtual bool verifyCopy(const unsigned char* key) const;
    virtual bool verifyUpdate(const unsigned char* key);
    /// Both drop the value. A null key keeps the present one.
    void reset(const unsigned char* key, unsigned int maximumLength);
    void reset(const Layout& layout);
    const unsigned char* getKey() const { return _key.data(); }

    mutable std::mutex _mutex;

private:
    static constexpr bool kLittleEndian = std::endian::native == std::endian::little;
    static constexpr unsigned int kTimestampOffset = 0;
    static constexpr unsigned int kVersionOffset = 8;

    bool getElement(unsigned int element, double& value) const;
    bool store(std::size_t offset, std::span<const std::uint8_t> bytes);

    const Layout* _layout = nullptr;
    klv::Key _key{};
    unsigned int _maximumLength = 0;
    std::vector<std::uint8_t> _value;
};

}  // namespace quarnel::misb::photogrammetry
