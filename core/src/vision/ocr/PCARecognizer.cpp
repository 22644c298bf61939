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

/// The class that fits best, and how well the best of the others does.
class Ranking {
public:
    void add(unsigned int category, float distance) {
        if (distance < _best) {
            if (category != _category) _second = _best;
            _best = distance;
            _category = category;
        } else if (distance < _second && category != _category) {
            _second = distance;
        }
    }

    std::optional<unsigned int> category() const { return _category; }
    bool isClear(float ratio) const { return _best < ratio * _second; }

private:
    std::optional<unsigned int> _category;
    float _best = 1e8f;
    float _second = 1e8f;
};

/// Fills `cell` with the brightness of a region.
void sample(PCAModel::Cell& cell, const Region& region, const Image& frame) {
    const std::size_t pixelBytes = frame.getBytesPerPixel();
    float* value = cell.data();
    for (unsigned int row = 0; row < region.height; ++row) {
        const unsigned char* pixel = region.getRow(row, frame);
        for (unsigned int column = 0; column < region.width; ++column, pixel += pixelBytes) {
            const int grey = pixelBytes == 1 ? pixel[0] : (pixel[0] + pixel[1] + pixel[2]) / 3;
            *value++ = static_cast<float>(grey) / 255;
        }
    }
}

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

bool PCARecognizer::classify(unsigned int& category, const Point<unsigned int>& position,
                             const Image& frame) {
    // An 8 resembles several other digits, so it need not stand out as much.
    std::optional<unsigned int> eight;
    for (const int candidate : {7, 8}) {
        if (categoryToString(candidate) == "8") eight = candidate;
    }
    PCAModel::Cell cell(Eigen::Index{getWidth()} * getHeight());
    PCAModel::Work work;
    Ranking ranking;
    const unsigned int side = 2 * _searchRadius + 1;
    for (const Offset& offset : std::span(kOffsets).first(side * side)) {
        const Region region{position.getX() + offset.x, position.getY() + offset.y, getWidth(),
                            getHeight()};
        if (!region.isInside(frame)) return false;
        sample(cell, region, frame);
        if (isDataInverted()) cell = 1 - cell.array();
        for (unsigned int i = 0; i < _model->shape().classes; ++i) {
            ranking.add(i, _model->distance(i, cell, work));
        }
        if (ranking.isClear(ranking.category() == eight ? 0.75f : 0.5f)) {
            category = *ranking.category();
            return true;
        }
    }
    return false;
}

std::string PCARecognizer::recognize(const Character& character, const Image& frame) {
    unsigned int category;
    const bool found = classify(category, {character.getX(), character.getY()}, frame);
    return found ? categoryToString(static_cast<int>(category)) : "?";
}

std::unique_ptr<Recognizer> PCARecognizer::clone() const {
    return checks::guarded([&] { return std::unique_ptr<Recognizer>(new PCARecognizer(*this)); });
}

void PCARecognizer::setSearchRadius(unsigned int radius) {
    _searchRadius = std::min(radius, MAXIMUM_SEARCH_RADIUS);
}

}  // namespace quarnel::vision::ocr
