/*
 * Fills the fields of a parameter struct from named properties, driven by one table that pairs
 * each property name with a pointer to the field it sets. Reading walks the whole table, and the
 * question whether a property is a whole number is answered from the same rows, so a new row
 * serves both.
 */
#include "capture/tracking/TrackingParameters.h"

#include <algorithm>
#include <string>
#include <variant>

#include "capture/project/PropertyManager.h"

namespace Fenra {
namespace {

using P = VTrackingParameters;

struct VSetting {
    const char* m_Name;
    // The kind of pointer held here decides the type a value is read as, and whether
    // IsReadAsWholeNumber can say yes.
    std::variant<std::uint32_t P::*, double P::*, bool P::*> m_Field;
    bool m_HasROMOverride = false;

    std::string GetProperty(bool forROMInitialisation) const {
        // For ROM initialisation "TrackingDistance" becomes "InitializeFromROM.TrackingDistance",
        // while "PatchMatchSize" stays "TrackingParameters.PatchMatchSize".
        const bool isOverridden = m_HasROMOverride && forROMInitialisation;
        return std::string(isOverridden ? "InitializeFromROM." : "TrackingParameters.") + m_Name;
    }
};

constexpr VSetting kSettings[] = {
    {"TrackingDistance", &P::TrackingDistance, true},
    {"HeadBarTrackingDistance", &P::HeadBarTrackingDistance, true},
    {"OutlierRemovalThreshold3D", &P::OutlierRemovalThreshold3D, true},
    {"PatchMatchSize", &P::PatchMatchSize},
    {"TPSPredictionDistance", &P::TPSPredictionDistance},
    {"SingleSensorTrackingDistance", &P::SingleSensorTrackingDistance},
    {"PatchMatchThreshold", &P::PatchMatchThreshold},
    {"RemoveOutliers2D", &P::RemoveOutliers2D},
    {"OutlierRemovalThreshold2D", &P::OutlierRemovalThreshold2D},
    {"RemoveOutliers3D", &P::RemoveOutliers3D},
    {"AllowSingleSensorTracking", &P::AllowSingleSensorTracking},
    {"SingleSensorTrackingThreshold", &P::SingleSensorTrackingThreshold},
    {"BlobSizeDifferenceThreshold", &P::BlobSizeDifferenceThreshold},
    {"TryAndForceTrackingResult", &P::TryAndForceTrackingResult},
};

}  // namespace

bool ReadTrackingParameters(const std::shared_ptr<VPropertyManager>& i_Properties,
                            VTrackingParameters& io_Parameters, bool i_ForROMInitialisation) {
    // The override is read instead of the shared property, not after it, so a field whose override
    // cannot be read keeps what the caller passed in.
    for (const VSetting& setting : kSettings) {
        const auto read = [&](auto field) {
            i_Properties->GetValue(setting.GetProperty(i_ForROMInitialisation),
                                   io_Parameters.*field);
        };
        std::visit(read, setting.m_Field);
    }
    return true;
}

bool IsReadAsWholeNumber(const std::string& property) {
    return std::ranges::any_of(kSettings, [&](const VSetting& setting) {
        // Both spellings are tried, as a row with an override answers to two names; for other rows
        // they are the same.
        return std::holds_alternative<std::uint32_t P::*>(setting.m_Field) &&
               (property == setting.GetProperty(false) || property == setting.GetProperty(true));
    });
}

}  // namespace Fenra
