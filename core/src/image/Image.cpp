// Shape and memory.

#include "quarnel/image/Image.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "core/src/image/ImageSupplement.h"
#include "core/src/image/Planes.h"
#include "libs/memory/HugePages.h"

namespace quarnel {
namespace {

/// Owned rows start on a cache line, which also suits the widest vector loads.
constexpr std::size_t kRowAlignment = 64;
/// Kernels and codecs count rows and the bytes of a row in `int`.
constexpr std::size_t kMaxExtent = std::numeric_limits<int>::max();

// Rounds up to a whole number of cache lines: 64 stays 64, 65 becomes 128 and 0 stays 0.
std::size_t alignUp(std::size_t bytes) {
    return (bytes + kRowAlignment - 1) / kRowAlignment * kRowAlignment;
}

// The bytes that the pixels of one row need in a plane, without padding. The width is widened
// first, so that the product cannot wrap in `unsigned int`.
std::size_t minimumStride(const Size& size, Image::ColorSpaceEnum space, unsigned int plane) {
    return std::size_t{size.getWidth() >> planes::subsampling(space, plane).x} *
           Image::getBytesPerPixel(space);
}

}  // namespace

Image::Image() = default;

Image::Image(ColorSpaceEnum colorSpace, OriginEnum origin)
    : _colorSpace(colorSpace), _origin(origin) {}

Image::~Image() = default;

// One past the plane's last row, padding included, or null for a plane the image does not have.
const unsigned char* Image::getEndAddress(unsigned int plane) const {
    if (plane >= _numberOfPlanes || getBytesPerPixel() == 0) return nullptr;
    // The product covers a full-height plane, and the shift then allows for fewer chroma rows: a
    // stride of 64 and a height of 6 give 384 bytes, or 192 where two rows share one.
    const std::size_t bytes = std::size_t{_planes[plane].stride} * _height;
    return _planes[plane].base + (bytes >> planes::subsampling(_colorSpace, plane).y);
}

unsigned char* Image::getEndAddress(unsigned int plane) {
    return const_cast<unsigned char*>(std::as_const(*this).getEndAddress(plane));
}

// Without planes the index wraps to the largest `unsigned int`, which the range check of the
// overload turns into null.
const unsigned char* Image::getEndAddress() const {
    return getEndAddress(_numberOfPlanes - 1);
}

unsigned char* Image::getEndAddress() {
    return getEndAddress(_numberOfPlanes - 1);
}

bool Image::setSize(const Size& size) {
    return setParameters(size, _colorSpace, _origin);
}

bool Image::setColorSpace(ColorSpaceEnum colorSpace) {
    return setParameters(getSize(), colorSpace, _origin);
}

// Keeps the memory if the new shape fits it, and otherwise allocates anew, which loses the old
// pixels even when the allocation fails. Memory that belongs to the caller is never replaced, so a
// referencing image refuses such a change. Kept pixels are relabelled, not converted.
bool Image::setParameters(const Size& size, ColorSpaceEnum colorSpace, OriginEnum origin) {
    // Another colour space can take over the first plane if its pixels are equally wide. A YUV
    // target is ruled out, since its chroma planes may not exist.
    const bool fitsFirstPlane =
        colorSpace == _colorSpace ||
        (!isYUV(colorSpace) && getBytesPerPixel(colorSpace) == getBytesPerPixel());
    if (size == getSize() && fitsFirstPlane) {
        // A YUV image that becomes grey keeps its luma only.
        _numberOfPlanes = std::min(_numberOfPlanes, getNumberOfPlanes(colorSpace));
    } else if (_referenceAssigned || !allocate(size, colorSpace)) {
        return false;
    }
    _colorSpace = colorSpace;
    _origin = origin;
    return true;
}

bool Image::assignReference(unsigned char* data, const Size& size, ColorSpaceEnum colorSpace,
                            unsigned int stride, OriginEnum origin) {
    return assignReference(&data, size, colorSpace, &stride, origin, 1);
}

bool Image::assignReference(unsigned char* data, const Size& size, ColorSpaceEnum colorSpace,
                            OriginEnum origin) {
    return assignReference(&data, size, colorSpace, origin, 1);
}

bool Image::assignReference(unsigned char* const* planes, const Size& size,
                            ColorSpaceEnum colorSpace, OriginEnum origin, unsigned int count) {
    // A row too long for a stride is cut short here, and so refused below.
    unsigned int strides[3];
    // All three are filled whatever `count` says, because the overload below checks it only later.
    for (unsigned int plane = 0; plane < 3; ++plane) {
        strides[plane] = static_cast<unsigned int>(minimumStride(size, colorSpace, plane));
    }
    return assignReference(planes, size, colorSpace, strides, origin, count);
}

// Makes the image a view of the caller's planes, which must outlive that use. Every check comes
// before the old memory is given up, so a refused call leaves the image as it was.
bool Image::assignReference(unsigned char* const* planes, const Size& size,
                            ColorSpaceEnum colorSpace, const unsigned int* strides,
                            OriginEnum origin, unsigned int count) {
    if (!planes || !strides || count != getNumberOfPlanes(colorSpace) ||
        getBytesPerPixel(colorSpace) == 0) {
        return false;
    }
    for (unsigned int plane = 0; plane < count; ++plane) {
        if (!planes[plane] || strides[plane] < minimumStride(size, colorSpace, plane)) return false;
    }
    deallocate();
    for (unsigned int plane = 0; plane < count; ++plane) {
        _planes[plane] = {planes[plane], strides[plane]};
    }
    _numberOfPlanes = count;
    _width = size.getWidth();
    _height = size.getHeight();
    _colorSpace = colorSpace;
    _origin = origin;
    _referenceAssigned = true;
    return true;
}

// Returns false for an image that owns its memory or has none, and leaves it alone.
bool Image::releaseReference() {
    if (!_referenceAssigned) return false;
    deallocate();
    return true;
}

// An empty size succeeds without any plane, yet its width and height are recorded. Colour space
// and origin are left for `setParameters` to set once this has succeeded.
bool Image::allocate(const Size& size, ColorSpaceEnum colorSpace) {
    deallocate();
    if (!planes::isEmpty(size) && !allocatePlanes(size, colorSpace)) return false;
    _width = size.getWidth();
    _height = size.getHeight();
    return true;
}

// Puts all planes into one block, one after another. For 4:2:0 at 100 x 50 the luma stride is 128
// and takes 6400 bytes, each chroma stride is 64 with 25 rows and takes 1600, so the offsets are
// 0, 6400 and 8000 and the total is 9600.
bool Image::allocatePlanes(const Size& size, ColorSpaceEnum colorSpace) {
    if (getBytesPerPixel(colorSpace) == 0 || !planes::hasWholeChroma(size, colorSpace) ||
        alignUp(minimumStride(size, colorSpace, 0)) > kMaxExtent || size.getHeight() > kMaxExtent) {
        return false;
    }

    const unsigned int count = getNumberOfPlanes(colorSpace);
    std::size_t offsets[3];
    std::size_t total = 0;
    for (unsigned int plane = 0; plane < count; ++plane) {
        const std::size_t stride = alignUp(minimumStride(size, colorSpace, plane));
        _planes[plane].stride = static_cast<unsigned int>(stride);
        offsets[plane] = total;
        total += stride * (size.getHeight() >> planes::subsampling(colorSpace, plane).y);
    }

    // The extra 64 bytes let `std::align` move the start up to a cache line and still leave
    // `total` bytes behind it.
    std::size_t room = total + kRowAlignment;
    // The bytes are not initialised, so a new image holds arbitrary pixels until it is written or
    // cleared.
    _storage.reset(new (std::nothrow) unsigned char[room]);
    void* first = _storage.get();
    if (!first) return false;
    preferHugePages(first, room);
    std::align(kRowAlignment, total, first, room);
    // The bases can be set only now, since the offsets count from the aligned start and not from
    // the start of the block.
    for (unsigned int plane = 0; plane < count; ++plane) {
        _planes[plane].base = static_cast<unsigned char*>(first) + offsets[plane];
    }
    _numberOfPlanes = count;
    return true;
}

// Frees owned memory only: for a reference `_storage` is empty and the caller's planes are merely
// forgotten. Colour space and origin survive, and so does the supplement.
void Image::deallocate() {
    _storage.reset();
    _planes = {};
    _numberOfPlanes = 0;
    _width = 0;
    _height = 0;
    _referenceAssigned = false;
}

// Created on first use and then kept, so that const methods such as `filter` and `fft` can reuse
// its buffers from call to call.
ImageSupplement& Image::supplement() const {
    if (!_supplement) _supplement = std::make_unique<ImageSupplement>();
    return *_supplement;
}

}  // namespace quarnel
