/*
 * Follows a region from a reference frame backwards and forwards in time and cuts a chunk around
 * it from each frame where it is found. Each step first matches the previous view against the
 * current one to get a shift, then aligns the current view with the reference by an affine map
 * that starts from this shift. The position found is where the next step searches, so a direction
 * ends at its first failure. Coordinates pass between region, frame and view, and the maps are
 * composed from right to left.
 */
#include "core/src/vision/superresolution/lorim/Tracker.h"

#include <opencv2/core.hpp>

#include "libs/checks/Check.h"
#include "libs/imagecore/ops/tic_convert.h"
#include "libs/imagecore/ops/tic_crop.h"
#include "libs/imagecore/primitives/Views.h"
#include "libs/imagecore/registration/tic_image_aligner.h"
#include "libs/imagecore/registration/tic_template_matcher.h"
#include "libs/imagecore/tic_truncate.h"
#include "libs/multiview/tmv_homogeneous.h"

namespace Lorim {
namespace {

// Pixel and mask pyramids share this depth, so that each level has its mask. The coarsest handover
// level, 2, must stay below it.
constexpr int kLevels = 4;
constexpr int kIterations = 15;

// What a frame must reach to be kept. Views that have nothing in common score -2.
constexpr double kLeastScore = -1;
constexpr double kLeastCurvature = 0.001;
constexpr double kLargestResidual = 35;

/// The level on which template matching hands over to alignment. On a coarser one, too few pixels
/// of a small region are left to tell where it is.
int HandoverLevel(const tic_rectangle<int>& region) {
    constexpr int kCoarsest = 2;
    constexpr int kShortestSide = 12;
    // A 40 x 30 region has 30 >> 2 = 7 pixels on level 2, too few, and 15 on level 1, which is
    // taken. A shortest side of 48 just allows level 2.
    int level = kCoarsest;
    while (level > 0 && std::min(region.width(), region.height()) >> level < kShortestSide) --level;
    return level;
}

/// A view in which a place has the brightness and the contrast in which all are compared: light
/// changes, and at dusk little tells one place from another.
tic_float_pyramid Evened(const tic_float_pyramid& view, const tic_grey_pyramid& usable,
                         const tic_rectangle<int>& place) {
    constexpr double kContrast = 0.2;
    const auto inside = tic_rectangle<int>::intersect(place, view[0].bounds());
    const auto at = [&](const auto& image) { return tic_ipp::mat(image.view(inside)); };
    cv::Scalar mean, deviation;
    cv::meanStdDev(at(view[0]), mean, deviation, usable.is_empty() ? cv::Mat() : at(usable[0]));
    // With mean 0.5 and deviation 0.05 the gain is 4, so 0.6 becomes 0.4. A flat place gets the
    // gain 0, which blanks the view instead of dividing by 0.
    const double gain = deviation[0] > 0 ? kContrast / deviation[0] : 0;

    tic_float_pyramid evened;
    // The loop below writes into the levels, while the same view is evened again for another place
    // or serves the next step, so it needs its own copy.
    view.copy_to(evened);
    // The figures come from level 0 but apply to all levels, which keeps them comparable with each
    // other.
    for (int level = 0; level < evened.n_levels(); ++level) {
        const cv::Mat pixels = tic_ipp::mat(evened[level]);
        pixels.convertTo(pixels, -1, gain, -gain * mean[0]);
    }
    return evened;
}

/// 255 where no excluded pixel has a share.
tic_grey_pyramid UsablePyramid(const tic_grey_image& mask) {
    // Cloned because the loop rewrites the levels, and the mask itself must stay as it is.
    tic_grey_pyramid pyramid = tic_make_dyadic_pyramid(mask.clone(), kLevels);
    for (int level = 0; level < kLevels; ++level) {
        tic_grey_image& image = pyramid[level];
        for (int y = 0; y < image.height(); ++y) {
            // Only an exact 0 is usable: a coarse pixel of 60 has blended in part of an excluded
            // one. The sense is turned round too, from marking the excluded to marking the usable.
            for (int x = 0; x < image.width(); ++x) image(x, y) = image(x, y) == 0 ? 255 : 0;
        }
    }
    return pyramid;
}

}  // namespace

void Tracker::SetImageSize(int width, int height, bool interlaced) {
    _width = width;
    _height = height;
    _interlaced = interlaced;
}

void Tracker::SetROI(int x, int y, int width, int height) {
    _roi = Box::from_corners(x, y, x + width, y + height);
}

std::vector<tic_grey_image> Tracker::GetMaskChunks() const {
    // No list at all, rather than a list of empty images, when there is no mask.
    return _mask ? Collect(&KeptFrame::maskChunk) : std::vector<tic_grey_image>();
}

bool Tracker::Track() {
    // Cleared before the checks, so that a failed run leaves no frames from an earlier one.
    _kept.clear();
    if (!QUARNEL_CHECK_AS(_images.size(), "m_Images.size()") ||
        !QUARNEL_CHECK_AS(_ref != -1, "m_Ref != -1") ||
        !QUARNEL_CHECK_AS(_ref >= 0 && _ref < std::ssize(_images), "m_Ref < m_Images.size()") ||
        !QUARNEL_CHECK_AS(_width && _height, "m_Width && m_Height") ||
        !IsInsideFrame(ChunkBox(_roi))) {
        return false;
    }
    // Interlaced frames count as two fields each: frame 3 holds the numbers 6 and 7, and the
    // reference is the first of them.
    const int number = _interlaced ? 2 * _ref : _ref;
    const tic_colour_image field = Field(number);
    const View reference = MakeView(field, ChunkBox(_roi));
    _kept.push_back(Cut(number, field, _roi, Translation(_roi.x0, _roi.y0)));
    Follow(reference, number, -1);
    Follow(reference, number, +1);
    return true;
}

void Tracker::Follow(const View& reference, int number, int step) {
    const int count = static_cast<int>(_images.size()) * (_interlaced ? 2 : 1);
    View previous = reference;
    Box region = _roi;
    tnl_matrix_3x3 regionToFrame = Translation(_roi.x0, _roi.y0);
    for (number += step; number >= 0 && number < count; number += step) {
        // The margin limits how far the region may move in one step.
        const Box search = region.grown(_margin);
        if (!IsInsideFrame(search)) return;
        const tic_colour_image field = Field(number);
        const View current = MakeView(field, search);
        const auto found = Register(reference, previous, current, region, regionToFrame);
        if (!found) return;

        regionToFrame = *found;
        region = RegionAt(regionToFrame);
        // An alignment that has left what it was shown rests on nothing.
        if (!search.contains(region)) return;
        // Going back inserts at the front, so the kept frames stay sorted by number.
        _kept.insert(step < 0 ? _kept.begin() : _kept.end(),
                     Cut(number, field, region, regionToFrame));
        previous = current;
    }
}

/// The map from the region to the current frame. `region` is where it lay in the previous one.
std::optional<tnl_matrix_3x3> Tracker::Register(const View& reference, const View& previous,
                                                const View& current, const Box& region,
                                                const tnl_matrix_3x3& regionToPrevious) const {
    const Box searchArea = current.Local(current.box);
    const int handover = HandoverLevel(_roi);
    tic_multiscale_template_matcher matcher;
    // The previous view is the nearest in time and so the most alike; it only has to supply the
    // shift.
    matcher.set_template(Evened(previous.pixels, previous.usable, previous.Local(previous.box)),
                         previous.Local(region));
    matcher.set_search(Evened(current.pixels, current.usable, searchArea), searchArea);
    matcher.set_template_mask(reference.usable);
    matcher.set_search_mask(current.usable);
    matcher.set_stop_level(handover);
    if (!matcher.run() || matcher.get_score() < kLeastScore ||
        matcher.get_curvatures()[1] < kLeastCurvature) {
        return std::nullopt;
    }
    const tic_rectangle<double> match = matcher.get_matched_rect();
    const Box found = Box::from_size(tic_truncate(match.x0 + 0.5), tic_truncate(match.y0 + 0.5),
                                     _roi.width(), _roi.height());
    // The search box is the old region grown by the margin, so a region at rest matches at
    // (margin, margin). With a margin of 16, a match at 19.4 means a shift of 3.4; the fraction is
    // kept here and rounded only in `found`.
    const tnl_matrix_3x3 motion = Translation(match.x0 - _margin, match.y0 - _margin);

    const Box pattern = reference.Local(_roi);
    tic_multiscale_image_aligner aligner;
    // Aligning with the reference, not the previous view, keeps small errors from adding up from
    // frame to frame.
    aligner.set_template(Evened(reference.pixels, reference.usable, pattern), pattern);
    aligner.set_mask(reference.usable, pattern);
    aligner.set_image(Evened(current.pixels, current.usable, found), searchArea);
    aligner.set_model(tic_motion_affine);
    aligner.set_max_iterations(kIterations);
    aligner.set_start_level(handover);
    // Read from the right: pattern in the reference view, region, previous frame, shifted to the
    // current frame, current view.
    aligner.set_transform(Translation(-current.box.x0, -current.box.y0) * motion *
                          regionToPrevious * Translation(-pattern.x0, -pattern.y0));
    // Negated so that an error that is NaN is turned down as well.
    if (!aligner.run() || !(aligner.get_error_rms() <= kLargestResidual)) return std::nullopt;
    // Takes off the two outer shifts of the start transform, which leaves the map from region to
    // frame.
    return Translation(current.box.x0, current.box.y0) * aligner.get_transform() *
           Translation(pattern.x0, pattern.y0);
}

/// A box of the region's size around its mapped centre.
Tracker::Box Tracker::RegionAt(const tnl_matrix_3x3& regionToFrame) const {
    // Only the centre moves the box, which stays upright and keeps its size; turning and scaling
    // live on in the map alone.
    const tnl_vector_2 half(_roi.width() * 0.5, _roi.height() * 0.5);
    const tnl_vector_2 corner = tmv_transfer(regionToFrame, half) - half;
    return Box::from_size(std::min(tic_truncate(corner.x() + 0.5), _width),
                          std::min(tic_truncate(corner.y() + 0.5), _height), _roi.width(),
                          _roi.height());
}

/// Chunks of interlaced frames start on an even row, so that their fields are the frame's.
Tracker::Box Tracker::ChunkBox(const Box& region) const {
    const Box box = region.grown(_margin);
    // A box from row 33 moves up to 32 as a whole, so its height stays. An odd row inside the
    // frame is at least 1, so this cannot leave the frame at the top.
    const int lift = _interlaced ? box.y0 & 1 : 0;
    return {box.x0, box.y0 - lift, box.x1, box.y1 - lift};
}

bool Tracker::IsInsideFrame(const Box& box) const {
    return box.x0 >= 0 && box.y0 >= 0 && box.x1 < _width && box.y1 < _height;
}

tic_colour_image Tracker::Field(int number) const {
    if (!_interlaced) return _images[number];
    // Deinterlacing changes the pixels, so it works on a clone and leaves the input frame intact.
    tic_colour_image field = _images[number / 2].clone();
    // Number 7 is frame 3 with its even rows kept; Cut must name the field mode by the same
    // parity.
    field.deinterlace(/*keep_even*/ number % 2 == 1);
    return field;
}

Tracker::View Tracker::MakeView(const tic_colour_image& field, const Box& box) const {
    // Pixels and mask are taken from the same box, so that their pyramids match pixel for pixel.
    return {box, tic_make_dyadic_pyramid(tic_to_float(tic_to_uchar1(field.view(box))), kLevels),
            _mask ? UsablePyramid(_mask->view(box)) : tic_grey_pyramid()};
}

Tracker::Box Tracker::View::Local(const Box& inFrame) const {
    // A region at 116 in a view that starts at 100 lies at 16.
    return Box::from_size(inFrame.x0 - box.x0, inFrame.y0 - box.y0, inFrame.width(),
                          inFrame.height());
}

Tracker::KeptFrame Tracker::Cut(int number, const tic_colour_image& field, const Box& region,
                                const tnl_matrix_3x3& regionToFrame) const {
    const Box box = ChunkBox(region);
    // The region may have moved close to the frame's edge, so its chunk can reach beyond; that
    // part keeps the background.
    const auto cut = [&](const auto& source, auto& chunk, int background) {
        chunk.resize(box.width(), box.height());
        chunk.fill(background);
        tic_copy_rect_clipped(source, box.x0, box.y0, box.width(), box.height(), chunk, 0, 0);
    };
    // Shifts by the chunk's origin after any lift to an even row, so the map leads from the region
    // to the chunk's own pixels.
    KeptFrame frame{number, AllRows, Translation(-box.x0, -box.y0) * regionToFrame};
    if (_interlaced) frame.fieldMode = number % 2 == 0 ? OddRows : EvenRows;
    cut(field, frame.chunk, 128);
    if (_mask) cut(*_mask, frame.maskChunk, 0);
    return frame;
}

}  // namespace Lorim
