#pragma once

#include <array>
#include <cstring>
#include <deque>
#include <tuple>

#include "capture/store/Hdf5.h"

/// A coding says how a value lies in a dataset. It has
///   Size()                        the bytes of an element
///   Type()                        their description for HDF5
///   Pack(value, bytes, storage)   which leaves padding alone
///   Unpack(bytes, value)
/// The codings here are the building blocks of the layouts in Layouts.h.

namespace Fenra::Store {

/// Keeps the sequences to which packed elements point.
using TSequenceStorage = std::deque<std::vector<int>>;

template <class T>
void Put(const T& value, std::byte* bytes) {
    std::memcpy(bytes, &value, sizeof value);
}

template <class T>
T Get(const std::byte* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

/// A number, an enumerator or an id, stored as a `TStored`.
template <class TStored>
struct VNumber {
    static constexpr std::size_t Size() { return sizeof(TStored); }

    static VHandle Type() {
        if constexpr (std::is_floating_point_v<TStored>) {
            return VHandle(H5Tcopy(Size() == 4 ? H5T_NATIVE_FLOAT : H5T_NATIVE_DOUBLE));
        } else if constexpr (std::is_signed_v<TStored>) {
            static_assert(Size() == 4);
            return VHandle(H5Tcopy(H5T_NATIVE_INT32));
        } else {
            return VHandle(H5Tcopy(Size() == 1   ? H5T_NATIVE_UINT8
                                   : Size() == 4 ? H5T_NATIVE_UINT32
                                                 : H5T_NATIVE_UINT64));
        }
    }

    static void Pack(const auto& value, std::byte* bytes, TSequenceStorage&) {
        Put(static_cast<TStored>(value), bytes);
    }

    template <class T>
    static void Unpack(const std::byte* bytes, T& value) {
        value = static_cast<T>(Get<TStored>(bytes));
    }
};

/// A truth in 32 bits, of which only the lowest byte counts.
struct VFlag : VNumber<std::int32_t> {
    static void Pack(bool value, std::byte* bytes, TSequenceStorage&) {
        Put<std::int32_t>(value, bytes);
    }
    static void Unpack(const std::byte* bytes, auto& value) {
        value = (Get<std::int32_t>(bytes) & 0xFF) != 0;
    }
};

/// Points into the string that was packed.
struct VText {
    static constexpr std::size_t Size() { return sizeof(const char*); }
    static VHandle Type() { return TextType(); }

    static void Pack(const std::string& text, std::byte* bytes, TSequenceStorage&) {
        Put(text.c_str(), bytes);
    }
    static void Unpack(const std::byte* bytes, std::string& text) {
        if (const char* characters = Get<const char*>(bytes)) text = characters;
    }
};

/// Any number of integers or ids, each cut to 32 bits and widened again with its sign.
struct VSequence {
    static constexpr std::size_t Size() { return sizeof(hvl_t); }
    static VHandle Type() { return VHandle(H5Tvlen_create(H5T_NATIVE_INT)); }

    template <class TList>
    static void Pack(const TList& list, std::byte* bytes, TSequenceStorage& storage) {
        std::vector<int>& numbers = storage.emplace_back();
        for (const auto& item : list) {
            numbers.push_back(static_cast<int>(static_cast<std::uint64_t>(item)));
        }
        Put(hvl_t{numbers.size(), numbers.data()}, bytes);
    }

    template <class TList>
    static void Unpack(const std::byte* bytes, TList& list) {
        const auto sequence = Get<hvl_t>(bytes);
        for (const int number : std::span(static_cast<const int*>(sequence.p), sequence.len)) {
            list.insert(list.end(), static_cast<typename TList::value_type>(number));
        }
    }
};

/// A fixed array of numbers, row by row.
template <class TStored, hsize_t... Extents>
struct VArray {
    static constexpr std::size_t Size() { return (sizeof(TStored) * ... * Extents); }

    static VHandle Type() {
        constexpr hsize_t kExtents[] = {Extents...};
        return VHandle(H5Tarray_create2(VNumber<TStored>::Type(), sizeof...(Extents), kExtents));
    }

    template <class T>
    static void Pack(const T& values, std::byte* bytes, TSequenceStorage&) {
        static_assert(sizeof(T) == Size());
        Put(values, bytes);
    }

    template <class T>
    static void Unpack(const std::byte* bytes, T& values) {
        values = Get<T>(bytes);
    }
};

/// One member of a compound. `m_Select` takes the whole value to this part of it. A member without
/// a name is unknown to HDF5, and so arrives only when an element is copied as it is.
template <class TSelect, class TCoding>
struct VMember {
    const char* m_Name;
    std::size_t m_Offset;
    TSelect m_Select;
    TCoding m_Coding;
};

template <class TSelect, class TCoding>
constexpr VMember<TSelect, TCoding> Member(const char* name, std::size_t offset, TSelect select,
                                           TCoding coding) {
    return {name, offset, select, coding};
}

template <class... TMembers>
class VCompound {
public:
    /// Does not compile when members overlap or overhang.
    consteval VCompound(std::size_t size, TMembers... members)
        : m_Size(size), m_Members(members...) {
        std::size_t end = 0;
        const bool inOrder =
            ((members.m_Offset >= std::exchange(end, members.m_Offset + members.m_Coding.Size())) &&
             ...);
        if (!inOrder || end > size) throw "The members do not fit";
    }

    constexpr std::size_t Size() const { return m_Size; }

    VHandle Type() const {
        VHandle type(H5Tcreate(H5T_COMPOUND, m_Size));
        ForEach([&](const auto& member) {
            if (member.m_Name) {
                Check(H5Tinsert(type, member.m_Name, member.m_Offset, member.m_Coding.Type()));
            }
        });
        return type;
    }

    void Pack(const auto& value, std::byte* bytes, TSequenceStorage& storage) const {
        ForEach([&](const auto& member) {
            member.m_Coding.Pack(std::invoke(member.m_Select, value), bytes + member.m_Offset,
                                 storage);
        });
    }

    void Unpack(const std::byte* bytes, auto& value) const {
        ForEach([&](const auto& member) {
            member.m_Coding.Unpack(bytes + member.m_Offset, std::invoke(member.m_Select, value));
        });
    }

private:
    void ForEach(auto visit) const {
        std::apply([&](const auto&... members) { (visit(members), ...); }, m_Members);
    }

    std::size_t m_Size;
    std::tuple<TMembers...> m_Members;
};

/// Selects an element of a pair or a tuple.
template <std::size_t Index>
struct VElement {
    constexpr auto& operator()(auto& tuple) const { return std::get<Index>(tuple); }
};

/// A compound whose one member is the whole value.
consteval auto Wrapped(const char* name, auto coding) {
    return VCompound(coding.Size(), Member(name, 0, std::identity(), coding));
}

}  // namespace Fenra::Store
