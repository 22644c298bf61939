#pragma once

#include <array>
#include <cstdint>

struct tdb_columns;

/// The values of a detection's three codes are stored in project files.
enum EDetectionMethod : std::uint8_t {
    EDetectionMethodNone,  ///< predicted from the structure, or not set
    EDetectionMethodRandomForest,
    EDetectionMethodBlobDetector,
    EDetectionMethodAddedByUser,
    EDetectionMethodAppearancePredicted,
};

enum EDetectionColor : std::uint8_t {
    EDetectionColorUnspecified,
    EDetectionColorBlack,  ///< dark on a bright background
    EDetectionColorWhite,  ///< bright on a dark background
};

enum ELocalizationStatus : std::uint8_t {
    ELocalizationStatusNone,
    ELocalizationStatusDetected,
    ELocalizationStatusPlaced,  ///< predicted, or added by hand
};

constexpr bool IsDetectorMethod(std::uint8_t method) {
    return method == EDetectionMethodRandomForest || method == EDetectionMethodBlobDetector;
}

constexpr bool IsAppearancePredictedMethod(std::uint8_t method) {
    return method == EDetectionMethodAppearancePredicted;
}

constexpr bool IsAddedByUserMethod(std::uint8_t method) {
    return method == EDetectionMethodAddedByUser;
}

/// A detected marker: an ellipse in image coordinates, and how it was found.
struct VBlob_V3 {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    float angle = 0;  ///< in radians
    float score = 0;
    std::uint8_t DetectionColor = EDetectionColorUnspecified;
    std::uint8_t DetectionMethod = EDetectionMethodNone;
    std::uint8_t LocalizationStatus = ELocalizationStatusNone;

    bool IsDetected() const { return IsDetectorMethod(DetectionMethod); }
    bool IsAppearancePredicted() const { return IsAppearancePredictedMethod(DetectionMethod); }
    bool IsAddedByUser() const { return IsAddedByUserMethod(DetectionMethod); }

    std::uint8_t GetDetectionColor() const { return DetectionColor; }
    std::uint8_t GetDetectionMethod() const { return DetectionMethod; }
    std::uint8_t GetLocalizationStatus() const { return LocalizationStatus; }

    std::array<float, 2> GetCentreF() const { return {x, y}; }
    std::array<double, 2> GetCentreD() const { return {x, y}; }
    std::array<float, 3> GetCentreHomogeneousF() const { return {x, y, 1}; }
    std::array<double, 3> GetCentreHomogeneousD() const { return {x, y, 1}; }
    std::array<float, 2> GetSizeF() const { return {width, height}; }
    std::array<double, 2> GetSizeD() const { return {width, height}; }

    /// Width and height of the upright box around the ellipse.
    std::array<double, 2> GetBoundingBoxSize() const;

    /// Pixels above, below, left and right of the centre that hold the scaled box and a margin.
    /// An extent that is not a number, or beyond an int, is 0.
    std::array<int, 4> GetPatchExtents(double scale, int margin) const;

    bool operator==(const VBlob_V3&) const = default;
};

/// The six numbers differ by less than 1e-5, and colour and method are equal.
bool IsNearlyEqual(const VBlob_V3& a, const VBlob_V3& b);

void tdb_add_columns(const VBlob_V3& blob, tdb_columns& columns);
