#include "quarnel/vision/ocr/PCARecognizer.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>

#include "core/src/base/files/File.h"
#include "core/src/vision/ocr/PCAModel.h"
#include "core/src/vision/ocr/TextPixels.h"
#include "libs/checks/Guarded.h"
#include "quarnel/base/Buffer.h"
#include "quarnel/image/Image.h"
#include "quarnel/vision/ocr/Character.h"

namespace quarnel::vision::ocr {
namespace {

using Model = std::shared_ptr<const PCAModel>;

/// `shape` is that of a model in the older form.
Model readModel(const std::string& bytes, std::size_t& length,
                const std::optional<PCAModel::Shape>& shape) {
    bytes::LittleEndianReader reader(reinterpret_cast<const std::uint8_t*>(bytes.data()),
                                     bytes.size());
    Model model = shape ? PCAModel::readOlder(reader, *shape) : PCAModel::read(reader);
    if (!model) throw Recognizer::DataFileInvalid();
    length = reader.position();
    return model;
}

Model readModel(Buffer& buffer, const std::optional<PCAModel::Shape>& shape = {}) {
    std::string bytes;
    buffer.peek(bytes, buffer.getLength());
    std::size_t length;
    Model model = readModel(bytes, length, shape);
    buffer.seek(static_cast<unsigned int>(length), true);
    return model;
}

Model readModelFile(const std::string& filename, const std::optional<PCAModel::Shape>& shape = {}) {
    const auto bytes = files::readAll(filename);
    if (!bytes) throw Recognizer::DataFileNotFound();
    std::size_t length;
    return readModel(*bytes, length, shape);
}

/// Where to look for a character, from its nominal position outwards.
struct Offset {
    int x;
    int y;
};
constexpr Offset kOffsets[] = {
    {0, 0},  {0, -1}, {0, 1},  {-1, 0},  {1, 0},   {-1, -1}, {1, -1}, {-1, 1}, {1, 1},
    {0, -2}, {0, 2},  {-2, 0}, {2, 0},   {-1, -2}, {1, -2},  {-1, 2}, {1, 2},  {-2, -1},
    {2, -1}, {-2, 1}, {2, 1},  {-2, -2}, {2, -2},  {-2, 2},  {2, 2},
};

std::size_t countOffsets(unsigned int radius) {
    return (2 * radius + 1) * (2 * radius + 1);
}

/// The cells at these offsets from a region, up to the first that leaves the frame.
PCAModel::Cells readCells(const Region& region, std::span<const Offset> offsets, const Image& frame,
                          bool isInverted) {
    PCAModel::Cells cells(region.width * region.height, std::ssize(offsets));
    Eigen::Index count = 0;
    for (const auto& [x, y] : offsets) {
        const Region moved{region.x + x, region.y + y, region.width, region.height};
        if (!moved.isInside(frame)) break;
        const auto values = moved.getLuma(frame);
        const Eigen::Map<const Eigen::VectorX<unsigned char>> cell(values.data(), cells.rows());
        cells.col(count++) = cell.cast<float>() / 255;
    }
    if (isInverted) cells = 1 - cells.array();
    return cells.leftCols(count);
}

/// How near a cell must be to one class, compared with the next, to show that character for
/// certain. An 8 resembles several other digits, so it need not stand out as much.
constexpr float kClearRatio = 0.5f;
constexpr float kClearRatioOfEight = 0.75f;
/// The same for bare ground, compared with the best class. A thin sign may fit its own class little
/// better than the ground, and must not be passed over.
constexpr float kBlankRatio = 0.9f;
/// The share of a character's pattern from which a cell may hold a dim one, or one that lossy
/// coding has half erased. Busy ground seldom shows as much.
constexpr float kTraceOfCharacter = 0.4f;
/// With less, as on snow, white text without an outline may be there unseen.
constexpr float kVisibleContrast = 0.2f;

/// The class that fits best, and how well the best of the others does.
class Ranking {
public:
    /// Whether this class is the best so far.
    bool add(unsigned int category, float distance) {
        if (distance < _best) {
            if (category != _category) _second = _best;
            _best = distance;
            _category = category;
            return true;
        }
        if (distance < _second && category != _category) _second = distance;
        return false;
    }

    std::optional<unsigned int> category() const { return _category; }
    float distance() const { return _best; }
    bool isClear(float ratio) const { return _best < ratio * _second; }

private:
    std::optional<unsigned int> _category;
    float _best = 1e8f;
    float _second = 1e8f;
};

}  // namespace

PCARecognizer::PCARecognizer(Buffer& buffer) : PCARecognizer(readModel(buffer)) {}

PCARecognizer::PCARecognizer(const std::string& filename)
    : PCARecognizer(readModelFile(filename)) {}

PCARecognizer::PCARecognizer(unsigned int width, unsigned int height, unsigned int numberOfClasses,
                             unsigned int numberOfComponents, Buffer& buffer)
    : PCARecognizer(
          readModel(buffer, PCAModel::Shape{width, height, numberOfClasses, numberOfComponents})) {}

PCARecognizer::PCARecognizer(unsigned int width, unsigned int height, unsigned int numberOfClasses,
                             unsigned int numberOfComponents, const std::string& filename)
    : PCARecognizer(readModelFile(
          filename, PCAModel::Shape{width, height, numberOfClasses, numberOfComponents})) {}

PCARecognizer::PCARecognizer(std::shared_ptr<const PCAModel> model)
    : Recognizer(model->shape().width, model->shape().height), _model(std::move(model)) {}

PCARecognizer::~PCARecognizer() = default;

/// The class that fits best, and the cell at the place where it does.
struct PCARecognizer::Match {
    std::optional<unsigned int> category;
    float distance = 0;
    bool isClear = false;
    PCAModel::Cell cell;
};

PCARecognizer::Match PCARecognizer::findMatch(const Point<unsigned int>& position,
                                              const Image& frame, unsigned int searchRadius) const {
    std::optional<unsigned int> eight;
    for (const int candidate : {7, 8}) {
        if (categoryToString(candidate) == "8") eight = candidate;
    }
    const Region region{position.getX(), position.getY(), getWidth(), getHeight()};
    Ranking ranking;
    Match match;
    std::size_t tried = 0;
    for (unsigned int radius = 0; radius <= searchRadius && !match.isClear; ++radius) {
        const std::size_t end = countOffsets(radius);
        const auto ring = std::span(kOffsets).first(end).subspan(std::exchange(tried, end));
        const PCAModel::Cells cells = readCells(region, ring, frame, isDataInverted());
        const Eigen::MatrixXf distances = _model->distances(cells);
        for (Eigen::Index cell = 0; cell < cells.cols() && !match.isClear; ++cell) {
            for (unsigned int i = 0; i < distances.rows(); ++i) {
                if (ranking.add(i, distances(i, cell))) match.cell = cells.col(cell);
            }
            const bool isEight = ranking.category() == eight;
            match.isClear = ranking.isClear(isEight ? kClearRatioOfEight : kClearRatio);
        }
        if (cells.cols() < std::ssize(ring)) break;
    }
    match.category = ranking.category();
    match.distance = ranking.distance();
    return match;
}

bool PCARecognizer::classify(unsigned int& category, const Point<unsigned int>& position,
                             const Image& frame) {
    const Match match = findMatch(position, frame, _searchRadius);
    if (match.isClear) category = *match.category;
    return match.isClear;
}

std::string PCARecognizer::recognize(const Character& character, const Image& frame) {
    return read({character.getX(), character.getY()}, frame, !character.isMandatory());
}

std::string PCARecognizer::read(const Point<unsigned int>& position, const Image& frame,
                                bool mayBeBlank) const {
    const Match match = findMatch(position, frame, _searchRadius);
    if (!match.category) return "?";
    const std::string text = categoryToString(static_cast<int>(*match.category));
    const float ground = _model->distanceFromGround(*match.category, match.cell);
    if (mayBeBlank && text.empty()) return "";
    if (mayBeBlank && ground < kBlankRatio * match.distance) {
        return isBare(position, frame) ? "" : "?";
    }

    // Busy ground may pass for a dot, so where a character need not be, it must stand out clearly.
    const float ratio = mayBeBlank ? kClearRatio : 1;
    const bool standsOut = text.empty() || match.distance < ratio * ground;
    return match.isClear && standsOut ? text : "?";
}

std::string PCARecognizer::readCertain(const Point<unsigned int>& position,
                                       const Image& frame) const {
    const Match match = findMatch(position, frame, 1);
    if (!match.isClear) return "";
    const float ground = _model->distanceFromGround(*match.category, match.cell);
    const bool standsOut = match.distance < kClearRatio * ground;
    return standsOut ? categoryToString(static_cast<int>(*match.category)) : "";
}

bool PCARecognizer::isBare(const Point<unsigned int>& position, const Image& frame) const {
    const Region region{position.getX(), position.getY(), getWidth(), getHeight()};
    const auto offsets = std::span(kOffsets).first(countOffsets(_searchRadius));
    const PCAModel::Cells cells = readCells(region, offsets, frame, isDataInverted());
    const Eigen::VectorXf traces = _model->traces(cells);
    for (unsigned int i = 0; i < traces.size(); ++i) {
        if (categoryToString(static_cast<int>(i)).empty()) continue;
        if (traces[i] > kTraceOfCharacter) return false;
        if (_model->contrast(i, cells.col(0)) < kVisibleContrast) return false;
    }
    return true;
}

float PCARecognizer::getBrightness() const {
    return isDataInverted() ? 1 : std::min(_model->brightest(), 1.0f);
}

std::unique_ptr<Recognizer> PCARecognizer::clone() const {
    return checks::guarded([&] { return std::unique_ptr<Recognizer>(new PCARecognizer(*this)); });
}

void PCARecognizer::setSearchRadius(unsigned int radius) {
    _searchRadius = std::min(radius, MAXIMUM_SEARCH_RADIUS);
}

}  // namespace quarnel::vision::ocr
