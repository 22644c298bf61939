#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/base/Color.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/base/Size.h"

namespace quarnel::display {

/// A line of text in a rectangle, for a back-end to draw.
///
/// Labels with one position stack into a block of `lineCount` lines, in which `line` counts from 1
/// at the top.
class QUARNEL_API Label {
public:
    /// The point of the label's rectangle that its position designates.
    enum LocalOriginEnum : unsigned int {
        LOCAL_TOP_LEFT = 0,
        LOCAL_TOP_CENTER = 1,
        LOCAL_TOP_RIGHT = 2,
        LOCAL_CENTER_LEFT = 3,
        LOCAL_CENTER = 4,
        LOCAL_CENTER_RIGHT = 5,
        LOCAL_BOTTOM_LEFT = 6,
        LOCAL_BOTTOM_CENTER = 7,
        LOCAL_BOTTOM_RIGHT = 8,
    };

    /// The corner of the display from which positions count.
    enum DisplayOriginEnum : unsigned int { DISPLAY_TOP_LEFT = 0, DISPLAY_BOTTOM_LEFT = 1 };

    /// At a position in display units.
    Label(const std::string& text, const Point<double>& position, const Size& size,
          LocalOriginEnum localOrigin, DisplayOriginEnum displayOrigin, unsigned int line,
          unsigned int lineCount);
    /// At percentages of the display's width and height, which are limited to 0 to 100.
    Label(const std::string& text, double xPercent, double yPercent, const Size& size,
          LocalOriginEnum localOrigin, DisplayOriginEnum displayOrigin, unsigned int line,
          unsigned int lineCount);
    /// At the corner, edge or centre of the display that matches `localOrigin`.
    Label(const std::string& text, const Size& size, LocalOriginEnum localOrigin, unsigned int line,
          unsigned int lineCount);
    Label(const Label&) = default;
    Label& operator=(const Label&) = default;
    virtual ~Label();

    virtual bool draw(const Size& displaySize) = 0;

    /// The label's size and lower-left corner, counted from `origin`.
    Rectangle getGeometry(const Size& displaySize, DisplayOriginEnum origin) const;

    std::string getText() const { return _text; }
    void setText(const std::string& text) { _text = text; }
    Size getSize() const { return _size; }
    void setSize(const Size& size) { _size = size; }
    Color getTextColor() const { return _textColor; }
    void setTextColor(const Color& color) { _textColor = color; }
    Color getBackgroundColor() const { return _backgroundColor; }
    void setBackgroundColor(const Color& color) { _backgroundColor = color; }
    std::string getFontType() const { return _fontType; }
    void setFontType(const std::string& fontType) { _fontType = fontType; }
    /// A transparent label has no background.
    bool isTransparent() const { return _transparent; }
    void setTransparency(bool transparent) { _transparent = transparent; }

private:
    Point<double> getAnchor(const Size& displaySize, bool flipped) const;
    /// From the anchor to the lower-left corner, with y growing upwards.
    Point<double> getCornerOffset() const;

    std::string _text;
    bool _relativePosition = false;
    Point<double> _position;  ///< In percent if `_relativePosition`.
    Size _size;
    LocalOriginEnum _localOrigin;
    DisplayOriginEnum _displayOrigin;
    unsigned int _line;
    unsigned int _lineCount;
    Color _textColor{255, 255, 255, 0};
    Color _backgroundColor{255, 0, 128, 0};
    std::string _fontType = "Arial Narrow";
    bool _transparent = false;
};

}  // namespace quarnel::display
