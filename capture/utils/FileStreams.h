#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "capture/utils/File64.h"

/// A buffered file with 64-bit offsets. Nothing throws: a failure gives false and is remembered
/// until `clear`. Readers share a file; a writer shares it with nobody who takes a lock.
class fstream64 {
public:
    virtual ~fstream64() = default;

    virtual bool open(const std::string& path) = 0;
    bool open(const std::wstring& path);
    virtual bool close();
    virtual void clear() { m_State = 0; }

    bool is_open() const { return m_File.IsOpen(); }
    bool good() const { return is_open() && m_State == 0; }

    std::int64_t Tell() const { return m_BufferStart + static_cast<std::int64_t>(m_Position); }
    std::size_t GetBufferSize() const { return m_Buffer.size(); }
    /// Where the operating system stands, as opposed to `Tell`; 0 when unknown.
    std::int64_t GetFileOffset() const;

protected:
    enum EState { EFailed = 1, EShortRead = 2 };
    enum class EAccess { Read, Write };

    explicit fstream64(int bufferMiB);

    bool OpenFor(EAccess access, const std::string& path);
    bool MoveFilePointer(std::int64_t offset);
    /// Remembers a failure and yields false.
    bool Fail(EState reason = EFailed);

    VFileDescriptor m_File;
    std::vector<char> m_Buffer;
    std::size_t m_Position = 0;      ///< Of the next byte, in the buffer.
    std::int64_t m_BufferStart = 0;  ///< Of the buffer, in the file.
    int m_State = 0;
};

class ifstream64 : public fstream64 {
public:
    explicit ifstream64(int bufferMiB = 1) : fstream64(bufferMiB) {}

    using fstream64::open;
    bool open(const std::string& path) override;

    /// False when the file ends first; the bytes up to its end are delivered.
    bool Read(void* destination, std::size_t length);
    /// An offset outside the file is a failure; its very end is not.
    void Seek(std::int64_t offset);
    bool IsEndOfFile() const { return Tell() == m_FileSize; }

private:
    bool Fill();

    std::int64_t m_FileSize = -1;
    std::size_t m_Filled = 0;
};

class ofstream64 : public fstream64 {
public:
    explicit ofstream64(int bufferMiB = 1) : fstream64(bufferMiB) {}
    ~ofstream64() override { ofstream64::close(); }

    using fstream64::open;
    /// Creates the file or empties it.
    bool open(const std::string& path) override;
    /// True only when every write since `open` or `clear` reached the file.
    bool close() override;

    bool Write(const void* bytes, std::size_t length);
    bool Flush();
    bool Seek(std::int64_t offset);
};
