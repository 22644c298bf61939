#pragma once

#include <optional>
#include <string>
#include <utility>

#include "core/src/nitf/fields/FieldStreams.h"
#include "core/src/nitf/segments/Source.h"

namespace quarnel::nitf {

/// A subheader and the data that follow it in the file.
template <class SubheaderType>
struct Segment {
    SubheaderType subheader;
    Payload data;
    std::string gap = {};  ///< The blanks that some writers leave between the two.

    /// Nothing when it cannot be written.
    std::optional<std::size_t> getSubheaderLength() const {
        const FieldWriter formatted = Segment(*this).formatSubheader();
        return formatted.ok() ? std::optional(formatted.record().size()) : std::nullopt;
    }

    bool write(Serializer& out) {
        const FieldWriter formatted = formatSubheader();
        return formatted.ok() && Payload(formatted.record()).writeTo(out) && data.writeTo(out);
    }

    /// Leaves the source at the next segment, also after a failure.
    bool read(Source& source, std::uint64_t subheaderLength, std::uint64_t dataLength) {
        const std::optional<Payload> fields = source.take(subheaderLength);
        const std::optional<Payload> taken = source.take(dataLength);
        if (!fields || !taken) return false;
        FieldReader in(fields->bytes());
        subheader.read(in);
        if (!in.hasOnlyBlanks()) return false;
        gap = in.text(in.remaining());
        data = *taken;
        return true;
    }

private:
    FieldWriter formatSubheader() {
        FieldWriter out;
        subheader.resize();
        subheader.write(out);
        out.bytes(gap);
        return out;
    }
};

}  // namespace quarnel::nitf
