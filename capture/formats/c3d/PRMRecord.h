#pragma once

#include <cstdint>
#include <iosfwd>
#include <span>
#include <string>
#include <vector>

enum EPRMResult {
    EPRMOk = 0,
    EPRMCannotOpen = 1,
    EPRMNotC3D = 2,
    EPRMInvalid = 3,  ///< A stream failed, or a record is invalid.
    EPRMOutOfMemory = 4,
    EPRMDoesNotFit = 5,  ///< In the blocks given, or within the limits of the format.
};

/// What the records of groups and of parameters have in common.
class VPRMRecord {
public:
    /// Names are matched without regard to case.
    bool IsNamed(const std::string& name) const;

    std::string m_Name;
    std::string m_Description;
    bool m_Locked = false;

protected:
    VPRMRecord(std::string name, std::string description, bool locked)
        : m_Name(std::move(name)), m_Description(std::move(description)), m_Locked(locked) {}

    /// A record is a head, a body that depends on its kind, and the description.
    std::int64_t GetSizeWith(std::size_t bodySize) const;
    bool FitsWith(int id, std::size_t bodySize) const;
    void WriteWith(std::ostream& out, int processor, int id,
                   std::span<const std::uint8_t> body) const;

    /// Reads from behind the id on. False when the offset to the next record, which is 0 in the
    /// section's last, is too small.
    bool ReadHead(std::istream& in, int processor, std::int8_t nameLength, int smallestOffset,
                  bool& isLast);
    EPRMResult ReadDescription(std::istream& in);

    /// Stops early, with `in` failed, at the end of the input.
    static std::vector<std::uint8_t> ReadBytes(std::istream& in, std::size_t count);
};
