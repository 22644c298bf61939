#pragma once

/// Detections as older project files describe them.

#include <array>
#include <cstdint>
#include <iosfwd>

#include "capture/project/Blob.h"

/// The single code that `VBlob_V3` splits into three. Stored in files by value.
enum class EHowWasItGenerated : std::int32_t {
    BlobDetectorBlackOrWhiteDONOTUSE,
    AppearancePredicted,
    StructurallyPredicted,
    AddedByUser,
    BlobDetectorBlackOnWhiteBackground,
    BlobDetectorWhiteOnBlackBackground,
    CascadeDetector,
    RandomForestBlackOnWhiteBackground,
    RandomForestWhiteOnBlackBackground,
};

/// Writes the enumerator's name, or the number of an unknown code.
std::ostream& operator<<(std::ostream& out, EHowWasItGenerated code);

bool IsDetectorCode(EHowWasItGenerated code);
std::uint8_t DetectionColorFromCode(EHowWasItGenerated code);

struct VBlob_V2 {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    float angle = 0;
    float termX = 0;
    float termY = 0;
    float termXY = 0;
    double tor_blobness = -1;
    std::int32_t tor_bwthresh = 0;
    std::array<std::int32_t, 3> tor_radii_idx{-1, -1, -1};
    std::array<double, 2> tor_pos_nms{-1, -1};
    std::int32_t tor_pixel_count = 0;
    EHowWasItGenerated HowWasItGenerated{};

    bool IsDetected() const { return IsDetectorCode(HowWasItGenerated); }
    bool IsAppearancePredicted() const { return IsAppearancePredictedMethod(GetDetectionMethod()); }
    bool IsAddedByUser() const { return IsAddedByUserMethod(GetDetectionMethod()); }
    std::uint8_t GetDetectionColor() const { return DetectionColorFromCode(HowWasItGenerated); }

    /// Unlike `DecodeLegacyDetectionOrigin`, names no method for a detector of unknown colour.
    std::uint8_t GetDetectionMethod() const;

    /// Leaves out the `tor_` fields.
    bool operator==(const VBlob_V2& other) const;
};

/// The eight floats differ by less than 1e-5, and the codes are equal.
bool IsNearlyEqual(const VBlob_V2& a, const VBlob_V2& b);

namespace Fenra {

/// The three codes of a `VBlob_V3`. An unknown `code` leaves them untouched.
void DecodeLegacyDetectionOrigin(EHowWasItGenerated code, std::uint8_t& method, std::uint8_t& color,
                                 std::uint8_t& status);

}  // namespace Fenra
