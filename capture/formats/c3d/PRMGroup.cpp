/*
 * Keeps a group's parameters in a list and handles the group's own record in the file. Names are
 * matched without regard to case. The typed setters all go through `GetOrCreateParameter`, which
 * reuses a parameter only if its type and dimensions match. The group's id is copied into each
 * parameter it holds, because a parameter writes that id in its own record.
 */
#include "capture/formats/c3d/PRMGroup.h"

#include <algorithm>

void VPRMGroup::SetId(int id) {
    m_Id = id;
    for (VPRMParameter& parameter : m_Parameters) parameter.m_GroupId = id;
}

VPRMParameter* VPRMGroup::FindParameter(const std::string& name) {
    for (VPRMParameter& parameter : m_Parameters) {
        if (parameter.IsNamed(name)) return &parameter;
    }
    return nullptr;
}

VPRMParameter* VPRMGroup::GetParameter(const std::string& name, int type,
                                       const VPRMDimensions& dimensions) {
    VPRMParameter* found = FindParameter(name);
    return found && found->GetType() == type && found->HasDimensions(dimensions) ? found : nullptr;
}

VPRMParameter& VPRMGroup::GetOrCreateParameter(const std::string& name,
                                               const std::string& description, int type,
                                               const VPRMDimensions& dimensions) {
    if (VPRMParameter* found = GetParameter(name, type, dimensions)) return *found;
    VPRMParameter created(name, description, type, m_Id, dimensions);
    // The new parameter is complete before the old one goes, and the removal compares with its
    // copy of the name: `name` may refer to the very parameter that is removed. Pointers to the
    // old one become invalid.
    RemoveParameter(created.m_Name);
    return AddParameter(std::move(created));
}

// Does not look for an equal name. With duplicates, `FindParameter` gives the first, while
// `RemoveParameter` drops them all.
VPRMParameter& VPRMGroup::AddParameter(VPRMParameter parameter) {
    parameter.m_GroupId = m_Id;
    return m_Parameters.emplace_back(std::move(parameter));
}

void VPRMGroup::RemoveParameter(const std::string& name) {
    m_Parameters.remove_if([&](const VPRMParameter& parameter) { return parameter.IsNamed(name); });
}

void VPRMGroup::SetChar(const std::string& name, const std::string& description, char value) {
    GetOrCreateParameter(name, description, EPRMChar, {}).SetChar(value, 0);
}

void VPRMGroup::SetBool(const std::string& name, const std::string& description, bool value) {
    GetOrCreateParameter(name, description, EPRMByte, {}).SetBool(value, 0);
}

void VPRMGroup::SetInt16(const std::string& name, const std::string& description, int value) {
    GetOrCreateParameter(name, description, EPRMInt16, {}).SetInt16(value, 0);
}

void VPRMGroup::SetFloat(const std::string& name, const std::string& description, float value) {
    GetOrCreateParameter(name, description, EPRMFloat, {}).SetFloat(value, 0);
}

// The text's length is the only dimension, so a text of the same length is overwritten in place,
// while going from "ab" to "abc" replaces the parameter and moves it to the end.
void VPRMGroup::SetString(const std::string& name, const std::string& description,
                          const std::string& text) {
    GetOrCreateParameter(name, description, EPRMChar, {static_cast<int>(text.size())})
        .SetString(text, 0);
}

std::int64_t VPRMGroup::GetRecordSize() const {
    std::int64_t size = GetSizeWith(0);
    for (const VPRMParameter& parameter : m_Parameters) size += parameter.GetRecordSize();
    return size;
}

bool VPRMGroup::FitsFormat() const {
    return FitsWith(m_Id, 0) && std::ranges::all_of(m_Parameters, &VPRMParameter::FitsFormat);
}

void VPRMGroup::Write(std::ostream& out, int processor) const {
    // The sign of the id tells the two kinds of record apart: group 3 is written with -3 and its
    // parameters with 3. `m_Id` itself stays positive.
    WriteWith(out, processor, -m_Id, {});
    for (const VPRMParameter& parameter : m_Parameters) parameter.Write(out, processor);
}

EPRMResult VPRMGroup::Read(std::istream& in, int processor, std::int8_t nameLength, int id,
                           bool& isLast) {
    // The offset counts from its own first byte: 2 bytes for itself and 1 for the description's
    // length, as a group has no body.
    constexpr int kSmallestOffset = 3;
    SetId(id);
    const bool isValid = ReadHead(in, processor, nameLength, kSmallestOffset, isLast);
    return isValid ? ReadDescription(in) : EPRMInvalid;
}
