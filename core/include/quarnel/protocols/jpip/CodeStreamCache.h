#pragma once

#include <map>
#include <string>

#include "quarnel/protocols/jpip/Bin.h"

namespace quarnel::protocols::jpip {

/// The data-bins of one codestream. For one thread at a time.
class QUARNEL_API CodeStreamCache : public Serial {
public:
    void clear() { *this = CodeStreamCache(); }
    bool update(const Message& message);
    /// Replaces the bin of that type and identifier.
    bool update(const Bin& bin);

    /// The complete bins, as a request's "model" field lists them: "Hm,H0,P3,P12".
    std::string getModel() const;

    /// Null for a bin that is absent. Each pointer is valid until the next change.
    const Bin* getMainHeaderDataBin() const { return &_mainHeader; }
    const Bin* getTileHeaderDataBin(unsigned long long id) const;
    const Bin* getPrecinctDataBin(unsigned long long id) const;

    bool serialize(Serializer& serializer) const override;
    /// A failure leaves the cache empty.
    bool deserialize(Deserializer& deserializer) override;

private:
    using Bins = std::map<unsigned long long, Bin>;

    Bins* binsOf(Bin::TypeEnum type);

    Bin _mainHeader{0, Bin::MAIN_HEADER};
    Bins _tileHeaders, _precincts, _tiles;
};

}  // namespace quarnel::protocols::jpip
