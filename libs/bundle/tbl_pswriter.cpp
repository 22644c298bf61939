/*
 * Buffers drawing commands as text and writes them as an Encapsulated PostScript file on closing.
 * Page, bounding box and image range can change only while the writer is not open, and drawing
 * needs it open. On closing, the header and the mapping from image to paper go ahead of the
 * buffered body, so callers draw in image coordinates with y pointing down.
 */
#include "libs/bundle/tbl_pswriter.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <string_view>
#include <utility>

#include "libs/numerics/tnl_exception.h"

namespace {

struct paper_format {
    int identifier;
    int width;
    int height;
};

constexpr paper_format kPapers[] = {
    {tbl_pswriter::letter, 612, 792}, {tbl_pswriter::legal, 612, 1008},
    {tbl_pswriter::a3, 842, 1191},    {tbl_pswriter::a4, 595, 842},
    {tbl_pswriter::b5, 516, 729},
};
constexpr int kMargin = 72;

std::string rule() {
    return "%" + std::string(80, '-') + "\n";
}

// PostScript is a program, so a caller's text must not be able to leave its comment or string.

std::string on_one_line(std::string text) {
    std::ranges::replace_if(
        text, [](char c) { return c == '\n' || c == '\r' || c == '\f'; }, ' ');
    return text;
}

std::string escaped(std::string_view text) {
    std::string literal;
    for (const char c : text) {
        // A bare parenthesis could end the string early and a backslash would start an escape, so
        // a(b) becomes a\(b\).
        if (c == '(' || c == ')' || c == '\\') literal += '\\';
        literal += c;
    }
    return literal;
}

/// Half of `space`, with ties rounded to even.
int inset(double space) {
    // An image range of a single point makes the ratio 0 / 0, and converting the resulting NaN to
    // int would be undefined.
    return std::isfinite(space) ? static_cast<int>(std::lrint(space / 2)) : 0;
}

}  // namespace

tbl_pswriter::tbl_pswriter() {
    // PostScript needs a decimal point and no digit grouping, whatever the global locale.
    _body.imbue(std::locale::classic());
}

void tbl_pswriter::set_page_size(int width, int height) {
    tnl_require(!_open);
    _page = {0, 0, width, height};
}

void tbl_pswriter::set_bounding_box(int x0, int y0, int x1, int y1) {
    tnl_require(!_open);
    _printed = {x0, y0, x1, y1};
}

void tbl_pswriter::set_image_range(float xmin, float ymin, float xmax, float ymax) {
    tnl_require(!_open);
    _range = {xmin, ymin, xmax, ymax};
}

void tbl_pswriter::extend_image_range(float x, float y) {
    // A range with x0 above x1 counts as empty, so the point becomes the whole range.
    if (_range.x0 > _range.x1) {
        set_image_range(x, y, x, y);
    } else {
        set_image_range(std::min(_range.x0, x), std::min(_range.y0, y), std::max(_range.x1, x),
                        std::max(_range.y1, y));
    }
}

// The box is fitted to the image range as it stands now, so the range has to be set first;
// extending it later does not refit the box.
void tbl_pswriter::set_paper(int paper, int orientation) {
    const auto* format = std::ranges::find(kPapers, paper, &paper_format::identifier);
    tnl_require(format != std::end(kPapers));
    tnl_require(orientation == portrait || orientation == landscape);
    if (orientation == portrait) {
        set_page_size(format->width, format->height);
    } else {
        set_page_size(format->height, format->width);
    }

    const double width = _page.x1 - 2 * kMargin;
    const double height = _page.y1 - 2 * kMargin;
    const double dx = _range.x1 - _range.x0;
    const double dy = _range.y1 - _range.y0;
    // Compares the aspect ratios without dividing. A tall image fills the height and is centred
    // across; a wide one fills the width. On portrait letter the room is 468 by 648, so a square
    // range is not tall: bottom is 72 + 90 = 162 and the box is 72 162 540 630.
    const bool tall = width * dy >= height * dx;
    const int left = kMargin + (tall ? inset(width - height * dx / dy) : 0);
    const int bottom = kMargin + (tall ? 0 : inset(height - width * dy / dx));
    set_bounding_box(left, bottom, _page.x1 - left, _page.y1 - bottom);
}

void tbl_pswriter::open(const std::string& file_name) {
    tnl_require(!_open);
    _file_name = file_name;
    // Must precede the two setters, which refuse a writer that is not open.
    _open = true;
    set_line_width(1);
    set_point_radius(1);
}

bool tbl_pswriter::close() {
    // The writer counts as closed from here on, even if writing the file fails.
    tnl_require(std::exchange(_open, false));
    std::ofstream file(_file_name);
    file.imbue(std::locale::classic());
    write_header(file);
    file << "\nsave\ngsave\n10 setmiterlimit\n\n" << rule() << '\n';
    write_mapping(file);
    file << "\n% set the default font to Times-Roman :\n"
         << "/Times-Roman findfont\n10 scalefont\nsetfont\n\n"
         << rule() << '\n'
         << _body.str() << rule()
         << "% show page and restore state :\nshowpage\ngrestore\nrestore\n\n";
    // Stream errors persist, so this one test also reports a failure to open the file.
    return file.flush().good();
}

void tbl_pswriter::write_header(std::ostream& file) const {
    file << "%!PS-Adobe-2.0 EPSF-2.0\n"
         << "%%Title: " << on_one_line(_file_name) << '\n'
         << "%%Creator: tbl_pswriter\n"
         << "%%CreationDate: Today\n"
         << "%%For: Quarnel\n"
         << "%Magnification: 1.00\n"
         << "%%Orientation: Portrait\n"
         << "%%BoundingBox: " << _printed.x0 << ' ' << _printed.y0 << ' ' << _printed.x1 << ' '
         << _printed.y1 << '\n'
         << "%%Pages: 0\n"
         << "%%BeginSetup\n"
         << "%%IncludeFeature: *PageSize A4\n"
         << "%%EndSetup\n"
         << "%%EndComments\n";
}

void tbl_pswriter::write_mapping(std::ostream& file) const {
    const float dx = _range.x1 - _range.x0;
    const float dy = _range.y1 - _range.y0;
    // PostScript applies the latest transform to a point first, so read these from the bottom up:
    // move the range's corner to the origin, flip y, lift by dy, scale, move to the box. With a
    // range of 0 to 100 both ways and the box 72 162 540 630, the point (0, 0) lands at (72, 630),
    // the top left.
    file << "% the following defines the mapping from image (pixel)\n"
         << "% coordinates to paper (point) coordinates :\n"
         << _printed.x0 << ' ' << _printed.y0 << " translate\n"
         << static_cast<float>(_printed.x1 - _printed.x0) / dx << ' '
         << static_cast<float>(_printed.y1 - _printed.y0) / dy << " scale\n"
         << "0 " << dy << " translate\n"
         << "1 -1 scale\n"
         << -_range.x0 << ' ' << -_range.y0 << " translate\n";
}

std::ostream& tbl_pswriter::body() {
    tnl_require(_open);
    return _body;
}

void tbl_pswriter::set_line_width(float width) {
    body() << width << " setlinewidth\n";
}

void tbl_pswriter::set_point_radius(float radius) {
    tnl_require(_open);
    // Unlike the line width, the radius is no PostScript state: it is kept here and written out
    // with each later point.
    _point_radius = radius;
}

void tbl_pswriter::set_colour(float red, float green, float blue) {
    body() << red << ' ' << green << ' ' << blue << " setrgbcolor\n";
}

void tbl_pswriter::comment(const std::string& text) {
    body() << "% " << on_one_line(text) << '\n';
}

void tbl_pswriter::point(float x, float y) {
    body() << "% point :\nnewpath\n"
           << x << ' ' << y << ' ' << _point_radius << " 0 360 arc\nfill\n\n";
}

void tbl_pswriter::line(float x1, float y1, float x2, float y2) {
    body() << "% line :\nnewpath\n"
           << x1 << ' ' << y1 << " moveto\n"
           << x2 << ' ' << y2 << " lineto\nstroke\n\n";
}

void tbl_pswriter::circle(float x, float y, float radius) {
    body() << "% circle :\nnewpath\n" << x << ' ' << y << ' ' << radius << " 0 360 arc\nstroke\n\n";
}

void tbl_pswriter::curve(const float* xs, const float* ys, int n) {
    tnl_require(n >= 1);
    body() << "% curve :\nnewpath\n";
    for (int i = 0; i < n; ++i) {
        body() << xs[i] << ' ' << ys[i] << (i == 0 ? " moveto\n" : " lineto\n");
    }
    body() << "stroke\n\n";
}

void tbl_pswriter::text(float x, float y, const std::string& text) {
    // The page mapping flips y, which would mirror the letters, so the text is drawn in a frame
    // flipped back around its anchor; gsave and grestore confine that frame to this string.
    body() << "% text :\nnewpath\ngsave\n " << x << ' ' << y << " translate\n"
           << " 0 0 moveto\n 1 -1 scale\n (" << escaped(text) << ") show\ngrestore\n\n";
}
