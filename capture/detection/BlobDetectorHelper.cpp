/*
 * Finds marker blobs in one picture with either of two detectors and converts their results to the
 * same blob record. SetParameters sets up a detector when its type or model files change and then
 * hands it the settings; a set-up has to succeed before Detect can work. On the forest path a
 * picture may first be brightened and enlarged, then it is searched for candidates, fitted with
 * ellipses, cleared of duplicates and scaled back. Radii in the settings refer to the picture as
 * given, not to its enlargement.
 */
#include "capture/detection/BlobDetectorHelper.h"

#include <algorithm>
#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#include <span>
#include <sstream>

#include "capture/detection/learned/EllipseFitterLearnedSearch.h"
#include "capture/detection/learned/SKLearnDetector.h"
#include "capture/detection/tor/tor_blob_detector.h"
#include "capture/project/PropertyManager.h"
#include "capture/resources/Resources.h"
#include "libs/diagnostics/Log.h"
#include "libs/parallel/ForEach.h"

namespace Fenra {
namespace {

/// Of the markers that the plain fit is made for, in pixels.
constexpr double kLeastUsualRadius = 4;

bool OpenModel(const char* kind, const std::string& path, std::istringstream& stream) {
    std::optional<std::string> text = ReadResourceOrFile(path);
    if (!text) {
        VANTRACE_ERROR("Fenra", "Failed to open %s file [%s]", kind, path);
        return false;
    }
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    // A byte order mark would otherwise be read as part of the first value.
    if (text->starts_with(kByteOrderMark)) text->erase(0, kByteOrderMark.size());
    stream.str(std::move(*text));
    return true;
}

// Null unless both files open and load. A bad cell logs two errors, for the catch block falls
// through to the general one below.
std::unique_ptr<Blob::VSKLearnDetector> LoadForests(const std::string& blackPath,
                                                    const std::string& whitePath) {
    std::istringstream black;
    std::istringstream white;
    if (!OpenModel("detector", blackPath, black) || !OpenModel("detector", whitePath, white)) {
        return nullptr;
    }
    try {
        auto detector = std::make_unique<Blob::VSKLearnDetector>();
        if (detector->Load(black, white)) return detector;
    } catch (const boost::bad_lexical_cast&) {
        VANTRACE_ERROR("Fenra", "A cell of [%s] or [%s] is not a number", blackPath, whitePath);
    }
    VANTRACE_ERROR("Fenra", "could not initialize the Random Forest (SKLearn) detector.");
    return nullptr;
}

std::unique_ptr<Blob::VEllipseFitterLearnedSearch> LoadLocalizers(const std::string& blackPath,
                                                                  const std::string& whitePath) {
    std::istringstream black;
    std::istringstream white;
    if (!OpenModel("blob localizer", blackPath, black) ||
        !OpenModel("blob localizer", whitePath, white)) {
        return nullptr;
    }
    auto localizer = std::make_unique<Blob::VEllipseFitterLearnedSearch>();
    if (localizer->ReadModels(black, white)) return localizer;
    VANTRACE_ERROR("Fenra", "Malformed blob localizer file [%s] or [%s]", blackPath, whitePath);
    return nullptr;
}

/// The least grey level of the brightest hundredth, which holds more than a few glints.
int FindBrightness(const cv::Mat& pixels) {
    constexpr int kRowStep = 8;  // The rows between are like these.
    std::array<std::size_t, 256> counts{};
    std::size_t total = 0;
    for (int y = 0; y < pixels.rows; y += kRowStep) {
        for (const std::uint8_t pixel : std::span(pixels.ptr(y), pixels.cols)) ++counts[pixel];
        total += pixels.cols;
    }
    // Walks down from white until the pixels passed make up a hundredth. Of 1000 pixels with 4 at
    // 255, 3 at 200 and 5 at 190, it passes 4, then 7, then 12, and stops at 190. With no pixels
    // it stays at 255, which leaves the picture as it is.
    int level = 255;
    std::size_t brighter = counts[level];
    while (level > 0 && 100 * brighter < total) brighter += counts[--level];
    return level;
}

/// The grey level of the brightest thing that is as large as a marker. Glints are smaller, and the
/// strokes of the recorder's counter thinner.
double FindWhitestMarker(const cv::Mat& pixels) {
    constexpr int kSide = 4;  // of a square within the marker
    cv::Mat darkestNearby;
    // Erosion gives each pixel the darkest level in a 4 by 4 square, so a bright level survives
    // only where it fills such a square: a stroke 3 wide at 250 on a ground of 40 comes out as 40.
    cv::erode(pixels, darkestNearby, cv::Mat::ones(kSide, kSide, CV_8U));
    double level = 0;
    cv::minMaxLoc(darkestNearby, nullptr, &level);
    return level;
}

/// The forests and the fit know grey levels as they are under full light. With much less, markers
/// stand out by too few of them. White ones must not saturate, for that widens them.
cv::Mat BrightenIfDark(const cv::Mat& pixels, bool findsWhiteMarkers) {
    constexpr double kBrightEnough = 128;
    constexpr int kNothingButNoise = 16;
    const int brightness = FindBrightness(pixels);
    if (brightness < kNothingButNoise || brightness >= kBrightEnough) return pixels;
    double gain = kBrightEnough / brightness;
    // With a brightness of 64 the gain is 2; if the whitest marker has level 170, 255 / 170 lowers
    // it to 1.5 and the marker just reaches 255. A level of 0 divides to infinity, so the first
    // gain stays.
    if (findsWhiteMarkers) gain = std::min(gain, 255 / FindWhitestMarker(pixels));
    cv::Mat brightened;
    pixels.convertTo(brightened, CV_8U, gain);
    return brightened;
}

/// How many times as large a picture must be for its smallest markers to have the usual radius.
/// Fits of smaller ones are up to twice as far off. Where larger ones may be among them, it stays
/// as it is, for those would become too large.
double EnlargementFor(const VBlobDetectorParameters& parameters) {
    constexpr double kGreatest = 3;
    constexpr double kLargestSmallMarker = 10;
    // Starts at the usual radius, so the result does not fall below 1, and with neither colour
    // wanted it is exactly 1.
    double least = kLeastUsualRadius, most = 0;
    const auto include = [&](double minRadius, double maxRadius) {
        least = std::min(least, minRadius);
        most = std::max(most, maxRadius);
    };
    if (parameters.FindBlackBlobs) include(parameters.BlackMinRadius, parameters.BlackMaxRadius);
    if (parameters.FindWhiteBlobs) include(parameters.WhiteMinRadius, parameters.WhiteMaxRadius);
    if (most > kLargestSmallMarker) return 1;
    // A least radius of 2 gives 4 / 2 = 2, while a radius of 1 is raised to 4 / 3, which holds the
    // result at 3.
    return kLeastUsualRadius / std::max(kLeastUsualRadius / kGreatest, least);
}

cv::Mat Enlarge(const cv::Mat& pixels, double enlargement) {
    if (enlargement == 1) return pixels;
    cv::Mat enlarged;
    cv::resize(pixels, enlarged, {}, enlargement, enlargement, cv::INTER_CUBIC);
    return enlarged;
}

/// The fit in the picture itself, of one in its enlargement.
Blob::FittedEllipse Reduce(Blob::FittedEllipse fit, double enlargement) {
    // The half is there because pixel centres lie at whole coordinates: at twice the size, 21
    // becomes 21.5 / 2 - 0.5 = 10.25, not 10.5. Lengths have no such offset and are only divided.
    for (float* const position : {&fit.x, &fit.y}) {
        *position = static_cast<float>((*position + 0.5) / enlargement - 0.5);
    }
    for (float* const axis : {&fit.width, &fit.height}) {
        *axis = static_cast<float>(*axis / enlargement);
    }
    return fit;
}

std::int32_t WindowSide(double radius) {
    // A window is four radii wide, 20 for a radius of 5. The cap keeps huge radii within 32 bits,
    // and a radius of zero or less gives 0.
    return radius > 0 ? static_cast<std::int32_t>(std::min(4 * radius, 1e9)) : 0;
}

bool HasWantedSize(const Blob::FittedEllipse& fit, const VBlobDetectorParameters& parameters,
                   double enlargement) {
    // Only the lower limit loosens: after an enlargement, a minimum radius of 2 becomes a limit of
    // 1.8 and admits 1.9. The fit must already be scaled back.
    const double least = enlargement == 1 ? 1 : 0.9;  // Enlarged markers measure less.
    const double radius = 0.5 * std::max(fit.width, fit.height);
    return fit.isBlack
               ? radius > least * parameters.BlackMinRadius && radius < parameters.BlackMaxRadius
               : radius > least * parameters.WhiteMinRadius && radius < parameters.WhiteMaxRadius;
}

}  // namespace

VBlobDetectorHelper::VBlobDetectorHelper() = default;
VBlobDetectorHelper::~VBlobDetectorHelper() = default;

VBlobDetectorHelper::VBlobDetectorHelper(std::shared_ptr<VPropertyManager> properties)
    : m_PropertyManager(std::move(properties)) {
    RefreshFromProperties();
}

bool VBlobDetectorHelper::RefreshFromProperties(std::shared_ptr<VPropertyManager> properties,
                                                VBlobDetectorParameters& parameters) {
    if (!properties) {
        VANTRACE_ERROR(
            "Internal",
            "Cannot call VBlobDetectorHelper::RefreshFromProperties with no VPropertyManager set.");
        return false;
    }
    // What GetValue returns is ignored, so success here does not mean that all properties were
    // read. Fields not listed below, such as NmsDistanceRatio, keep what the caller passed in.
    const auto read = [&](const std::string& name, auto& field) {
        properties->GetValue("BlobParameters." + name, field);
    };
    bool useTor = false;
    read("UseTorDetector", useTor);
    parameters.DetectorType = useTor ? EBlobDetectorTor : EBlobDetectorRandomForest;
    read("RF_BlackBlobs_Filename", parameters.RF_BlackBlobs_Filename);
    read("RF_WhiteBlobs_Filename", parameters.RF_WhiteBlobs_Filename);
    read("Localizer_BlackBlobs_Filename", parameters.Localizer_BlackBlobs_Filename);
    read("Localizer_WhiteBlobs_Filename", parameters.Localizer_WhiteBlobs_Filename);
    read("UseNewBlobLocalizer", parameters.UseNewBlobLocalizer);
    read("BlackThreshold", parameters.BlackThreshold);
    read("WhiteThreshold", parameters.WhiteThreshold);
    read("FindBlackBlobs", parameters.FindBlackBlobs);
    read("FindWhiteBlobs", parameters.FindWhiteBlobs);
    read("BlackMinRadius", parameters.BlackMinRadius);
    read("BlackMaxRadius", parameters.BlackMaxRadius);
    read("WhiteMinRadius", parameters.WhiteMinRadius);
    read("WhiteMaxRadius", parameters.WhiteMaxRadius);
    read("Parallelize", parameters.Parallelize);
    read("ImageSampleStep", parameters.ImageSampleStep);
    ReadTorParametersFromProperties(properties, parameters.TorParameters);
    // Comes after the Tor parameters are read, so that it overrides whatever they set.
    parameters.TorParameters.verbose = false;
    return true;
}

bool VBlobDetectorHelper::RefreshFromProperties() {
    VBlobDetectorParameters parameters;
    return RefreshFromProperties(m_PropertyManager, parameters) && SetParameters(parameters);
}

bool VBlobDetectorHelper::SetParameters(const VBlobDetectorParameters& parameters) {
    m_Params = parameters;
    const bool setUp = NeedsSetUp() && SetUp();
    // After a failed set-up m_SetUpType still names the earlier detector, which is kept and gets
    // the new settings below.
    if (setUp) m_SetUpType = m_Params.DetectorType;

    if (!IsSetUp()) {
        VANTRACE_ERROR("Internal", "Blob detector not setup.");
    } else if (m_SetUpType == EBlobDetectorTor) {
        m_Tor->set_params(m_Params.TorParameters);
    } else {
        ApplyRandomForestParameters();
    }
    return setUp;
}

// The order matters: SetUpRandomForest and HasOwnForests pick files by position, forests at 0 and
// 1, localizers at 2 and 3, black before white.
VBlobDetectorHelper::TModelFiles VBlobDetectorHelper::WantedModelFiles() const {
    return {m_Params.RF_BlackBlobs_Filename, m_Params.RF_WhiteBlobs_Filename,
            m_Params.Localizer_BlackBlobs_Filename, m_Params.Localizer_WhiteBlobs_Filename};
}

// Compares names, not contents: while the forest detector stays in use, a model file rewritten
// under the same name is not loaded again.
bool VBlobDetectorHelper::NeedsSetUp() const {
    return m_SetUpType != m_Params.DetectorType ||
           (m_SetUpType == EBlobDetectorRandomForest && m_LoadedFiles != WantedModelFiles());
}

bool VBlobDetectorHelper::SetUp() {
    if (m_Params.DetectorType != EBlobDetectorTor) {
        return m_Params.DetectorType == EBlobDetectorRandomForest && SetUpRandomForest();
    }
    // A switch away and back reuses this detector. The defaults given here last only until
    // SetParameters applies m_Params.TorParameters.
    if (!m_Tor) m_Tor = std::make_unique<tor_blob_detector>(tor_blob_detector_params(), 1);
    return true;
}

bool VBlobDetectorHelper::SetUpRandomForest() {
    const TModelFiles files = WantedModelFiles();
    auto forests = LoadForests(files[0], files[1]);
    // The localizers are needed even with UseNewBlobLocalizer off, because
    // ApplyRandomForestParameters uses m_Localizer in either case.
    auto localizers = forests ? LoadLocalizers(files[2], files[3]) : nullptr;
    // Members change only once all four files are loaded, so after a failure the old models and
    // m_LoadedFiles still agree.
    if (!localizers) return false;
    m_RandomForest = std::move(forests);
    m_Localizer = std::move(localizers);
    m_LoadedFiles = files;
    return true;
}

// One forest whose name does not start with ':' is enough, and pictures are then neither
// brightened nor enlarged. The answer follows the loaded files, which can differ from the wanted
// ones after a failed set-up.
bool VBlobDetectorHelper::HasOwnForests() const {
    const auto isOwn = [](const std::string& file) { return !file.starts_with(':'); };
    return isOwn(m_LoadedFiles[0]) || isOwn(m_LoadedFiles[1]);
}

void VBlobDetectorHelper::ApplyRandomForestParameters() {
    Blob::VSKLearnDetector& detector = *m_RandomForest;
    // Must match the enlargement in DetectWithRandomForest, for the windows are measured in the
    // enlarged picture. Radii from 2 to 6 give an enlargement of 2 and windows from 16 to 48.
    const double enlargement = HasOwnForests() ? 1 : EnlargementFor(m_Params);
    detector.m_DetectBlack = m_Params.FindBlackBlobs;
    detector.m_DetectWhite = m_Params.FindWhiteBlobs;
    detector.m_BlackThreshold = m_Params.BlackThreshold;
    detector.m_WhiteThreshold = m_Params.WhiteThreshold;
    detector.m_BlackMinWindow = WindowSide(enlargement * m_Params.BlackMinRadius);
    detector.m_BlackMaxWindow = WindowSide(enlargement * m_Params.BlackMaxRadius);
    detector.m_WhiteMinWindow = WindowSide(enlargement * m_Params.WhiteMinRadius);
    detector.m_WhiteMaxWindow = WindowSide(enlargement * m_Params.WhiteMaxRadius);
    detector.SetParameters(m_Params.NmsDistanceRatio, m_Params.NmsSizeRatio, m_Params.ScaleFactor,
                           m_Params.ImageSampleStep);
    m_Localizer->SetFitsSmallMarkers(m_Params.BlackMinRadius < kLeastUsualRadius,
                                     m_Params.WhiteMinRadius < kLeastUsualRadius);
}

// Replaces the contents of blobs; an empty picture yields an empty list and counts as success.
// Without a detector, blobs stays untouched.
bool VBlobDetectorHelper::Detect(const ByteImage& image, std::vector<VBlob_V3>& blobs) {
    if (!IsSetUp()) {
        VANTRACE_ERROR("Internal", "No detector setup. Fixme!!! VBlobDetectorHelper::Detect");
        return false;
    }
    if (image.empty()) {
        blobs.clear();
    } else {
        blobs =
            m_SetUpType == EBlobDetectorTor ? DetectWithTor(image) : DetectWithRandomForest(image);
    }
    return true;
}

std::vector<VBlob_V3> VBlobDetectorHelper::DetectWithTor(const ByteImage& image) {
    // compute demands both lists, but the results are read from the detector itself, so blobs()
    // has to follow compute.
    std::vector<tor_point> centres;
    std::vector<tor_shape> triples;
    m_Tor->compute(image, centres, triples);

    std::vector<VBlob_V3> blobs;
    for (const tor_blob& blob : m_Tor->blobs()) {
        blobs.push_back(
            {blob.centre.x, blob.centre.y, blob.axes.minor, blob.axes.major, blob.axes.angle,
             blob.score,
             blob.polarity == tor_polarity::bright ? EDetectionColorWhite : EDetectionColorBlack,
             EDetectionMethodTor, ELocalizedByCentroid});
    }
    return blobs;
}

std::vector<VBlob_V3> VBlobDetectorHelper::DetectWithRandomForest(const ByteImage& image) const {
    // A matrix can view any rows that run forwards and do not overlap.
    const bool viewable = image.x_step() == 1 && image.y_step() >= image.width();
    // Has to outlive pixels: a matrix made from a pointer neither copies nor frees the memory.
    ByteImage rows = viewable ? image : image.clone();
    cv::Mat pixels(rows.height(), rows.width(), CV_8UC1, rows.row(0), rows.y_step());
    double enlargement = 1;
    if (!HasOwnForests()) {
        enlargement = EnlargementFor(m_Params);
        // Brightening goes first, since the square in FindWhitestMarker is measured in pixels of
        // the given picture.
        pixels = Enlarge(BrightenIfDark(pixels, m_Params.FindWhiteBlobs), enlargement);
    }
    const quarnel::parallel::ThreadShare threads(
        m_Params.Parallelize ? quarnel::parallel::availableThreads() : 1, 1);

    std::vector<Blob::BlobCandidate> candidates;
    m_RandomForest->Detect(pixels, candidates, m_Params.Parallelize);
    std::vector<Blob::FittedEllipse> fits;
    if (m_Params.UseNewBlobLocalizer) {
        m_Localizer->Fit(pixels, candidates, fits);
    } else {
        Blob::FitEllipses(pixels, candidates, fits, m_Params.FitterMargin, m_Params.Parallelize,
                          /*keepFailed=*/false);
    }
    // Runs before the size check, so a fit of unwanted size still takes part in the suppression.
    Blob::SuppressDuplicateEllipses(fits, m_Params.DuplicateDistanceRatio,
                                    m_Params.DuplicateSizeRatio);

    std::vector<VBlob_V3> blobs;
    for (const Blob::FittedEllipse& enlarged : fits) {
        const Blob::FittedEllipse fit = Reduce(enlarged, enlargement);
        if (!HasWantedSize(fit, m_Params, enlargement)) continue;
        blobs.push_back({fit.x, fit.y, fit.width, fit.height, fit.angle,
                         static_cast<float>(fit.score),
                         fit.isBlack ? EDetectionColorBlack : EDetectionColorWhite,
                         EDetectionMethodRandomForest, ELocalizedByRegionFit});
    }
    return blobs;
}

}  // namespace Fenra
