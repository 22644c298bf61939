/*
 * Checks a stored HDF5 type and the heap references in its elements before the library converts
 * them. Examine first walks the type, which checks its layout and yields one probe for each text
 * or sequence inside. Each probe then reads the raw 16-byte references through a conversion
 * registered for that purpose, and each reference is compared with the object sizes found in its
 * heap collection. Collections are read straight from the file through a duplicated descriptor and
 * kept by address, so each is parsed once. A mismatch throws VStoreError.
 */
#include "capture/store/Screening.h"

#include <fcntl.h>

#include <array>
#include <memory>

#include "libs/bytes/Endian.h"

// The layouts are those of the HDF5 file format, section III.E "Global Heap".

namespace Fenra::Store {
namespace {

constexpr std::size_t kLargestElement = 4096;
/// A stored text or sequence: its length, a collection's address and an index in that.
constexpr std::size_t kReferenceSize = 16;
/// Of a collection, and of each object in it. Both end with a size.
constexpr std::size_t kHeapHeaderSize = 16;
constexpr std::uint64_t kHeapAlignment = 8;
constexpr const char* kReferenceTag = "Fenra heap reference";

void Require(bool isSound) {
    if (!isSound) throw VStoreError("The file is damaged");
}

// Does no bounds check: the caller must make sure that `offset` plus the size of T lies within the
// bytes.
template <class T>
T Load(std::span<const std::uint8_t> bytes, std::size_t offset) {
    return quarnel::bytes::load<T, std::endian::little>(bytes.data() + offset);
}

// The tag sets this type apart from other opaque types of 16 bytes, and KeepReference accepts no
// other.
VHandle ReferenceType() {
    VHandle type(H5Tcreate(H5T_OPAQUE, kReferenceSize));
    Check(H5Tset_tag(type, kReferenceTag));
    return type;
}

using TLibraryText = std::unique_ptr<char, decltype(&H5free_memory)>;

/// A conversion that hands a reference over as it is, instead of following it.
herr_t KeepReference(hid_t stored, hid_t wanted, H5T_cdata_t* step, std::size_t, std::size_t,
                     std::size_t, void*, void*, hid_t) {
    // HDF5 first calls with H5T_CONV_INIT to ask whether the pair of types is supported, and -1
    // declines. Soft conversions are offered by type class, hence the check of tag and size. Later
    // calls leave the buffer as it is, which works because both sides are 16 bytes.
    if (step->command != H5T_CONV_INIT) return 0;
    const TLibraryText tag(H5Tget_tag(wanted), H5free_memory);
    const bool isOurs = tag && tag.get() == std::string_view(kReferenceTag);
    return isOurs && H5Tget_size(stored) == kReferenceSize ? 0 : -1;
}

/// A type that picks the reference of one text or sequence out of an element.
struct VProbe {
    VHandle m_Type;
    std::size_t m_ItemSize;
};

std::vector<VProbe> ExamineType(hid_t type);

// Wraps each probe of a member in a compound with just that member. HDF5 matches compound members
// by name, so reading with the result fetches one reference per element and leaves out the rest.
// An element with two texts gives two probes, and nested compounds are wrapped once per level.
std::vector<VProbe> ExamineMembers(hid_t compound) {
    const std::size_t size = H5Tget_size(compound);
    std::vector<VProbe> probes;
    for (int member = 0; member < H5Tget_nmembers(compound); ++member) {
        const VHandle type(H5Tget_member_type(compound, member));
        const std::size_t offset = H5Tget_member_offset(compound, member);
        // Compared by subtraction so that a huge offset cannot wrap. In 24 bytes, a member at
        // offset 16 may take up to 8.
        Require(offset <= size && H5Tget_size(type) <= size - offset);
        for (const VProbe& inner : ExamineType(type)) {
            const TLibraryText name(H5Tget_member_name(compound, member), H5free_memory);
            VHandle outer(H5Tcreate(H5T_COMPOUND, kReferenceSize));
            Check(H5Tinsert(outer, name.get(), 0, inner.m_Type));
            probes.push_back({std::move(outer), inner.m_ItemSize});
        }
    }
    return probes;
}

// All positions are in bits. A common 32-bit float passes with its sign at bit 31, an exponent of
// 8 bits from 23 and a mantissa of 23 bits from 0.
void ExamineNumber(hid_t type) {
    const std::size_t bits = 8 * H5Tget_size(type);
    const std::size_t precision = H5Tget_precision(type);
    Require(bits <= 64 && precision > 0 && H5Tget_offset(type) + precision <= bits);
    if (H5Tget_class(type) != H5T_FLOAT) return;
    std::size_t sign, exponent, exponentBits, mantissa, mantissaBits;
    Check(H5Tget_fields(type, &sign, &exponent, &exponentBits, &mantissa, &mantissaBits));
    Require(sign < bits && exponent + exponentBits <= bits && mantissa + mantissaBits <= bits);
}

/// The size of one item of an array or a sequence.
std::size_t ExamineItems(hid_t type) {
    const VHandle item(H5Tget_super(type));
    // Items may not hold references themselves, because a probe reaches only one level: an array
    // of texts is refused.
    Require(ExamineType(item).empty());
    return H5Tget_size(item);
}

// The extents must multiply up to the size that the type claims. Items of 8 bytes in 3 by 4 give
// 24 and then 96, so the type must have 96 bytes.
void ExamineArray(hid_t type) {
    std::vector<hsize_t> extents(std::max(H5Tget_array_ndims(type), 1));
    Check(H5Tget_array_dims2(type, extents.data()));
    std::size_t size = ExamineItems(type);
    for (const hsize_t extent : extents) {
        // Checked before multiplying, which keeps the product within kLargestElement and free of
        // overflow. The maximum avoids a division by zero after an extent of 0.
        Require(extent <= kLargestElement / std::max<std::size_t>(size, 1));
        size *= extent;
    }
    Require(size == H5Tget_size(type));
}

/// Throws unless every part of the type lies within it.
std::vector<VProbe> ExamineType(hid_t type) {
    Require(H5Tget_size(type) > 0 && H5Tget_size(type) <= kLargestElement);
    std::vector<VProbe> probes;
    switch (H5Tget_class(type)) {
        case H5T_COMPOUND: return ExamineMembers(type);
        case H5T_INTEGER:
        case H5T_FLOAT: ExamineNumber(type); break;
        case H5T_ARRAY: ExamineArray(type); break;
        case H5T_ENUM: Require(ExamineItems(type) == H5Tget_size(type)); break;
        case H5T_VLEN: probes.push_back({ReferenceType(), ExamineItems(type)}); break;
        case H5T_STRING:
            if (H5Tis_variable_str(type) > 0) {
                probes.push_back({ReferenceType(), ExamineItems(type)});
            }
            break;
        default: break;  // Nothing else converts to what a project holds.
    }
    return probes;
}

/// Another save may have taken over the file's name by now.
VFileDescriptor ShareDescriptor(hid_t file) {
    void* descriptor = nullptr;
    Check(H5Fget_vfd_handle(file, H5P_DEFAULT, &descriptor));
    // The duplicate can be closed on its own without closing the one that HDF5 uses.
    return VFileDescriptor(fcntl(*static_cast<int*>(descriptor), F_DUPFD_CLOEXEC, 0));
}

}  // namespace

VScreening::VScreening(hid_t file)
    : m_File(ShareDescriptor(file)), m_UnclaimedBytes(m_File.GetSize()) {
    // Addresses in the file count from the end of the user block. With a block of 512 bytes,
    // address 2048 lies at position 2560.
    Check(H5Pget_userblock(VHandle(H5Fget_create_plist(file)), &m_BaseAddress));
    Check(H5Tregister(H5T_PERS_SOFT, kReferenceTag, TextType(), ReferenceType(), KeepReference));
}

VScreening::~VScreening() {
    // The null name and the invalid types act as wildcards, so the function alone decides what is
    // removed.
    H5Tunregister(H5T_PERS_SOFT, nullptr, H5I_INVALID_HID, H5I_INVALID_HID, KeepReference);
}

// Reads all elements once per probe: 3 elements with two texts each take two reads of 48 bytes.
void VScreening::Examine(hid_t storedType, std::size_t count, const TRead& read) {
    for (const VProbe& probe : ExamineType(storedType)) {
        std::vector<std::uint8_t> references(count * kReferenceSize);
        Check(read(probe.m_Type, references.data()));
        for (std::size_t at = 0; at < references.size(); at += kReferenceSize) {
            ExamineReference({&references[at], kReferenceSize}, probe.m_ItemSize);
        }
    }
}

// A reference is 4 bytes of length, 8 of address and 4 of index. The length counts items, so a
// sequence of 3 items of 8 bytes needs an object of exactly 24. The product cannot overflow, as
// the length has 32 bits and an item at most 4096 bytes.
void VScreening::ExamineReference(std::span<const std::uint8_t> reference, std::size_t itemSize) {
    const std::uint64_t length = Load<std::uint32_t>(reference, 0);
    const auto address = Load<std::uint64_t>(reference, 4);
    if (address == 0) return;  // A null text, or an empty sequence.

    if (!m_Collections.contains(address)) m_Collections.emplace(address, ReadCollection(address));
    const TObjectSizes& sizes = m_Collections.at(address);
    const auto object = sizes.find(Load<std::uint32_t>(reference, 12));
    Require(object != sizes.end() && object->second == length * itemSize);
}

VScreening::TObjectSizes VScreening::ReadCollection(std::uint64_t address) {
    std::array<std::uint8_t, kHeapHeaderSize> header;
    // Each call overwrites the shared header buffer, so the index must be taken from it before the
    // next one.
    const auto readHeader = [&](std::uint64_t offset) {
        const std::uint64_t position = m_BaseAddress + address + offset;
        Require(FileReadAt64(m_File.Get(), position, header.data(), header.size()) == 0);
        return Load<std::uint64_t>(header, 8);
    };

    const std::uint64_t end = readHeader(0);
    Require(end >= kHeapHeaderSize && end <= m_UnclaimedBytes);
    // Each collection uses up its share of the file size, which bounds the total work however many
    // addresses a damaged file names.
    m_UnclaimedBytes -= end;

    TObjectSizes sizes;
    // `at` never passes `end`, so the subtraction cannot wrap. A rest too short for a header ends
    // the walk.
    for (std::uint64_t at = kHeapHeaderSize; end - at >= kHeapHeaderSize;) {
        const std::uint64_t size = readHeader(at);
        const auto index = Load<std::uint16_t>(header, 0);
        // Index 0 is the free space, whose size counts its header too.
        const std::uint64_t padded = (size + kHeapAlignment - 1) / kHeapAlignment * kHeapAlignment;
        // An object of 20 bytes is padded to 24 and takes 40 with its header.
        const std::uint64_t step = index == 0 ? size : kHeapHeaderSize + padded;
        // The limit on `size` also rejects values so large that the padding above wrapped. A step
        // of at least one header makes sure that the loop ends.
        Require(size <= end && step >= kHeapHeaderSize && step <= end - at);
        if (index != 0) sizes[index] = size;
        at += step;
    }
    return sizes;
}

}  // namespace Fenra::Store
