/*
 * Links the property group "BlobParameters" to marker detection. One function copies its values
 * into the multi-stage detector's fields, one property at a time, so that a failed read does not
 * stop the others. The other writes the names of the built-in model files into the same group.
 */
#include "capture/detection/BlobDetectorParameters.h"

#include "capture/project/PropertyManager.h"

namespace Fenra {

void ReadBlobParameters(std::shared_ptr<VPropertyManager> properties,
                        tor_blob_detector_params& parameters) {
    // Without a manager the parameters keep the values that the caller gave them.
    if (!properties) return;
    const auto read = [&](const std::string& name, auto& field) {
        return properties->GetValue("BlobParameters." + name, field);
    };
    // The value goes through a temporary, so a failed read leaves the field as it was instead of
    // setting it to 0.
    const auto readUnsigned = [&](const std::string& name, std::int32_t& field) {
        std::uint32_t value = 0;
        if (read(name, value)) field = static_cast<std::int32_t>(value);
    };
    read("MinRadius", parameters.min_radius);
    read("MaxRadius", parameters.max_radius);
    readUnsigned("S1GreyThresh", parameters.s1_grey_thresh);
    readUnsigned("S2GreyThresh", parameters.s2_grey_thresh);
    read("S1PassPercentage", parameters.s1_pass_percentage);
    read("S2PassPercentage", parameters.s2_pass_percentage);
    read("EllipseFitter", parameters.ellipse_fitter);
    read("FindBlackBlobs", parameters.find_black_blobs);
    read("FindWhiteBlobs", parameters.find_white_blobs);
    read("SuppressNonmaxima", parameters.suppress_nonmaxima);
    read("DisableCull", parameters.disable_cull);
    read("DisableOptimize", parameters.disable_optimize);
}

void UseEmbeddedBlobModels(VPropertyManager& properties) {
    const auto use = [&](const std::string& property, const std::string& resource) {
        // "RF_BlackBlobs_Filename", for example, gets the prefix followed by
        // "RandomForest_BlackBlobs.csv".
        properties.SetValue("BlobParameters." + property, ":com.Pandrel.PyFenraBase." + resource);
    };
    use("RF_BlackBlobs_Filename", "RandomForest_BlackBlobs.csv");
    use("RF_WhiteBlobs_Filename", "RandomForest_WhiteBlobs.csv");
    use("Localizer_BlackBlobs_Filename", "blobLocalizationModelsBlack.txt");
    use("Localizer_WhiteBlobs_Filename", "blobLocalizationModelsWhite.txt");
}

}  // namespace Fenra
