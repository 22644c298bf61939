#pragma once

#include <list>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"
#include "quarnel/image/Mask.h"

namespace quarnel::vision {

/// Finds dark margins and burned-in symbols in a run of 3 to 255 frames of one size. For one thread
/// at a time.
///
/// An overlay is whatever stays steady and near an overlay colour, so the scene should move
/// throughout the run. The masks are **true on overlays**: reverse them for the classes that take
/// a mask of the pixels to use.
class QUARNEL_API OverlayDetector {
public:
    /// The overlay colours unless others are set.
    static const Color WHITE;
    static const Color BLACK;

    bool initialize();
    bool isInitialized() const { return _initialized; }
    /// Ends the run, and forgets the colours.
    void reset();

    /// They are sought darker in a dark video and lighter in a light one: by 0.6 of what the first
    /// frame's mean differs from 150.
    void setOverlayColors(const std::list<Color>& colors) { _colors = colors; }
    bool addImage(const Image& frame);

    /// The mask has the frames' size, and takes in 4 pixels around each overlay.
    bool detect(Mask& mask) const;
    bool detect(Mask& mask, const Rectangle& region) const;
    /// What lies inside the margins, and 3 pixels clear of them.
    bool detectMargins(Rectangle& inside) const;
    bool detectMarginsAndOverlays(Rectangle& inside, Mask& mask) const;

    /// These make a new run of `frames`.
    bool detect(Mask& mask, const std::list<Image*>& frames, const std::list<Color>& colors);
    bool detect(Mask& mask, const std::list<Image*>& frames);

private:
    /// The share of the frames in which a pixel must look like an overlay.
    static constexpr double NEEDED_VOTES = 0.8;
    static constexpr unsigned int DILATE_KERNEL_SIZE = 8;
    static constexpr unsigned int MARGIN_PADDING = 3;

    struct Statistics {
        unsigned char hits;
        unsigned char mean;
        unsigned char maximum;
    };

    void startRun(const Image& frame);
    void continueRun(const Image& frame);
    bool isOverlayColor(const Color& color) const;

    bool _initialized = false;
    std::list<Color> _colors;
    Size _size;
    unsigned int _frameCount = 0;
    int _brightnessOffset = 0;
    std::vector<Statistics> _pixels;  ///< Row by row.
};

}  // namespace quarnel::vision
