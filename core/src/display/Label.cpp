/*
 * Works out where a line of text goes on a display. A label has an anchor, given as a plain
 * position or in percent of the display, and a local origin that says which point of the text sits
 * on it. getGeometry() takes the anchor in the y direction the caller asked for and adds
 * getCornerOffset(), which is worked out with y pointing up.
 */
#include "quarnel/display/Label.h"

#include <algorithm>
#include <cmath>

#include "core/src/image/matrix/Truncate.h"

namespace quarnel::display {
namespace {

/// The local origins form a 3 x 3 grid; both count from its top left.
unsigned int gridColumn(Label::LocalOriginEnum origin) {
    return origin % 3;
}
unsigned int gridRow(Label::LocalOriginEnum origin) {
    return origin / 3;
}

double limitPercent(double percent) {
    // A value that is not a number fails the comparison and becomes 0.
    return percent > 0 ? std::min(percent, 100.0) : 0;
}

}  // namespace

Label::Label(const std::string& text, const Point<double>& position, const Size& size,
             LocalOriginEnum localOrigin, DisplayOriginEnum displayOrigin, unsigned int line,
             unsigned int lineCount)
    : _text(text),
      _position(position),
      _size(size),
      _localOrigin(localOrigin),
      _displayOrigin(displayOrigin),
      _line(line),
      _lineCount(lineCount) {}

Label::Label(const std::string& text, double xPercent, double yPercent, const Size& size,
             LocalOriginEnum localOrigin, DisplayOriginEnum displayOrigin, unsigned int line,
             unsigned int lineCount)
    : Label(text, {limitPercent(xPercent), limitPercent(yPercent)}, size, localOrigin,
            displayOrigin, line, lineCount) {
    // Set in the body because a delegating constructor takes no other initialisers.
    _relativePosition = true;
}

// Puts the label at the matching edge, corner or middle of the display: grid row 0 gives 100
// percent, the top when y counts from the bottom.
Label::Label(const std::string& text, const Size& size, LocalOriginEnum localOrigin,
             unsigned int line, unsigned int lineCount)
    : Label(text, 50.0 * gridColumn(localOrigin), 100 - 50.0 * gridRow(localOrigin), size,
            localOrigin, DISPLAY_BOTTOM_LEFT, line, lineCount) {}

Label::~Label() = default;

Point<double> Label::getAnchor(const Size& displaySize, bool flipped) const {
    const double width = displaySize.getWidth();
    const double height = displaySize.getHeight();
    if (!_relativePosition) {
        return {_position.getX(), flipped ? height - _position.getY() : _position.getY()};
    }
    const Point<double> share = _position * 0.01;
    return {share.getX() * width, (flipped ? 1 - share.getY() : share.getY()) * height};
}

Point<double> Label::getCornerOffset() const {
    const double line = _line;
    const double linesBelowAnchor[] = {line, line - 0.5, line - _lineCount};
    return {-0.5 * gridColumn(_localOrigin) * _size.getWidth(),
            -linesBelowAnchor[std::min(gridRow(_localOrigin), 2U)] * _size.getHeight()};
}

Rectangle Label::getGeometry(const Size& displaySize, DisplayOriginEnum origin) const {
    const bool flipped = origin != _displayOrigin;
    const Point<double> anchor = getAnchor(displaySize, flipped);
    const Point<double> offset = getCornerOffset();
    const auto add = [](double a, double b) {
        // Each part loses its fraction before the sum: 10.6 and -5.7 give 10 - 5 = 5, not 4.
        return truncateTo<int>(std::trunc(a) + std::trunc(b));
    };
    return {add(anchor.getX(), offset.getX()),
            add(anchor.getY(), origin == DISPLAY_TOP_LEFT ? -offset.getY() : offset.getY()), _size};
}

}  // namespace quarnel::display
