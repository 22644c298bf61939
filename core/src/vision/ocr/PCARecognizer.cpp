#include "quarnel/vision/ocr/PCARecognizer.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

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

std::span<const Offset> offsetsWithin(unsigned int radius) {
    return std::span(kOffsets).first((2 * radius + 1) * (2 * radius + 1));
}

/// The cells at and around the place of a character.
class Surroundings {
public:
    Surroundings(const PCAModel& model, bool isInverted, const Point<unsigned int>& position,
                 const Image& frame)
        : _region{position.getX(), position.getY(), model.shape().width, model.shape().height},
          _frame(frame),
          _isInverted(isInverted),
          _isStretched(frame.isYUV() && model.isFullRange()) {}

    /// Up to the first that leaves the frame.
    PCAModel::Cells read(std::span<const Offset> offsets) const {
        PCAModel::Cells cells(_region.width * _region.height, std::ssize(offsets));
        Eigen::Index count = 0;
        for (const auto& [x, y] : offsets) {
            const Region moved{_region.x + x, _region.y + y, _region.width, _region.height};
            if (!moved.isInside(_frame)) break;
            const auto sums = moved.getSums(_frame);
            const Eigen::Map<const Eigen::ArrayX<unsigned short>> cell(sums.data(), cells.rows());
            cells.col(count++) = (cell / 3).cast<float>() / 255;
        }
        if (_isStretched) cells = ((cells.array() * 255 - 16) / 219).max(0).min(1);
        if (_isInverted) cells = 1 - cells.array();
        return cells.leftCols(count);
    }

private:
    Region _region;
    const Image& _frame;
    bool _isInverted;
    bool _isStretched;  ///< From the range of a video's luma to that of the model.
};

/// How near a cell must be to one class, compared with the next, to show that character for
/// certain. An 8 resembles several other digits, so it need not stand out as much.
constexpr float kClearRatio = 0.5f;
constexpr float kClearRatioOfEight = 0.75f;
/// The same, compared with bare ground, for one that leaves so little of the cell unexplained that
/// it cannot be another character a pixel away.
constexpr float kWholeRatio = 0.2f;
/// The same for bare ground, compared with the best class. A thin sign may fit its own class little
/// better than the ground, and must not be passed over.
constexpr float kBlankRatio = 0.9f;
/// The share of a character's pattern from which a cell may hold a dim one, or one that lossy
/// coding has half erased. Busy ground seldom shows as much.
constexpr float kTraceOfCharacter = 0.4f;
/// With less, as on snow, white text without an outline may be there unseen.
constexpr float kVisibleContrast = 0.2f;
/// The square of one step of a pixel. On ground as white as the text, a character and a blank
/// differ by less.
constexpr float kRounding = 1 / (255.0f * 255.0f);
/// Noise and fine ground leave something of a cell unexplained whatever the class. That favours one
/// class over another by twice the product of its length and that of their difference at most, and
/// by chance alone it seldom reaches this share of it.
constexpr float kChance = 1 / 6.0f;
/// Beyond any cell.
constexpr float kFar = 1e8f;

/// How far a cell is from a class, and from which.
using Fit = std::pair<float, unsigned int>;

/// The class that fits best at any of the places tried, and how well the best of the others does.
/// A blank class only competes at the same place: beside every small character lies a blank.
class Ranking {
public:
    Ranking(const PCAModel& model, std::optional<unsigned int> eight, std::vector<bool> blanks,
            bool isFilled)
        : _model(model), _eight(eight), _blanks(std::move(blanks)), _isFilled(isFilled) {}

    /// Looks from the nominal place outwards. False unless one class clearly fits best.
    bool search(const Surroundings& surroundings, unsigned int radius) {
        std::optional<unsigned int> likely;
        std::size_t tried = 0;
        for (unsigned int reach = 0; reach <= radius; ++reach) {
            const auto ring = offsetsWithin(reach).subspan(tried);
            const PCAModel::Cells cells = surroundings.read(ring);
            compare(cells);
            if (isClear() && _best < kWholeRatio * _ground) return true;
            // A character that has moved may resemble another until the places beside it are tried.
            if (likely && likely == _category) return true;
            if (radius == 0 || cells.cols() < std::ssize(ring)) return isClear();
            likely = isClear() ? _category : std::nullopt;
            if (reach == 0 && !likely && !showsTrace(surroundings, radius)) return false;
            tried += ring.size();
        }
        return false;  // It may fit better still farther away.
    }

    std::optional<unsigned int> category() const { return _category; }
    float distance() const { return _best; }
    float distanceFromGround() const { return _ground; }
    const Fit& blank() const { return _blank; }

private:
    void compare(const PCAModel::Cells& cells) {
        const Eigen::MatrixXf distances = _model.distances(cells);
        for (Eigen::Index cell = 0; cell < cells.cols(); ++cell) {
            bool isBest = false;
            Fit blank{kFar, 0};
            for (unsigned int i = 0; i < distances.rows(); ++i) {
                if (_blanks[i]) {
                    blank = std::min(blank, {distances(i, cell), i});
                } else {
                    isBest |= add(i, distances(i, cell));
                }
            }
            if (!isBest) continue;
            _blank = blank;
            _ground = std::min(blank.first, _model.distanceFromGround(*_category, cells.col(cell)));
        }
    }

    bool isClear() const {
        const bool isEight = _category && _category == _eight;
        const float next = std::min(_second, _blank.first);
        if (_best < (isEight ? kClearRatioOfEight : kClearRatio) * next) return true;
        if (!_isFilled || !_next || _best >= kClearRatio * _ground) return false;
        return next - _best >
               kChance * 2 * std::sqrt(_best * _model.difference(*_category, *_next));
    }

    bool showsTrace(const Surroundings& surroundings, unsigned int radius) const {
        const PCAModel::Cells cells = surroundings.read(offsetsWithin(radius));
        const Eigen::VectorXf traces = _model.traces(cells);
        const Eigen::VectorXf whole = _model.wholeTraces(cells.col(0)).cwiseMin(1);
        for (unsigned int i = 0; i < traces.size(); ++i) {
            if (!_blanks[i] && !(traces[i] < kTraceOfCharacter * whole[i])) return true;
        }
        return false;
    }

    /// Whether this is the best so far.
    bool add(unsigned int category, float distance) {
        if (distance < _best) {
            if (category != _category) {
                _second = _best;
                _next = _category;
            }
            _best = distance;
            _category = category;
            return true;
        }
        if (distance < _second && category != _category) {
            _second = distance;
            _next = category;
        }
        return false;
    }

    const PCAModel& _model;
    std::optional<unsigned int> _eight;
    std::vector<bool> _blanks;
    bool _isFilled;
    std::optional<unsigned int> _category;
    std::optional<unsigned int> _next;
    float _best = kFar;
    float _second = kFar;
    Fit _blank{kFar, 0};  ///< Of the same cell as the best, and so is the ground.
    float _ground = 0;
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

/// The class that fits best, and how well bare ground and the blank classes do at the same place.
struct PCARecognizer::Match {
    std::optional<unsigned int> category;
    float distance;
    float ground;
    Fit blank;
    bool isClear;
};

PCARecognizer::Match PCARecognizer::findMatch(const Point<unsigned int>& position,
                                              const Image& frame, std::vector<bool> blanks,
                                              bool isFilled) const {
    std::optional<unsigned int> eight;
    for (const int candidate : {7, 8}) {
        if (categoryToString(candidate) == "8") eight = candidate;
    }
    Ranking ranking(*_model, eight, std::move(blanks), isFilled);
    const bool isClear =
        ranking.search({*_model, isDataInverted(), position, frame}, _searchRadius);
    return {ranking.category(), ranking.distance(), ranking.distanceFromGround(), ranking.blank(),
            isClear};
}

bool PCARecognizer::classify(unsigned int& category, const Point<unsigned int>& position,
                             const Image& frame) {
    const std::vector<bool> none(_model->shape().classes);
    const Match match = findMatch(position, frame, none, false);
    if (match.isClear) category = *match.category;
    return match.isClear;
}

std::string PCARecognizer::recognize(const Character& character, const Image& frame) {
    return read({character.getX(), character.getY()}, frame, !character.isMandatory());
}

std::string PCARecognizer::read(const Point<unsigned int>& position, const Image& frame,
                                bool mayBeBlank) const {
    std::vector<bool> blanks;
    for (unsigned int i = 0; i < _model->shape().classes; ++i) blanks.push_back(isBlank(i));
    const bool isFilled = !mayBeBlank && std::ranges::count(blanks, true) == 0;
    const Match match = findMatch(position, frame, blanks, isFilled);
    if (!match.category) return "?";
    const auto& [distanceFromBlank, blankCategory] = match.blank;
    const std::string blank = mayBeBlank ? "" : categoryToString(static_cast<int>(blankCategory));
    const float rounding = kRounding * static_cast<float>(getWidth() * getHeight());
    if (distanceFromBlank + rounding < kClearRatio * match.distance) return blank;
    if (!isFilled && match.ground < kBlankRatio * match.distance) {
        return isBare(position, frame) && wouldShowText(position, frame) ? blank : "?";
    }

    // Busy ground may pass for a dot, so where a character need not be, it must stand out clearly.
    const bool standsOut = match.distance < (isFilled ? 1 : kClearRatio) * match.ground;
    return match.isClear && standsOut ? categoryToString(static_cast<int>(*match.category)) : "?";
}

bool PCARecognizer::isBlank(unsigned int category) const {
    return _model->isBlank(category) || categoryToString(static_cast<int>(category)).empty();
}

bool PCARecognizer::isBare(const Point<unsigned int>& position, const Image& frame) const {
    const Eigen::VectorXf traces =
        _model->traces(Surroundings(*_model, isDataInverted(), position, frame)
                           .read(offsetsWithin(_searchRadius)));
    for (unsigned int i = 0; i < traces.size(); ++i) {
        if (traces[i] > kTraceOfCharacter && !isBlank(i)) return false;
    }
    return true;
}

bool PCARecognizer::wouldShowText(const Point<unsigned int>& position, const Image& frame) const {
    const PCAModel::Cells cell =
        Surroundings(*_model, isDataInverted(), position, frame).read(offsetsWithin(0));
    for (unsigned int i = 0; i < _model->shape().classes; ++i) {
        if (_model->contrast(i, cell.col(0)) < kVisibleContrast && !isBlank(i)) return false;
    }
    return true;
}

Recognizer* PCARecognizer::clone() const {
    return checks::guarded([&] { return new PCARecognizer(*this); });
}

void PCARecognizer::setSearchRadius(unsigned int radius) {
    _searchRadius = std::min(radius, MAXIMUM_SEARCH_RADIUS);
}

}  // namespace quarnel::vision::ocr
