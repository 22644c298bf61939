/*
 * Prepares frames for matching and estimates the homographies between them. `Start` comes first,
 * as it sets the frame size, the scale and the mask pyramid that the other methods read. A frame
 * then passes through `TakeGrey` and `PrepareFrame`, which yield its pyramid, its corners and a
 * finer picture. Matching goes from rough to exact: pairs of corners or blocks give a first
 * homography by RANSAC, and `align` improves it on the pixels themselves. Registrations are in
 * pixels of the working level, whereas `WarpFrame` takes full-resolution ones.
 */
#include "core/src/vision/mosaic/video/tracking/MatchingBase.h"

#include <Eigen/LU>
#include <boost/regex.hpp>
#include <filesystem>
#include <opencv2/imgproc.hpp>

#include "core/src/vision/mosaic/PictureAlignment.h"
#include "core/src/vision/mosaic/video/layout/LayoutGeometry.h"
#include "core/src/vision/mosaic/video/support/ServerSideImage.h"
#include "core/src/vision/mosaic/video/tracking/BlockMatching.h"
#include "libs/imagecore/ops/tic_tone.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/pyramid/tic_decimate.h"
#include "libs/imagecore/pyramid/tic_level_conversions.h"
#include "libs/imagecore/warp/tic_warp.h"
#include "libs/matching/features/DescriptorBuilderRaw.h"
#include "libs/matching/features/FeatureDetectorShiTomasi.h"
#include "libs/matching/ransac/RANSACModels.h"
#include "libs/matching/ransac/RefineHomography.h"
#include "libs/matching/shortbaseline/ShortBaselineMatcher.h"
#include "libs/matching/translation/CoarseTranslationEstimator.h"
#include "libs/multiview/solvers/tmv_linear_fit.h"

namespace Tarrow {
namespace {

/// Up to this width, video is taken to be interlaced.
constexpr int kStandardWidth = 720;
/// The pyramid of such video ends before this level.
constexpr int kPyramidEnd = 4;

void describe(const PreparedFrame& frame) {
    Tessel::DescriptorBuilderRaw builder;
    builder.setPatchSize(8);
    builder.setNormalise(true);
    builder.setSubpixel(true);
    builder.setLevelOffset(1);
    builder.build(frame.pyramid, frame.features);
}

// Truncates towards zero, so a factor of 0.5 turns an edge at 5 into 2.
FrameRect enlarged(const FrameRect& rect, double factor) {
    return {int(factor * rect.x0), int(factor * rect.y0), int(factor * rect.x1),
            int(factor * rect.y1)};
}

/// The middle three quarters in each direction.
FrameRect middleOf(const FrameRect& rect) {
    // An extent from 0 to 100 has its centre at 50 and becomes 12 to 87, after truncation.
    const double cx = rect.x0 + rect.width() * 0.5, cy = rect.y0 + rect.height() * 0.5;
    const auto inwards = [](int v, double centre) { return int((v - centre) * 0.75 + centre); };
    return {inwards(rect.x0, cx), inwards(rect.y0, cy), inwards(rect.x1, cx), inwards(rect.y1, cy)};
}

// A guess allows a narrow search, and with it laxer limits on how well patches must agree. Without
// one, the search spans a quarter of the picture each way, where chance likenesses are more
// frequent, so the limits are stricter. For a width of 360 the radius is 10 with a guess and 90
// without.
Tessel::ShortBaselineMatcher makeMatcher(const tic_grey_image& image,
                                         const std::optional<Homography>& guess) {
    Tessel::ShortBaselineMatcher matcher;
    if (guess) {
        const int radius = image.width() / 36;
        matcher.setSearchRadius(radius, radius);
        matcher.setHomography(*guess);
    } else {
        matcher.setSearchRadius(image.width() / 4, image.height() / 4);
    }
    matcher.setMaxMeanAbsDiff(guess ? 20 : 10);
    matcher.setMaxRatio(guess ? 0.9 : 0.75);
    return matcher;
}

// Only inliers may be passed in, since the estimate takes their scatter for the noise of good
// pairs. It is made for the corners of `area`, in the same pixels as the features.
double uncertaintyOf(const Homography& H, const Tessel::MatchSet2View& matches,
                     const std::vector<int>& inliers, const FrameRect& area) {
    std::vector<tnl_vector_3> a, b;
    for (const int index : inliers) {
        const Tessel::FeaturePoint& from = matches.featuresA()->feature(matches.match(index).idxA);
        const Tessel::FeaturePoint& to = matches.featuresB()->feature(matches.match(index).idxB);
        a.emplace_back(from.x, from.y, 1);
        b.emplace_back(to.x, to.y, 1);
    }
    return tmv_H_uncertainty(a, b, H, MappedFrame(Homography::Identity(), area).corners());
}

std::optional<Registration> fitHomography(const Tessel::MatchSet2ViewPtr& matches,
                                          double leastInlierShare, const FrameRect& area) {
    Tessel::RANSACHomography ransac;
    ransac.setSigma(1.0);
    ransac.setIterationFactor(10.0);
    ransac.setMatches(matches);
    // The count is tested first, which also keeps the division below from meeting a zero.
    if (matches->numMatches() == 0 || !ransac.run()) return std::nullopt;
    // With a least share of 0.25, 40 matches need 10 inliers.
    if (double(ransac.numInliers()) / matches->numMatches() < leastInlierShare) return std::nullopt;

    std::vector<int> inliers;
    ransac.getInliers(inliers);
    Homography H = ransac.bestHomography();
    double rms = 0;
    Tessel::RefineHomography(*matches, inliers, H, rms);
    // A homography maps points alike when all its elements change sign, but its determinant, being
    // of a 3x3 matrix, changes sign too. So a negative one can be turned positive without moving a
    // point.
    return Registration{normalised(H.determinant() < 0 ? Homography(-H) : H),
                        uncertaintyOf(H, *matches, inliers, area)};
}

}  // namespace

bool MatchingBase::Start(tic_ipp_size frameSize) {
    const auto frame = FrameRect::from_size(0, 0, frameSize.width, frameSize.height);
    // A mask may be larger than the frame but must cover it wholly. On refusal nothing has been
    // changed yet.
    if (!overlayMask.empty() && !overlayMask.bounds().contains(frame)) return false;
    _frameSize = frameSize;
    // Full-resolution pixels per working pixel: level 2 gives 4.
    _scale = std::ldexp(1.0, workingLevel());
    BuildMaskPyramid();
    return true;
}

bool MatchingBase::isWide() const {
    return _frameSize.width > kStandardWidth;
}

int MatchingBase::levelCount() const {
    // A `minPyrLevel` of 1 gives 3 levels; from 4 on there is still one, as callers index level 0
    // without asking.
    return std::max(kPyramidEnd - minPyrLevel, 1);
}

FrameRect MatchingBase::ScaledActiveArea() const {
    const auto scaled = [&](int v) { return static_cast<int>(v / _scale); };
    // Clipping comes before scaling, so an active area larger than the frame does no harm. Divided
    // by a scale of 4, an edge at 1918 becomes 479.
    const FrameRect area = FrameRect::shared_area(
        activeArea, FrameRect::from_size(0, 0, _frameSize.width, _frameSize.height));
    return {scaled(area.x0), scaled(area.y0), scaled(area.x1), scaled(area.y1)};
}

void MatchingBase::BuildMaskPyramid() {
    _maskPyramid.clear();
    if (overlayMask.empty()) return;
    _maskPyramid =
        tic_make_dyadic_pyramid(overlayMask.view(0, 0, _frameSize.width, _frameSize.height),
                                workingLevel() + levelCount(), workingLevel());
    // Shrinking blends covered and free pixels along the mask's edges. At these coarser levels a
    // pixel stays usable only if it is still exactly 255, so a partly covered one counts as
    // covered.
    for (int level = 1; level < _maskPyramid.n_levels(); ++level) {
        tic_grey_image& mask = _maskPyramid[level];
        for (int y = 0; y < mask.height(); ++y) {
            std::replace_if(
                mask.row(y), mask.row(y) + mask.width(), [](int v) { return v != 255; }, 0);
        }
    }
}

void MatchingBase::stretchContrast(tic_grey_image& image, int finer) const {
    const FrameRect outer =
        FrameRect::shared_area(enlarged(ScaledActiveArea(), finer), image.bounds());
    const FrameRect inner = middleOf(outer);
    // Works in place. A tiny area can have an empty middle, and then the picture stays as it is.
    if (!inner.is_empty()) tic_auto_levels_8u(image, image, inner, outer, 0.005F, 0.995F, 0.5F);
}

void MatchingBase::compareWithLast(const tic_grey_image& now, const tic_grey_image& last,
                                   PreparedFrame& frame) const {
    constexpr int kBlock = 16;  // as coders divide pictures
    constexpr int kMargin = 3;  // in which they smooth the seams
    constexpr int kInner = kBlock - 2 * kMargin;
    // Without a last picture of the same size, `repeated` and `change` keep their initial values.
    if (last.ipp_size() != now.ipp_size()) return;
    const auto isUsable = [&](int x, int y) {
        return activeArea.contains(x, y) && (overlayMask.empty() || overlayMask(x, y) == 255);
    };
    int count = 0, repeated = 0;
    double change = 0;
    for (int top = 0; top + kBlock <= now.height(); top += kBlock) {
        for (int left = 0; left + kBlock <= now.width(); left += kBlock) {
            int darkest = 255, brightest = 0, difference = 0;
            for (int y = top + kMargin; y < top + kMargin + kInner; ++y) {
                for (int x = left + kMargin; x < left + kMargin + kInner; ++x) {
                    const int value = now(x, y);
                    darkest = std::min(darkest, value);
                    brightest = std::max(brightest, value);
                    difference += std::abs(value - last(x, y));
                }
            }
            // A block of one even value would repeat itself even if the camera moved, so it says
            // nothing either way.
            if (darkest == brightest || !isUsable(left, top)) continue;
            ++count;
            repeated += difference == 0;
            change += difference;
        }
    }
    if (count == 0) return;
    frame.repeated = double(repeated) / count;
    // Each block contributes its inner 10 x 10 pixels. If one of two blocks is the same and the
    // other differs by 300 in sum, `repeated` is 0.5 and `change` is 300 / 200 = 1.5 grey levels
    // per pixel.
    frame.change = change / (count * kInner * kInner);
}

tic_grey_image MatchingBase::TakeGrey(const IImageWrapper& image) const {
    tic_grey_image grey;
    copyAsGrey(image, grey);
    // `isWide` reads the frame size, so `Start` must have succeeded before.
    if (!isWide()) grey.deinterlace(true);
    return grey;
}

PreparedFrame MatchingBase::PrepareFrame(Ticks timestamp, const tic_grey_image& grey,
                                         const tic_grey_image& last) const {
    PreparedFrame frame;
    // This needs the untouched full-resolution picture: it looks up the active area and the
    // overlay mask in its coordinates, and an exact repeat would not survive a contrast stretch
    // that differs from frame to frame.
    compareWithLast(grey, last, frame);
    tic_grey_image decimated;
    // `detail` stops `detailFactor() - 1` levels short of the working level, and the next call
    // goes the rest of the way. With working level 2 and a factor of 2, each call halves once.
    // Taking the factor less one as a number of halvings agrees with its use as a scale in `align`
    // for 1 and 2 only.
    tic_decimate(grey, workingLevel() - (detailFactor() - 1), frame.detail);
    tic_decimate(frame.detail, detailFactor() - 1, decimated);
    const FrameRect area = FrameRect::shared_area(ScaledActiveArea(), decimated.bounds());
    // Measured before the contrast is stretched, which would change the strength of detail and
    // noise.
    frame.hiddenShift = quarnel::vision::mosaic::hiddenShift(
        tic_ipp::mat(decimated)(cv::Rect(area.x0, area.y0, area.width(), area.height())));
    stretchContrast(frame.detail, detailFactor());
    stretchContrast(decimated);

    frame.timestamp = timestamp;
    frame.pyramid = tic_make_dyadic_pyramid(decimated, levelCount());

    Tessel::FeatureDetectorShiTomasi detector;
    detector.setFeatureCount(std::max(featureCount, 1));
    detector.setRegion(ScaledActiveArea());
    if (!_maskPyramid.is_empty()) detector.setMask(_maskPyramid);
    detector.detect(frame.pyramid);
    frame.features = detector.features();
    // Comes last, as it needs both the pyramid and the corners.
    describe(frame);
    return frame;
}

// Only the pyramid and the corners are carried over; `detail` and the measures of change are not.
// `H` is in full-resolution pixels and is rescaled for each use.
PreparedFrame MatchingBase::WarpFrame(const PreparedFrame& frame, const Homography& H) const {
    const tic_grey_pyramid& source = frame.pyramid;
    PreparedFrame warped{frame.timestamp,
                         {},
                         {source.level_width(0), source.level_height(0), source.n_levels()},
                         std::make_shared<Tessel::FeatureSet>()};
    for (int i = 0; i < source.n_levels(); ++i) {
        // Each level halves the coordinates again: with a scale of 2, level 1 uses `H` rescaled by
        // 1/4.
        const tic_motion_model_projective model(rescaled(H, 1 / std::ldexp(_scale, i)));
        tic_warp_projective_8u_C1(source[i], source[i].bounds(), warped.pyramid[i],
                                  source[i].bounds(), model, tic_linear);
    }

    const Homography working = rescaled(H, 1 / _scale);
    const FrameRect area = ScaledActiveArea();
    for (int i = 0; i < frame.features->size(); ++i) {
        const Tessel::FeaturePoint& feature = frame.features->feature(i);
        const tnl_vector_2 p = tmv_transfer(working, tnl_vector_2(feature.x, feature.y));
        // Points sent to infinity or out of the active area are dropped, so indices in the result
        // don't correspond to those in `frame`.
        if (!p.allFinite() || !area.contains(tic_truncate(p.x()), tic_truncate(p.y()))) continue;
        // The transfer works in pixels of level 0, while `onLevel` takes those of the feature's
        // own level, hence the division.
        warped.features->addFeature(Tessel::FeaturePoint::onLevel(
            feature.level, p.x() / feature.scale, p.y() / feature.scale, feature.response));
    }
    // The old descriptors show unwarped patches, so new ones are taken from the warped pyramid.
    describe(warped);
    return warped;
}

std::optional<Homography> MatchingBase::EstimateShift(const PreparedFrame& a,
                                                      const PreparedFrame& b) const {
    constexpr double kLeastCurvature = 0.25;
    constexpr double kLeastCurvatureRatio = 0.1;
    const int top = a.pyramid.n_levels() - 1;
    const double reachX = 0.25 * a.pyramid.level_width(top);
    const double reachY = 0.25 * a.pyramid.level_height(top);
    const FrameRect region = FrameRect::shared_area(
        tic_dyadic_pyramid_convert_rect(0, ScaledActiveArea(), top), a.pyramid[top].bounds());
    // A level less than 4 pixels wide or high leaves no whole pixel to search.
    if (!region.valid || reachX < 1 || reachY < 1) return std::nullopt;

    Tessel::CoarseTranslationEstimator estimator;
    estimator.setScoreType(Tessel::CoarseTranslationEstimator::EMeanAbsDiff);
    estimator.setImages(a.pyramid[top].clone(), b.pyramid[top].clone());  // It writes into them.
    if (!_maskPyramid.is_empty()) estimator.setMask(_maskPyramid[top]);
    estimator.setRegion(region);
    estimator.setSearchRange(static_cast<int>(reachX), static_cast<int>(reachY));
    estimator.estimate();

    double weak = 0, strong = 0;
    estimator.getPeakCurvatures(weak, strong);
    const tnl_vector_2 t = estimator.getTranslation();
    // Both curvatures must be notable: along a lone edge the match can slide, which makes one of
    // them weak. Values of 0.3 and 4 fail with a ratio of 0.075. A shift at the limit of the
    // search is refused, as the true one may lie beyond.
    const bool isClear = weak > kLeastCurvature && weak / strong > kLeastCurvatureRatio &&
                         std::abs(t.x()) < reachX && std::abs(t.y()) < reachY;
    if (!isClear) return std::nullopt;
    // From pixels of the top level to those of level 0: 3 pixels at level 2 become 12.
    return scaleAndShift(1, -std::ldexp(t.x(), top), -std::ldexp(t.y(), top));
}

std::optional<Registration> MatchingBase::MatchFrames(
    const PreparedFrame& a, const PreparedFrame& b, const std::optional<Homography>& guess) const {
    // The same least number applies to the corners of both frames and to the matches: 400 corners
    // and a `matchFrac` of 0.1 ask for 40.
    const double leastCount = featureCount * matchFrac;
    const int fewest = std::min(a.features->size(), b.features->size());
    if (fewest == 0 || fewest < leastCount) return std::nullopt;

    Tessel::ShortBaselineMatcher matcher = makeMatcher(a.pyramid[0], guess);
    // Copies of a frame share its features through a pointer, so the matcher gets clones to work
    // on.
    matcher.matchAndExtend(a.pyramid, b.pyramid, a.features->clone(), b.features->clone());
    if (matcher.getMatches()->numMatches() < leastCount) return std::nullopt;
    // The wide search without a guess brings in more wrong pairs, so half the share of inliers
    // will do.
    const auto start = fitHomography(matcher.getMatches(), guess ? inlierFrac : inlierFrac / 2,
                                     ScaledActiveArea());
    // Where corners say too little, the pictures may come to rest anywhere.
    constexpr double kMostRoughness = 1.5;
    // Written with a negation so that an uncertainty that is not a number also returns the start
    // unaligned.
    if (!start || !(start->uncertainty <= kMostRoughness)) return start;
    const Registration aligned = align(a.pyramid[0], b.pyramid[0], start->H);
    return std::isfinite(aligned.uncertainty) ? aligned : start;
}

std::optional<Registration> MatchingBase::MatchFar(const PreparedFrame& a,
                                                   const PreparedFrame& b) const {
    constexpr int kFewestBlocks = 24;
    constexpr double kLeastInlierShare = 0.25;  // as much as may have stayed in the picture
    // Blocks are matched one level down where there is one, which costs less and averages out
    // noise.
    const int level = std::min(1, a.pyramid.n_levels() - 1);
    const FrameRect area = FrameRect::shared_area(
        tic_dyadic_pyramid_convert_rect(0, ScaledActiveArea(), level), a.pyramid[level].bounds());
    if (!area.valid) return std::nullopt;
    const auto matches =
        matchBlocks(tic_ipp::mat(a.pyramid[level]), tic_ipp::mat(b.pyramid[level]),
                    {area.x0, area.y0, area.width(), area.height()},
                    _maskPyramid.is_empty() ? cv::Mat() : tic_ipp::mat(_maskPyramid[level]), level);
    if (matches->numMatches() < kFewestBlocks) return std::nullopt;
    const auto start = fitHomography(matches, kLeastInlierShare, ScaledActiveArea());
    if (!start) return std::nullopt;
    // From here each alignment starts from the last one's result, on ever finer pictures. At level
    // 1 `finer` is 0.5, so that `H` goes in and comes out in working pixels all the same.
    const Registration coarse =
        align(a.pyramid[level], b.pyramid[level], start->H, std::ldexp(1, -level));
    const Registration rough = align(a.pyramid[0], b.pyramid[0], coarse.H);
    const Registration fine = align(a.detail, b.detail, rough.H, detailFactor());
    // An infinite or undefined `fine` loses this comparison, so the check below fails only if
    // `rough` is no good either.
    const Registration& best = fine.uncertainty < rough.uncertainty ? fine : rough;
    if (!std::isfinite(best.uncertainty)) return std::nullopt;
    return best;
}

// Falls back on `start` unless the finer pictures give a lower uncertainty, so the caller gets a
// usable result even if alignment fails.
Registration MatchingBase::Refine(const PreparedFrame& a, const PreparedFrame& b,
                                  const Registration& start) const {
    const Registration rough = align(a.pyramid[0], b.pyramid[0], start.H);
    if (!std::isfinite(rough.uncertainty)) return start;
    const Registration fine = align(a.detail, b.detail, rough.H, detailFactor());
    return fine.uncertainty < start.uncertainty ? fine : start;
}

// `finer` says how many pixels of `a` and `b` make one of the working level. Start and area are
// scaled up by it, and the results back down: with 2, an uncertainty of 0.6 is returned as 0.3.
Registration MatchingBase::align(const tic_grey_image& a, const tic_grey_image& b,
                                 const Homography& start, double finer) const {
    const FrameRect area = enlarged(ScaledActiveArea(), finer);
    cv::Mat mask;
    if (!_maskPyramid.is_empty()) {
        // Taking the nearest pixel adds no values between those of the mask, which would blur its
        // edge.
        cv::resize(tic_ipp::mat(_maskPyramid[0]), mask, {a.width(), a.height()}, 0, 0,
                   cv::INTER_NEAREST);
    }
    quarnel::vision::mosaic::AlignmentBuffers buffers;
    const auto [H, uncertainty, residue, likeness] = quarnel::vision::mosaic::alignPictures(
        tic_ipp::mat(a), tic_ipp::mat(b), rescaled(start, finer),
        cv::Rect(area.x0, area.y0, area.width(), area.height()), mask, buffers);
    return {normalised(rescaled(H, 1 / finer)), uncertainty / finer, residue / finer};
}

void ClearDirectory(const std::string& directory, const std::string& pattern) {
    namespace fs = std::filesystem;
    const boost::regex expression(pattern);
    std::error_code ignored;
    // The listing is complete before anything is removed, so deletions can't disturb the
    // iteration. A directory that cannot be opened gives an empty list.
    const std::vector<fs::directory_entry> entries(fs::directory_iterator(directory, ignored), {});
    for (const fs::directory_entry& entry : entries) {
        // The pattern must fit the whole file name, not a part of it. Subdirectories stay, and a
        // file that can't be removed is passed over.
        if (!entry.is_directory(ignored) &&
            boost::regex_match(entry.path().filename().string(), expression)) {
            fs::remove(entry.path(), ignored);
        }
    }
}

}  // namespace Tarrow
