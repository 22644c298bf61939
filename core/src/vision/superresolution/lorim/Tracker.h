#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "core/src/vision/superresolution/lorim/Conventions.h"
#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "quarnel/base/LoggingClass.h"

namespace Lorim {

/// Follows a region from a reference frame backwards and forwards, each way until it is lost or
/// comes within 64 pixels of the frame's edge.
///
/// A template match against the frame before gives the coarse shift. An affine alignment against
/// the reference refines it, so that errors do not add up.
class Tracker : public Zelm::LoggingClass {
public:
    std::string getName() const override { return "Tracker"; }

    /// The pixels are shared, and only read.
    void SetImages(const std::vector<tic_colour_image>& images) { _images = images; }
    void SetImageSize(int width, int height, bool interlaced);
    void SetReference(int position) { _ref = position; }
    void SetROI(int x, int y, int width, int height);
    void SetMask(const tic_grey_image& mask) { _mask = mask; }

    /// False, with no results, when the region and its margin leave the reference frame.
    bool Track();

    // One entry for each frame that was kept, in their order. Of interlaced frames each field is
    // kept by itself, and has a number of its own.

    std::vector<int> GetFrameIndices() const { return Collect(&KeptFrame::number); }
    std::vector<int> GetFieldModes() const { return Collect(&KeptFrame::fieldMode); }
    std::vector<tnl_matrix_3x3> GetHomographies() const { return Collect(&KeptFrame::homography); }
    /// The region with its margin; grey beyond the frame.
    std::vector<tic_colour_image> GetChunks() const { return Collect(&KeptFrame::chunk); }
    /// Empty without a mask.
    std::vector<tic_grey_image> GetMaskChunks() const;

private:
    using Box = tic_rectangle<int>;

    struct KeptFrame {
        int number;
        int fieldMode;
        tnl_matrix_3x3 homography;
        tic_colour_image chunk;
        tic_grey_image maskChunk;
    };

    /// A box of a frame, as the estimators see it.
    struct View {
        Box box;
        tic_float_pyramid pixels;
        tic_grey_pyramid usable;  ///< Empty without a mask.

        /// A box of the frame in the coordinates of this view.
        Box Local(const Box& inFrame) const;
    };

    void Follow(const View& reference, int number, int step);
    std::optional<tnl_matrix_3x3> Register(const View& reference, const View& previous,
                                           const View& current, const Box& region,
                                           const tnl_matrix_3x3& regionToPrevious) const;
    Box RegionAt(const tnl_matrix_3x3& regionToFrame) const;
    Box ChunkBox(const Box& region) const;
    bool IsInsideFrame(const Box& box) const;
    tic_colour_image Field(int number) const;
    View MakeView(const tic_colour_image& field, const Box& box) const;
    KeptFrame Cut(int number, const tic_colour_image& field, const Box& region,
                  const tnl_matrix_3x3& regionToFrame) const;

    template <class T>
    std::vector<T> Collect(T KeptFrame::*member) const {
        std::vector<T> values;
        for (const KeptFrame& frame : _kept) values.push_back(frame.*member);
        return values;
    }

    static constexpr int _margin = 64;

    std::vector<tic_colour_image> _images;
    std::optional<tic_grey_image> _mask;
    int _ref = -1;
    Box _roi;
    int _width = 0;
    int _height = 0;
    bool _interlaced = false;
    std::deque<KeptFrame> _kept;
};

}  // namespace Lorim
