// The entries of the cache that are text.

#include <span>

#include "core/src/base/text/Format.h"
#include "core/src/base/text/TextScanner.h"
#include "core/src/vision/mosaic/still/input/MosaicCache.h"

namespace quarnel::vision::sim {
namespace {

// loadHistograms wants exactly 3 * 256 = 768 counts.
constexpr std::size_t kHistograms = 3;
constexpr std::size_t kBins = 256;
/// Match lists of earlier versions do not say how long they are.
constexpr int kUncounted = -1;
/// Begins a line after the numbers of an image's record.
constexpr std::string_view kCameraLabel = "Camera ";

/// In the order in which they are stored.
template <class Matrix>
auto entriesOf(Matrix& matrix) {
    // The span looks into the matrix itself, so reading into it fills the matrix, which must
    // outlive it.
    return std::span(matrix.data(), static_cast<std::size_t>(matrix.size()));
}

/// Each entry is followed by a space.
std::string printShort(std::span<const double> values) {
    std::string text;
    for (const double value : values) text += formatText("%g ", value);
    return text;
}

std::string printFixed(std::span<const double> values) {
    std::string text;
    // Unlike %g, this keeps the decimals of large values: 6378137.25 stays whole here, where %g
    // would give 6.37814e+06.
    for (const double value : values) text += formatText("%15.11f ", value);
    return text;
}

std::string printFixedLine(std::span<const double> values) {
    std::string text = printFixed(values);
    // Replaces the space after the last value, so there must be at least one value.
    text.back() = '\n';
    return text;
}

bool readFinite(TextScanner& scanner, double& value) {
    // A NaN or an infinity counts as malformed, so none gets from an entry into a result.
    return scanner.read(value) && std::isfinite(value);
}

bool readFinite(TextScanner& scanner, std::span<double> values) {
    return std::ranges::all_of(values, [&](double& value) { return readFinite(scanner, value); });
}

bool readCount(TextScanner& scanner, int& count) {
    return scanner.read(count) && count >= 0;
}

/// What is left of a text; nothing if any of it is no finite number.
std::vector<double> readRest(TextScanner& scanner) {
    std::vector<double> values;
    while (!scanner.isComplete()) {
        // Callers notice the empty result by its size, since they expect at least one number.
        if (!readFinite(scanner, values.emplace_back())) return {};
    }
    return values;
}

/// One value stands for all if they are equal, and 0 for none.
std::span<const double> shorten(const std::vector<double>& values) {
    // Static, because the span that is returned must outlive this call. In the other case it looks
    // into `values`.
    static constexpr double kNone = 0;
    if (values.empty()) return {&kNone, 1};
    // Looks for two neighbours that differ. So 0.1, 0.1, 0.1 is stored as one 0.1, while 0.1, 0.2
    // is stored in full.
    const bool areEqual = std::ranges::adjacent_find(values, std::not_equal_to()) == values.end();
    return std::span(values).first(areEqual ? 1 : values.size());
}

/// Undoes `shorten`.
bool lengthen(std::vector<double>& values, std::size_t count) {
    // A single 0.1 becomes three for a count of 3. An empty list that was stored as 0 comes back
    // as `count` zeros, not as empty.
    if (values.size() == 1) values.assign(count, values.front());
    return values.size() == count;
}

/// A count, and that many matrices. No cluster is without images.
template <class Matrix>
bool readMatrices(TextScanner& scanner, std::vector<Matrix>& matrices) {
    int count = 0;
    if (!readCount(scanner, count) || count == 0) return false;
    while (count-- > 0) {
        // The list grows only as numbers are read, so a wild count fails where the text ends
        // instead of claiming memory at once.
        if (!readFinite(scanner, entriesOf(matrices.emplace_back()))) return false;
    }
    return true;
}

}  // namespace

bool MosaicCache::loadImageMetadata(const Hash& key, ImageMetadata& record) const {
    const std::string text = loadText(key.text);
    const std::size_t label = text.find(kCameraLabel);
    // The camera's name is free text, so the scanner gets only what stands before the label.
    // Without a label that is the whole text.
    TextScanner scanner(std::string_view(text).substr(0, label));
    ImageMetadata found;
    scanner.read(found.width, found.height);
    for (double* value : {&found.focalLengthX, &found.focalLengthY, &found.latitude,
                          &found.longitude, &found.altitude}) {
        if (!readFinite(scanner, *value)) return false;
    }
    // A size may be lacking, but one that is there must be positive.
    const bool sizeIsSound = !found.hasDimensions() || (found.width > 0 && found.height > 0);
    // The final line break shows that the last number or the name was not cut short.
    if (!sizeIsSound || !readFinite(scanner, found.orientation) || !scanner.isComplete() ||
        !text.ends_with('\n')) {
        return false;
    }
    if (label != std::string::npos) {
        // The first label is the real one, as only numbers precede it, so a name may itself
        // contain the word. The text is known to end with a line break, so there is a character to
        // remove.
        found.camera = text.substr(label + kCameraLabel.size());
        found.camera.pop_back();  // the end of the line
    }
    record = found;
    return true;
}

void MosaicCache::saveImageMetadata(const Hash& key, const ImageMetadata& record) {
    // Six digits put a focal length off by at most 5 parts in a million, which is within the
    // kStoredFocalLengthError of ImageSet.
    std::string text = formatText("%i %i %g %g\n", record.width, record.height, record.focalLengthX,
                                  record.focalLengthY) +
                       printFixedLine({{record.latitude, record.longitude, record.altitude}}) +
                       printFixedLine(record.orientation);
    // An image without a camera name gets no such line, and is loaded with an empty name.
    if (!record.camera.empty()) text.append(kCameraLabel).append(record.camera + '\n');
    saveText(key.text, text);
}

bool MosaicCache::loadHistograms(const Hash& key, std::vector<tic_histogram>& histograms) const {
    const std::string text = loadText(key.text);
    TextScanner scanner(text);
    std::vector<tic_histogram> found(kHistograms, tic_histogram(kBins));
    for (tic_histogram& histogram : found) {
        for (int& count : histogram) {
            if (!readCount(scanner, count)) return false;
        }
    }
    // Numbers left over mean another layout, and a missing line break means that the last count
    // may have lost digits.
    if (!scanner.isComplete() || !text.ends_with('\n')) return false;
    histograms = std::move(found);
    return true;
}

bool MosaicCache::saveHistograms(const Hash& key, const std::vector<tic_histogram>& histograms) {
    std::string text;
    for (const tic_histogram& histogram : histograms) {
        for (const int count : histogram) text += std::to_string(count) + ' ';
        // The last of these is the line break that loadHistograms looks for.
        text += '\n';
    }
    return saveText(key.text, text);
}

bool MosaicCache::loadMatches(const Hash& key, std::vector<Match>& matches, double& score) const {
    const std::string text = loadText(key.text);
    TextScanner firstLine(std::string_view(text).substr(0, text.find('\n')));
    double foundScore = 0;
    // The line break must be checked before the text is split there below, as substr throws if
    // given a position that was not found.
    if (!text.ends_with('\n') || !readFinite(firstLine, foundScore)) return false;
    int count = kUncounted;
    // A line with the score alone leaves the count at kUncounted, and then the length goes
    // unchecked.
    if (!firstLine.isComplete() && !readCount(firstLine, count)) return false;

    TextScanner scanner(std::string_view(text).substr(text.find('\n')));
    std::vector<Match> found;
    while (!scanner.isComplete()) {
        Match& match = found.emplace_back();
        if (!readCount(scanner, match.first) || !readCount(scanner, match.second)) return false;
    }
    // Catches a list that was cut between two lines and so still ends well: "0.5 2" followed only
    // by "3 7" has one match instead of two.
    if (count != kUncounted && count != std::ssize(found)) return false;
    matches = std::move(found);
    score = foundScore;
    return true;
}

void MosaicCache::saveMatches(const Hash& key, const std::vector<Match>& matches, double score) {
    std::string text = formatText("%g %zu\n", score, matches.size());
    for (const auto& [first, second] : matches) {
        text += std::to_string(first) + ' ' + std::to_string(second) + '\n';
    }
    saveText(key.text, text);
}

bool MosaicCache::loadClusterHomographies(const Hash& key,
                                          std::vector<tnl_matrix_3x3>& homographies,
                                          std::vector<double>& radialCoefficients) const {
    const std::string text = loadText(key.text);
    TextScanner scanner(text);
    std::vector<tnl_matrix_3x3> found;
    if (!readMatrices(scanner, found) || !text.ends_with('\n')) return false;
    // After the count and 9 numbers for each matrix come the coefficients: for 4 images, either 1
    // or 4 of them.
    std::vector<double> coefficients = readRest(scanner);
    if (!lengthen(coefficients, found.size())) return false;
    // Both outputs are set only now, so a failure in either part leaves both as they were.
    homographies = std::move(found);
    radialCoefficients = std::move(coefficients);
    return true;
}

void MosaicCache::saveClusterHomographies(const Hash& key,
                                          const std::vector<tnl_matrix_3x3>& homographies,
                                          const std::vector<double>& radialCoefficients) {
    std::string text = std::to_string(homographies.size()) + '\n';
    for (const tnl_matrix_3x3& H : homographies) text += printShort(entriesOf(H)) + '\n';
    text += printShort(shorten(radialCoefficients));
    // `shorten` gives at least one value, so the last character is the space after it.
    text.back() = '\n';
    saveText(key.text, text);
}

bool MosaicCache::loadGeometry(const Hash& key, ClusterGeometry& geometry) const {
    const std::string text = loadText(key.text);
    TextScanner scanner(text);
    ClusterGeometry found;
    // The text ends with a space, not a line break, because saveGeometry prints toECEF last and
    // each number is followed by one. Without it the last number may be incomplete.
    if (!readMatrices(scanner, found.cameras) || !readFinite(scanner, entriesOf(found.plane)) ||
        !text.ends_with(' ')) {
        return false;
    }
    std::vector<double> rest = readRest(scanner);
    const std::span toECEF = entriesOf(found.toECEF);
    // Also catches a bad number, for which readRest gives nothing. `last` must not be asked for
    // more than there is.
    if (rest.size() < toECEF.size()) return false;
    // Taken from the end, since the number of coefficients before it varies: with 5 cameras there
    // may be 1 or 5.
    std::ranges::copy(std::span(rest).last(toECEF.size()), toECEF.begin());
    rest.resize(rest.size() - toECEF.size());
    // With no coefficient left this fails, as there is at least one camera.
    if (!lengthen(rest, found.cameras.size())) return false;
    found.radialCoefficients = std::move(rest);
    geometry = std::move(found);
    return true;
}

void MosaicCache::saveGeometry(const Hash& key, const ClusterGeometry& geometry) {
    std::string text = std::to_string(geometry.cameras.size()) + '\n';
    for (const tnl_matrix_3x4& P : geometry.cameras) text += printFixed(entriesOf(P)) + '\n';
    // The order is fixed by loadGeometry, which reads the plane from the front and toECEF from the
    // back, and takes what lies between as coefficients.
    saveText(key.text, text + printFixedLine(entriesOf(geometry.plane)) +
                           printFixedLine(shorten(geometry.radialCoefficients)) +
                           printFixed(entriesOf(geometry.toECEF)));
}

}  // namespace quarnel::vision::sim
