#pragma once

#include <hdf5.h>

#include <cstddef>
#include <cstdlib>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "capture/utils/File64.h"

// The little of HDF5 that a project file needs. Every failure is thrown as a `VStoreError`.

namespace Fenra::Store {

struct VStoreError : std::runtime_error {
    using runtime_error::runtime_error;
};

/// Owns an HDF5 identifier of any kind.
class VHandle {
public:
    /// Throws when `id` is a failed call's result.
    explicit VHandle(hid_t id);
    VHandle(VHandle&& other) noexcept : m_Id(std::exchange(other.m_Id, H5I_INVALID_HID)) {}
    ~VHandle();

    operator hid_t() const { return m_Id; }

private:
    hid_t m_Id;
};

/// Throws for a failed call's result.
void Check(std::int64_t result);

/// A string of variable length; in memory a `const char*`.
VHandle TextType();

/// A table of fixed-size elements in memory, and the type that describes one.
struct VElements {
    VHandle m_Type;
    std::vector<std::byte> m_Bytes;
};

struct VFree {
    void operator()(void* memory) const { std::free(memory); }
};
using TFileMemory = std::unique_ptr<std::byte, VFree>;

/// All bytes of a file that was made in memory.
class VFileImage {
public:
    VFileImage(TFileMemory memory, std::size_t size) : m_Memory(std::move(memory)), m_Size(size) {}

    std::span<const std::byte> GetBytes() const { return {m_Memory.get(), m_Size}; }

private:
    TFileMemory m_Memory;
    std::size_t m_Size;
};

class VScreening;

/// An open file. While it lives no other thread can open one, and HDF5 prints no errors.
class VFile {
public:
    /// A new file, which exists in memory only.
    VFile();
    /// An existing file, for reading. What it claims to keep in other files cannot be read.
    explicit VFile(const std::string& fileName);
    ~VFile();

    std::size_t GetSize() const;
    /// Whether an existing file has been written to since it was opened.
    bool HasChanged() const { return WhenWritten() != m_Written; }

    /// Ends a file in memory, which cannot be used any more.
    VFileImage Close();

    bool Has(const std::string& path) const;
    void CreateGroup(const std::string& path);

    /// Writes a one-dimensional dataset.
    void Write(const std::string& path, const VElements& elements);

    /// Reads one. `blank` is a single element, whose values stay where the file lacks a member.
    /// The texts and sequences to which an element points last until `take` returns.
    void Read(const std::string& path, const VElements& blank,
              const std::function<void(const std::byte* element)>& take) const;

    void WriteAttribute(const std::string& group, const std::string& name, int value);
    void WriteAttribute(const std::string& group, const std::string& name, const std::string& text);

    /// Each gives the first value, or nothing when there is none.
    std::optional<int> ReadIntAttribute(const std::string& group, const std::string& name) const;
    std::optional<std::string> ReadTextAttribute(const std::string& group,
                                                 const std::string& name) const;

private:
    class VSession {
    public:
        VSession();
        ~VSession();

    private:
        std::unique_lock<std::mutex> m_Lock;
        H5E_auto2_t m_ErrorPrinter = nullptr;
        void* m_ErrorPrinterData = nullptr;
    };

    template <class T>
    std::vector<T> ReadAttribute(const std::string& group, const std::string& name,
                                 hid_t type) const;

    using TTime = std::pair<std::int64_t, std::int64_t>;
    TTime WhenWritten() const;

    VSession m_Session;
    VFileDescriptor m_Source;  ///< An existing file, also when another has taken over its name.
    TTime m_Written;
    TFileMemory m_Memory;  ///< Of a file in memory, once it is closed.
    VHandle m_File;
    VHandle m_Access;
    std::unique_ptr<VScreening> m_Screening;  ///< Of an existing file.
};

}  // namespace Fenra::Store
