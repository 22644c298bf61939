#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "quarnel/misb/ItemValues.h"

namespace quarnel::misb::photogrammetry {

/// A local set of correlation coefficients (MISB ST 0801). The caller knows which pair of
/// parameters each tag stands for. Getters are false for what is absent. Safe to share between
/// threads.
class QUARNEL_API CorrelationSet {
public:
    /// Replaces the timestamp and the version, and merges the coefficients. Items of the wrong
    /// length are skipped. False, with nothing changed, for another key.
    bool update(const klv::LocalSet& set);
    bool encode(klv::LocalSet& set) const;
    void clear();

    bool getTimestamp(unsigned long long& value) const;
    bool setTimestamp(unsigned long long value);
    bool getVersion(unsigned short& value) const;
    bool setVersion(unsigned short value);

    bool getCorrelationCoefficient(double& coefficient, unsigned int tag) const;
    /// False outside -1 to 1, and for a tag that holds no coefficient.
    bool setCorrelationCoefficient(double coefficient, unsigned int tag);

protected:
    struct Definition;

    explicit CorrelationSet(const Definition& definition) : _definition(definition) {}
    ~CorrelationSet() = default;

    bool copyTo(CorrelationSet& destination) const;

private:
    using Lock = std::lock_guard<std::mutex>;

    struct Contents {
        std::optional<std::uint64_t> timestamp;
        std::optional<std::uint16_t> version;
        std::map<unsigned int, std::uint16_t> coefficients;  ///< Their codes, by tag.
    };

    const Definition& _definition;
    mutable std::mutex _mutex;
    Contents _contents;
};

}  // namespace quarnel::misb::photogrammetry
