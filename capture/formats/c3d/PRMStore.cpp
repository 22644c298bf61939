/*
 * Reads and writes the parameter section of a C3D file: a four-byte header, then records padded to
 * 512-byte blocks. Reading a file finds the section through the file's first block and takes the
 * processor type from the section's header before decoding records, which depend on that type.
 * Parameters are collected first and handed to their groups by id at the end. Writing checks the
 * size before it puts out a byte.
 */
#include "capture/formats/c3d/PRMStore.h"

#include <algorithm>
#include <fstream>

namespace {

// The header stores the processor type plus this base, so 84, 85 and 86 stand for Intel, DEC and
// MIPS.
constexpr int kProcessorBase = 83;
constexpr int kSectionHeaderSize = 4;

// Rounds up, so 512 bytes take 1 block and 513 take 2.
int ToBlocks(std::int64_t bytes) {
    return static_cast<int>((bytes + kC3DBlockSize - 1) / kC3DBlockSize);
}

/// Where a section that outgrew its declared size ends: padding has zero bytes, and data need not.
int SkipPaddingBlocks(std::istream& in, int block) {
    in.seekg(std::int64_t{block} * kC3DBlockSize);
    std::string bytes(kC3DBlockSize, '\0');
    while (in.read(bytes.data(), kC3DBlockSize) && bytes.find('\0') != std::string::npos) ++block;
    // This is the first full block without a zero byte, or the one where the input ran out.
    return block;
}

}  // namespace

VPRMGroup* VPRMStore::FindGroup(const std::string& name) {
    for (VPRMGroup& group : m_Groups) {
        if (group.IsNamed(name)) return &group;
    }
    return nullptr;
}

VPRMGroup* VPRMStore::FindGroup(int id) {
    const auto found = std::ranges::find(m_Groups, id, &VPRMGroup::GetId);
    return found != m_Groups.end() ? &*found : nullptr;
}

VPRMGroup& VPRMStore::GetOrCreateGroup(const std::string& name) {
    VPRMGroup* found = FindGroup(name);
    return found ? *found : m_Groups.emplace_back(name, "", GetNextGroupId());
}

VPRMParameter* VPRMStore::FindParameter(const std::string& group, const std::string& name) {
    VPRMGroup* found = FindGroup(group);
    return found ? found->FindParameter(name) : nullptr;
}

// Gaps are not reused: ids 1, 2 and 5 give 6, and a store without groups gives 1.
int VPRMStore::GetNextGroupId() const {
    int largest = 0;
    for (const VPRMGroup& group : m_Groups) largest = std::max(largest, group.GetId());
    return largest + 1;
}

void VPRMStore::RenumberGroups() {
    for (int id = 1; VPRMGroup & group : m_Groups) group.SetId(id++);
}

bool VPRMStore::SetStringArray(const std::string& group, const std::string& name,
                               const std::vector<std::string>& strings, int width) {
    VPRMGroup* found = FindGroup(group);
    if (!found) return false;
    // The old parameter goes first so that GetOrCreateParameter starts afresh with these
    // dimensions; three strings of width 16 make {16, 3}.
    found->RemoveParameter(name);
    if (strings.empty()) return true;
    const int rows = static_cast<int>(strings.size());
    VPRMParameter& parameter = found->GetOrCreateParameter(name, "", EPRMChar, {width, rows});
    for (int row = 0; row < rows; ++row) parameter.SetString(strings[row], row);
    return true;
}

std::int64_t VPRMStore::GetSectionSize() const {
    std::int64_t size = kSectionHeaderSize + 1;  // A zero byte ends the records.
    for (const VPRMGroup& group : m_Groups) size += group.GetRecordSize();
    return size;
}

int VPRMStore::GetBlockCount() const {
    return ToBlocks(GetSectionSize());
}

bool VPRMStore::FitsFormat() const {
    // The header has one byte for the block count, hence the limit of 255.
    return GetBlockCount() <= UINT8_MAX && std::ranges::all_of(m_Groups, &VPRMGroup::FitsFormat);
}

EPRMResult VPRMStore::Write(std::ostream& out, int blockCount) const {
    if (blockCount < GetBlockCount() || blockCount > UINT8_MAX || !FitsFormat()) {
        return EPRMDoesNotFit;
    }
    out.put(1).put(kC3DKey).put(blockCount).put(kProcessorBase + m_ProcessorType);
    for (const VPRMGroup& group : m_Groups) group.Write(out, m_ProcessorType);
    // The section size already counts the closing zero, so 1 is added back: 600 bytes in 2 blocks
    // leave 1024 - 600 + 1 = 425 zeros, the first of which ends the records.
    const std::string zeros(blockCount * kC3DBlockSize - GetSectionSize() + 1, '\0');
    return out.write(zeros.data(), std::ssize(zeros)).flush() ? EPRMOk : EPRMInvalid;
}

EPRMResult VPRMStore::WriteFile(const std::string& path) {
    // Tested before opening, because opening truncates a file that is already there.
    if (!FitsFormat()) return EPRMDoesNotFit;
    std::ofstream out(path, std::ios::binary);
    if (!out) return EPRMCannotOpen;
    if (const EPRMResult result = Write(out, GetBlockCount())) return result;
    m_FileName = path;
    m_ParameterBlocks = 0;
    return EPRMOk;
}

EPRMResult VPRMStore::ReadFile(const std::string& path) {
    Clear();
    m_FileName = path;
    std::ifstream in(path, std::ios::binary | std::ios::ate);
    if (!in) return EPRMCannotOpen;
    const int fileBlocks = ToBlocks(in.tellg());

    Header header{};
    if (const EPRMResult result = ReadSectionHeader(in, header)) return result;
    if (header[1] != kC3DKey) return EPRMNotC3D;
    if (const EPRMResult result = ReadRecords(in)) return result;

    int blocks = header[2];
    int end = ToBlocks(in.tellg());
    // The declared count is too small when the records run past it: with the section at block 1,
    // one block declared and records ending at byte 1500, 1 + 1 < 3, so the count is measured
    // instead.
    if (m_FirstParameterBlock + blocks < end) {
        end = SkipPaddingBlocks(in, end);
        blocks = end - m_FirstParameterBlock;
    }
    // When the records reach the last block of the file, the count is recorded as 0, as WriteFile
    // does for a section alone.
    m_ParameterBlocks = end < fileBlocks ? blocks : 0;
    return EPRMOk;
}

EPRMResult VPRMStore::Read(std::istream& in, const std::function<void(double)>& progress) {
    Clear();
    Header header{};
    if (const EPRMResult result = ReadSectionHeader(in, header)) return result;
    const EPRMResult result = ReadRecords(in);
    if (progress) progress(0);
    if (in) m_ParameterBlocks = ToBlocks(in.tellg()) - m_FirstParameterBlock;
    return result;
}

EPRMResult VPRMStore::ReadSectionHeader(std::istream& in, Header& header) {
    const auto readAt = [&](int block) {
        return in.seekg(block * kC3DBlockSize)
            .read(reinterpret_cast<char*>(header.data()), header.size())
            .good();
    };
    // Byte 0 counts blocks from 1, so a 0 there names no block.
    if (!readAt(0) || header[1] != kC3DKey || header[0] == 0) return EPRMNotC3D;
    m_FirstParameterBlock = header[0] - 1;
    if (!readAt(m_FirstParameterBlock) || !IsC3DProcessor(header[3] - kProcessorBase)) {
        return EPRMNotC3D;
    }
    m_ProcessorType = header[3] - kProcessorBase;
    return EPRMOk;
}

EPRMResult VPRMStore::ReadRecords(std::istream& in) try {
    std::vector<VPRMParameter> parameters;  // They may precede their groups.
    for (bool isLast = false; !isLast;) {
        const auto nameLength = static_cast<std::int8_t>(in.get());
        if (nameLength == 0) break;
        const auto id = static_cast<std::int8_t>(in.get());
        if (!in || id == 0) return EPRMInvalid;
        // The sign of the id tells the kinds apart: -3 is group 3 itself, and 3 is a parameter of
        // group 3.
        if (id < 0) {
            VPRMGroup group;
            if (const auto result = group.Read(in, m_ProcessorType, nameLength, -id, isLast)) {
                return result;
            }
            m_Groups.push_back(std::move(group));
        } else if (const auto result = parameters.emplace_back().Read(in, m_ProcessorType,
                                                                      nameLength, id, isLast)) {
            return result;
        }
    }
    for (VPRMParameter& parameter : parameters) {
        // A parameter whose id matches no group is dropped without an error.
        if (VPRMGroup* group = FindGroup(parameter.m_GroupId)) {
            group->AddParameter(std::move(parameter));
        }
    }
    return EPRMOk;
} catch (const std::bad_alloc&) {
    return EPRMOutOfMemory;
}
