#include "capture/utils/MemoryMappedFile.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>

#include "capture/utils/File64.h"
#include "capture/utils/FileSystem.h"
#include "libs/diagnostics/Log.h"

namespace UtilsIO {

class VMemoryMappedFileImpl {
public:
    // Without O_NONBLOCK, opening a pipe would wait for a writer.
    explicit VMemoryMappedFileImpl(const std::string& path)
        : m_File(FileOpen64(path.c_str(), O_RDONLY | O_NONBLOCK)) {}

    /// Locks the file for reading and gives its size; -1 when it cannot be mapped.
    std::int64_t Acquire() const { return m_File.TryLock(false) ? m_File.GetSize() : -1; }

    /// Null on failure. `offset` is a multiple of the page size.
    std::shared_ptr<const char> MapView(std::uint64_t offset, std::uint64_t size) const {
        void* address = mmap(nullptr, size, PROT_READ, MAP_SHARED, m_File.Get(), offset);
        if (address == MAP_FAILED) return nullptr;
        return {static_cast<char*>(address), [size](char* view) { munmap(view, size); }};
    }

private:
    VFileDescriptor m_File;
};

namespace {

void LogHolders(const std::string& path) {
    std::string holders;
    for (const std::string& name : FindProcessesHoldingFile(path)) holders += " '" + name + "'";
    if (holders.empty()) return;
    VANTRACE_ERROR("UtilsIO", "Failed to memory map file '%s' locked by processes %s", path,
                   holders);
}

}  // namespace

VMemoryMappedFileBase::VMemoryMappedFileBase() = default;
VMemoryMappedFileBase::~VMemoryMappedFileBase() = default;

VMemoryMappedFileReadOnly::VMemoryMappedFileReadOnly(int windowMiB, int maximumViews)
    : m_WindowSize(static_cast<std::uint64_t>(std::max(windowMiB, 1)) << 20),
      m_MaximumViews(std::max(maximumViews, 1)) {}

VMemoryMappedFileReadOnly::~VMemoryMappedFileReadOnly() {
    Close();
}

bool VMemoryMappedFileReadOnly::OpenFile(const std::string& path) {
    if (IsOpen()) return false;
    if (!Open(path)) {
        LogHolders(path);
        return false;
    }
    MapView(0, m_FileSize);
    return true;
}

bool VMemoryMappedFileReadOnly::Open(const std::string& path) {
    auto file = std::make_unique<VMemoryMappedFileImpl>(path);
    const std::int64_t size = file->Acquire();
    if (size < 0) return false;
    m_Views.clear();
    m_Impl = std::move(file);
    m_FileSize = size;
    m_Position = 0;
    m_Swaps = 0;
    return true;
}

bool VMemoryMappedFileReadOnly::Close() {
    if (!IsOpen()) return false;
    VANTRACE_DEBUG("MappedFile", "VMappedFileStreamInput stats: %d swaps, %d pages in file.",
                   m_Swaps, m_FileSize / m_WindowSize + 1);
    m_Views.clear();
    m_Impl.reset();
    m_FileSize = 0;
    return true;
}

std::uint64_t VMemoryMappedFileReadOnly::Read(std::uint64_t count, void* destination) {
    std::uint64_t copied = 0;
    while (copied < count && m_Position < m_FileSize && FindView()) {
        const VView& view = m_Views.front();
        const std::uint64_t part = std::min(count - copied, view.m_End - m_Position);
        std::memcpy(static_cast<char*>(destination) + copied,
                    view.m_Bytes.get() + (m_Position - view.m_Start), part);
        copied += part;
        m_Position += part;
    }
    return copied;
}

bool VMemoryMappedFileReadOnly::Seek(std::uint64_t position) {
    if (!IsOpen()) return false;
    m_Position = position;
    return true;
}

bool VMemoryMappedFileReadOnly::MapWindowAtPosition() {
    if (m_Position >= m_FileSize) return false;
    const std::uint64_t offset = m_Position - m_Position % m_WindowSize;
    return MapView(offset, std::min(m_WindowSize, m_FileSize - offset));
}

bool VMemoryMappedFileReadOnly::MapView(std::uint64_t offset, std::uint64_t size) {
    if (m_Views.size() >= m_MaximumViews) m_Views.pop_back();
    ++m_Swaps;
    auto bytes = m_Impl->MapView(offset, size);
    if (!bytes) return false;
    m_Views.insert(m_Views.begin(), {offset, offset + size, std::move(bytes)});
    return true;
}

bool VMemoryMappedFileReadOnly::FindView() {
    const auto found = std::ranges::find_if(m_Views, [this](const VView& view) {
        return view.m_Start <= m_Position && m_Position < view.m_End;
    });
    if (found == m_Views.end()) return MapWindowAtPosition();
    if (found != m_Views.begin()) std::rotate(m_Views.begin(), found, found + 1);
    return true;
}

}  // namespace UtilsIO
