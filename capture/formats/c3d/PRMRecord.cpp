/*
 * Handles the frame that group and parameter records share: name length, id, name, offset, body,
 * description length and description. Derived classes supply the body and its size, and read it
 * themselves between `ReadHead` and `ReadDescription`. Read failures show in the stream's state,
 * which is tested at the end.
 */
#include "capture/formats/c3d/PRMRecord.h"

#include <strings.h>

#include <algorithm>
#include <istream>
#include <ostream>

#include "capture/formats/c3d/Processor.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"

bool VPRMRecord::IsNamed(const std::string& name) const {
    return strcasecmp(m_Name.c_str(), name.c_str()) == 0;
}

std::int64_t VPRMRecord::GetSizeWith(std::size_t bodySize) const {
    // One byte each for the name's length, the id and the description's length, and two for the
    // offset: "POINT" without body or description takes 10 bytes.
    return 5 + m_Name.size() + bodySize + m_Description.size();
}

bool VPRMRecord::FitsWith(int id, std::size_t bodySize) const {
    // The name's length and the id each need their sign for something else, the lock and the kind
    // of record, so neither may exceed 127.
    return !m_Name.empty() && m_Name.size() <= INT8_MAX && id > 0 && id <= INT8_MAX &&
           m_Description.size() <= UINT8_MAX && 3 + bodySize + m_Description.size() <= INT16_MAX;
}

void VPRMRecord::WriteWith(std::ostream& out, int processor, int id,
                           std::span<const std::uint8_t> body) const {
    std::vector<std::uint8_t> record;
    quarnel::bytes::LittleEndianWriter writer(record);
    writer.i8(m_Locked ? -std::ssize(m_Name) : std::ssize(m_Name)).i8(id).text(m_Name);
    writer.u16(3 + body.size() + m_Description.size());
    // Has to come right after the offset is appended, while it still is the last two bytes. The
    // body must already be in the processor's form.
    ConvertWords(std::span(record).last(2), EC3DIntel, processor);
    writer.bytes(body).u8(m_Description.size()).text(m_Description);
    out.write(reinterpret_cast<const char*>(record.data()), std::ssize(record));
}

bool VPRMRecord::ReadHead(std::istream& in, int processor, std::int8_t nameLength,
                          int smallestOffset, bool& isLast) {
    m_Locked = nameLength < 0;
    const auto name = ReadBytes(in, std::abs(nameLength));
    m_Name.assign(name.begin(), name.end());
    auto stored = ReadBytes(in, 2);
    ConvertWords(stored, processor, EC3DIntel);
    const int offset = quarnel::bytes::LittleEndianReader(stored).u16();
    // A zero offset marks the last record, whose remainder is still read. `WriteWith` stores at
    // least 3 for a record that fits.
    isLast = offset == 0;
    return isLast || offset >= smallestOffset;
}

EPRMResult VPRMRecord::ReadDescription(std::istream& in) {
    const auto description = ReadBytes(in, static_cast<std::uint8_t>(in.get()));
    m_Description.assign(description.begin(), description.end());
    return in ? EPRMOk : EPRMInvalid;
}

// Grows block by block, so a wrong `count` costs no more memory than the stream has data. A short
// stream gives fewer bytes and is left in a failed state.
std::vector<std::uint8_t> VPRMRecord::ReadBytes(std::istream& in, std::size_t count) {
    std::vector<std::uint8_t> bytes;
    while (in && bytes.size() < count) {
        char block[kC3DBlockSize];
        in.read(block, std::min(sizeof block, count - bytes.size()));
        bytes.insert(bytes.end(), block, block + in.gcount());
    }
    return bytes;
}
