/*
 * Creates project files in memory, opens existing ones for reading, and moves datasets and
 * attributes in and out of them. A VFile holds the process-wide lock for its whole life, and the
 * order of its members keeps the HDF5 calls of its construction and destruction inside that lock.
 * A new file is filled by the write methods and ends with Close, which hands over its memory. From
 * an opened file, values are read after their count is checked against the file's size and their
 * stored type is examined. Check and VHandle turn failed results into a VStoreError.
 */
#include "capture/store/Hdf5.h"

#include <malloc.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory_resource>

#include "capture/store/Screening.h"
#include "libs/diagnostics/Log.h"
#include "libs/memory/HugePages.h"

namespace Fenra::Store {
namespace {

// Not recursive, so a thread has to destroy one VFile before it makes another.
std::mutex libraryMutex;

// Without a maximum given, the extent is fixed at `count`, which may be zero.
VHandle SpaceOf(hsize_t count) {
    return VHandle(H5Screate_simple(1, &count, nullptr));
}

/// The file's memory is left in `memory` when HDF5 closes the file.
VHandle CreateInMemory(TFileMemory& memory) {
    // The driver asks for memory in steps of 4 MiB. The `false` passed with it means that closing
    // writes nothing to disk.
    constexpr std::size_t kGrowth = 4 << 20;
    H5FD_file_image_callbacks_t owner{};
    owner.udata = &memory;
    // HDF5 copies the user data along with the property list. These two leave the pointer alone,
    // so the copies all lead to the caller's `memory`, which has to stay in place until the file
    // is closed.
    owner.udata_copy = [](void* data) { return data; };
    owner.udata_free = [](void*) -> herr_t { return 0; };
    owner.image_realloc = [](void* bytes, std::size_t size, H5FD_file_image_op_t, void*) {
        // A first request for 4 MiB gets 256 MiB, and later ones return here until that is full. A
        // request for 260 MiB then gets 520 MiB.
        if (size <= malloc_usable_size(bytes)) return bytes;
        // Moving huge pages is slow. Of so large a block, only what is filled takes memory.
        const std::size_t capacity = std::max<std::size_t>(2 * size, 256 << 20);
        void* const larger = std::realloc(bytes, capacity);
        // A failed realloc leaves the old block intact, so a second try with the bare size is
        // possible.
        if (!larger) return std::realloc(bytes, size);  // The system may count all of it.
        quarnel::preferHugePages(larger, capacity);
        return larger;
    };
    // Keeps the block instead of freeing it. It came from realloc, which matches the std::free in
    // TFileMemory.
    owner.image_free = [](void* bytes, H5FD_file_image_op_t, void* data) -> herr_t {
        static_cast<TFileMemory*>(data)->reset(static_cast<std::byte*>(bytes));
        return 0;
    };

    const VHandle access(H5Pcreate(H5P_FILE_ACCESS));
    Check(H5Pset_fapl_core(access, kGrowth, false));
    Check(H5Pset_file_image_callbacks(access, &owner));
    // What every version of HDF5 can read, also when a newer one would write it otherwise.
    Check(H5Pset_libver_bounds(access, H5F_LIBVER_EARLIEST, H5F_LIBVER_LATEST));
    // The driver would read a file of this name, so it is one that cannot exist.
    return VHandle(H5Fcreate("/dev/null/project", H5F_ACC_TRUNC, H5P_DEFAULT, access));
}

VHandle OpenForReading(const std::string& fileName) {
    // A call that succeeds need not clear errno, so an old EWOULDBLOCK could set off the warning
    // below.
    errno = 0;
    const hid_t file = H5Fopen(fileName.c_str(), H5F_ACC_RDONLY, H5P_DEFAULT);
    if (file >= 0) return VHandle(file);

    // Some storage has no locks, and a program that writes the file holds one.
    if (errno == EWOULDBLOCK) {
        VANTRACE_WARN("Fenra", "Another program is writing [%s], which may be incomplete.",
                      fileName);
    }
    // Tries again without locks, whatever made the first attempt fail. A file that is missing or
    // is not HDF5 fails here too, and VHandle throws.
    const VHandle access(H5Pcreate(H5P_FILE_ACCESS));
    Check(H5Pset_file_locking(access, false, true));
    return VHandle(H5Fopen(fileName.c_str(), H5F_ACC_RDONLY, access));
}

/// An access list for datasets and links, which follows no link into another file.
VHandle ConfinedAccess() {
    const auto refuse = [](const char*, const char*, const char*, const char*, unsigned*, hid_t,
                           void*) -> herr_t { return -1; };
    // A dataset access list is also a link access list, so this one serves H5Dopen2, H5Lexists and
    // the attribute calls alike.
    VHandle access(H5Pcreate(H5P_DATASET_ACCESS));
    Check(H5Pset_elink_cb(access, refuse, nullptr));
    return access;
}

// Virtual datasets and external raw storage name other files without a link, so the refusal in
// ConfinedAccess does not reach them.
bool IsStoredElsewhere(hid_t dataset) {
    const VHandle creation(H5Dget_create_plist(dataset));
    return H5Pget_layout(creation) == H5D_VIRTUAL || H5Pget_external_count(creation) != 0;
}

/// Holds the texts and sequences of one read, up to a limit, and frees them however it ends.
class VReadArena {
public:
    // HDF5 keeps the address of this object for its allocations, so the arena has to outlive the
    // read. Its free callback does nothing, because the buffer releases everything at once when
    // the arena is destroyed.
    explicit VReadArena(std::size_t limit)
        : m_Left(limit), m_Transfer(H5Pcreate(H5P_DATASET_XFER)) {
        Check(H5Pset_vlen_mem_manager(
            m_Transfer, Allocate, this, [](void*, void*) {}, nullptr));
    }

    hid_t GetTransferList() const { return m_Transfer; }

private:
    // No exception may pass through the C library, hence noexcept. A null result makes the read
    // fail: with a limit of 1000, a request for 500 after one for 600 is refused.
    static void* Allocate(std::size_t size, void* self) noexcept {
        auto& arena = *static_cast<VReadArena*>(self);
        if (size > arena.m_Left) return nullptr;
        arena.m_Left -= size;
        return arena.m_Memory.allocate(size);
    }

    std::size_t m_Left;
    std::pmr::monotonic_buffer_resource m_Memory;
    VHandle m_Transfer;
};

/// Names the dataset in what `transfer` throws.
void Attempt(const char* failure, const std::string& path, auto transfer) {
    // The path replaces the inner message. Exceptions of other types pass unchanged.
    try {
        transfer();
    } catch (const VStoreError&) {
        throw VStoreError(Vantrace::Format(failure, path));
    }
}

void WriteOneAttribute(hid_t file, const std::string& group, const std::string& name, hid_t type,
                       const void* value) {
    const VHandle attribute(H5Acreate_by_name(file, group.c_str(), name.c_str(), type, SpaceOf(1),
                                              H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT));
    Check(H5Awrite(attribute, type, value));
}

}  // namespace

// HDF5 reports failure as a negative number in identifiers, counts and truth values alike, and
// this parameter type holds them all.
void Check(std::int64_t result) {
    if (result < 0) throw VStoreError("An HDF5 call failed");
}

VHandle::VHandle(hid_t id) : m_Id(id) {
    Check(id);
}

// A moved-from handle has a negative id and releases nothing. H5Idec_ref suits files, types,
// spaces and lists alike.
VHandle::~VHandle() {
    if (m_Id >= 0) H5Idec_ref(m_Id);
}

VHandle TextType() {
    VHandle type(H5Tcopy(H5T_C_S1));
    Check(H5Tset_size(type, H5T_VARIABLE));
    return type;
}

// The lock is a member, so it is taken before this body calls the library, and is released after
// the destructor's body has put the error printer back.
VFile::VSession::VSession() : m_Lock(libraryMutex) {
    H5Eget_auto2(H5E_DEFAULT, &m_ErrorPrinter, &m_ErrorPrinterData);
    H5Eset_auto2(H5E_DEFAULT, nullptr, nullptr);
}

VFile::VSession::~VSession() {
    H5Eset_auto2(H5E_DEFAULT, m_ErrorPrinter, m_ErrorPrinterData);
}

// m_File is given the address of m_Memory, which is therefore declared before it and destroyed
// after it. m_Screening stays null, so Read and ReadAttribute need a file that was opened by name.
VFile::VFile() : m_File(CreateInMemory(m_Memory)), m_Access(ConfinedAccess()) {}

// The time is noted before HDF5 opens the file, so a write in between counts as a change.
VFile::VFile(const std::string& fileName)
    : m_Source(FileOpen64(fileName.c_str(), O_RDONLY)),
      m_Written(WhenWritten()),
      m_File(OpenForReading(fileName)),
      m_Access(ConfinedAccess()),
      m_Screening(std::make_unique<VScreening>(m_File)) {}

// Defaulted here because unique_ptr needs the complete VScreening to delete it.
VFile::~VFile() = default;

VFileImage VFile::Close() {
    // The size has to be asked for while the file is open, and cannot be told from the block,
    // which may be far larger than its contents.
    Check(H5Fflush(m_File, H5F_SCOPE_LOCAL));
    const ssize_t size = H5Fget_file_image(m_File, nullptr, 0);
    Check(size);
    { const VHandle closed = std::move(m_File); }
    // Closing fills m_Memory through `image_free`. It is still empty if HDF5 kept the file open,
    // as it does while an object in it has an open identifier.
    if (!m_Memory) throw VStoreError("HDF5 could not close a file");
    return {std::move(m_Memory), static_cast<std::size_t>(size)};
}

std::size_t VFile::GetSize() const {
    hsize_t size = 0;
    Check(H5Fget_filesize(m_File, &size));
    return size;
}

VFile::TTime VFile::WhenWritten() const {
    // Zeroed, so that a failing fstat gives a time of zero and not a random one.
    struct stat status = {};
    fstat(m_Source.Get(), &status);
    return {status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

bool VFile::Has(const std::string& path) const {
    // The library answers only about the last step of a path.
    const std::size_t lastSlash = path.rfind('/');
    // For "/Temporal/Frames" this asks about "/Temporal" first. A slash at position 0 is the root,
    // where the recursion ends.
    if (lastSlash != path.npos && lastSlash > 0 && !Has(path.substr(0, lastSlash))) return false;
    const htri_t exists = H5Lexists(m_File, path.c_str(), m_Access);
    Check(exists);
    return exists > 0;
}

void VFile::CreateGroup(const std::string& path) {
    const VHandle group(H5Gcreate2(m_File, path.c_str(), H5P_DEFAULT, H5P_DEFAULT, H5P_DEFAULT));
}

void VFile::Write(const std::string& path, const VElements& elements) {
    Attempt("Could not write vector [%s] into .fenra file", path, [&] {
        const auto& [type, bytes] = elements;
        // The count follows from the bytes: 84 bytes of a 28-byte type make 3 elements.
        const VHandle dataset(H5Dcreate2(m_File, path.c_str(), type,
                                         SpaceOf(bytes.size() / H5Tget_size(type)), H5P_DEFAULT,
                                         H5P_DEFAULT, H5P_DEFAULT));
        // An empty table still gets its dataset, with zero elements.
        if (!bytes.empty()) {
            Check(H5Dwrite(dataset, type, H5S_ALL, H5S_ALL, H5P_DEFAULT, bytes.data()));
        }
    });
}

void VFile::Read(const std::string& path, const VElements& blank,
                 const std::function<void(const std::byte*)>& take) const {
    Attempt("Could not read [%s]", path, [&] {
        const VHandle dataset(H5Dopen2(m_File, path.c_str(), m_Access));
        if (IsStoredElsewhere(dataset)) throw VStoreError("Not a part of this file");
        const VHandle space(H5Dget_space(dataset));
        const hssize_t count = H5Sget_simple_extent_npoints(space);
        // Tested before `count` decides how much memory is allocated. A negative count turns huge
        // in the cast and is refused as well.
        if (H5Sget_simple_extent_ndims(space) != 1 || static_cast<std::size_t>(count) > GetSize()) {
            throw VStoreError("Not a list that this file can hold");
        }
        if (count == 0) return;
        m_Screening->Examine(
            VHandle(H5Dget_type(dataset)), count, [&](hid_t probe, void* elements) {
                return H5Dread(dataset, probe, H5S_ALL, H5S_ALL, H5P_DEFAULT, elements);
            });

        const std::size_t size = blank.m_Bytes.size();
        std::vector<std::byte> bytes(count * size);
        // With 3 elements of 28 bytes, the copies of `blank` start at 0, 28 and 84 - 28 = 56. They
        // have to be in place before H5Dread, which fills in what the file has.
        for (hssize_t i = 0; i < count; ++i) {
            std::memcpy(&bytes[i * size], blank.m_Bytes.data(), size);
        }
        VReadArena arena(GetSize());
        Check(H5Dread(dataset, blank.m_Type, H5S_ALL, H5S_ALL, arena.GetTransferList(),
                      bytes.data()));
        for (hssize_t i = 0; i < count; ++i) take(&bytes[i * size]);
    });
}

void VFile::WriteAttribute(const std::string& group, const std::string& name, int value) {
    WriteOneAttribute(m_File, group, name, H5T_NATIVE_INT, &value);
}

void VFile::WriteAttribute(const std::string& group, const std::string& name,
                           const std::string& text) {
    // For a text of variable length HDF5 wants the address of the pointer, not the characters. A
    // null character inside the text would end it.
    const char* characters = text.c_str();
    WriteOneAttribute(m_File, group, name, TextType(), &characters);
}

template <class T>
std::vector<T> VFile::ReadAttribute(const std::string& group, const std::string& name,
                                    hid_t type) const {
    // The group is looked up first, because asking for an attribute of a missing group is an error
    // and not a plain no.
    if (!Has(group) || H5Aexists_by_name(m_File, group.c_str(), name.c_str(), m_Access) == 0) {
        return {};
    }
    const VHandle attribute(
        H5Aopen_by_name(m_File, group.c_str(), name.c_str(), H5P_DEFAULT, m_Access));
    const auto count =
        static_cast<std::size_t>(H5Sget_simple_extent_npoints(VHandle(H5Aget_space(attribute))));
    if (count > GetSize()) throw VStoreError(Vantrace::Format("Could not read [%s]", name));
    if (count == 0) return {};
    m_Screening->Examine(VHandle(H5Aget_type(attribute)), count, [&](hid_t probe, void* elements) {
        return H5Aread(attribute, probe, elements);
    });
    std::vector<T> values(count);
    // Values that cannot be read as `type` count as absent, while a failure to open the attribute
    // throws.
    if (H5Aread(attribute, type, values.data()) < 0) return {};
    return values;
}

std::optional<int> VFile::ReadIntAttribute(const std::string& group,
                                           const std::string& name) const {
    const std::vector<int> values = ReadAttribute<int>(group, name, H5T_NATIVE_INT);
    return values.empty() ? std::nullopt : std::optional(values.front());
}

std::optional<std::string> VFile::ReadTextAttribute(const std::string& group,
                                                    const std::string& name) const {
    std::optional<std::string> first;
    // Goes on after the first text is found, since HDF5 allocated each of them and its own
    // function has to free them. The copy in `first` is made before that.
    for (char* text : ReadAttribute<char*>(group, name, TextType())) {
        if (text && !first) first = text;
        H5free_memory(text);
    }
    return first;
}

}  // namespace Fenra::Store
