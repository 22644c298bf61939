#include "capture/detection/learned/RegionGrowth.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace Blob {
namespace {

/// Noise alone can weaken the boundary while the region is still inside a large, even marker. An
/// edge within this many grey levels of the region's extreme counts only if no other follows.
constexpr int kNoiseDepth = 4;

cv::Point Middle(const cv::Mat1b& image) {
    return {image.cols / 2, image.rows / 2};
}

/// Left, right, below, above; as far as they exist.
template <class Visit>
void ForEachNeighbour(const cv::Mat1b& image, cv::Point pixel, Visit visit) {
    if (pixel.x > 0) visit(cv::Point(pixel.x - 1, pixel.y));
    if (pixel.x + 1 < image.cols) visit(cv::Point(pixel.x + 1, pixel.y));
    if (pixel.y + 1 < image.rows) visit(cv::Point(pixel.x, pixel.y + 1));
    if (pixel.y > 0) visit(cv::Point(pixel.x, pixel.y - 1));
}

/// |gx| + |gy| of the 3 x 3 Sobel operator with a replicated border. The growth meets only a small
/// part of its image, so this is cheaper than filtering all of it.
int GradientAt(const cv::Mat1b& image, cv::Point pixel) {
    const std::uint8_t* above = image[std::max(pixel.y - 1, 0)];
    const std::uint8_t* level = image[pixel.y];
    const std::uint8_t* below = image[std::min(pixel.y + 1, image.rows - 1)];
    const int left = std::max(pixel.x - 1, 0);
    const int right = std::min(pixel.x + 1, image.cols - 1);
    const auto column = [&](int x) { return above[x] + 2 * level[x] + below[x]; };
    const auto row = [&](const std::uint8_t* p) { return p[left] + 2 * p[pixel.x] + p[right]; };
    return std::abs(column(right) - column(left)) + std::abs(row(below) - row(above));
}

/// The pixels around a growing region, in one first-in-first-out queue for each grey level.
class Frontier {
public:
    Frontier(const cv::Mat1b& image, bool isBlack) : m_Image(image), m_Invert(isBlack ? 0 : 255) {
        m_Entries.reserve(16 * static_cast<std::size_t>(image.cols));
    }

    bool IsEmpty() const { return m_Size == 0; }
    std::size_t QueuedSoFar() const { return m_Entries.size(); }

    /// More negative for a stronger boundary.
    int EdgeScore() const { return IsEmpty() ? 0 : static_cast<int>(-10 * m_GradientSum / m_Size); }

    void Push(cv::Point pixel) {
        const int index = static_cast<int>(m_Entries.size());
        const int rank = m_Image(pixel) ^ m_Invert;
        Queue& queue = m_Queues[rank];
        m_Entries.push_back({pixel, GradientAt(m_Image, pixel), kNone});
        (queue.first == kNone ? queue.first : m_Entries[queue.last].next) = index;
        queue.last = index;
        m_BestRank = std::min(m_BestRank, rank);
        m_GradientSum += m_Entries.back().gradient;
        ++m_Size;
    }

    cv::Point Pop() {
        while (m_Queues[m_BestRank].first == kNone) ++m_BestRank;
        const Entry& entry = m_Entries[m_Queues[m_BestRank].first];
        m_Queues[m_BestRank].first = entry.next;
        m_GradientSum -= entry.gradient;
        --m_Size;
        return entry.pixel;
    }

    /// The first `count` pixels that were ever queued.
    cv::Mat1b MaskOfFirst(std::size_t count) const {
        cv::Mat1b mask(m_Image.size(), 0);
        for (const Entry& entry : std::span(m_Entries).first(count)) mask(entry.pixel) = 255;
        return mask;
    }

private:
    static constexpr int kNone = -1;

    struct Entry {
        cv::Point pixel;
        int gradient;
        int next;
    };
    struct Queue {
        int first = kNone;
        int last = kNone;
    };

    const cv::Mat1b& m_Image;
    int m_Invert;
    std::vector<Entry> m_Entries;
    std::array<Queue, 256> m_Queues;
    int m_BestRank = 255;
    std::int64_t m_Size = 0;
    std::int64_t m_GradientSum = 0;
};

/// The state after one pixel joined the region.
struct GrowthStep {
    int value;
    int edgeScore;
    std::size_t queuedSoFar;
};

/// The grey level at the lowest point of a parabola through the scores of every other step.
std::optional<double> FitScoreMinimum(std::span<const GrowthStep> steps) {
    // Levels are counted from the first, which keeps the normal equations well conditioned.
    const int origin = steps.front().value;
    cv::Matx33d normal;
    cv::Vec3d moments;
    for (std::size_t k = 0; k < steps.size(); k += 2) {
        const double level = steps[k].value - origin;
        const cv::Vec3d row(level * level, level, 1);
        normal += row * row.t();
        moments += row * steps[k].edgeScore;
    }
    cv::Vec3d parabola;
    if (!cv::solve(normal, moments, parabola, cv::DECOMP_LU) || parabola[0] <= 0) return {};
    return origin - parabola[1] / (2 * parabola[0]);
}

/// The grey level of the strongest boundary among the steps that follow the first.
int RefineRegionThreshold(std::span<const GrowthStep> steps) {
    constexpr double kLargestCorrection = 15;
    const int start = steps.front().value;
    steps = steps.subspan(1);
    const int strongest = std::ranges::min(steps, {}, &GrowthStep::edgeScore).value;
    const std::optional<double> vertex = FitScoreMinimum(steps);
    const bool trusted = vertex && *vertex >= start && *vertex <= steps.back().value &&
                         std::abs(*vertex - strongest) <= kLargestCorrection;
    return trusted ? static_cast<int>(std::floor(*vertex + 0.5)) : strongest;
}

cv::Mat1b FloodFillRegion(const cv::Mat1b& image, bool isBlack, int threshold) {
    cv::Mat1b mask(image.size(), 0);
    std::vector<cv::Point> pending{Middle(image)};
    while (!pending.empty()) {
        const cv::Point current = pending.back();
        pending.pop_back();
        ForEachNeighbour(image, current, [&](cv::Point pixel) {
            if (!mask(pixel) && (isBlack ? image(pixel) < threshold : image(pixel) > threshold)) {
                mask(pixel) = 255;
                pending.push_back(pixel);
            }
        });
    }
    return mask;
}

}  // namespace

GrownRegion GrowRegion(const cv::Mat1b& blurred, bool isBlack) {
    // The boundary is judged at checkpoints, one image width of steps apart.
    const std::size_t interval = blurred.cols;
    std::vector<GrowthStep> steps;
    steps.reserve(8 * interval);
    cv::Mat1b reached(blurred.size(), 0);
    Frontier frontier(blurred, isBlack);
    cv::Point current = Middle(blurred);
    frontier.Push(current);
    int extreme = blurred(current);
    std::optional<GrownRegion> edge;

    for (std::size_t i = 0; !frontier.IsEmpty(); ++i) {
        ForEachNeighbour(blurred, current, [&](cv::Point pixel) {
            if (!std::exchange(reached(pixel), 255)) frontier.Push(pixel);
        });
        current = frontier.Pop();
        reached(current) = 255;
        const int score = frontier.EdgeScore();
        steps.push_back({blurred(current), score, frontier.QueuedSoFar()});

        extreme =
            isBlack ? std::min(extreme, steps.back().value) : std::max(extreme, steps.back().value);

        if (i >= 3 * interval && i % interval == 0 && steps[i - interval].edgeScore < score) {
            const int threshold = RefineRegionThreshold(std::span(steps).last(2 * interval + 1));
            const bool isNoise = std::abs(threshold - extreme) <= kNoiseDepth;
            if (!edge || !isNoise) edge = {.threshold = threshold, .edgeScore = 1.0 * score};
            if (!isNoise) break;
        }
    }
    if (edge) {
        edge->mask = FloodFillRegion(blurred, isBlack, edge->threshold);
        return *edge;
    }

    // No edge: what had been reached at the last checkpoint but one.
    const std::size_t checkpoints = (steps.size() - 1) / interval;
    if (checkpoints < 2) return {cv::Mat1b(blurred.size(), 255)};
    return {frontier.MaskOfFirst(steps[(checkpoints - 1) * interval].queuedSoFar)};
}

}  // namespace Blob
