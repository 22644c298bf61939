#pragma once

#include <vector>

#include "capture/formats/x2d/X2DStream.h"

struct VIndexEntry {
    std::int32_t m_FrameNumber = 0;
    std::int64_t m_Offset = 0;  ///< Of the frame's header in the file.
};

/// Where each frame lies. Numbers need not be sorted or unique; look-ups take the first match.
class VIndexTable {
public:
    /// Whether stored offsets have 64 bits or 32.
    void SetWideOffsets(bool wide) { m_WideOffsets = wide; }
    bool HasWideOffsets() const { return m_WideOffsets; }

    std::uint32_t Size() const { return static_cast<std::uint32_t>(m_Entries.size()); }
    bool GetEntry(std::uint32_t index, VIndexEntry& entry) const;
    bool FindEntry(int frameNumber, VIndexEntry& entry) const;
    bool FindIndex(int frameNumber, int& index) const;
    std::uint32_t GetFrameNumbers(std::vector<int>& numbers) const;

    void Add(int frameNumber, std::int64_t offset) { Add({frameNumber, offset}); }
    void Add(const VIndexEntry& entry) { m_Entries.push_back(entry); }
    void Resize(std::uint32_t count) { m_Entries.resize(count); }
    void Clear() { m_Entries.clear(); }

    /// Of a table that the file's end cuts short, the whole entries are kept.
    void Read(X2D::VFile& file);
    void Write(ofstream64& out) const;

private:
    std::vector<VIndexEntry> m_Entries;
    bool m_WideOffsets = true;
};
