/*
 * Walks the NAL units from the scanner's position until one settles the question: an IDR slice, a
 * first slice without a recovery point, or the slice at which a gradual refresh is over. SEI units
 * supply the length of the refresh. The slice reader is handed the other units as well, since the
 * order rules need the sequence parameters it holds.
 */
#include "core/src/vision/RecoveryPoint.h"

#include "core/src/codecs/h264/SliceReader.h"
#include "core/src/codecs/stream/StartCodes.h"
#include "core/src/vision/SupplementalMessage.h"
#include "libs/avc/GradualRefresh.h"
#include "libs/bytes/BitReader.h"
#include "quarnel/codecs/h264/NALU.h"

namespace quarnel::vision {
namespace {

using namespace codecs::h264;

/// recovery_frame_cnt, if the SEI unit holds a recovery point.
std::optional<std::uint32_t> readRecoveryFrames(const NALU& unit) {
    constexpr std::size_t kRecoveryPoint = 6;
    const auto message = findMessage(unit, kRecoveryPoint);
    if (!message) return std::nullopt;
    bytes::BitReader bits(*message);
    return bits.ue();
}

}  // namespace

std::optional<std::uint64_t> findRecovery(codecs::StartCodeScanner scanner) {
    SliceReader slices;
    std::optional<std::uint32_t> frames;  // of the recovery point that leads the next picture
    std::optional<avc::GradualRefresh> refresh;
    while (const auto found = scanner.next()) {
        const codecs::ByteSpan bytes = codecs::withoutTrailingZeros(found->bytes);
        NALU unit;
        unit.set(bytes.data(), static_cast<unsigned int>(bytes.size()), false);
        // The first recovery point before a slice counts; further ones are ignored until that
        // slice has used it up.
        if (unit.getType() == NALU::SEI && !frames) frames = readRecoveryFrames(unit);
        if (unit.getType() == NALU::IDR_SLICE) return found->offset;

        const std::optional<SliceHeader> slice = slices.read(unit);
        if (!slice) continue;
        if (!refresh && !frames) {
            const bool isIntra = slice->getSliceType() % 5 == 2 || slice->getSliceType() % 5 == 4;
            return isIntra ? std::optional(found->offset) : std::nullopt;
        }
        // Has to be worked out before the refresh is created below, or the point that starts it
        // would pass for a later one.
        const bool isLaterPoint = refresh && frames;
        if (!refresh) refresh.emplace(*frames);
        frames.reset();
        const avc::SlicedPicture picture(*slice, unit.getReferenceIDC() != 0, false);
        const avc::OrderRules rules(slices.sequence());
        if (refresh->isOverAt(picture, isLaterPoint, rules)) return found->offset;
    }
    return std::nullopt;
}

}  // namespace quarnel::vision
