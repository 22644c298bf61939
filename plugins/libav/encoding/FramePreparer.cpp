#include "plugins/libav/encoding/FramePreparer.h"

#include <algorithm>
#include <cstring>

namespace quarnel::plugins {
namespace {

using Indices = std::vector<unsigned int>;

/// Where the columns, or the rows, of the video lie in an image.
struct Axis {
    unsigned int length;
    unsigned int step = 1;
    unsigned int start = 0;
    bool reversed = false;

    unsigned int sourceOf(unsigned int position) const {
        position = std::min(position, length - 1);
        return start + step * (reversed ? length - 1 - position : position);
    }

    Indices luma() const {
        Indices indices(length + length % 2);
        for (unsigned int i = 0; i < indices.size(); ++i) indices[i] = sourceOf(i);
        return indices;
    }

    /// Of the two luma positions that share a chroma sample, a subsampled source is read at the
    /// later in memory, and any other at the earlier.
    Indices chroma(bool subsampled) const {
        Indices indices((length + 1) / 2);
        for (unsigned int i = 0; i < indices.size(); ++i) {
            const auto [earlier, later] = std::minmax({sourceOf(2 * i), sourceOf(2 * i + 1)});
            indices[i] = subsampled ? later / 2 : earlier;
        }
        return indices;
    }
};

void samplePlane(const Image& source, Image& destination, unsigned int plane,
                 const Indices& columns, const Indices& rows) {
    const std::size_t pixelBytes = source.getBytesPerPixel();
    const bool contiguous = std::ranges::adjacent_find(columns, [](auto column, auto next) {
                                return next != column + 1;
                            }) == columns.end();
    for (std::size_t y = 0; y < rows.size(); ++y) {
        const auto* in =
            source.getBaseAddress(plane) + std::size_t{rows[y]} * source.getStride(plane);
        auto* out = destination.getBaseAddress(plane) + y * destination.getStride(plane);
        if (contiguous) {
            std::memcpy(out, in + columns.front() * pixelBytes, columns.size() * pixelBytes);
            continue;
        }
        for (const unsigned int column : columns) {
            for (std::size_t byte = 0; byte < pixelBytes; ++byte) {
                *out++ = in[column * pixelBytes + byte];
            }
        }
    }
}

}  // namespace

AVFrame* FramePreparer::prepare(const Image& image) {
    if (image.getWidth() < _size.getWidth() || image.getHeight() < _size.getHeight()) {
        return nullptr;
    }
    Image view;
    if (!image.getBaseAddress() || !wrapWritableFrame(view)) return nullptr;
    if (image.isYUV()) {
        sample(image, view);
        return _frame.get();
    }

    const bool suits = image.getSize() == evenSize() && image.getOrigin() == Image::TOP_LEFT;
    if (!suits) {
        if (!_staging.setParameters(evenSize(), image.getColorSpace(), Image::TOP_LEFT)) {
            return nullptr;
        }
        sample(image, _staging);
    }
    return (suits ? image : _staging).convert(view, Image::YUV420) ? _frame.get() : nullptr;
}

Size FramePreparer::evenSize() const {
    return {_size.getWidth() + _size.getWidth() % 2, _size.getHeight() + _size.getHeight() % 2};
}

bool FramePreparer::wrapWritableFrame(Image& view) {
    const Size even = evenSize();
    if (!_frame || !av_frame_is_writable(_frame.get())) {  // the encoder may still hold it
        _frame = makeFrame(AV_PIX_FMT_YUV420P, even.getWidth(), even.getHeight());
        _frame->width = _size.getWidth();
        _frame->height = _size.getHeight();
    }
    return wrapYUV420(*_frame, even, view);
}

void FramePreparer::sample(const Image& source, Image& destination) const {
    Axis across{.length = _size.getWidth()};
    Axis down{.length = _size.getHeight(), .reversed = source.getOrigin() == Image::BOTTOM_LEFT};
    if (_fit == Fit::Decimate) {
        across.step = source.getWidth() / across.length;
        down.step = source.getHeight() / down.length;
    } else if (down.reversed) {
        down.start = source.getHeight() - down.length;
    }

    samplePlane(source, destination, 0, across.luma(), down.luma());
    for (unsigned int plane = 1; plane < source.getNumberOfPlanes(); ++plane) {
        samplePlane(source, destination, plane,
                    across.chroma(source.getColorSpace() != Image::YUV444),
                    down.chroma(source.getColorSpace() == Image::YUV420));
    }
}

}  // namespace quarnel::plugins
