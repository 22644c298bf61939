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

PCAModel::Cell readCell(const Region& region, const Image& frame) {
    const auto values = region.getLuma(frame);
    const Eigen::Map<const Eigen::VectorX<unsigned char>> cell(values.data(), std::ssize(values));
    return cell.cast<float>() / 255;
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

/// How near a cell must be to one class, compared with the next, to show that character for
/// certain. An 8 resembles several other digits, so it need not stand out as much.
constexpr float kClearRatio = 0.5f;
constexpr float kClearRatioOfEight = 0.75f;
/// The same for bare ground, compared with the best class. A thin sign may fit its own class little
/// better than the ground, and must not be passed over.
constexpr float kBlankRatio = 0.9f;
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
                                              const Image& frame) const {
    std::optional<unsigned int> eight;
    for (const int candidate : {7, 8}) {
        if (categoryToString(candidate) == "8") eight = candidate;
    }
    PCAModel::Work work;
    Ranking ranking;
    Match match;
    const unsigned int side = 2 * _searchRadius + 1;
    for (const Offset& offset : std::span(kOffsets).first(side * side)) {
        const Region region{position.getX() + offset.x, position.getY() + offset.y, getWidth(),
                            getHeight()};
        if (!region.isInside(frame)) break;
        PCAModel::Cell cell = readCell(region, frame);
        if (isDataInverted()) cell = 1 - cell.array();
        for (unsigned int i = 0; i < _model->shape().classes; ++i) {
            if (ranking.add(i, _model->distance(i, cell, work))) match.cell = cell;
        }
        match.isClear =
            ranking.isClear(ranking.category() == eight ? kClearRatioOfEight : kClearRatio);
        if (match.isClear) break;
    }
    match.category = ranking.category();
    match.distance = ranking.distance();
    return match;
}

bool PCARecognizer::classify(unsigned int& category, const Point<unsigned int>& position,
                             const Image& frame) {
    const Match match = findMatch(position, frame);
    if (match.isClear) category = *match.category;
    return match.isClear;
}

std::string PCARecognizer::recognize(const Character& character, const Image& frame) {
    return read({character.getX(), character.getY()}, frame, !character.isMandatory());
}

std::string PCARecognizer::read(const Point<unsigned int>& position, const Image& frame,
                                bool mayBeBlank) const {
    const Match match = findMatch(position, frame);
    if (!match.category) return "?";
    const std::string text = categoryToString(static_cast<int>(*match.category));
    const float ground = _model->distanceFromGround(*match.category, match.cell);
    const bool isBlank = text.empty() || ground < kBlankRatio * match.distance;
    if (isBlank && mayBeBlank) {
        const bool wouldShow = _model->contrast(*match.category, match.cell) > kVisibleContrast;
        return text.empty() || wouldShow ? "" : "?";
    }

    // Busy ground may pass for a dot, so where a character need not be, it must stand out clearly.
    const float ratio = mayBeBlank ? kClearRatio : 1;
    const bool standsOut = text.empty() || match.distance < ratio * ground;
    return match.isClear && standsOut ? text : "?";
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
