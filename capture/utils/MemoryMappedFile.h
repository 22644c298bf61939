#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace UtilsIO {

class VMemoryMappedFileImpl;

/// Holds an open file from which views can be mapped.
class VMemoryMappedFileBase {
public:
    VMemoryMappedFileBase();
    virtual ~VMemoryMappedFileBase();

    bool IsOpen() const { return m_Impl != nullptr; }
    std::uint64_t GetFileSize() const { return m_FileSize; }

protected:
    std::unique_ptr<VMemoryMappedFileImpl> m_Impl;
    std::uint64_t m_FileSize = 0;
};

/// Reads a file through one view of all of it or, where the address space does not allow that,
/// through a few windows. The file is locked against writers that ask, as `ofstream64` does; it
/// must not be shortened while it is open. For one thread at a time.
class VMemoryMappedFileReadOnly : public VMemoryMappedFileBase {
public:
    VMemoryMappedFileReadOnly(int windowMiB, int maximumViews);
    ~VMemoryMappedFileReadOnly() override;

    /// Opens and maps the file. False when one is open already or this one cannot be had; the
    /// processes that have it locked are logged.
    bool OpenFile(const std::string& path);

    /// Opens the file in place of the present one and leaves it to be mapped window by window.
    virtual bool Open(const std::string& path);

    bool Close();

    /// The bytes copied: fewer than `count` at the end of the file.
    std::uint64_t Read(std::uint64_t count, void* destination);

    /// Any position is taken, also one past the end. False when nothing is open.
    bool Seek(std::uint64_t position);
    std::uint64_t Tell() const { return m_Position; }

    /// Maps the window that holds the position, even if some view covers it already. False when
    /// the position is outside the file or the window cannot be mapped.
    bool MapWindowAtPosition();

    bool IsEndOfFile() const { return IsOpen() && m_Position >= m_FileSize; }
    bool IsGood() const { return true; }

private:
    struct VView {
        std::uint64_t m_Start;
        std::uint64_t m_End;
        std::shared_ptr<const char> m_Bytes;
    };

    bool MapView(std::uint64_t offset, std::uint64_t size);
    /// Brings a view that covers the position to the front.
    bool FindView();

    std::vector<VView> m_Views;  ///< The most recently used first.
    std::uint64_t m_WindowSize;
    std::size_t m_MaximumViews;
    std::uint64_t m_Position = 0;
    int m_Swaps = 0;
};

}  // namespace UtilsIO
