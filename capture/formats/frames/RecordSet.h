#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "capture/formats/frames/Element.h"
#include "capture/utils/String.h"

/// What every kind of set offers: the records of one camera in one frame, under its name.
template <class SetInterface>
class IRecordSet {
public:
    virtual ~IRecordSet() = default;
    /// Hands everything over in one call of the destination's `Set`.
    virtual void CopyTo(SetInterface& destination) const = 0;
    virtual std::uint32_t Size() const = 0;
    virtual void GetName(IString& name) const = 0;
    virtual void SetName(const IString& name) = 0;

    void CopyFrom(const SetInterface& source) { source.CopyTo(static_cast<SetInterface&>(*this)); }
};

/// The storage behind the concrete sets.
template <class Interface, class Record>
class VRecordSet : public Interface {
public:
    std::uint32_t Size() const override { return static_cast<std::uint32_t>(m_Records.size()); }
    void GetName(IString& name) const override { m_Name.CopyTo(name); }
    void SetName(const IString& name) override { name.CopyTo(m_Name); }

    const std::vector<Record>& Records() const { return m_Records; }
    const Record& operator[](std::uint32_t index) const { return m_Records[index]; }
    const std::string& Name() const { return m_Name; }
    std::string& Name() { return m_Name; }

protected:
    const Record* GetArray() const { return m_Records.empty() ? nullptr : m_Records.data(); }

    /// Without an array, records are only added, as zeros, or dropped.
    void Assign(const Record* records, std::uint32_t count, const IString& name) {
        if (records && records != m_Records.data()) m_Records.assign(records, records + count);
        m_Records.resize(count);
        SetName(name);
    }

    bool CopyRecord(std::uint32_t index, IElement<Record>& element) const {
        if (index < Size()) element.Set(m_Records[index]);
        return index < Size();
    }

    template <class Pointer>
    bool PointAt(std::uint32_t index, Pointer& record) const {
        if (index < Size()) record = const_cast<Pointer>(&m_Records[index]);
        return index < Size();
    }

    template <class Pointer>
    void PointAtAll(Pointer& records, std::int32_t& count) const {
        records = const_cast<Pointer>(GetArray());
        count = static_cast<std::int32_t>(Size());
    }

    std::vector<Record> m_Records;
    VStringStd m_Name;
};
