#pragma once

#include "libs/imagecore/tic_image.h"

// Conversions that make a new image. Those into an existing one are members of `tic_image_base`.

/// Values 0 ... 255.
tic_float_image tic_convert_to_float(const tic_grey_image& src);
/// Values 0 ... 1.
tic_float_image tic_to_float(const tic_grey_image& src);
tic_float_image tic_ushort_to_float(const tic_ushort_image& src);
tic_ushort_image tic_float_to_ushort(const tic_float_image& src);
tic_grey_image tic_to_uchar1(const tic_colour_image& src);

/// `rect` of `src` as values 0 ... 1, with `dst_rect` covering all of `dst`. False, with nothing
/// changed, when the rectangle leaves the image.
bool tic_crop_to_float(const tic_grey_image& src, const tic_rectangle<int>& rect,
                       tic_float_image& dst, tic_rectangle<int>& dst_rect);

/// Both size their outputs. Merging planes of different sizes throws `tic_exception`.
void tic_split_channels(const tic_colour_image& src, tic_grey_image& first, tic_grey_image& second,
                        tic_grey_image& third);
void tic_merge_channels(const tic_grey_image& first, const tic_grey_image& second,
                        const tic_grey_image& third, tic_colour_image& dst);

/// Whether the rows of a frame come in turn from two pictures, between which the view has moved by
/// a pixel or more. Stripes, noise and fixed text do not count as motion.
bool tic_shows_two_fields(const tic_grey_image& frame);

/// Finds out whether a video is interlaced. Once many frames have shown a single picture, it looks
/// at a band of each further one, which moves down from frame to frame.
class tic_interlace_detector {
public:
    /// Whether this frame, the next of the video, or one before it shows two fields.
    bool add(const tic_grey_image& frame);

private:
    bool m_interlaced = false;
    int m_progressive = 0;  ///< How many frames have shown a single picture.
};

/// Copies one field, and rebuilds every row of the other from its neighbours.
void tic_deinterlace(const tic_grey_image& src, bool keep_even, tic_grey_image& dst);
