#pragma once

#include <cstdint>
#include <functional>
#include <map>

#include "capture/store/Hdf5.h"
#include "capture/utils/File64.h"

namespace Fenra::Store {

/// Looks at stored values before HDF5 converts them. The library trusts a stored type's offsets
/// and a text's reference into the global heap, so one damaged byte in either can crash it.
class VScreening {
public:
    /// Reads all elements of a dataset or an attribute as `type`.
    using TRead = std::function<herr_t(hid_t type, void* elements)>;

    explicit VScreening(hid_t file);
    ~VScreening();

    /// Throws unless the `count` elements are safe to read.
    void Examine(hid_t storedType, std::size_t count, const TRead& read);

private:
    /// The sizes of a heap collection's objects, by index.
    using TObjectSizes = std::map<std::uint32_t, std::uint64_t>;

    void ExamineReference(std::span<const std::uint8_t> reference, std::size_t itemSize);
    TObjectSizes ReadCollection(std::uint64_t address);

    VFileDescriptor m_File;
    hsize_t m_BaseAddress = 0;
    std::uint64_t m_UnclaimedBytes;  ///< Collections do not overlap.
    std::map<std::uint64_t, TObjectSizes> m_Collections;
};

}  // namespace Fenra::Store
