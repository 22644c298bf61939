#pragma once

#include <cstdint>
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
/// An overlay stays steady and near an overlay colour, and stands out from the scene, be it by few
/// grey levels, as white strokes over snow do; below 5 it goes unseen. Digits that change are found
/// by strokes that return more often than the scene's lines. So the scene should move
/// throughout the run: details of a still one pass for overlays, up to all of it. The masks are
/// **true on overlays**: reverse them for the classes that take a mask of the pixels to use.
class QUARNEL_API OverlayDetector {
public:
    /// The overlay colours unless others are set.
    static const Color WHITE;
    static const Color BLACK;

    bool initialize();
    bool isInitialized() const { return _initialized; }
    /// Ends the run, and forgets the colours.
    void reset();

    /// Each is also found where it has taken on some of the scene's brightness, as translucent ink
    /// does.
    void setOverlayColors(const std::list<Color>& colors) { _colors = colors; }
    bool addImage(const Image& frame);
    /// Whether the scene has moved enough in this run to be told from overlays. Without that, do
    /// not rely on the mask. Never true while more than an eighth of the picture is masked.
    bool hasSceneMoved() const;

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
        std::uint16_t sum;
        std::uint16_t change;  ///< The sum of the differences from the mean so far.
        std::uint8_t hits;
        std::uint8_t maximum;
        std::uint8_t strokes;  ///< How many frames have one there.
    };
    /// Between the brightness of a cell of pixels and that of the next to the right and below.
    struct Step {
        float x = 0;
        float y = 0;
        float square = 0;
    };

    void startRun(const Image& frame);
    void continueRun(const Image& frame);
    void addSteps(const Image& frame);
    void addStrokes(const Image& frame);
    bool isOverlayColor(const Color& color) const;
    const Statistics& pixelAt(int x, int y) const {
        return _pixels[std::size_t{_size.getWidth()} * y + x];
    }
    void markOverlays(Mask& mask, const Rectangle& region) const;
    void markChangingText(Mask& mask, const Rectangle& region) const;

    bool _initialized = false;
    std::list<Color> _colors;
    Size _size;
    unsigned int _frameCount = 0;
    int _brightnessOffset = 0;
    std::vector<Statistics> _pixels;  ///< Row by row.
    std::vector<Step> _steps;         ///< Summed over the frames, row by row.
};

}  // namespace quarnel::vision
