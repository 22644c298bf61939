#pragma once

#include <array>
#include <functional>

#include "capture/formats/c3d/PRMGroup.h"
#include "capture/formats/c3d/Processor.h"

/// The parameter section of a C3D file. A failed read leaves the groups read so far.
class VPRMStore {
public:
    void Clear() { *this = VPRMStore(); }

    const std::list<VPRMGroup>& GetGroups() const { return m_Groups; }
    VPRMGroup* FindGroup(const std::string& name);
    VPRMGroup* FindGroup(int id);
    VPRMGroup& GetOrCreateGroup(const std::string& name);
    VPRMParameter* FindParameter(const std::string& group, const std::string& name);
    int GetNextGroupId() const;
    void RenumberGroups();

    /// Replaces a parameter by one row for each string; an empty list only removes it. False when
    /// the group does not exist.
    bool SetStringArray(const std::string& group, const std::string& name,
                        const std::vector<std::string>& strings, int width);

    std::int64_t GetSectionSize() const;
    int GetBlockCount() const;
    /// Whether every name, dimension and size is within what a file can express.
    bool FitsFormat() const;

    /// Writes exactly `blockCount` blocks, or nothing when the section does not fit.
    EPRMResult Write(std::ostream& out, int blockCount) const;
    /// Writes the section alone.
    EPRMResult WriteFile(const std::string& path);

    /// Both read the section of a whole C3D file. `progress` is told 0 after the records.
    EPRMResult ReadFile(const std::string& path);
    EPRMResult Read(std::istream& in, const std::function<void(double)>& progress = {});
    /// Adds records in this store's processor type, up to the last or to a zero byte.
    EPRMResult ReadRecords(std::istream& in);

    std::string m_FileName;  ///< Last read or written.
    int m_ProcessorType = EC3DIntel;
    int m_FirstParameterBlock = 0;  ///< In the file last read, counted from 0.
    int m_ParameterBlocks = 0;      ///< In the file last read.

private:
    using Header = std::array<std::uint8_t, 4>;

    /// Finds the section and takes its processor type.
    EPRMResult ReadSectionHeader(std::istream& in, Header& header);

    std::list<VPRMGroup> m_Groups;
};
