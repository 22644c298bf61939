#pragma once

#include <string>
#include <vector>

#include "core/src/codecs/mpeg2/systems/files/ByteSource.h"

namespace quarnel::codecs {

/// A sliced file as it is when it is opened, to be read here and there. `SlicedFile` follows its
/// growth instead, and looks at all slices anew for that whenever it moves.
class SliceTable final : public ByteSource {
public:
    explicit SliceTable(const std::string& filename);

    bool isOpen() const override { return !_slices.empty(); }
    std::uint64_t size() const override { return _slices.empty() ? 0 : _slices.back().end; }
    Bytes read(std::uint64_t offset, std::size_t length) override;

private:
    struct Slice {
        std::string path;
        std::uint64_t begin;
        std::uint64_t end;
    };

    std::vector<Slice> _slices;
    const Slice* _current = nullptr;
    std::shared_ptr<ByteSource> _file;
};

}  // namespace quarnel::codecs
