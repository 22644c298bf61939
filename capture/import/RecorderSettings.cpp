/*
 * Carries blob detection settings from a recording's header into the project. A table pairs each
 * project property with its recorder key and a typed copy function. The file overload reads the
 * header and passes its properties to the map overload, which walks the table: it notes the old
 * project value, runs the copy, reads the value again and logs a difference. The copy looks up the
 * recorded text, parses it and sets the property.
 */
#include "capture/import/RecorderSettings.h"

#include "capture/import/DataManagerImport.h"
#include "capture/utils/File64.h"
#include "capture/vesk/CaptureHeader.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

// Whatever is neither bool nor int is reported as double, so a further type needs a branch of its
// own here.
template <class T>
constexpr const char* kTypeName = std::is_same_v<T, bool>  ? "bool"
                                  : std::is_same_v<T, int> ? "int"
                                                           : "double";

struct VBlobSetting {
    const char* m_ProjectName;
    const char* m_RecorderName;
    bool (*m_Copy)(const TVeskPropertyMap&, std::shared_ptr<VPropertyManager>, const std::string&,
                   const std::string&);
};

// The type in the last column decides how the recorded text is parsed. The signature of m_Copy
// selects the overload that takes the map, as the header declares two templates of this name.
constexpr VBlobSetting kBlobSettings[] = {
    {"BlobParameters.FindBlackBlobs", "blob_detection.black_blobs", CopyVeskProperty<bool>},
    {"BlobParameters.FindWhiteBlobs", "blob_detection.white_blobs", CopyVeskProperty<bool>},
    {"BlobParameters.BlackThreshold", "blob_detection.black_thresh", CopyVeskProperty<double>},
    {"BlobParameters.WhiteThreshold", "blob_detection.white_thresh", CopyVeskProperty<double>},
    {"BlobParameters.EllipseFitter", "blob_detection.ellipse_fitter", CopyVeskProperty<bool>},
    {"BlobParameters.MaxRadius", "blob_detection.maximum_radius", CopyVeskProperty<double>},
    {"BlobParameters.BlackMaxRadius", "blob_detection.maximum_radius_black",
     CopyVeskProperty<double>},
    {"BlobParameters.WhiteMaxRadius", "blob_detection.maximum_radius_white",
     CopyVeskProperty<double>},
    {"BlobParameters.MinRadius", "blob_detection.minimum_radius", CopyVeskProperty<double>},
    {"BlobParameters.BlackMinRadius", "blob_detection.minimum_radius_black",
     CopyVeskProperty<double>},
    {"BlobParameters.WhiteMinRadius", "blob_detection.minimum_radius_white",
     CopyVeskProperty<double>},
    {"BlobParameters.S1GreyThresh", "blob_detection.s1_grey_threshold", CopyVeskProperty<int>},
    {"BlobParameters.S1PassPercentage", "blob_detection.s1_pass_percentage", CopyVeskProperty<int>},
    {"BlobParameters.S2GreyThresh", "blob_detection.s2_grey_threshold", CopyVeskProperty<int>},
    {"BlobParameters.S2PassPercentage", "blob_detection.s2_pass_percentage", CopyVeskProperty<int>},
};

void LogChange(const char* name, const VProperty& before, const VProperty& after) {
    constexpr const char* kFormat = "The recording has changed [%s] from [%s] to [%s].%s";
    // Replacing a value that was still at its default is routine. A value that differed from it is
    // lost to the import, hence the warning and the advice in the fourth placeholder.
    if (before.Value == before.Default) {
        VANTRACE_INFO("Fenra", kFormat, name, before.Value, after.Value, "");
    } else {
        VANTRACE_WARN("Fenra", kFormat, name, before.Value, after.Value,
                      " Choose settings after an import.");
    }
}

}  // namespace

template <class T>
bool CopyVeskProperty(const TVeskPropertyMap& recorded, std::shared_ptr<VPropertyManager> project,
                      const std::string& recorderName, const std::string& projectName) {
    const auto found = recorded.find(recorderName);
    if (found == recorded.end()) {
        VANTRACE_DEBUG("Internal", "Could not find property [%s] in vesk file", recorderName);
        return false;
    }
    T value{};
    if (!TryParse(found->second, value)) {
        VANTRACE_DEBUG("Internal", "Could not cast string [%s] to type [%s]", found->second,
                       kTypeName<T>);
        return false;
    }
    if (!project->SetValue(projectName, value)) {
        VANTRACE_DEBUG("Internal", "Failed to set property [%s]", projectName);
        return false;
    }
    return true;
}

// The header only declares the map overload, so these instantiations supply the bodies that other
// files link against. Another type would compile there but fail to link.
template bool CopyVeskProperty<bool>(const TVeskPropertyMap&, std::shared_ptr<VPropertyManager>,
                                     const std::string&, const std::string&);
template bool CopyVeskProperty<int>(const TVeskPropertyMap&, std::shared_ptr<VPropertyManager>,
                                    const std::string&, const std::string&);
template bool CopyVeskProperty<double>(const TVeskPropertyMap&, std::shared_ptr<VPropertyManager>,
                                       const std::string&, const std::string&);

void DataManagerImport::ImportBlobParameters(const TVeskPropertyMap& recorded) {
    const std::shared_ptr<VPropertyManager>& project = m_AppData->m_PropertyManager;
    for (const auto& [projectName, recorderName, copy] : kBlobSettings) {
        VProperty before, after;
        // Has to precede the copy, which overwrites the value that is compared and logged below.
        project->GetProperty(projectName, before);
        // A setting that is absent or unreadable is skipped alone; the remaining rows are still
        // tried.
        if (!copy(recorded, project, recorderName, projectName)) continue;
        project->GetProperty(projectName, after);
        if (after.Value != before.Value) LogChange(projectName, before, after);
    }
}

void DataManagerImport::ImportBlobParameters(const std::string& captureFile) {
    const VFileDescriptor file(FileOpen64(captureFile.c_str(), O_RDONLY));
    VVeskCaptureFileHeader header;
    VVeskProperties recorded;
    // Any result but zero leaves the project's settings as they are, without a message from here.
    if (VeskCaptureHeader::ReadCaptureFileHeader(file.Get(), header, &recorded, true, true) == 0) {
        ImportBlobParameters(recorded.GetValues());
    }
}

}  // namespace Fenra
