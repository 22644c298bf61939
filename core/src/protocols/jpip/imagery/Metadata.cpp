/*
 * Rebuilds a file's boxes from metadata-bins, starting at bin 0. A `Resolver` copies ordinary
 * boxes and exchanges placeholders for the box they name, which it puts together from a stored
 * header and the contents of another bin. Those contents may hold placeholders too, so `append`
 * and `getBox` call each other, and share the count of uses per bin.
 */
#include "core/src/protocols/jpip/imagery/Metadata.h"

#include <map>

#include "quarnel/base/BufferDeserializer.h"
#include "quarnel/codecs/jpeg2000/PlaceholderBox.h"

namespace quarnel::protocols::jpip {

namespace {

using codecs::jpeg2000::Box;
using codecs::jpeg2000::PlaceholderBox;

constexpr unsigned int kPlaceholder = Box::makeType("phld"), kCodeStream = Box::makeType("jp2c");

/// A box that ran to the end of the original gets its length, since others may now follow it.
bool writeWithLength(Buffer& out, const Box& box) {
    Buffer header, data;
    unsigned int length = 0;
    // A box header starts with its length, where 0 stands for "up to the end of the file".
    if (!box.getHeader(header) || !BufferDeserializer(&header).deserialize(length)) return false;
    if (length != 0) return box.write(out);
    Box measured;
    return box.getData(data) && measured.set(box.getType(), data) && measured.write(out);
}

/// Follows placeholders. The limits end circles, and keep the result in proportion to the bins.
class Resolver {
public:
    explicit Resolver(const Cache& cache) : _cache(cache) {}

    /// Appends `box`, or the box that it stands for.
    bool append(Buffer& out, const Box& box, unsigned int depth = 0) {
        if (box.getType() != kPlaceholder) return writeWithLength(out, box);
        PlaceholderBox placeholder;
        Box original;
        return depth < kMaximumDepth && placeholder.read(box) &&
               getBox(original, placeholder, depth) && writeWithLength(out, original);
    }

private:
    static constexpr unsigned int kMaximumDepth = 32, kMaximumUsesOfBin = 16;

    bool getBox(Box& box, const PlaceholderBox& placeholder, unsigned int depth) {
        // The original box takes precedence over an equivalent one when the placeholder offers
        // both.
        const bool original = placeholder.hasOriginalBin();
        if (!original && !placeholder.hasEquivilantBin()) return false;
        const auto id =
            original ? placeholder.getOriginalBinID() : placeholder.getEquivilantBinID();
        Buffer whole, bin;
        original ? placeholder.getOriginalBoxHeader(whole)
                 : placeholder.getEquivilantBoxHeader(whole);
        unsigned int type = 0;
        // The uses are counted over the whole rebuild. A bin that contains its own placeholder
        // would thus fail at its 17th use, before the depth limit is reached.
        if (!Box::getType(type, whole) || type == kCodeStream || ++_uses[id] > kMaximumUsesOfBin ||
            !_cache.getMetadataBin(bin, id)) {
            return false;
        }

        if (Box::isSuperBox(type)) {
            for (Box inner; Box::getType(type, bin);) {
                // The inner boxes go into `whole`, behind the header. If one cannot be resolved
                // the outer box fails too, and nothing of it has reached the caller's buffer.
                if (!inner.read(bin, bin.getLength()) || !append(whole, inner, depth + 1)) {
                    return false;
                }
            }
        } else if (!bin.copy(whole)) {
            return false;
        }
        return box.read(whole, whole.getLength());
    }

    const Cache& _cache;
    std::map<unsigned long long, unsigned int> _uses;
};

}  // namespace

bool rebuildMetadata(Buffer& boxes, const Cache& cache) {
    Buffer bin;
    if (!cache.getMetadataBin(bin, 0)) return false;
    Resolver resolver(cache);
    for (Box box; box.read(bin, bin.getLength());) {
        // The result is ignored on purpose: a box that fails is left out, and the next ones still
        // follow.
        if (box.getType() != kCodeStream) resolver.append(boxes, box);
    }
    return true;
}

}  // namespace quarnel::protocols::jpip
