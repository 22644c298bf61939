#include "core/src/vision/objects/rigid/Outline.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <opencv2/imgproc.hpp>
#include <optional>
#include <vector>

#include "core/src/image/PlaneViews.h"

namespace quarnel::vision::objects {
namespace {

/// Squared grey levels, below which colours are alike.
constexpr float kAlike = 150;
/// How many colours tell what is common.
constexpr std::size_t kMostColours = 300;
/// The share of pixels that is as good as none.
constexpr float kRare = 0.002F;
/// The share of the ground in a box, at the most.
constexpr float kMostGround = 0.9F;
/// How surely what is in the middle belongs to the object, whatever its colour.
constexpr float kSurest = 0.9F;
/// The ground in the box is another piece than that around it: it may show a colour that many times
/// as often.
constexpr float kPatchy = 3;
/// The share of a box that an object fills. If less stands out, its colours do not tell it.
constexpr float kLeastObject = 0.1F;
/// How much of a side of the box the end of an object covers that goes on beyond it.
constexpr float kLeastEnd = 0.08F;
/// How much of the object may lie beyond each side, as a share of the box.
constexpr double kMostCutOff = 0.14;
/// In pixels: the ground that is looked at beyond that.
constexpr int kBeyond = 6;
/// In pixels from the box: its edge is blurred.
constexpr double kBlur = 1;

template <typename Visit>
void forEachPixel(const Rectangle& area, const Visit& visit) {
    for (int y = area.getY(); y < area.getTop(); ++y) {
        for (int x = area.getX(); x < area.getRight(); ++x) visit(x, y);
    }
}

bool isIn(const Box& box, int x, int y) {
    return box.contains(x + 0.5, y + 0.5);
}

/// The colours in a box and around it, which tell the object from the ground.
class Colours {
public:
    Colours(const std::vector<Colour>& inside, const std::vector<Colour>& around)
        : _inside(sampled(inside)), _around(sampled(around)) {
        // Most of what is around the box is ground, and as common in the box as that fills it.
        std::vector<float> ratios;
        for (const Colour& colour : _around) {
            ratios.push_back(shareOf(colour, _inside) / shareOf(colour, _around));
        }
        const auto middle = ratios.begin() + ratios.size() / 2;
        std::ranges::nth_element(ratios, middle);
        _ground = std::min(kMostGround, *middle);
    }

    /// How surely a pixel belongs to the object, where its place alone says `guess`.
    float likelihood(const Colour& colour, float guess) const {
        const float outside = shareOf(colour, _around);
        const float left = shareOf(colour, _inside) - kPatchy * _ground * outside;
        const float own = std::max(0.0F, left) / (1 - _ground);
        return guess * own / (guess * own + (1 - guess) * outside);
    }

private:
    static std::vector<Colour> sampled(const std::vector<Colour>& colours) {
        const std::size_t stride = colours.size() / kMostColours + 1;
        std::vector<Colour> sample;
        for (std::size_t i = 0; i < colours.size(); i += stride) sample.push_back(colours[i]);
        return sample;
    }

    /// The share of `colours` that is like that one.
    static float shareOf(const Colour& colour, const std::vector<Colour>& colours) {
        float sum = 0;
        for (const Colour& other : colours) {
            sum += std::max(0.0F, 1 - squared(other - colour) / kAlike);
        }
        return sum / colours.size() + kRare;
    }

    std::vector<Colour> _inside, _around;
    float _ground;  ///< Its share of the box.
};

/// Numbers the parts that stand out, from 1. An edge ends a part, or the next vehicle would hang
/// together with the object by the shadow between the two.
cv::Mat1i partsOf(const View& shown, const cv::Mat1b& standsOut) {
    const Point<int> corner = shown.area().getPoint();
    const auto colourAt = [&](const cv::Point& place) {
        return shown.pixel(corner.getX() + place.x, corner.getY() + place.y);
    };
    cv::Mat1i parts(standsOut.size(), 0);
    const cv::Rect area({}, parts.size());
    int part = 0;
    std::vector<cv::Point> open;
    for (int i = 0; i < area.area(); ++i) {
        const cv::Point first(i % area.width, i / area.width);
        if (!standsOut(first) || parts(first) != 0) continue;
        parts(first) = ++part;
        open.push_back(first);
        while (!open.empty()) {
            const cv::Point place = open.back();
            open.pop_back();
            for (const cv::Point& way : {cv::Point(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
                const cv::Point next = place + way;
                if (!area.contains(next) || !standsOut(next) || parts(next) != 0 ||
                    squared(colourAt(next) - colourAt(place)) > kAlike) {
                    continue;
                }
                parts(next) = part;
                open.push_back(next);
            }
        }
    }
    return parts;
}

/// Takes from the object what reaches into its box from outside and is set off from it, such as
/// the next vehicle. `told` has what the colours say, `shown` what the places do.
void leaveOutOthers(const View& shown, const Box& box, View& told) {
    const Rectangle& area = shown.area();
    cv::Mat1b standsOut(area.getHeight(), area.getWidth());
    forEachPixel(area, [&](int x, int y) {
        standsOut(y - area.getY(), x - area.getX()) = told.pixel(x, y)[3] > shown.pixel(x, y)[3];
    });
    const cv::Mat1i parts = partsOf(shown, standsOut);
    const int partCount = 1 + *std::max_element(parts.begin(), parts.end());
    const auto partAt = [&](int x, int y) { return parts(y - area.getY(), x - area.getX()); };

    std::vector<float> sizes(partCount);
    std::vector<bool> reachesOut(partCount);
    const Box blurred = box.grown(kBlur);
    forEachPixel(area, [&](int x, int y) {
        const int part = partAt(x, y);
        if (part == 0) return;
        sizes[part] += shown.pixel(x, y)[3];
        if (!isIn(blurred, x, y)) reachesOut[part] = true;
    });
    const auto object = std::ranges::max_element(sizes) - sizes.begin();
    forEachPixel(area, [&](int x, int y) {
        const int part = partAt(x, y);
        if (part != object && reachesOut[part]) told.pixel(x, y)[3] = 0;
    });
}

/// In pixels: how far the object goes on that way from a side of its box. Nothing if that is out of
/// sight, or if it goes on so far that it is something else.
std::optional<int> reachBeyond(const cv::Mat1b& object, cv::Rect side, const cv::Point& way,
                               const cv::Size& most) {
    for (int reach = 0; reach <= most.width * std::abs(way.x) + most.height * std::abs(way.y);
         ++reach) {
        side += way;
        const cv::Rect seen = side & cv::Rect({}, object.size());
        if (seen.empty()) return std::nullopt;
        if (cv::countNonZero(object(seen)) < kLeastEnd * seen.area()) return reach;
    }
    return std::nullopt;
}

/// What goes on at one end only is rather something beside the object.
int cutOff(const std::optional<int>& first, const std::optional<int>& last) {
    return first && last ? std::min(*first, *last) : first.value_or(last.value_or(0));
}

}  // namespace

Rectangle completed(const Image& frame, const Rectangle& region, int shrinkage) {
    const Size size(region.getWidth() / shrinkage, region.getHeight() / shrinkage);
    const Rectangle box(region.getX() / shrinkage, region.getY() / shrinkage, size);
    const cv::Size most(toPixel(kMostCutOff * size.getWidth()),
                        toPixel(kMostCutOff * size.getHeight()));
    Rectangle area = box;
    area.grow(std::max(most.width, most.height) + kBeyond);
    const View shown = View::of(frame, area, shrinkage, toneFor(frame, region, shrinkage));
    area = shown.area();

    const cv::Rect inBox = planes::toRect(box) - cv::Point(area.getX(), area.getY());
    const cv::Rect near(inBox.tl() - cv::Point(most) - cv::Point(1, 1),
                        inBox.br() + cv::Point(most) + cv::Point(1, 1));
    std::vector<Colour> inside, around;
    forEachPixel(area, [&](int x, int y) {
        const cv::Point place(x - area.getX(), y - area.getY());
        if (inBox.contains(place)) {
            inside.push_back(shown.pixel(x, y));
        } else if (!near.contains(place)) {
            around.push_back(shown.pixel(x, y));
        }
    });
    if (inside.empty() || around.empty()) return region;
    const Colours colours(inside, around);
    cv::Mat1b object(area.getHeight(), area.getWidth());
    forEachPixel(area, [&](int x, int y) {
        object(y - area.getY(), x - area.getX()) =
            colours.likelihood(shown.pixel(x, y), /*guess=*/0.5F) > 0.5F;
    });

    const cv::Rect left(inBox.x, inBox.y, 1, inBox.height);
    const cv::Rect top(inBox.x, inBox.y, inBox.width, 1);
    const int across =
        cutOff(reachBeyond(object, left, {-1, 0}, most),
               reachBeyond(object, left + cv::Point(inBox.width - 1, 0), {1, 0}, most));
    const int down =
        cutOff(reachBeyond(object, top, {0, -1}, most),
               reachBeyond(object, top + cv::Point(0, inBox.height - 1), {0, 1}, most));
    if (std::max(across, down) <= kBlur) return region;
    return {region.getX() - across * shrinkage, region.getY() - down * shrinkage,
            Size(region.getWidth() + 2 * across * shrinkage,
                 region.getHeight() + 2 * down * shrinkage)};
}

void outline(View& shown, const Box& box) {
    const Rectangle& area = shown.area();
    const Box blurred = box.grown(kBlur);
    std::vector<Colour> inside, around;
    forEachPixel(area, [&](int x, int y) {
        Colour& colour = shown.pixel(x, y);
        // Until it can be told, the pixels around the middle belong to the object.
        colour[3] = kSurest * box.likelihood(x + 0.5, y + 0.5);
        if (isIn(box, x, y)) {
            inside.push_back(colour);
        } else if (!isIn(blurred, x, y)) {
            around.push_back(colour);
        }
    });
    if (inside.empty() || around.empty()) return;

    const Colours colours(inside, around);
    View told(area);
    float found = 0;
    forEachPixel(area, [&](int x, int y) {
        const Colour& colour = shown.pixel(x, y);
        told.pixel(x, y)[3] = colours.likelihood(colour, colour[3]);
        if (isIn(box, x, y)) found += told.pixel(x, y)[3];
    });
    const float trust = std::min(1.0F, found / (kLeastObject * inside.size()));
    leaveOutOthers(shown, box, told);
    forEachPixel(area, [&](int x, int y) {
        float& likelihood = shown.pixel(x, y)[3];
        likelihood = std::lerp(likelihood, told.pixel(x, y)[3], trust);
    });
}

}  // namespace quarnel::vision::objects
