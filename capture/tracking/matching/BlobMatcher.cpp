#include "capture/tracking/matching/BlobMatcher.h"

#include "capture/data/DataManager.h"
#include "capture/tracking/matching/Relocalisation.h"
#include "capture/tracking/patch/PatchMatcher.h"
#include "capture/tracking/patch/Pixels.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

constexpr char kLog[] = "Fenra.BlobMatcher";

/// One that is not among those at hand is read when it is first looked at.
class VPicture {
public:
    VPicture(const TSensorImages& atHand, const VDataManager& project, FrameId frame,
             SensorId sensor)
        : m_Project(project), m_Frame(frame), m_Sensor(sensor) {
        // An empty image that was given still counts as at hand, so it is not read again from the
        // project.
        const auto found = atHand.find(sensor);
        if (found != atHand.end()) m_Image = found->second;
    }

    bool IsAtHand() const { return m_Image.has_value(); }

    const ByteImage* operator->() const { return &**this; }
    // Keeps what it has read, so that all points searched for in this image share one read.
    const ByteImage& operator*() const {
        if (!m_Image) m_Image = m_Project.GetImage(m_Frame, m_Sensor);
        return *m_Image;
    }

private:
    const VDataManager& m_Project;
    FrameId m_Frame;
    SensorId m_Sensor;
    mutable std::optional<ByteImage> m_Image;
};

const char* BlobTypeString(const VBlob_V3& blob) {
    if (blob.DetectionColor == EDetectionColorBlack) return "black";
    return blob.DetectionColor == EDetectionColorWhite ? "white" : "unspecified";
}

// Forcing does not widen the head bar's distance: 35 pixels become 70 for other points, but a head
// bar distance of 15 stays 15.
double SearchDistance(const VMatchSettings& settings, bool isHeadBar) {
    if (isHeadBar) return settings.m_HeadBarTrackingDistance;
    return settings.m_SearchDistance * (settings.m_Force ? 2 : 1);
}

// Forcing lowers a patch threshold of 0.8 to 0.6 and raises the allowed size difference to 1,
// which admits any size.
VAcceptanceCriteria CriteriaFor(const VMatchSettings& settings, double distance) {
    const bool force = settings.m_Force;
    return {
        .m_MaxDistance = static_cast<float>(distance),
        .m_MinAppearance = static_cast<float>(settings.m_PatchMatchThreshold - (force ? 0.2 : 0)),
        .m_MaxSizeDifference =
            static_cast<float>(force ? 1 : settings.m_BlobSizeDifferenceThreshold),
        .m_PatchMargin = settings.m_PatchMatchSize,
        .m_MayHaveStopped = settings.m_MayHaveStopped};
}

// The pairs are turned round: cost comes first in the accepted detections, but second in the list
// for the assignment.
TCandidateList ToCandidateList(const TAcceptedDetections& accepted) {
    TCandidateList list;
    for (const auto& [cost, detection] : accepted) list.emplace_back(detection, cost);
    return list;
}

/// Half the side of a patch that holds a blob with some of its surroundings.
int ExemplarHalfSize(double blobSize) {
    // A blob 10 pixels wide gives 7.5, rounded up to 8, plus 1, so 9 pixels to each side of the
    // centre.
    return ToPixel(std::ceil(1.5 * blobSize / 2)) + 1;
}

}  // namespace

/// What the searches for all points in one image have in common.
struct VBlobMatcher::VImageSearch {
    const VMatchSettings& m_Settings;
    std::span<const FrameId> m_EarlierFrames;
    FrameId m_Frame;
    SensorId m_Sensor;
    std::size_t m_SensorIndex;
    const VRadialDistortion& m_Lens;
    VPicture m_Image;
    VPicture m_PreviousImage;
    TMatrix3x4 m_Camera{};
    TDetectionMap m_Untracked{};

    // There is an earlier frame, because Match refuses an index of 0.
    FrameId PreviousFrame() const { return m_EarlierFrames.back(); }

    void Place(VBlob_V3& blob, const TVector3& position) const {
        const auto [x, y] = ProjectToImage(m_Camera, m_Lens, position);
        blob.x = static_cast<float>(x);
        blob.y = static_cast<float>(y);
    }
};

VBlobMatcher::VBlobMatcher(std::shared_ptr<VDataManager> i_DataManager)
    : m_DataManager(std::move(i_DataManager)),
      m_RadialDistortions(
          ReadSensorLenses(*m_DataManager, [] { VANTRACE_ERROR(kLog, kMissingLensMessage); })) {}

void VBlobMatcher::Match(const TPredictions& i_Predictions, const std::vector<FrameId>& i_Frames,
                         std::size_t i_Index, const TSensorImages& i_CurrentImages,
                         const TSensorImages& i_PreviousImages, const VMatchSettings& i_Settings,
                         std::vector<VMatchCandidate>& o_Matches) {
    o_Matches.clear();
    // Without predictions the index is not checked, so a call with nothing to look for may pass
    // any index.
    if (i_Predictions.empty() || !VANTRACE_CHECK(i_Index > 0 && i_Index < i_Frames.size())) return;

    VDataManager& project = *m_DataManager;
    const FrameId frame = i_Frames[i_Index];
    const std::vector<SensorId> sensors = project.GetSensorIds();
    std::vector<VImageSearch> searches;
    for (std::size_t k = 0; k < sensors.size(); ++k) {
        const SensorId sensor = sensors[k];
        VImageSearch search{
            .m_Settings = i_Settings,
            .m_EarlierFrames = std::span(i_Frames).first(i_Index),
            .m_Frame = frame,
            .m_Sensor = sensor,
            .m_SensorIndex = k,
            .m_Lens = m_RadialDistortions[sensor],
            .m_Image{i_CurrentImages, project, frame, sensor},
            .m_PreviousImage{i_PreviousImages, project, i_Frames[i_Index - 1], sensor}};
        // Asking IsAtHand first avoids a read here: an image that was given but is empty rules the
        // sensor out, while one that was not given is left until a point needs it.
        if (!(search.m_Image.IsAtHand() && search.m_Image->empty()) &&
            project.GetCameraAt(sensor, frame, GlobalStructureId, search.m_Camera)) {
            project.GetUntrackedDetections(frame, sensor, search.m_Untracked);
            searches.push_back(std::move(search));
        }
    }

    VCandidateAssignment assignment(sensors);
    for (const auto& [point, predicted] : i_Predictions) {
        const VPointIdProperties properties = project.GetPointProperties(point);
        std::map<SensorId, TCandidateList> candidates;
        for (VImageSearch& search : searches) {
            // Bans go by the sensor's position in the project's list, not by its id, so the index
            // has to be the one from the full list, although some sensors may have no search.
            if (!IsSensorBanned(properties, search.m_SensorIndex) &&
                !project.HasTrackData(point, frame, search.m_Sensor)) {
                candidates[search.m_Sensor] =
                    ToCandidateList(FindCandidates(search, point, predicted));
            }
        }
        // A point without candidates is added as well, since the caller is promised a match for
        // each prediction.
        assignment.AddPoint(point, std::move(candidates));
    }
    // Solving waits until all points are in, because several may want the same detection.
    assignment.Solve(o_Matches);
}

TAcceptedDetections VBlobMatcher::FindCandidates(VImageSearch& search, PointId point,
                                                 const TVector3& predicted) {
    const double distance = SearchDistance(search.m_Settings, m_DataManager->IsHeadBarPoint(point));
    // Tests the untracked detections against `previous`, the blob that the point had or is assumed
    // to have had in the previous frame.
    const auto acceptLike = [&](const VBlob_V3& previous) {
        VAcceptanceCriteria criteria = CriteriaFor(search.m_Settings, distance);
        const auto accept = [&](const ByteImage& previousImage, const ByteImage& image) {
            TAcceptedDetections accepted;
            AcceptCandidateDetections(search.m_Untracked, previous, predicted, search.m_Camera,
                                      search.m_Lens, previousImage, image, criteria, accepted);
            return accepted;
        };
        const bool areAtHand = search.m_Image.IsAtHand() && search.m_PreviousImage.IsAtHand();
        // If an image would have to be read, the tests that need no pixels run first, on empty
        // images. Only when something passes them are the images read and the tests repeated with
        // appearance. The order of the conditions matters, as looking at m_PreviousImage can
        // itself cause a read.
        if (!areAtHand || search.m_PreviousImage->empty()) {
            criteria.m_UseAppearance = false;  // Mostly the other tests leave nothing to look at.
            TAcceptedDetections accepted = accept({}, {});
            // Behind a dropped frame there are no earlier looks to compare: those tests decide.
            if (accepted.empty() || search.m_PreviousImage->empty()) return accepted;
            // `accept` holds the criteria by reference, so the call below sees this change.
            criteria.m_UseAppearance = true;
        }
        return accept(*search.m_PreviousImage, *search.m_Image);
    };

    VBlob_V3 blob;
    // A point that was not tracked in the previous frame is judged by a guessed blob, and without
    // one gets no candidates. Its appearance is not searched for in either case.
    if (!m_DataManager->GetTrackedDetection(point, search.m_Sensor, blob, search.PreviousFrame())) {
        const std::optional<VBlob_V3> guess = GuessPreviousBlob(search, point);
        return guess ? acceptLike(*guess) : TAcceptedDetections();
    }

    TAcceptedDetections accepted = acceptLike(blob);
    VANTRACE_DEBUG(kLog, "%d candidate detections for point [%d] in sensor [%d]", accepted.size(),
                   point, search.m_Sensor);
    if (!accepted.empty() && !search.m_Settings.m_Force) return accepted;

    // Has to come after acceptLike, which needs the blob where it was in the previous frame. From
    // here on the blob keeps its size but marks where the appearance search starts.
    search.Place(blob, predicted);
    if (const std::optional<float> cost = MatchBlobExemplar(search, point, distance, blob)) {
        const Point2DIndex added =
            m_DataManager->AddDetection(search.m_Frame, search.m_Sensor, blob);
        VANTRACE_DEBUG(
            kLog, "Added patch-matched for PointId %d, Point2DIndex %d on sensor %d at frame %d",
            point, added, search.m_Sensor, search.m_Frame);
        // The project and this search's own list must both learn of the detection, or later points
        // in this image would not be offered it.
        search.m_Untracked.emplace(added, blob);
        accepted.emplace(*cost, added);
    }
    return accepted;
}

// Takes the place from the point's 3D position in the previous frame and the size from the last
// frame in which this sensor tracked it. Gives nothing if either is lacking.
std::optional<VBlob_V3> VBlobMatcher::GuessPreviousBlob(const VImageSearch& search, PointId point) {
    TVector3 position;
    if (!m_DataManager->GetPoint3D(GlobalStructureId, search.PreviousFrame(), point, position)) {
        return std::nullopt;
    }
    VBlob_V3 lastSeen;
    const auto isTracked = [&](std::size_t i) {
        return m_DataManager->GetTrackedDetection(point, search.m_Sensor, lastSeen,
                                                  search.m_EarlierFrames[i]);
    };
    const auto found = m_TrackedBlobs.FindEarlier({search.m_Sensor, point},
                                                  search.m_EarlierFrames.size(), isTracked);
    // Asks again for the frame that was found, so that `lastSeen` holds that frame's blob
    // whichever frame was asked for last.
    if (!found || !isTracked(*found)) return std::nullopt;
    VBlob_V3 guess{.width = lastSeen.width, .height = lastSeen.height};
    search.Place(guess, position);
    return guess;
}

std::optional<float> VBlobMatcher::MatchBlobExemplar(const VImageSearch& search, PointId point,
                                                     double distance, VBlob_V3& blob) {
    const btt_exemplar* exemplar = FindExemplar(search, point);
    if (!exemplar) {
        VANTRACE_DEBUG(kLog,
                       "Failed to build blob exemplar for point [%d], frame [%d], sensor [%d]",
                       point, search.m_Frame, search.m_Sensor);
        return std::nullopt;
    }

    const VMatchSettings& settings = search.m_Settings;
    // A distance of 35 gives a radius of 18, the same in x and y.
    const int radius = ToPixel((distance + 1) / 2);
    const double minScore = settings.m_Force ? 0 : settings.m_PatchMatchThreshold;
    double x = 0, y = 0, score = 0;
    if (!MatchPatchExemplar(*exemplar, *search.m_Image, blob.x, blob.y, radius, radius, minScore, x,
                            y, score)) {
        VANTRACE_DEBUG(
            kLog, "Failed to match blob exemplar: score [%g] point [%d], frame [%d], sensor [%d]",
            1 - score, point, search.m_Frame, search.m_Sensor);
        return std::nullopt;
    }

    blob.x = static_cast<float>(x);
    blob.y = static_cast<float>(y);
    blob.DetectionMethod = EDetectionMethodAppearancePredicted;
    blob.LocalizationStatus = ELocalizationStatusPlaced;
    RelocaliseBlob(*search.m_Image, static_cast<float>(settings.m_BlobSizeDifferenceThreshold),
                   blob);
    // A better fit must cost less in the assignment: a score of 0.9 costs 0.1.
    return static_cast<float>(1 - score);
}

// Finds the latest earlier frame whose blob is fit to be an exemplar, and keeps one exemplar for
// each sensor and point, so that it need not be cut out anew for each frame.
const btt_exemplar* VBlobMatcher::FindExemplar(const VImageSearch& search, PointId point) {
    const SensorId sensor = search.m_Sensor;
    VBlobExemplar& cached = m_Exemplars[sensor][point];
    const auto showsMarker = [&](std::size_t i) {
        const FrameId frame = search.m_EarlierFrames[i];
        VBlob_V3 blob;
        if (!m_DataManager->GetTrackedDetection(point, sensor, blob, frame)) return false;
        // An exemplar cut around a predicted blob would let the track drift.
        if (!blob.IsDetected() && !blob.IsAddedByUser() && !search.m_Settings.m_Force) return false;
        if (cached.m_Frame == frame) return true;

        VANTRACE_DEBUG(kLog,
                       "Building exemplar for PointId %d, blob type %s on sensor %d at frame %d",
                       point, BlobTypeString(blob), sensor, frame);
        // The previous image is shared with the other points of this search, whereas an older one
        // is read from the project for each exemplar built.
        const ByteImage image = frame == search.PreviousFrame()
                                    ? *search.m_PreviousImage
                                    : m_DataManager->GetImage(frame, sensor);
        const auto [width, height] = blob.GetBoundingBoxSize();
        btt_exemplar exemplar;
        // A frame from which no patch can be cut does not count as showing the marker.
        if (!MakePatchExemplar(image, blob.x, blob.y, ExemplarHalfSize(width),
                               ExemplarHalfSize(height), exemplar)) {
            return false;
        }
        // Replaced only once the new exemplar is complete, so a failed attempt leaves the former
        // one whole.
        cached = {std::move(exemplar), frame};
        return true;
    };
    const bool isFound =
        m_ShownBlobs.FindEarlier({sensor, point}, search.m_EarlierFrames.size(), showsMarker)
            .has_value();
    // The pointer leads into m_Exemplars, whose maps do not move their entries, but building
    // another exemplar for the same sensor and point changes what it shows.
    return isFound ? &cached.m_Exemplar : nullptr;
}

}  // namespace Fenra
