/*
 * Registers the settings of the application with a property manager, from two tables: the groups
 * and the definitions of the properties. RegisterApplicationProperties walks the groups and then
 * the definitions. For each definition, Register lets the type of the default choose the
 * registration, and then sets the category, flag, label and limits on the property that comes
 * back. To add a setting it is enough to add a row to the table.
 */
#include "capture/data/application/ApplicationProperties.h"

#include <span>
#include <string_view>
#include <thread>

#include "capture/project/PropertyManager.h"

namespace Fenra {
namespace {

// Categories: whose setting it is, and so where it is kept.
constexpr std::int32_t kUser = 0;
// Taken from VProperty, so that this table and the class agree on which properties belong to the
// project. Its value has to differ from those of the two other categories.
constexpr std::int32_t kProject = VProperty::kProjectCategory;
// Used for settings that describe the work of the moment, such as what the display shows or how an
// export is written. The keyboard shortcuts, by contrast, belong to the user, and most of the
// tracking thresholds to the project.
constexpr std::int32_t kSession = 2;

// Flags: whether a user interface offers it.
constexpr bool kShown = true;
// A hidden property is registered just like a shown one, with its default, category and limits.
// Code can therefore read and set it by name; only the flag differs.
constexpr bool kHidden = false;

// `Name` is the part that a property's name carries before its first dot, and `Label` is the text
// for display. "Display.Projections.Connected" thus starts with the name of the group "Display",
// although it has a second dot.
struct VGroup {
    const char* Name;
    const char* Label;
};

// The table fills this by position, so the order of the fields matters: {0, 200, 5} is a minimum
// of 0, a maximum of 200 and a step of 5. Fields left off at the end stay unset, so {1} is a
// minimum alone and {} sets no limit. There is no way to give a maximum without writing something
// for the minimum before it.
struct VLimits {
    // Unset is not the same as 0. The offsets of "FrameCountBurnIn" have no minimum, while its
    // "PosX" and "PosY" have one of 0.
    std::optional<TPropertyLimit> Min{};
    std::optional<TPropertyLimit> Max{};
    // The step is written in the property's own unit: 0.05 for a threshold between 0 and 1, 5 for
    // a distance in pixels.
    std::optional<TPropertyLimit> Step{};
};

// One row of the table below, also filled by position. A reordered field would shift the meaning
// of the rows, and the compiler might not object where the types convert into each other.
struct VDefinition {
    // The full name, with the group in front. It is the key under which the property is
    // registered, and so the one that callers must pass to GetProperty and SetProperty. When
    // `Label` is null it also supplies the text on display, so a new name can change both.
    const char* Name;
    // The way a default is written fixes the type of the property: 15.0 registers a double, 15 an
    // int, true a bool and "M" a string. Dropping the ".0" from a default would therefore turn a
    // double property into an int one, and code that reads it would meet another type.
    std::variant<const char*, double, int, bool> Default;
    std::int32_t Category;
    bool Flag;
    // Comes before `Label`, so a row that has a label but no limits must still write {} here. The
    // limits of a double property may be written as whole numbers, as in {0, 256, 0.5}. Nothing
    // here compares them with the default, so a new row has to keep its default within them by
    // hand.
    VLimits Limits{};
    const char* Label = nullptr;  ///< null for one made from the name
};

// The groups are registered in this order. A label is given for each one and is not derived,
// because names such as "InitializeFromROM" or "AutoHBAlignment" would not split well at their
// capitals.
constexpr VGroup kGroups[] = {
    {"SimpleTracker", "Simple Tracker"},
    {"GridCalibrator", "Grid Calibrator"},
    {"BlobParameters", "Blob Parameters"},
    {"InitializeFromROM", "Initialize From ROM Parameters"},
    {"Guess3DParameters", "Initialize 3D Parameters"},
    {"CircleFitter", "Circle Fitter"},
    {"BlobRefinement", "Blob Refinement"},
    {"AutoHBAlignment", "Automatic HeadBar Alignment"},
    {"TrackingParameters", "Tracking Parameters"},
    {"FrameCountBurnIn", "Frame Count Burn-In"},
    {"HeadBar", "HeadBar"},
    {"GapFilling", "Gap-Filling Parameters"},
    {"Stabilization", "Stabilization Parameters"},
    {"Shortcut", "Shortcut"},
    {"ShowAgainFlags", "Show Again Flags"},
    {"CheckVersion", "Check Version"},
    {"TargetSearchSize", "Target Search Size"},
    {"TargetPatchSize", "Target Patch Size"},
    {"Display", "Display"},
    {"Export", "Export"},
    {"Selection", "Selection"},
    {"GUI", "GUI"},
    {"Labelling", "Labelling"},
    {"Internal", "Internal"},
};

int HardwareThreads() {
    // The standard library returns an unsigned number, which fits none of the types of a default
    // without narrowing, so the cast makes it an int. It returns 0 when it cannot tell the count,
    // and that 0 would then be the default of "Internal.Cores". Whoever reads the property has to
    // allow for it.
    return static_cast<int>(std::thread::hardware_concurrency());
}

std::span<const VDefinition> Definitions() {
    // Built once, on the first call, because the default of "Internal.Cores" is known only at run
    // time. Being static, the array outlives the call, which the returned span relies on. The
    // first row reads: a double of 15.0, kept for the session, hidden, with a minimum of 0, no
    // maximum and no step, and the label "Disparity" made from its name. The row after it has a
    // default of 6 and so becomes an int, with a minimum of 4.
    static const VDefinition definitions[] = {
        // name, default, category, flag, {min, max, step}, label
        {"SimpleTracker.Disparity", 15.0, kSession, kHidden, {0}},

        {"GridCalibrator.GridRows", 6, kSession, kHidden, {4}},
        {"GridCalibrator.GridColumns", 14, kSession, kHidden, {4}},
        {"GridCalibrator.GridHoleRow", 2, kSession, kHidden, {1}},
        {"GridCalibrator.GridHoleColumn", 5, kSession, kHidden, {1}},
        {"GridCalibrator.Scale", 7.25, kSession, kHidden, {0}},

        {"BlobParameters.Parallelize", true, kSession, kHidden},
        {"BlobParameters.WhiteMinRadius", 4.0, kProject, kShown, {0, 256, 0.5}},
        {"BlobParameters.WhiteMaxRadius", 50.0, kProject, kShown, {0, 256, 0.5}},
        {"BlobParameters.BlackMinRadius", 4.0, kProject, kShown, {0, 256, 0.5}},
        {"BlobParameters.BlackMaxRadius", 50.0, kProject, kShown, {0, 256, 0.5}},
        {"BlobParameters.FindBlackBlobs", true, kProject, kShown},
        {"BlobParameters.FindWhiteBlobs", false, kProject, kShown},
        {"BlobParameters.BlackThreshold", 0.4, kProject, kShown, {0.05, 1, 0.05}},
        {"BlobParameters.WhiteThreshold", 0.4, kProject, kShown, {0.05, 1, 0.05}},
        {"BlobParameters.ImageSampleStep", 1, kProject, kHidden, {1, 10, 1}},
        {"BlobParameters.UseTorDetector", false, kSession, kHidden},
        {"BlobParameters.RF_BlackBlobs_Filename",
         ":/com.Pandrel.FenraPost.RandomForest_BlackBlobs.csv",
         kSession,
         kHidden,
         {},
         "RF Black Blobs Filename"},
        {"BlobParameters.RF_WhiteBlobs_Filename",
         ":/com.Pandrel.FenraPost.RandomForest_WhiteBlobs.csv",
         kSession,
         kHidden,
         {},
         "RF White Blobs Filename"},
        {"BlobParameters.Localizer_BlackBlobs_Filename",
         ":/com.Pandrel.FenraPost.blobLocalizationModelsBlack.txt",
         kSession,
         kHidden,
         {},
         "Blob Localizer Black Blobs Filename"},
        {"BlobParameters.Localizer_WhiteBlobs_Filename",
         ":/com.Pandrel.FenraPost.blobLocalizationModelsWhite.txt",
         kSession,
         kHidden,
         {},
         "Blob Localizer White Blobs Filename"},
        {"BlobParameters.UseNewBlobLocalizer",
         true,
         kProject,
         kHidden,
         {},
         "Use New Blob Localizer"},
        {"BlobParameters.MinRadius", 4.0, kProject, kHidden, {0, 256, 0.5}, "Min Radius (TOR)"},
        {"BlobParameters.MaxRadius", 50.0, kProject, kHidden, {0, 256, 0.5}, "Max Radius (TOR)"},
        {"BlobParameters.S1GreyThresh",
         5,
         kProject,
         kHidden,
         {0, 256, 1},
         "Stage 1 Greylevel Threshold"},
        {"BlobParameters.S2GreyThresh",
         5,
         kProject,
         kHidden,
         {0, 256, 1},
         "Stage 2 Greylevel Threshold"},
        {"BlobParameters.S1PassPercentage", 80, kProject, kHidden, {0, 100, 1}, "Stage 1 Pass %"},
        {"BlobParameters.S2PassPercentage", 95, kProject, kHidden, {0, 100, 1}, "Stage 2 Pass %"},
        {"BlobParameters.EllipseFitter", true, kProject, kHidden},
        {"BlobParameters.SuppressNonmaxima", true, kSession, kHidden},
        {"BlobParameters.DisableCull", false, kSession, kHidden},
        {"BlobParameters.DisableOptimize", false, kSession, kHidden},

        {"InitializeFromROM.ROMFrameIndex", 0, kSession, kShown, {0}, "ROM Frame Index"},
        {"InitializeFromROM.TrackingDistance",
         50.0,
         kProject,
         kShown,
         {0, 200, 5},
         "ROM Face Point Tracking Distance (pixels)"},
        {"InitializeFromROM.HeadBarTrackingDistance",
         30.0,
         kProject,
         kShown,
         {0, 200, 5},
         "ROM Brim Point Tracking Distance (pixels)"},
        {"InitializeFromROM.OutlierRemovalThreshold3D",
         5.0,
         kProject,
         kShown,
         {0, 100, 1},
         "ROM Max Allowed 3D Point Error (mm)"},

        {"Guess3DParameters.MaximumAllowedDisparity",
         35.0,
         kSession,
         kShown,
         {0, 200, 1},
         "Max. Allowed Depth"},
        {"Guess3DParameters.DisparityIncrementStep",
         0.5,
         kSession,
         kHidden,
         {0, 200, 0.5},
         "Depth Increment Step"},
        {"Guess3DParameters.Maximum3DDistanceToMerge",
         5.0,
         kSession,
         kShown,
         {0, 200, 1},
         "Max. 3D Distance To Merge"},
        {"Guess3DParameters.MaxDistancePixels",
         150.0,
         kSession,
         kHidden,
         {0, 400, 5},
         "Max. Distance (pixels)"},
        {"Guess3DParameters.MaximumSED",
         5.0,
         kSession,
         kShown,
         {0, 200, 1},
         "Max. Allowed Symmetric Epipolar Distance"},

        {"CircleFitter.Threshold", 100, kSession, kHidden},

        {"BlobRefinement.DiskRadius", 3.5, kSession, kHidden},

        {"AutoHBAlignment.HessianThreshold", 300.0, kSession, kHidden},
        {"AutoHBAlignment.HomographyThreshold", 10.0, kSession, kHidden},
        {"AutoHBAlignment.AllowFreeCameras", false, kSession, kHidden},

        {"TrackingParameters.PatchMatchThreshold", 0.8, kProject, kShown, {0, 1, 0.05}},
        {"TrackingParameters.TrackingDistance",
         35.0,
         kProject,
         kShown,
         {0, 200, 5},
         "Face Point Tracking Distance (pixels)"},
        {"TrackingParameters.TPSPredictionDistance",
         15.0,
         kProject,
         kShown,
         {0, 200, 5},
         "Face Point Max Elastic Prediction Distance (pixels)"},
        {"TrackingParameters.SingleSensorTrackingDistance",
         5.0,
         kProject,
         kHidden,
         {0, 200, 5},
         "Face Point Single Sensor Tracking Distance (pixels)"},
        {"TrackingParameters.HeadBarTrackingDistance",
         15.0,
         kProject,
         kShown,
         {0, 200, 5},
         "Brim Point Tracking Distance (pixels)"},
        {"TrackingParameters.PatchMatchSize",
         15.0,
         kProject,
         kShown,
         {3, 100, 1},
         "Patch Match Size (pixels)"},
        {"TrackingParameters.RemoveOutliers2D",
         true,
         kProject,
         kShown,
         {},
         "Remove Bad 2D Projections"},
        {"TrackingParameters.OutlierRemovalThreshold2D",
         5.0,
         kProject,
         kShown,
         {0, 100, 1},
         "Max Allowed 2D Projection Error (pixels)"},
        {"TrackingParameters.RemoveOutliers3D", true, kProject, kShown, {}, "Remove Bad 3D Points"},
        {"TrackingParameters.OutlierRemovalThreshold3D",
         5.0,
         kProject,
         kShown,
         {0, 100, 1},
         "Max Allowed 3D Point Error (mm)"},
        {"TrackingParameters.AllowSingleSensorTracking", true, kProject, kShown},
        {"TrackingParameters.SingleSensorTrackingThreshold",
         0.75,
         kProject,
         kShown,
         {0, 10, 0.05},
         "Single Sensor Tracking Threshold (mm)"},
        {"TrackingParameters.BlobSizeDifferenceThreshold", 0.75, kProject, kShown, {0, 1, 0.025}},
        {"TrackingParameters.TryAndForceTrackingResult",
         false,
         kProject,
         kHidden,
         {},
         "Force Tracking Result"},

        {"FrameCountBurnIn.PosX", 13, kProject, kShown, {0}, "Image X Coordinate"},
        {"FrameCountBurnIn.PosY", 14, kProject, kShown, {0}, "Image Y Coordinate"},
        {"FrameCountBurnIn.Override", false, kProject, kShown},
        {"FrameCountBurnIn.Channel0OffsetX", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel0OffsetY", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel1OffsetX", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel1OffsetY", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel2OffsetX", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel2OffsetY", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel3OffsetX", 0, kProject, kShown},
        {"FrameCountBurnIn.Channel3OffsetY", 0, kProject, kShown},

        {"HeadBar.NumPointsContourBrim", 15, kProject, kHidden},
        {"HeadBar.Plane_A", 0.0, kProject, kHidden},
        {"HeadBar.Plane_B", 0.0, kProject, kHidden},
        {"HeadBar.Plane_C", 1.0, kProject, kHidden},
        {"HeadBar.Plane_D", 0.0, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography00", 0.141702, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography01", 5.3e-05, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography02", 0.0, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography10", 0.000921, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography11", -0.138276, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography12", 0.0, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography20", 79.896911, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography21", 76.342731, kProject, kHidden},
        {"HeadBar.Logo2RealWorldHomography22", 1.0, kProject, kHidden},
        {"HeadBar.LeftLimiter_A", 1, kProject, kHidden},
        {"HeadBar.LeftLimiter_B", 0, kProject, kHidden},
        {"HeadBar.RightLimiter_A", 8, kProject, kHidden},
        {"HeadBar.RightLimiter_B", 9, kProject, kHidden},

        {"GapFilling.MaxNumInterpolationPoints", 40, kProject, kHidden, {-1, 1000, 1}},
        {"GapFilling.OverwriteExistingFilledGaps", false, kProject, kShown},
        {"GapFilling.UseForwardsPrediction", true, kProject, kShown},
        {"GapFilling.UseBackwardsPrediction", true, kProject, kShown},
        {"GapFilling.AllowSingleSensorGapFilling",
         true,
         kProject,
         kShown,
         {},
         "Allow Single Sensor Tracking Gap-Filling"},

        {"Stabilization.NumInitialCandidates", 20, kProject, kHidden, {3, 35, 1}},
        {"Stabilization.UseBrimPoints", false, kProject, kShown},
        {"Stabilization.BaseFrameWeighting", 1.0, kProject, kShown, {0, 10000, 0.1}},
        {"Stabilization.InterFrameWeighting", 1.0, kProject, kShown, {0, 10000, 0.1}},
        {"Stabilization.StablePointsPercent", 0.25, kProject, kShown, {0, 1, 0.05}},
        {"Stabilization.MaxProcessingIterations", 50, kProject, kShown, {0, 200, 1}},

        {"Shortcut.Save", "Ctrl+S", kUser, kShown},
        {"Shortcut.Open", "Ctrl+O", kUser, kShown},
        {"Shortcut.DeleteSelected", "Ctrl+D", kUser, kShown},
        {"Shortcut.MergePoints", "M", kUser, kShown},
        {"Shortcut.DetachDetectionFromPoint", "Ctrl+H", kUser, kShown},
        {"Shortcut.DetachSensorFromPoint", "Ctrl+Shift+H", kUser, kShown},
        {"Shortcut.FullScreen", "F", kUser, kShown},
        {"Shortcut.ToggleDockWidgetVisibility", "Ctrl+F", kUser, kShown},
        {"Shortcut.JumpToFrame", "Ctrl+G", kUser, kShown},
        {"Shortcut.SelectPoint", "Ctrl+P", kUser, kShown},
        {"Shortcut.TogglePlay", "Space", kUser, kShown},
        {"Shortcut.ToggleBlobPreview", "Ctrl+B", kUser, kShown},
        {"Shortcut.ToggleShowStabilized", "Ctrl+Shift+S", kUser, kShown},
        {"Shortcut.NextFrame", "Right", kUser, kShown},
        {"Shortcut.PrevFrame", "Left", kUser, kShown},
        {"Shortcut.StartFrame", "Home", kUser, kShown},
        {"Shortcut.EndFrame", "End", kUser, kShown},
        {"Shortcut.NextKeyFrame", "Shift+Right", kUser, kShown},
        {"Shortcut.PrevKeyFrame", "Shift+Left", kUser, kShown},
        {"Shortcut.RotateSelectedSensorsClockwise", "Ctrl+Right", kUser, kShown},
        {"Shortcut.RotateSelectedSensorsAnticlockwise", "Ctrl+Left", kUser, kShown},
        {"Shortcut.SelectPointWithFewestGaps", "Ctrl+A", kUser, kShown},
        {"Shortcut.AddTargetTrack", "Shift+A", kUser, kShown},
        {"Shortcut.EditTargetTrack", "Shift+E", kUser, kShown},
        {"Shortcut.StopPointEditMode", "Shift+S", kUser, kShown},
        {"Shortcut.CreateStickFromSelectedPoints", "S", kUser, kShown},
        {"Shortcut.RenamePoint", "Ctrl+R", kUser, kShown},
        {"Shortcut.TrackForwardsSingleFrame", "Ctrl+W", kUser, kShown},
        {"Shortcut.TrackBackwardsSingleFrame", "Ctrl+Q", kUser, kShown},
        {"Shortcut.SetActiveRangeStart", "Ctrl+1", kUser, kShown},
        {"Shortcut.SetActiveRangeEnd", "Ctrl+2", kUser, kShown},
        {"Shortcut.ResetActiveRange", "Ctrl+3", kUser, kShown},
        {"Shortcut.CenterSelectionAllViews", "C", kUser, kShown},
        {"Shortcut.FrameSelectionAllViews", "Shift+C", kUser, kShown},
        {"Shortcut.UnlabelSelectedPoints", "Ctrl+U", kUser, kShown},
        {"Shortcut.SelectNextLabel", "K", kUser, kShown},
        {"Shortcut.SelectPreviousLabel", "J", kUser, kShown},
        {"Shortcut.MergeAndSelectNextLabel", "L", kUser, kShown},
        {"Shortcut.Add2DToROMCorrespondence", "Ctrl+L", kUser, kShown},

        {"ShowAgainFlags.ShowVersionCheckDialogOnStartup",
         true,
         kUser,
         kShown,
         {},
         "Show Version Check Dialog On Startup"},

        {"CheckVersion.MessageId", "", kUser, kShown},

        {"TargetSearchSize.Top", 22, kSession, kShown, {1}},
        {"TargetSearchSize.Bottom", 22, kSession, kShown, {1}},
        {"TargetSearchSize.Left", 22, kSession, kShown, {1}},
        {"TargetSearchSize.Right", 22, kSession, kShown, {1}},

        {"TargetPatchSize.Top", 18, kSession, kShown, {1}},
        {"TargetPatchSize.Bottom", 18, kSession, kShown, {1}},
        {"TargetPatchSize.Left", 18, kSession, kShown, {1}},
        {"TargetPatchSize.Right", 18, kSession, kShown, {1}},

        {"TargetTracking.BreakThreshold", 0.9, kProject, kShown, {0, 1, 0.05}},

        {"Display.BlobPreview", false, kSession, kHidden},
        {"Display.Image", true, kSession, kHidden},
        {"Display.Points2D", true, kSession, kHidden, {}, "Points"},
        {"Display.Projections", true, kSession, kHidden},
        {"Display.Projections.Connected", true, kSession, kHidden},
        {"Display.Projections.Unconnected", true, kSession, kHidden},
        {"Display.Projections.Errors", true, kSession, kHidden},
        {"Display.Detections", true, kSession, kHidden},
        {"Display.HiddenDetections", false, kSession, kHidden},
        {"Display.PixelReport", false, kSession, kHidden},
        {"Display.PointLabels.All", false, kSession, kShown, {}, "Point Labels : All"},
        {"Display.PointLabels.Selected", true, kSession, kShown, {}, "Point Labels : Selected"},
        {"Display.PointLabels.Pre-Selected",
         true,
         kSession,
         kShown,
         {},
         "Point Labels : Pre-Selected"},
        {"Display.PointLabels.FontSize", 10, kSession, kShown, {1, 200, 1}},
        {"Display.ROM", true, kSession, kHidden, {}, "ROM"},
        {"Display.Sticks", true, kSession, kHidden},
        {"Display.ShowStabilization", true, kSession, kHidden},
        {"Display.UseTrackball", false, kSession, kShown},
        {"Display.Show3DPointSelectionOrder",
         true,
         kSession,
         kShown,
         {},
         "Show Point Selection Order"},

        {"Export.FBXBakeStabilization", true, kSession, kShown, {}, "FBX Bake Stabilization"},
        {"Export.FBXZeroStartTime", false, kSession, kShown, {}, "FBX Zero Start Time"},
        {"Export.FBXUseOverrideFrameRate",
         false,
         kSession,
         kShown,
         {},
         "FBX Use Override Frame Rate"},
        {"Export.FBXOverrideFrameRateEnum",
         1,
         kSession,
         kShown,
         {},
         "FBX Override Frame Rate Enum"},
        {"Export.C3DIncludeBrimPoints", false, kSession, kShown, {}, "C3D Include Brim Points"},
        {"Export.C3DIncludeTimecode", true, kSession, kShown, {}, "C3D Include Timecode"},
        {"Export.C3DIncludeStabilization", true, kSession, kShown, {}, "C3D Include Stabilization"},

        {"Selection.Points", true, kSession, kShown},
        {"Selection.Detections", true, kSession, kShown},
        {"Selection.Sensors", true, kSession, kShown},
        {"Selection.Sticks", true, kSession, kShown},

        {"GUI.LockToPoint", false, kUser, kHidden},

        {"Labelling.NavigateMissingLabelsOnly", true, kSession, kShown},

        {"Internal.DeveloperMode", false, kSession, kHidden},
        {"Internal.DebugHistory", false, kSession, kHidden},
        {"Internal.Cores", HardwareThreads(), kSession, kHidden},
    };
    // The span takes its length from the array, so a new row needs no count to be changed
    // elsewhere. It only views the rows; the caller must not expect a copy.
    return definitions;
}

/// "BlobParameters.WhiteMinRadius" gives "White Min Radius".
std::string LabelFromName(std::string_view name) {
    // Works for plain names in which each word starts with a capital. Runs of capitals fall apart:
    // "ROM" would give "R O M", and "FBXZeroStartTime" would give "F B X Zero Start Time". Rows
    // with such names therefore carry a label of their own.
    std::string label;
    // The last dot counts, so "Display.Projections.Connected" gives "Connected" without the middle
    // part. For a name without a dot, `rfind` returns `npos`, and adding 1 wraps it round to 0, so
    // the whole name is used.
    for (const char letter : name.substr(name.rfind('.') + 1)) {
        // The test for an empty label keeps a space from the front. Only the capitals A to Z start
        // a new word, and digits do not: "Channel0OffsetX" becomes "Channel0 Offset X", while
        // "Points2D" would become "Points2 D", which is why that row has the label "Points".
        if (letter >= 'A' && letter <= 'Z' && !label.empty()) label += ' ';
        label += letter;
    }
    return label;
}

/// Picks the registration that fits the default's type.
struct VRegistrar {
    // A reference, so the registrar must not outlive the manager. Register makes it as a temporary
    // for a single visit.
    VPropertyManager& Manager;
    const char* Name;

    // There is one overload for each type that a default can have, and `std::visit` needs all of
    // them to return the same type. A new type in the variant needs its own overload here, or it
    // could convert silently to one of the others, as a float would to double.
    VProperty& operator()(const char* value) const { return Manager.RegisterString(Name, value); }
    VProperty& operator()(double value) const { return Manager.RegisterDouble(Name, value); }
    VProperty& operator()(int value) const { return Manager.RegisterInt(Name, value); }
    // Without this overload a bool would be promoted to int, and a switch such as "Display.Image"
    // would become a number.
    VProperty& operator()(bool value) const { return Manager.RegisterBool(Name, value); }
};

void Register(VPropertyManager& manager, const VDefinition& definition) {
    // The visit calls the overload for the type that the default holds and passes on the reference
    // that the manager returns. The lines below thus change the registered property itself and not
    // a copy, so it must be bound as a reference.
    VProperty& property = std::visit(VRegistrar{manager, definition.Name}, definition.Default);
    // A label in the row wins. Only the chosen side of the conditional is evaluated, so a null
    // label is never turned into a string, and LabelFromName runs just for the rows that need it.
    property.SetCategory(definition.Category)
        .SetFlag(definition.Flag)
        .SetLabel(definition.Label ? definition.Label : LabelFromName(definition.Name));
    // The three limits are assigned even when they are unset, so after this the property has
    // exactly the limits of its row.
    property.Min = definition.Limits.Min;
    property.Max = definition.Limits.Max;
    property.Step = definition.Limits.Step;
}

}  // namespace

void RegisterApplicationProperties(const std::shared_ptr<VPropertyManager>& manager) {
    // The groups are in place before the first property that bears one of their names is
    // registered.
    for (const VGroup& group : kGroups) manager->RegisterGroup(group.Name, group.Label);
    // Runs for each manager that is passed in, and the constructor of VAppData passes its own. The
    // table is shared, but the properties made from it are not, so a changed value in one manager
    // leaves the defaults for the next one as they are.
    for (const VDefinition& definition : Definitions()) Register(*manager, definition);
}

}  // namespace Fenra
