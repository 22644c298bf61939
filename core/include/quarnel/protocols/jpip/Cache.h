#pragma once

#include <map>
#include <mutex>
#include <string>

#include "quarnel/protocols/jpip/CodeStreamCache.h"

namespace quarnel::protocols::jpip {

/// All that was received of one target on one host. It can be saved, and handed to a later client.
/// Safe to share between threads.
class QUARNEL_API Cache : public Serial {
public:
    Cache() = default;
    Cache(const Cache& other) : Serial(other), _contents(other.snapshot()) {}
    Cache& operator=(const Cache& other);

    /// Also drops all bins.
    bool initialize(const std::string& host, const std::string& target);
    bool isInitialized() const;
    std::string getHost() const;
    std::string getTarget() const;

    /// These drop bins; only `reset` also forgets host and target.
    void clear();
    void clear(unsigned int codeStream);
    void reset();

    bool update(const Message& message);
    /// The complete bins of a codestream and of the metadata: "Hm,H0,P3,P12,M0".
    std::string getModel(unsigned int codeStream) const;

    /// Each appends as `Bin::getData` does.
    bool getMainHeaderDataBin(Buffer& data, unsigned int codeStream) const;
    bool getTileHeaderDataBin(Buffer& data, unsigned long long id, unsigned int codeStream) const;
    bool getPrecinctDataBin(Buffer& data, unsigned long long id, unsigned int codeStream) const;
    bool getMetadataBin(Buffer& data, unsigned long long id) const;

    /// Whether the bin is there and valid.
    bool hasMainHeaderDataBin(unsigned int codeStream) const;
    bool hasTileHeaderDataBin(unsigned long long id, unsigned int codeStream) const;
    bool hasPrecinctDataBin(unsigned long long id, unsigned int codeStream) const;
    bool hasMetadataBin(unsigned long long id) const;

    /// False unless initialized.
    bool serialize(Serializer& serializer) const override;
    /// A failure leaves the cache without bins.
    bool deserialize(Deserializer& deserializer) override;

private:
    struct Contents {
        bool initialized = false;
        std::string host, target;
        std::map<unsigned int, CodeStreamCache> codeStreams;
        std::map<unsigned long long, Bin> metadata;
    };

    Contents snapshot() const;
    void replace(Contents contents);
    const Bin* find(Bin::TypeEnum type, unsigned long long id, unsigned int codeStream) const;
    bool get(Buffer& data, Bin::TypeEnum type, unsigned long long id,
             unsigned int codeStream) const;
    bool has(Bin::TypeEnum type, unsigned long long id, unsigned int codeStream) const;

    mutable std::mutex _mutex;
    Contents _contents;
};

}  // namespace quarnel::protocols::jpip
