#include "core/src/vision/stabilization/GroundMemory.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "core/src/vision/stabilization/Halving.h"

namespace quarnel::vision::stabilization {
namespace {

/// Pictures are fitted onto one that is so many frames older, up to twice as many, or fewer where
/// the view has moved on by this share of its width.
constexpr int kFramesApart = 6;
constexpr double kLongestWay = 0.2;
/// In grey levels: by how much a pixel of the ground may differ from what it was.
constexpr float kNoise = 0.6F;
/// In pixels of the halved picture: so far off may the ground be drawn. That shows in its detail.
constexpr float kMissedPlace = 0.15F;
/// In grey levels: by no more may that change a pixel, or the edges of vivid things would be
/// everywhere alike.
constexpr float kMostMissed = 1.2F;
constexpr std::size_t kPaths = 4;
constexpr std::size_t kComparedPaths = 3;
/// In pixels of the halved picture: paths that end no farther apart are one.
constexpr double kSamePlace = 0.2;
constexpr double kMemory = 0.7;
constexpr int kRounds = 2;
/// Every other row tells as much.
constexpr int kRowStep = 2;
constexpr int kPatch = 5;
/// In grey levels: what is as dark and as even is the black around a picture. It stays where it is,
/// whatever the camera does.
constexpr float kBlack = 20;
constexpr float kFlat = 2;
/// Less of what the picture shows tells nothing.
constexpr double kLeastOverlap = 0.2;
/// A motion that suits so large a share, and so many times what any other does, is the camera's.
constexpr double kLeastClearShare = 0.1;
constexpr double kClearLead = 2;
/// Marks pixels that are hidden or outside. A blend with it is darker than black, too.
constexpr float kHidden = -1e6F;

double distance(const cv::Matx33d& a, const cv::Matx33d& b, const cv::Size& size) {
    double most = 0;
    for (const double share : {0.2, 0.8}) {
        const cv::Vec3d way = (a - b) * cv::Vec3d(share * size.width, share * size.height, 1);
        most = std::max(most, std::hypot(way[0], way[1]));
    }
    return most;
}

bool isShown(float value) {
    return value > -1000;
}

/// 1 for a pixel that is as it was, and about 0 for one that differs by more than noise.
float likeness(float difference, float strictness) {
    const float part = 1 / (1 + difference * difference * strictness);
    return part * part * part * part;
}

}  // namespace

void GroundMemory::push(const cv::Mat& picture, const cv::Mat& mask) {
    renewAnchors();
    picture.convertTo(_placed, CV_32F);
    cv::resize(_placed, _current, (picture.size() + cv::Size(1, 1)) / 2, 0, 0, cv::INTER_AREA);
    cv::GaussianBlur(_current, _current, {3, 3}, 0);
    cv::dilate(_current, _placed, {});
    cv::erode(_current, _darkest, {});
    _current.setTo(kHidden, (_placed < kBlack) & (_placed - _darkest < kFlat));
    if (mask.size() == _current.size()) _current.setTo(kHidden, mask < 128);
}

void GroundMemory::renewAnchors() {
    if (_current.empty()) return;
    const bool isFirst = _paths.empty();
    ++_young.age;
    if (!isFirst && _young.age < kFramesApart &&
        distance(_paths.front().toYoung, cv::Matx33d::eye(), _current.size()) <
            kLongestWay * _current.cols) {
        return;
    }
    std::swap(_old, _young);
    _young.age = 0;
    _current.copyTo(_young.picture);
    cv::Sobel(_current, _young.across, CV_32F, 1, 0, 3, 1.0 / 8);
    cv::Sobel(_current, _young.down, CV_32F, 0, 1, 3, 1.0 / 8);
    for (cv::Mat1f* slope : {&_young.across, &_young.down}) slope->setTo(0, cv::abs(*slope) > 255);
    _young.strictness.create(_current.size());
    for (int y = 0; y < _current.rows; ++y) {
        for (int x = 0; x < _current.cols; ++x) {
            const cv::Vec2f miss = kMissedPlace * cv::Vec2f(_young.across(y, x), _young.down(y, x));
            const float detail = std::min(miss.dot(miss), kMostMissed * kMostMissed);
            _young.strictness(y, x) = 1 / (4 * (kNoise * kNoise + detail));
        }
    }
    if (isFirst) {
        _old = {_young.picture.clone(), _young.across.clone(), _young.down.clone(),
                _young.strictness.clone()};
        _paths.emplace_back();
    } else {
        compareContrast(_paths.front().toYoung);
    }
    for (Path& path : _paths) {
        // What the steps missed by since then would pass for a part of the next one.
        path.toOld = isFirst ? path.toYoung : improve(path.toYoung);
        path.toYoung = cv::Matx33d::eye();
    }
}

void GroundMemory::follow(const cv::Matx33d& toPrevious) {
    Path& path = _paths.front();
    path.step = kHalve * toPrevious * kDouble;
    path.toOld = path.toOld * path.step;
    path.toYoung = path.toYoung * path.step;
    _paths.resize(1);
}

auto GroundMemory::choose(std::span<const cv::Matx33d> motions, const cv::Rect& area, double lead)
    -> Choice {
    _area = cv::Rect(area.tl() / 2, area.br() / 2) & cv::Rect({}, _current.size());
    _shownArea = _area.empty() ? 0 : cv::countNonZero(_current(_area) > kHidden);
    std::vector<Path> longer;
    const auto lengthen = [&](Path path, const cv::Matx33d& toOld, double earlierMerit) {
        const cv::Matx33d way = path.toOld.inv() * toOld;
        path.step = path.step * way;
        path.toYoung = path.toYoung * way;
        path.toOld = toOld;
        path.share = measureShare(toOld);
        path.merit = earlierMerit + path.share;
        return path;
    };
    const auto add = [&](const Path& start, const cv::Matx33d& toOld, double earlierMerit) {
        const Path path = lengthen(start, toOld, earlierMerit);
        const auto same = std::ranges::find_if(longer, [&](const Path& other) {
            return distance(other.toOld, toOld, _current.size()) < kSamePlace;
        });
        if (same == longer.end()) {
            longer.push_back(path);
        } else if (same->merit < path.merit) {
            *same = path;
        }
    };
    const auto keepBest = [&](std::size_t count) {
        std::ranges::sort(longer, std::greater(), &Path::merit);
        if (longer.size() > count) longer.resize(count);
    };

    Path first{_paths.front().toOld, _paths.front().toYoung, cv::Matx33d::eye()};
    const cv::Matx33d firstToOld = first.toOld * kHalve * motions.front() * kDouble;
    compareContrast(firstToOld);
    first = lengthen(first, firstToOld, kMemory * _paths.front().merit);
    for (const Path& path : _paths) {
        const auto extend = [&](const cv::Matx33d& step) {
            const Path next{path.toOld, path.toYoung, cv::Matx33d::eye()};
            add(next, path.toOld * step, kMemory * path.merit);
        };
        extend(path.step);
        extend(cv::Matx33d::eye());
        extend(path.toYoung.inv());  // Back to the anchor's place, as on a tripod.
        for (const cv::Matx33d& motion : motions) extend(kHalve * motion * kDouble);
    }
    keepBest(kPaths);
    for (const Path& path : std::exchange(longer, {})) {
        add(path, improve(path.toOld), path.merit - path.share);
    }
    keepBest(kPaths);
    const auto isRefuted = [&] {
        const double share = longer.front().share;
        return distance(longer.front().toOld, first.toOld, _current.size()) < 2 * kSamePlace ||
               (share >= lead * first.share && share >= lead * measureShare(improve(first.toOld)));
    };
    const bool isFirst = lead > 1 && !isRefuted();
    if (isFirst) longer.insert(longer.begin(), first);
    _paths = std::move(longer);
    compare();
    const double share = _paths.front().share;
    const bool isClear = share > kLeastClearShare &&
                         std::all_of(_paths.begin() + 1, _paths.end(), [&](const Path& other) {
                             return share > kClearLead * other.share;
                         });
    return {kDouble * _paths.front().step * kHalve, share, isClear, isFirst};
}

bool GroundMemory::isGround(const cv::Point2d& place) const {
    const auto errorOf = [&](std::size_t path) {
        const cv::Vec3d goal = _paths[path].toOld * kHalve * cv::Vec3d(place.x, place.y, 1);
        const cv::Point pixel(cvRound(goal[0]), cvRound(goal[1]));
        const bool isInside = cv::Rect({}, _current.size()).contains(pixel);
        return isInside ? _errors[path](pixel) : -kHidden;
    };
    const float error = errorOf(0);
    if (error > 255) return false;
    for (std::size_t path = 1; path < _errors.size(); ++path) {
        if (errorOf(path) < error) return false;
    }
    return true;
}

void GroundMemory::place(const cv::Matx33d& toOld) {
    cv::warpAffine(_current, _placed, toOld.get_minor<2, 3>(0, 0), _current.size(),
                   cv::INTER_LINEAR, cv::BORDER_CONSTANT, kHidden);
    const Light light = findLight(sampleChanges(), _gain);
    _placed.convertTo(_placed, CV_32F, light.gain, light.offset);
}

/// The contrast is the same whichever way the camera moved. One chosen to suit each way would make
/// wrong ones seem right.
void GroundMemory::compareContrast(const cv::Matx33d& toOld) {
    _gain = 1;
    place(toOld);
    _gain = findGain(sampleChanges());
}

std::vector<Change> GroundMemory::sampleChanges() const {
    std::vector<Change> changes;
    for (int y = _area.y + 1; y < _area.br().y; y += 3) {
        for (int x = _area.x + y % 4; x < _area.br().x; x += 4) {
            const Change change{_old.picture(y, x), _placed(y, x)};
            if (isShown(change.before) && isShown(change.now)) changes.push_back(change);
        }
    }
    return changes;
}

double GroundMemory::measureShare(const cv::Matx33d& toOld) {
    place(toOld);
    std::vector<float> alikeInRow(_current.cols);
    std::vector<float> shownInRow(_current.cols);
    double alike = 0;
    double shown = 0;
    for (int y = _area.y; y < _area.br().y; y += kRowStep) {
        const float* before = _old.picture[y];
        const float* now = _placed[y];
        const float* strictness = _old.strictness[y];
        for (int x = _area.x; x < _area.br().x; ++x) {
            const float isSeen = isShown(std::min(before[x], now[x])) ? 1.F : 0.F;
            shownInRow[x] = isSeen;
            alikeInRow[x] = isSeen * likeness(now[x] - before[x], strictness[x]);
        }
        for (int x = _area.x; x < _area.br().x; ++x) {
            alike += alikeInRow[x];
            shown += shownInRow[x];
        }
    }
    return kRowStep * shown > kLeastOverlap * _shownArea ? alike / shown : 0;
}

/// By least squares over the pixels that are alike already, whose share grows with each round.
cv::Matx33d GroundMemory::improve(cv::Matx33d toOld) {
    constexpr int kFreedoms = 5;  // Two of the shift, one of the scale, one of the turn, the light.
    const cv::Point2f middle(_current.cols / 2.F, _current.rows / 2.F);
    const cv::Matx33d start = toOld;
    for (int round = 0; round < kRounds; ++round) {
        place(toOld);
        const float patience = round == 0 ? 0.5F : 1;
        cv::Matx<double, kFreedoms, kFreedoms> squares;
        cv::Vec<double, kFreedoms> sums;
        for (int y = _area.y; y < _area.br().y; y += kRowStep) {
            const float* before = _old.picture[y];
            const float* now = _placed[y];
            const float* strictness = _old.strictness[y];
            const float* across = _old.across[y];
            const float* down = _old.down[y];
            const float v = y - middle.y;
            float row[kFreedoms][kFreedoms + 1] = {};
            for (int x = _area.x; x < _area.br().x; ++x) {
                const float u = x - middle.x;
                const float miss = now[x] - before[x];
                const bool isSeen = isShown(before[x]) && isShown(now[x]);
                const float weight = isSeen ? likeness(patience * miss, strictness[x]) : 0;
                const float slopes[] = {across[x], down[x], across[x] * u + down[x] * v,
                                        across[x] * v - down[x] * u, 1};
                for (int i = 0; i < kFreedoms; ++i) {
                    const float weighted = weight * slopes[i];
                    for (int j = i; j < kFreedoms; ++j) row[i][j] += weighted * slopes[j];
                    row[i][kFreedoms] += weighted * miss;
                }
            }
            for (int i = 0; i < kFreedoms; ++i) {
                for (int j = i; j < kFreedoms; ++j) squares(i, j) += row[i][j];
                sums[i] += row[i][kFreedoms];
            }
        }
        for (int i = 0; i < kFreedoms; ++i) {
            squares(i, i) += i == 2 || i == 3 ? 1000 : 1;  // Stay where nothing tells more.
            for (int j = 0; j < i; ++j) squares(i, j) = squares(j, i);
        }
        const auto change = squares.solve(sums, cv::DECOMP_CHOLESKY);
        const double scale = 1 + change(2);
        const double turn = change(3);
        if (!(std::hypot(change(0), change(1)) < 4 && std::hypot(change(2), turn) < 0.1)) {
            return start;
        }
        toOld = cv::Matx33d(scale, turn, change(0) + (1 - scale) * middle.x - turn * middle.y,
                            -turn, scale, change(1) + (1 - scale) * middle.y + turn * middle.x,  //
                            0, 0, 1) *
                toOld;
    }
    return toOld;
}

void GroundMemory::compare() {
    _errors.resize(std::min(_paths.size(), kComparedPaths));
    for (std::size_t path = 0; path < _errors.size(); ++path) {
        place(_paths[path].toOld);
        cv::absdiff(_placed, _old.picture, _placed);
        cv::blur(_placed, _errors[path], {kPatch, kPatch});
    }
}

}  // namespace quarnel::vision::stabilization
