#include "core/src/vision/objects/rigid/Outline.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <opencv2/imgproc.hpp>
#include <vector>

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
/// How many times as common a colour of the ground may be in the box, which shows another piece.
constexpr float kPatchy = 3;
/// The share of a box that an object fills. If less stands out, its colours do not tell it.
constexpr float kLeastObject = 0.1F;
/// In pixels from the box: its edge is blurred.
constexpr double kBlur = 1;

/// Some of the colours.
std::vector<Colour> sampled(const std::vector<Colour>& colours) {
    const std::size_t stride = colours.size() / kMostColours + 1;
    std::vector<Colour> sample;
    for (std::size_t i = 0; i < colours.size(); i += stride) sample.push_back(colours[i]);
    return sample;
}

/// The share of `colours` that is like that one.
float shareOf(const Colour& colour, const std::vector<Colour>& colours) {
    float sum = 0;
    for (const Colour& other : colours) {
        sum += std::max(0.0F, 1 - squared(other - colour) / kAlike);
    }
    return sum / colours.size() + kRare;
}

}  // namespace

void outline(View& shown, const Box& box) {
    const Rectangle& area = shown.area();
    const Box blurred = box.grown(kBlur);
    const auto forEach = [&](const auto& visit) {
        for (int y = area.getY(); y < area.getTop(); ++y) {
            for (int x = area.getX(); x < area.getRight(); ++x) visit(x, y, shown.pixel(x, y));
        }
    };
    std::vector<Colour> inside, around;
    forEach([&](int x, int y, Colour& colour) {
        // Until it can be told, the pixels around the middle belong to the object.
        colour[3] = kSurest * box.likelihood(x + 0.5, y + 0.5);
        if (box.contains(x + 0.5, y + 0.5)) {
            inside.push_back(colour);
        } else if (!blurred.contains(x + 0.5, y + 0.5)) {
            around.push_back(colour);
        }
    });
    if (inside.empty() || around.empty()) return;
    inside = sampled(inside);
    around = sampled(around);

    // Most of what is around the box is ground, and as common in the box as that fills it.
    std::vector<float> ratios;
    for (const Colour& colour : around) {
        ratios.push_back(shareOf(colour, inside) / shareOf(colour, around));
    }
    const auto middle = ratios.begin() + ratios.size() / 2;
    std::ranges::nth_element(ratios, middle);
    const float ground = std::min(kMostGround, *middle);

    cv::Mat1b likely(area.getHeight(), area.getWidth());
    View told(area);
    float found = 0;
    double count = 0;
    forEach([&](int x, int y, const Colour& colour) {
        const float outside = shareOf(colour, around);
        const float own =
            std::max(0.0F, shareOf(colour, inside) - kPatchy * ground * outside) / (1 - ground);
        const float guess = colour[3];
        told.pixel(x, y)[3] = guess * own / (guess * own + (1 - guess) * outside);
        likely(y - area.getY(), x - area.getX()) = own > outside;
        if (!box.contains(x + 0.5, y + 0.5)) return;
        found += told.pixel(x, y)[3];
        ++count;
    });
    const float trust = std::min(1.0, found / (kLeastObject * count));

    cv::Mat1i parts;
    const int partCount = cv::connectedComponents(likely, parts, 4, CV_32S);
    std::vector<float> sizes(partCount);
    std::vector<bool> reachesOut(partCount);
    const auto partAt = [&](int x, int y) { return parts(y - area.getY(), x - area.getX()); };
    forEach([&](int x, int y, const Colour&) {
        const int part = partAt(x, y);
        if (part == 0) return;
        sizes[part] += box.likelihood(x + 0.5, y + 0.5);
        if (!blurred.contains(x + 0.5, y + 0.5)) reachesOut[part] = true;
    });
    const auto object = std::ranges::max_element(sizes) - sizes.begin();
    forEach([&](int x, int y, Colour& colour) {
        const int part = partAt(x, y);
        const bool isOther = part != object && reachesOut[part];
        colour[3] = std::lerp(colour[3], isOther ? 0 : told.pixel(x, y)[3], trust);
    });
}

}  // namespace quarnel::vision::objects
