#include "libs/imagecore/registration/FirstViews.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <cstdint>

namespace imagecore {
namespace {

using Motion = Eigen::Matrix2d;
using Greys = Eigen::VectorXf;

constexpr int kLeastWindow = 3;
/// Smaller windows tell too little of how the picture deforms: their views take in more around
/// them.
constexpr int kLeastHalf = 5;
/// Views of larger ones would take much memory.
constexpr int kMostWindow = 64;
/// How much farther a view reaches than the window, which so finds its pixels however it turns.
constexpr double kRoom = 1.5;
/// A picture that has grown or shrunk by more shows other details.
constexpr double kMostGrowth = 1.25;
/// In pixels, at the window's edge: what has turned or grown by less is told from the slopes.
constexpr double kMostStrain = 0.3;
/// In squared grey levels: what a window's deformation must explain to be believed.
constexpr double kNoise = 50;
/// In pixels, from where a point was found.
constexpr double kReach = 2;
/// The part of a window's contrast that its first view must explain.
constexpr double kLeastLikeness = 0.25;
constexpr double kLeastContrast = 0.1;
/// For so many frames a point may look otherwise, as when something passes, before it is seen anew.
constexpr int kPatience = 5;
constexpr int kRounds = 5;
constexpr double kLeastStep = 0.01;

/// How a square of pixels between those of a picture mixes its neighbours.
struct Mixture {
    explicit Mixture(const tnl_vector_2& place)
        : x(static_cast<int>(place.x())), y(static_cast<int>(place.y())) {
        const auto across = static_cast<float>(place.x() - x);
        const auto down = static_cast<float>(place.y() - y);
        weights[0] = (1 - across) * (1 - down);
        weights[1] = across * (1 - down);
        weights[2] = (1 - across) * down;
        weights[3] = across * down;
    }
    float at(const std::uint8_t* above, const std::uint8_t* below) const {
        return weights[0] * above[0] + weights[1] * above[1] + weights[2] * below[0] +
               weights[3] * below[1];
    }

    int x, y;
    float weights[4];
};

}  // namespace

/// The surroundings of one point, as they were at first and as they must look by now.
class FirstView {
public:
    /// Null where the view would not lie inside the picture.
    static std::shared_ptr<FirstView> make(const tic_grey_image& image, const tnl_vector_2& point,
                                           int window) {
        if (window < kLeastWindow || window > kMostWindow) return nullptr;
        auto view = std::make_shared<FirstView>();
        view->_half = std::max(window / 2, kLeastHalf);
        const int reach = view->reach(), side = 2 * reach + 2;
        const double left = std::floor(point.x()) - reach, top = std::floor(point.y()) - reach;
        if (!(left >= 0 && top >= 0 && left + side <= image.width() &&
              top + side <= image.height())) {
            return nullptr;
        }
        const tic_grey_image surroundings =
            image.view(tic_rectangle<int>::from_size(int(left), int(top), side, side));
        view->_pixels = surroundings.clone();
        view->_middle = {point.x() - left, point.y() - top};
        return view;
    }

    /// Moves `point` to where the picture shows the view, if it does. False once another should
    /// take its place.
    bool correct(const tic_grey_image& image, tnl_vector_2& point) {
        if (_greys.size() == 0) render();
        _misses = seek(image, point) ? 0 : _misses + 1;
        return _misses < kPatience && _covers;
    }

private:
    /// What makes up the change of a window: its shift, its deformation, contrast and brightness.
    static constexpr int kParts = 8;
    using Parts = Eigen::Matrix<float, kParts, 1>;

    int side() const { return 2 * _half + 1; }
    int reach() const { return static_cast<int>(std::ceil(kRoom * (_half + 1))) + 1; }

    /// Turns the first view as the picture has turned.
    void render() {
        const int margined = side() + 2;
        const Motion back = _motion.inverse();
        std::vector<float> greys;
        greys.reserve(static_cast<std::size_t>(margined) * margined);
        for (int v = -_half - 1; v <= _half + 1; ++v) {
            tnl_vector_2 place = _middle + back * tnl_vector_2(-_half - 1, v);
            for (int u = 0; u < margined; ++u, place += back.col(0)) {
                const Mixture mixture(place);
                greys.push_back(mixture.at(_pixels.row(mixture.y) + mixture.x,
                                           _pixels.row(mixture.y + 1) + mixture.x));
            }
        }
        _greys.resize(side() * side());
        _changes.resize(side() * side(), kParts);
        for (int v = -_half, i = 0; v <= _half; ++v) {
            const float* grey = &greys[static_cast<std::size_t>(v + _half + 1) * margined + 1];
            for (int u = -_half; u <= _half; ++u, ++i, ++grey) {
                const float across = (grey[1] - grey[-1]) / 2;
                const float down = (grey[margined] - grey[-margined]) / 2;
                _greys[i] = *grey;
                _changes.row(i) << across, down, across * u, across * v, down * u, down * v, 0, 1;
            }
        }
        _changes.col(6) = _greys.array() - _greys.mean();
        Eigen::Matrix<double, kParts, kParts> products =
            (_changes.transpose() * _changes).cast<double>();
        products.diagonal().array() += 1e-3;  // where nothing is seen, nothing changes
        const double strain = kMostStrain / _half;
        products.diagonal().segment<4>(2).array() += kNoise / (strain * strain);
        _solution = products.inverse().cast<float>();
    }

    /// By how much the picture around `point` is brighter than the view. False if it ends there.
    bool compare(const tic_grey_image& image, const tnl_vector_2& point, Greys& differences) const {
        const tnl_vector_2 corner = point - tnl_vector_2(_half, _half);
        if (!(corner.x() >= 0 && corner.y() >= 0 && corner.x() + side() < image.width() &&
              corner.y() + side() < image.height())) {
            return false;
        }
        const Mixture mixture(corner);
        differences.resize(_greys.size());
        for (int v = 0, i = 0; v < side(); ++v) {
            const std::uint8_t* above = image.row(mixture.y + v) + mixture.x;
            const std::uint8_t* below = image.row(mixture.y + v + 1) + mixture.x;
            for (int u = 0; u < side(); ++u, ++i) {
                differences[i] = mixture.at(above + u, below + u) - _greys[i];
            }
        }
        return true;
    }

    bool seek(const tic_grey_image& image, tnl_vector_2& point) {
        tnl_vector_2 place = point;
        Greys differences;
        Parts change;
        double contrast = 1;
        for (int round = 0; round < kRounds; ++round) {
            if (!compare(image, place, differences)) return false;
            const Parts products = _changes.transpose() * differences;
            change = _solution * products;
            contrast = 1 + change[6];
            if (!(contrast > kLeastContrast)) return false;
            const tnl_vector_2 step(change[0] / contrast, change[1] / contrast);
            place -= step;
            if (!((place - point).norm() < kReach)) return false;
            if (step.norm() < kLeastStep) break;
        }
        const float unexplained = (differences - _changes * change).squaredNorm();
        const Greys seen = differences + _greys;
        const float all = (seen.array() - seen.mean()).matrix().squaredNorm();
        if (!(unexplained < (1 - kLeastLikeness) * all)) return false;
        point = place;
        Motion deformation;
        deformation << change[2], change[3], change[4], change[5];
        deform(deformation / contrast);
        return true;
    }

    void deform(const Motion& change) {
        if (change.norm() * _half < kMostStrain) return;
        const Motion motion = _motion - change * _motion;
        const auto growths = motion.jacobiSvd().singularValues();
        const Motion back = motion.inverse();
        _covers = growths[0] < kMostGrowth && growths[1] > 1 / kMostGrowth &&
                  back.cwiseAbs().rowwise().sum().maxCoeff() * (_half + 1) < reach() - 1;
        if (!_covers) return;
        _motion = motion;
        render();
    }

    int _half = 0;           ///< Of the window, without its middle.
    tic_grey_image _pixels;  ///< Of the first view.
    tnl_vector_2 _middle;    ///< The point's place in it.
    /// How offsets from the point have turned, grown and slanted since.
    Motion _motion = Motion::Identity();
    bool _covers = true;  ///< Whether the view has all that the window shows.
    int _misses = 0;      ///< In a row.

    Greys _greys;  ///< What the window must show by now.
    Eigen::Matrix<float, Eigen::Dynamic, kParts> _changes;
    Eigen::Matrix<float, kParts, kParts> _solution;
};

FirstViews::FirstViews() = default;
FirstViews::~FirstViews() = default;

void FirstViews::clear() {
    _before.clear();
    _now.clear();
}

void FirstViews::advance() {
    _before = std::move(_now);
    _now.clear();
}

FirstViews::Key FirstViews::keyOf(const tnl_vector_2& point, int window) {
    return {static_cast<float>(point.x()), static_cast<float>(point.y()), window};
}

void FirstViews::correct(const tic_grey_image& from, const tic_grey_image& to, int window,
                         const std::vector<tnl_vector_2>& starts, const std::vector<bool>& found,
                         std::vector<tnl_vector_2>& ends) {
    for (std::size_t i = 0; i < starts.size(); ++i) {
        if (!found[i] || !starts[i].allFinite()) continue;
        const auto known = _before.find(keyOf(starts[i], window));
        std::shared_ptr<FirstView> view;
        if (known == _before.end()) {
            view = FirstView::make(from, starts[i], window);
        } else if (known->second->correct(to, ends[i])) {
            view = known->second;
        } else {
            view = FirstView::make(to, ends[i], window);
        }
        if (view) _now.insert_or_assign(keyOf(ends[i], window), std::move(view));
    }
}

}  // namespace imagecore
