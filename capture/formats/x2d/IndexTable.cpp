/*
 * Keeps the list of frame numbers and file offsets, searches it, and loads or stores it. The
 * offset width must be set before `Read` or `Write`, as the table itself does not record it.
 */
#include "capture/formats/x2d/IndexTable.h"

#include <algorithm>

bool VIndexTable::GetEntry(std::uint32_t index, VIndexEntry& entry) const {
    if (index >= Size()) return false;
    entry = m_Entries[index];
    return true;
}

bool VIndexTable::FindEntry(int frameNumber, VIndexEntry& entry) const {
    int index = 0;
    return FindIndex(frameNumber, index) && GetEntry(index, entry);
}

bool VIndexTable::FindIndex(int frameNumber, int& index) const {
    // A linear search, because the numbers need not be sorted; `index` is left alone on failure.
    const auto found = std::ranges::find(m_Entries, frameNumber, &VIndexEntry::m_FrameNumber);
    if (found == m_Entries.end()) return false;
    index = static_cast<int>(found - m_Entries.begin());
    return true;
}

std::uint32_t VIndexTable::GetFrameNumbers(std::vector<int>& numbers) const {
    numbers.resize(Size());
    std::ranges::transform(m_Entries, numbers.begin(), &VIndexEntry::m_FrameNumber);
    return Size();
}

void VIndexTable::Read(X2D::VFile& file) {
    Clear();
    const auto count = X2D::Read<std::uint32_t>(file);
    while (Size() < count) {
        const VIndexEntry entry{X2D::Read<std::int32_t>(file),
                                X2D::ReadOffset(file, m_WideOffsets)};
        // Checked before adding, so a half-read entry is dropped and a count that is too high ends
        // at the file's end.
        if (X2D::HasOverrun(file)) return;
        Add(entry);
    }
}

void VIndexTable::Write(ofstream64& out) const {
    X2D::Write(out, Size());
    for (const VIndexEntry& entry : m_Entries) {
        X2D::Write(out, entry.m_FrameNumber);
        if (m_WideOffsets) {
            X2D::Write(out, entry.m_Offset);
        } else {
            // Offsets must be below 2^31 to survive this.
            X2D::Write<std::int32_t>(out, entry.m_Offset);
        }
    }
}
