/*
 * Reads and writes files through one buffer, whose start in the file plus the position within it
 * is the logical offset. Readers refill the buffer at that offset when it is used up; writers
 * flush it when it is full, before a seek and on closing. Failures collect in a state that opening
 * another file does not reset.
 */
#include "capture/utils/FileStreams.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "capture/utils/Utf8.h"

namespace {

// Keeps a full buffer, at most 1 GiB, within what `FileWrite64` accepts in one call.
constexpr int kLargestBufferMiB = 1024;

}  // namespace

// The shift turns MiB into bytes: 2 becomes 2097152. A buffer is never empty, so the copying loops
// always advance.
fstream64::fstream64(int bufferMiB)
    : m_Buffer(static_cast<std::size_t>(std::clamp(bufferMiB, 1, kLargestBufferMiB)) << 20) {}

bool fstream64::open(const std::wstring& path) {
    return open(WideToUtf8(path));
}

bool fstream64::close() {
    return m_File.Close();
}

std::int64_t fstream64::GetFileOffset() const {
    std::int64_t offset = 0;
    return FileTell64(m_File.Get(), &offset) == 0 ? offset : 0;
}

bool fstream64::OpenFor(EAccess access, const std::string& path) {
    // Must precede the resets below: for a writer this flushes the previous file's pending bytes,
    // which are counted by the position.
    close();
    m_BufferStart = 0;
    m_Position = 0;
    const bool writing = access == EAccess::Write;
    // Does not truncate while opening, because a file that someone else has locked must keep its
    // contents.
    VFileDescriptor file(FileOpen64(path.c_str(), writing ? O_WRONLY | O_CREAT : O_RDONLY, 0666));
    if (!file.IsOpen()) return false;
    if (file.GetSize() >= 0) {  // Devices are neither locked nor emptied.
        if (!file.TryLock(writing)) return false;
        if (writing && ftruncate(file.Get(), 0) != 0) return false;
    }
    m_File = std::move(file);
    return true;
}

bool fstream64::MoveFilePointer(std::int64_t offset) {
    return FileSeek64(m_File.Get(), offset, SEEK_SET) == 0 || Fail();
}

bool fstream64::Fail(EState reason) {
    m_State |= reason;
    return false;
}

bool ifstream64::open(const std::string& path) {
    m_Filled = 0;
    if (!OpenFor(EAccess::Read, path)) return false;
    m_FileSize = m_File.GetSize();
    if (m_FileSize >= 0) return true;
    close();
    return Fail();
}

bool ifstream64::Read(void* destination, std::size_t length) {
    // Starting at the end is false but not remembered as a failure. In a file of 10 bytes, a third
    // read of 4 delivers 2, then fails with a short read.
    if (!good() || IsEndOfFile()) return false;
    for (auto* next = static_cast<char*>(destination); length > 0;) {
        if (m_Position == m_Filled && !Fill()) return false;
        const std::size_t part = std::min(length, m_Filled - m_Position);
        std::memcpy(next, m_Buffer.data() + m_Position, part);
        m_Position += part;
        next += part;
        length -= part;
    }
    return true;
}

void ifstream64::Seek(std::int64_t offset) {
    // Within the buffer, its end included, only the position changes. Otherwise the buffer is
    // dropped, and the next fill reads from the new offset.
    if (offset >= m_BufferStart && static_cast<std::size_t>(offset - m_BufferStart) <= m_Filled) {
        m_Position = offset - m_BufferStart;
        return;
    }
    if (offset < 0 || offset > m_FileSize) Fail();
    m_BufferStart = std::max<std::int64_t>(std::min(offset, m_FileSize), 0);
    m_Position = m_Filled = 0;
}

bool ifstream64::Fill() {
    // Taken before the position is cleared, as it depends on it: after a full first MiB the next
    // block starts at 1048576.
    m_BufferStart = Tell();
    m_Position = m_Filled = 0;
    const auto wanted = std::min<std::uint64_t>(m_Buffer.size(), m_FileSize - m_BufferStart);
    if (wanted == 0) return Fail(EShortRead);
    const int result = FileReadAt64(m_File.Get(), m_BufferStart, m_Buffer.data(), wanted);
    if (result != 0) return Fail(result > 0 ? EShortRead : EFailed);
    // Set only after a complete read, so bytes of a failed one are never handed out.
    m_Filled = wanted;
    return true;
}

bool ofstream64::open(const std::string& path) {
    return OpenFor(EAccess::Write, path);
}

bool ofstream64::close() {
    if (!is_open()) return false;
    const bool complete = Flush() && good();
    // The file is closed first, so that it is released even when the flush failed.
    return fstream64::close() && complete;
}

bool ofstream64::Write(const void* bytes, std::size_t length) {
    if (!is_open()) return Fail();
    for (const auto* next = static_cast<const char*>(bytes); length > 0;) {
        const std::size_t part = std::min(length, m_Buffer.size() - m_Position);
        std::memcpy(m_Buffer.data() + m_Position, next, part);
        m_Position += part;
        next += part;
        length -= part;
        // Flushing as soon as the buffer is full leaves room for the next byte on every entry.
        if (m_Position == m_Buffer.size() && !Flush()) return false;
    }
    return true;
}

bool ofstream64::Flush() {
    std::uint64_t written = 0;
    const int result = FileWrite64(m_File.Get(), m_Buffer.data(), m_Position, &written);
    // Advances by what was really written. After a failure the rest of the buffer is discarded,
    // and the remembered state makes `close` return false.
    m_BufferStart += static_cast<std::int64_t>(written);
    m_Position = 0;
    return result == 0 || Fail();
}

bool ofstream64::Seek(std::int64_t offset) {
    // Pending bytes belong at the old offset and have to be written before the file pointer moves.
    if (!Flush() || !MoveFilePointer(offset)) return false;
    m_BufferStart = offset;
    return true;
}
