#include "quarnel/vision/OverlayDetector.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <new>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "core/src/image/PlaneViews.h"
#include "libs/checks/Guarded.h"

namespace quarnel::vision {
namespace {

constexpr unsigned int kFewestFrames = 3;
constexpr unsigned int kMostFrames = 255;
constexpr int kBlackLevel = 32;
/// A pixel may be an overlay when it stays this near its mean, or flips this far from it.
constexpr int kSteady = 30;
constexpr int kFlipped = 200;
/// An overlay differs from most of the picture, or keeps still while that changes: its contrast and
/// the picture's mean change add up to so many times its own change, and this much more.
constexpr double kStillness = 3;
constexpr double kContrast = 15;
/// The least step of the mean, in grey levels, at an overlay's edge. The scene's own edges move on.
constexpr int kSharpStep = 12;
/// The least contrast of faint ink with the pixels around it, of which so many a side are looked
/// at.
constexpr int kFaintest = 5;
constexpr int kAround = 21;
/// Such ink differs by so many times as much as most pixels do.
constexpr int kClearly = 4;
/// And by so many times as much as it changes itself.
constexpr double kSteadily = 2;
/// Symbols hardly cover more of a picture than this. A mask that does holds much of the scene.
constexpr double kMostOverlay = 1.0 / 8;
/// The scene is followed in square cells of so many pixels.
constexpr int kCell = 4;
/// The least step between two cells, in grey levels, that is more than noise.
constexpr double kClearStep = 5;
/// The share of such steps below which a picture has too little detail to tell whether it moves.
constexpr double kFewestSteps = 0.002;
/// How much of a step stays in the frames' mean where the scene moves: less than with two views of
/// it, which leave half, and more than the third that is left of three frames.
constexpr double kRemains = 0.42;
/// An overlay's edge leaves more, even where the scene behind is as bright half of the time.
constexpr double kLasts = 0.25;
/// In grey levels. Compression takes as much as 15 from thin strokes.
constexpr int kColorTolerance = 55;
/// A stroke comes so much nearer to its ink than all around it that is wider than a stroke.
constexpr int kStrokeStep = 12;
/// So many strokes fit side by side into a picture.
constexpr int kThinnest = 64;
/// The least shares of the frames that have a stroke where digits change, and at some of their
/// pixels.
constexpr double kSometimes = 0.25;
constexpr double kOften = 0.5;
/// By how many standard deviations those exceed what the scene's own lines reach by chance.
constexpr double kBeyondChance = 4;
/// That chance is taken from a square so many strokes wide.
constexpr int kTextures = 12;

bool isGrey(const Color& color) {
    return color.getRed() == color.getGreen() && color.getGreen() == color.getBlue();
}

Color colorAt(const Image& image, unsigned int x, unsigned int y) {
    unsigned char red = 0;
    unsigned char green = 0;
    unsigned char blue = 0;
    if (image.isYUV()) {
        Image::convertYUVToRGB(red, green, blue, planes::row(image, y)[x],
                               planes::sampleOfPixel(image, 1, x, y),
                               planes::sampleOfPixel(image, 2, x, y));
    } else {
        image.getRGB(x, y, red, green, blue);
    }
    return {red, green, blue};
}

unsigned char greyAt(const Image& image, unsigned int x, unsigned int y) {
    if (!planes::isPackedColor(image)) return planes::row(image, y)[x];
    const Color color = colorAt(image, x, y);
    return (299 * color.getRed() + 587 * color.getGreen() + 114 * color.getBlue()) / 1000;
}

/// The mean brightness of each whole cell.
cv::Mat1f brightnessOf(const Image& frame) {
    const cv::Size cells(frame.getWidth() / kCell, frame.getHeight() / kCell);
    if (cells.empty()) return {};
    cv::Mat brightness;
    cv::resize(planes::view(frame)({0, 0, cells.width * kCell, cells.height * kCell}), brightness,
               cells, 0, 0, cv::INTER_AREA);
    if (brightness.channels() > 1) cv::cvtColor(brightness, brightness, cv::COLOR_BGR2GRAY);
    return brightness;
}

int medianOf(std::vector<int> values) {
    const auto middle = values.begin() + values.size() / 2;
    std::ranges::nth_element(values, middle);
    return *middle;
}

/// Each pixel's likeness to an ink, whose white may be whiter than that of video, and black
/// blacker.
cv::Mat1b likenessTo(const Color& ink, const cv::Mat3b& frame) {
    const auto extreme = [](int level) {
        return level >= OverlayDetector::WHITE.getRed()   ? 255
               : level <= OverlayDetector::BLACK.getRed() ? 0
                                                          : level;
    };
    cv::Mat difference;
    cv::absdiff(frame,
                cv::Scalar(extreme(ink.getBlue()), extreme(ink.getGreen()), extreme(ink.getRed())),
                difference);
    cv::Mat1b channels[3];
    cv::split(difference, channels);
    return 255 - cv::max(channels[0], cv::max(channels[1], channels[2]));
}

/// How wide a stroke may be in pictures of this size.
int strokeWidthIn(const Size& size) {
    return std::max(3U, std::max(size.getWidth(), size.getHeight()) / kThinnest);
}

/// The steps between neighbours of the frames' mean that are as sharp as an overlay's edge.
cv::Mat1b sharpEdgesOf(const cv::Mat& means) {
    cv::Mat steps;
    cv::morphologyEx(means, steps, cv::MORPH_GRADIENT, cv::Mat::ones(3, 3, CV_8U));
    return steps >= kSharpStep;
}

/// Strokes that hardly differ from the scene, as white ones over snow, but by more than their own
/// `changes` in time. The scene's details have blurred in the frames' mean.
cv::Mat1b faintInkOf(const cv::Mat1b& means, const cv::Mat1b& changes) {
    cv::Mat1b around;
    cv::medianBlur(means, around, kAround);
    cv::Mat1b contrast;
    cv::absdiff(means, around, contrast);
    const int usual = medianOf({contrast.begin(), contrast.end()});
    return (contrast >= std::max(kFaintest, kClearly * usual)) & (contrast >= kSteadily * changes);
}

/// How much of the squared step of a cell the mean of the frames keeps: 1 where the scene stands
/// still, and about one over their number where it moves. How bright, even or noisy the picture is
/// doesn't matter to that.
double shareKept(const auto& step, unsigned int frames) {
    const double all = double{step.square} * frames;
    return all > 0 ? (double{step.x} * step.x + double{step.y} * step.y) / all : 0;
}

/// The pixels of a picture that lie within two cells of a step that lasts.
cv::Mat1b lastingStepsOf(const auto& steps, const Size& size, unsigned int frames) {
    const cv::Size pixels(size.getWidth(), size.getHeight());
    const cv::Size cells = pixels / kCell;
    if (cells.empty()) return cv::Mat1b(pixels, 255);
    cv::Mat1b lasting(cells);
    std::ranges::transform(steps, lasting.begin(), [&](const auto& step) {
        return shareKept(step, frames) > kLasts ? 255 : 0;
    });
    cv::dilate(lasting, lasting, cv::Mat::ones(5, 5, CV_8U));
    cv::resize(lasting, lasting, cells * kCell, 0, 0, cv::INTER_NEAREST);
    cv::copyMakeBorder(lasting, lasting, 0, pixels.height - lasting.rows, 0,
                       pixels.width - lasting.cols, cv::BORDER_REPLICATE);
    return lasting;
}

/// Connected pixels, numbered from 1.
struct Patches {
    cv::Mat1i numbers;
    cv::Mat1i boxes;

    Patches(const cv::Mat& pixels, int connectivity) {
        cv::Mat1d centres;
        cv::connectedComponentsWithStats(pixels, numbers, boxes, centres, connectivity);
    }
    int count() const { return boxes.rows; }
    cv::Rect boxOf(int number) const {
        const int* const box = boxes[number];
        return {box[cv::CC_STAT_LEFT], box[cv::CC_STAT_TOP], box[cv::CC_STAT_WIDTH],
                box[cv::CC_STAT_HEIGHT]};
    }
};

/// Clears the patches of which less than half of the outline is one of the `edges`. Symbols that
/// stand in a bright sky don't make that one.
void dropOpenPatches(cv::Mat marks, const cv::Mat1b& edges) {
    const cv::Mat insides = marks & ~edges;
    const Patches patches(insides, 4), gaps(~insides, 8);
    std::vector<int> sharpness(patches.count()), length(patches.count());
    const auto judge = [&](const cv::Point& inside, const cv::Point& outside) {
        const int patch = patches.numbers(inside), gap = gaps.numbers(outside);
        if (patch == 0 || gap == 0) return;
        const cv::Rect hole = gaps.boxOf(gap);
        const bool isSymbolWithin = edges(outside) && (patches.boxOf(patch) & hole) == hole;
        if (isSymbolWithin) return;
        sharpness[patch] += edges(outside) ? 1 : -1;
        ++length[patch];
    };
    for (int y = 1; y < marks.rows; ++y) {
        for (int x = 1; x < marks.cols; ++x) {
            for (const cv::Point& before : {cv::Point(x - 1, y), cv::Point(x, y - 1)}) {
                judge(before, {x, y});
                judge({x, y}, before);
            }
        }
    }

    for (int y = 0; y < marks.rows; ++y) {
        for (int x = 0; x < marks.cols; ++x) {
            const int patch = patches.numbers(y, x);
            if (patch != 0 && (length[patch] == 0 || sharpness[patch] < 0)) {
                marks.at<unsigned char>(y, x) = 0;
            }
        }
    }
}

/// The first and the last of `count` lines that lie inside the margins.
template <typename IsBright>
std::pair<int, int> findInside(int count, int padding, IsBright isBright) {
    const int half = count / 2;
    int first = 0;
    while (first < half && !isBright(first)) ++first;
    int last = count - 1;
    while (last > half && !isBright(last)) --last;

    // A margin that reaches the middle ends beside it.
    first = std::min(first, half - 1);
    last = std::max(last, half + 1);
    first = first > 0 ? first + padding : 0;
    last = last < count - 1 ? last - padding : count - 1;
    return {first, std::max(first, last)};
}

}  // namespace

const Color OverlayDetector::WHITE(235, 235, 235);
const Color OverlayDetector::BLACK(kBlackLevel, kBlackLevel, kBlackLevel);

bool OverlayDetector::initialize() {
    _initialized = true;
    return true;
}

void OverlayDetector::reset() {
    _colors.clear();
    _size = {};
    _frameCount = 0;
    _pixels = std::vector<Statistics>();
    _steps = std::vector<Step>();
}

bool OverlayDetector::addImage(const Image& frame) {
    if (!_initialized || _frameCount == kMostFrames || planes::isEmpty(frame)) return false;
    if (_frameCount > 0 && frame.getSize() != _size) return false;
    return checks::guarded([&] {
        if (_colors.empty()) _colors = {WHITE, BLACK};
        if (_frameCount == 0) {
            startRun(frame);
        } else {
            continueRun(frame);
        }
        addSteps(frame);
        addStrokes(frame);
        ++_frameCount;
        return true;
    });
}

void OverlayDetector::startRun(const Image& frame) {
    _size = frame.getSize();
    _pixels.reserve(std::size_t{_size.getWidth()} * _size.getHeight());
    double sum = 0;
    for (unsigned int y = 0; y < _size.getHeight(); ++y) {
        for (unsigned int x = 0; x < _size.getWidth(); ++x) {
            const unsigned char grey = greyAt(frame, x, y);
            _pixels.push_back({grey, 0, 0, grey, 0});
            sum += grey;
        }
    }
    _brightnessOffset = static_cast<int>((sum / _pixels.size() - 150) * 0.6 + 0.5);
}

void OverlayDetector::continueRun(const Image& frame) {
    auto pixel = _pixels.begin();
    for (unsigned int y = 0; y < _size.getHeight(); ++y) {
        for (unsigned int x = 0; x < _size.getWidth(); ++x, ++pixel) {
            const unsigned char grey = greyAt(frame, x, y);
            const int change = std::abs(pixel->sum / static_cast<int>(_frameCount) - grey);
            if ((change <= kSteady || change >= kFlipped) && isOverlayColor(colorAt(frame, x, y))) {
                ++pixel->hits;
            }
            pixel->sum += grey;
            pixel->change += change;
            pixel->maximum = std::max(pixel->maximum, grey);
        }
    }
}

void OverlayDetector::addSteps(const Image& frame) {
    const cv::Mat1f brightness = brightnessOf(frame);
    _steps.resize(brightness.total());
    for (int y = 0; y + 1 < brightness.rows; ++y) {
        for (int x = 0; x + 1 < brightness.cols; ++x) {
            const float right = brightness(y, x + 1) - brightness(y, x);
            const float down = brightness(y + 1, x) - brightness(y, x);
            Step& step = _steps[std::size_t(y) * brightness.cols + x];
            step.x += right;
            step.y += down;
            step.square += right * right + down * down;
        }
    }
}

void OverlayDetector::addStrokes(const Image& frame) {
    Image converted;
    if (!frame.convert(converted, Image::BGR24)) throw std::bad_alloc();
    const cv::Mat3b colours = planes::view(converted);
    const int wider = strokeWidthIn(_size) + 1;
    const cv::Mat1b square = cv::Mat::ones(wider, wider, CV_8U);
    cv::Mat1b strokes(colours.size(), 0);
    for (const Color& ink : _colors) {
        const cv::Mat1b likeness = likenessTo(ink, colours);
        cv::Mat1b step;
        cv::morphologyEx(likeness, step, cv::MORPH_TOPHAT, square);
        strokes |= (step >= kStrokeStep) & (likeness >= 255 - 2 * kColorTolerance);
    }
    std::ranges::transform(_pixels, strokes, _pixels.begin(), [](Statistics pixel, int stroke) {
        pixel.strokes += stroke != 0;
        return pixel;
    });
}

bool OverlayDetector::isOverlayColor(const Color& color) const {
    const auto isNear = [&](int seen, int sought) {
        return seen >= sought + std::min(_brightnessOffset, 0) - kColorTolerance &&
               seen <= sought + std::max(_brightnessOffset, 0) + kColorTolerance;
    };
    return std::ranges::any_of(_colors, [&](const Color& overlay) {
        return isNear(color.getRed(), overlay.getRed()) &&
               isNear(color.getGreen(), overlay.getGreen()) &&
               isNear(color.getBlue(), overlay.getBlue());
    });
}

bool OverlayDetector::detect(Mask& mask) const {
    return detect(mask, Rectangle(0, 0, _size));
}

bool OverlayDetector::detect(Mask& mask, const Rectangle& region) const {
    if (_frameCount < kFewestFrames || !Rectangle(0, 0, _size).contains(region) ||
        !mask.setSize(_size)) {
        return false;
    }
    mask.clear();
    return checks::guarded([&] {
        if (!planes::isEmpty(region.getSize())) markOverlays(mask, region);
        return mask.getImage().dilate(Size(DILATE_KERNEL_SIZE, DILATE_KERNEL_SIZE));
    });
}

void OverlayDetector::markOverlays(Mask& mask, const Rectangle& region) const {
    const int frames = _frameCount;
    const int votes = frames - 1;  // The first frame casts none.
    cv::Mat1b means(planes::toRect(region).size()), inkColoured(means.size()),
        changes(means.size());
    double change = 0;
    for (int y = region.getY(); y < region.getTop(); ++y) {
        for (int x = region.getX(); x < region.getRight(); ++x) {
            means(y - region.getY(), x - region.getX()) = pixelAt(x, y).sum / frames;
            change += pixelAt(x, y).change;
        }
    }
    change /= means.total();
    const int median = medianOf({means.begin(), means.end()});

    const int needed = static_cast<int>(votes * NEEDED_VOTES + 0.5);
    for (int y = region.getY(); y < region.getTop(); ++y) {
        for (int x = region.getX(); x < region.getRight(); ++x) {
            // In the night, on snow and in shadow, the scene has an overlay's colour as well.
            const Statistics& pixel = pixelAt(x, y);
            const int contrast = std::abs(pixel.sum / frames - median);
            const bool standsOut =
                contrast + (change - kStillness * pixel.change) / votes >= kContrast;
            inkColoured(y - region.getY(), x - region.getX()) = pixel.hits >= needed ? 255 : 0;
            changes(y - region.getY(), x - region.getX()) = pixel.change / votes;
            mask.setValue(x, y, standsOut && pixel.hits >= needed);
        }
    }
    // Other ink may be just as bright as the scene, but is told from it by its colour.
    if (std::ranges::all_of(_colors, isGrey)) {
        const cv::Rect place = planes::toRect(region);
        const cv::Mat1b lasting = lastingStepsOf(_steps, _size, _frameCount)(place);
        cv::Mat marks = planes::view(mask.getImage())(place);
        dropOpenPatches(marks, sharpEdgesOf(means) & lasting);
        marks |= faintInkOf(means, changes) & lasting & inkColoured;
    }
    markChangingText(mask, region);
}

// The strokes of changing digits come and go, but far more often than the scene's lines, and beside
// others that stay.
void OverlayDetector::markChangingText(Mask& mask, const Rectangle& region) const {
    const cv::Rect place = planes::toRect(region);
    cv::Mat1f shares(place.size());
    for (int y = 0; y < place.height; ++y) {
        for (int x = 0; x < place.width; ++x) {
            shares(y, x) = float(pixelAt(place.x + x, place.y + y).strokes) / _frameCount;
        }
    }
    // Textures have as many lines as text, but are larger.
    const int wide = kTextures * strokeWidthIn(_size) + 1;
    cv::Mat1f usual, chance;
    cv::blur(shares, usual, {wide, wide});
    cv::sqrt(usual.mul(1 - usual) / _frameCount, chance);
    const cv::Mat1f excess = (shares - usual) / (kBeyondChance * chance + 1e-6F);
    const cv::Mat1b lasting = lastingStepsOf(_steps, _size, _frameCount)(place);
    cv::Mat marks = planes::view(mask.getImage())(place);
    const cv::Mat1b steady = lasting | (shares >= NEEDED_VOTES);
    cv::Mat1b near = (shares >= kOften) & ((marks & (excess >= 1)) | (steady & (excess >= 2)));
    const int reach = 3 * strokeWidthIn(_size) + 1;
    cv::dilate(near, near, cv::Mat::ones(reach, reach, CV_8U));
    marks |= near & (shares >= kSometimes) & (excess >= 0.5);
}

// Where it has, its steps between bright and dark have moved on.
bool OverlayDetector::hasSceneMoved() const {
    Rectangle inside;
    Mask mask;
    if (!detectMarginsAndOverlays(inside, mask)) return false;
    return checks::guarded([&] {
        const cv::Mat masked = planes::view(mask.getImage());
        const cv::Rect scene = planes::toRect(inside);
        if (cv::countNonZero(masked(scene)) > kMostOverlay * scene.area()) return false;

        double moved = 0, all = 0;
        int count = 0;
        const int columns = _size.getWidth() / kCell;
        for (int i = 0; i < std::ssize(_steps); ++i) {
            const cv::Rect cells(i % columns * kCell, i / columns * kCell, 2 * kCell, 2 * kCell);
            const double height = std::sqrt(_steps[i].square / _frameCount);
            if (height < kClearStep || (cells & scene) != cells ||
                cv::countNonZero(masked(cells)) > 0) {
                continue;
            }
            ++count;
            all += height;
            if (shareKept(_steps[i], _frameCount) < kRemains) moved += height;
        }
        return count > kFewestSteps * _steps.size() && moved > all / 2;
    });
}

bool OverlayDetector::detectMargins(Rectangle& inside) const {
    if (_frameCount < kFewestFrames) return false;
    // Whether the median of a line's maxima exceeds the black level.
    const auto isBright = [&](std::size_t first, std::size_t step, std::size_t length) {
        std::size_t dark = 0;
        for (std::size_t i = 0; i < length; ++i) {
            dark += _pixels[first + i * step].maximum <= kBlackLevel;
        }
        return dark <= length / 2;
    };
    const std::size_t width = _size.getWidth();
    const std::size_t height = _size.getHeight();
    const auto [left, right] =
        findInside(width, MARGIN_PADDING, [&](int x) { return isBright(x, width, height); });
    const auto [top, bottom] =
        findInside(height, MARGIN_PADDING, [&](int y) { return isBright(y * width, 1, width); });
    inside = Rectangle(left, top, Size(right - left + 1, bottom - top + 1));
    return true;
}

bool OverlayDetector::detectMarginsAndOverlays(Rectangle& inside, Mask& mask) const {
    return detectMargins(inside) && detect(mask, inside);
}

bool OverlayDetector::detect(Mask& mask, const std::list<Image*>& frames,
                             const std::list<Color>& colors) {
    if (!_initialized) return false;
    reset();
    setOverlayColors(colors);
    return std::ranges::all_of(frames,
                               [&](const Image* frame) { return frame && addImage(*frame); }) &&
           detect(mask);
}

bool OverlayDetector::detect(Mask& mask, const std::list<Image*>& frames) {
    return detect(mask, frames, {});
}

}  // namespace quarnel::vision
