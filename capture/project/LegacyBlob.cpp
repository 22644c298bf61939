/*
 * Interprets the single origin code of older detections. Every question about a code goes through
 * FindOrigin into one table that gives its name, method and colour, and each caller decides for
 * itself what an unknown code means. Blob comparison is separate and works on the eight shape
 * floats plus the code.
 */
#include "capture/project/LegacyBlob.h"

#include <algorithm>
#include <cmath>
#include <ostream>

namespace {

struct VOrigin {
    const char* Name;
    EDetectionMethod Method;
    EDetectionColor Color;
};

/// In the order of the codes.
constexpr VOrigin kOrigins[] = {
    {"BlobDetectorBlackOrWhiteDONOTUSE", EDetectionMethodBlobDetector, EDetectionColorUnspecified},
    {"AppearancePredicted", EDetectionMethodAppearancePredicted, EDetectionColorUnspecified},
    {"StructurallyPredicted", EDetectionMethodNone, EDetectionColorUnspecified},
    {"AddedByUser", EDetectionMethodAddedByUser, EDetectionColorUnspecified},
    {"BlobDetectorBlackOnWhiteBackground", EDetectionMethodBlobDetector, EDetectionColorBlack},
    {"BlobDetectorWhiteOnBlackBackground", EDetectionMethodBlobDetector, EDetectionColorWhite},
    {"CascadeDetector", EDetectionMethodBlobDetector, EDetectionColorUnspecified},
    {"RandomForestBlackOnWhiteBackground", EDetectionMethodRandomForest, EDetectionColorBlack},
    {"RandomForestWhiteOnBlackBackground", EDetectionMethodRandomForest, EDetectionColorWhite},
};

// The code is the index, so the table must keep the enum's order. The unsigned cast lets one
// comparison reject both ends: -1 becomes 4294967295, which is not below 9, and gives null.
const VOrigin* FindOrigin(EHowWasItGenerated code) {
    const auto index = static_cast<std::uint32_t>(code);
    return index < std::size(kOrigins) ? &kOrigins[index] : nullptr;
}

std::array<float, 8> ShapeOf(const VBlob_V2& blob) {
    return {blob.x,     blob.y,     blob.width, blob.height,
            blob.angle, blob.termX, blob.termY, blob.termXY};
}

}  // namespace

std::ostream& operator<<(std::ostream& out, EHowWasItGenerated code) {
    const VOrigin* origin = FindOrigin(code);
    return origin ? out << origin->Name : out << static_cast<std::int32_t>(code);
}

bool IsDetectorCode(EHowWasItGenerated code) {
    const VOrigin* origin = FindOrigin(code);
    return origin && IsDetectorMethod(origin->Method);
}

std::uint8_t DetectionColorFromCode(EHowWasItGenerated code) {
    const VOrigin* origin = FindOrigin(code);
    return origin ? origin->Color : EDetectionColorUnspecified;
}

// IsDetected looks only at the code, so calling it here cannot recurse. AddedByUser has no colour
// either but is no detector, and so keeps its method.
std::uint8_t VBlob_V2::GetDetectionMethod() const {
    const VOrigin* origin = FindOrigin(HowWasItGenerated);
    if (!origin || (IsDetected() && origin->Color == EDetectionColorUnspecified)) {
        return EDetectionMethodNone;
    }
    return origin->Method;
}

bool VBlob_V2::operator==(const VBlob_V2& other) const {
    return ShapeOf(*this) == ShapeOf(other) && HowWasItGenerated == other.HowWasItGenerated;
}

bool IsNearlyEqual(const VBlob_V2& a, const VBlob_V2& b) {
    // The bound is absolute. Floats of 128 and above lie at least 1.5e-5 apart, so two such values
    // pass only when equal; a NaN never passes.
    const auto near = [](float u, float v) { return std::abs(u - v) < 1e-5; };
    return std::ranges::equal(ShapeOf(a), ShapeOf(b), near) &&
           a.HowWasItGenerated == b.HowWasItGenerated;
}

void Fenra::DecodeLegacyDetectionOrigin(EHowWasItGenerated code, std::uint8_t& method,
                                        std::uint8_t& color, std::uint8_t& status) {
    const VOrigin* origin = FindOrigin(code);
    if (!origin) return;
    method = origin->Method;
    color = origin->Color;
    // Status follows from the method alone, so every origin that is not a detector's counts as
    // placed.
    status = IsDetectorMethod(method) ? ELocalizationStatusDetected : ELocalizationStatusPlaced;
}
