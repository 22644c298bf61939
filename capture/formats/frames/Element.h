#pragma once

/// One record of a camera, reached only by copying.
template <class Record>
class IElement {
public:
    virtual ~IElement() = default;
    virtual void Set(const Record& record) = 0;
    virtual void CopyTo(IElement& destination) const = 0;

    IElement& CopyFrom(const IElement& source) {
        source.CopyTo(*this);
        return *this;
    }
};
