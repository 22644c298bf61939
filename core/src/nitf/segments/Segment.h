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

    /// Nothing when it cannot be written.
    std::optional<std::size_t> getSubheaderLength() const {
        const FieldWriter formatted = Segment(*this).formatSubheader();
        return formatted.ok() ? std::optional(formatted.record().size()) : std::nullopt;
    }

    bool write(Serializer& out) {
        const FieldWriter formatted = formatSubheader();
        return formatted.ok() && Payload(formatted.record()).writeTo(out) && data.writeTo(out);
    }

    /// The subheader must have exactly the length that the file header states.
    bool read(Source& source, std::uint64_t subheaderLength, std::uint64_t dataLength) {
        const std::optional<Payload> fields = source.take(subheaderLength);
        if (!fields) return false;
        FieldReader in(fields->bytes());
        subheader.read(in);
        if (!in.ok() || !in.atEnd()) return false;
        std::optional<Payload> taken = source.take(dataLength);
        if (taken) data = std::move(*taken);
        return taken.has_value();
    }

private:
    FieldWriter formatSubheader() {
        FieldWriter out;
        subheader.resize();
        subheader.write(out);
        return out;
    }
};

}  // namespace quarnel::nitf
