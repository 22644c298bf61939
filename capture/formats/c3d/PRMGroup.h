#pragma once

#include <list>

#include "capture/formats/c3d/PRMParameter.h"

/// A named list of parameters, which stay where they are until they are removed or replaced.
class VPRMGroup : public VPRMRecord {
public:
    explicit VPRMGroup(std::string name = {}, std::string description = {}, int id = 0)
        : VPRMRecord(std::move(name), std::move(description), false), m_Id(id) {}

    int GetId() const { return m_Id; }
    /// Sets that of the parameters too.
    void SetId(int id);

    const std::list<VPRMParameter>& GetParameters() const { return m_Parameters; }
    VPRMParameter* FindParameter(const std::string& name);
    /// Null unless the parameter has this type and these dimensions.
    VPRMParameter* GetParameter(const std::string& name, int type,
                                const VPRMDimensions& dimensions);
    /// One of another type or shape is replaced by a new one at the end.
    VPRMParameter& GetOrCreateParameter(const std::string& name, const std::string& description,
                                        int type, const VPRMDimensions& dimensions);
    VPRMParameter& AddParameter(VPRMParameter parameter);
    void RemoveParameter(const std::string& name);

    void SetChar(const std::string& name, const std::string& description, char value);
    void SetBool(const std::string& name, const std::string& description, bool value);
    void SetInt16(const std::string& name, const std::string& description, int value);
    void SetFloat(const std::string& name, const std::string& description, float value);
    void SetString(const std::string& name, const std::string& description,
                   const std::string& text);

    /// These three include the parameters.
    std::int64_t GetRecordSize() const;
    bool FitsFormat() const;
    void Write(std::ostream& out, int processor) const;

    /// Reads what follows the first two bytes, which are given, of the group's own record.
    EPRMResult Read(std::istream& in, int processor, std::int8_t nameLength, int id, bool& isLast);

private:
    int m_Id;
    std::list<VPRMParameter> m_Parameters;
};
