#pragma once

#include <sstream>
#include <string>

/// Draws in image coordinates into an Encapsulated PostScript file, for debugging.
///
/// Set the page up, `open`, draw, and `close`, which writes the file. A call out of this order
/// throws tnl_exception.
class tbl_pswriter {
public:
    enum paper_size : int { letter = 5, legal = 6, a3 = 12, a4 = 13, b5 = 24 };
    enum paper_orientation : int { portrait = 0, landscape = 1 };

    tbl_pswriter();

    /// Sizes on paper are in points.
    void set_page_size(int width, int height);
    void set_bounding_box(int x0, int y0, int x1, int y1);
    void set_image_range(float xmin, float ymin, float xmax, float ymax);
    void extend_image_range(float x, float y);
    /// Centres the current image range within the paper's margins, keeping its aspect.
    /// Throws tnl_exception for an unknown paper or orientation.
    void set_paper(int paper, int orientation);

    void open(const std::string& file_name);
    /// False when the file could not be written.
    bool close();

    void set_line_width(float width);
    void set_point_radius(float radius);
    void set_colour(float red, float green, float blue);
    void comment(const std::string& text);
    void point(float x, float y);
    void line(float x1, float y1, float x2, float y2);
    void circle(float x, float y, float radius);
    /// A polyline through `n` >= 1 points.
    void curve(const float* xs, const float* ys, int n);
    void text(float x, float y, const std::string& text);

private:
    template <class T>
    struct box {
        T x0, y0, x1, y1;
    };

    /// Throws unless the document is open.
    std::ostream& body();
    void write_header(std::ostream& file) const;
    void write_mapping(std::ostream& file) const;

    box<int> _page{};
    box<int> _printed{};
    box<float> _range{10000, 10000, -10000, -10000};
    bool _open = false;
    float _point_radius = 1;
    std::string _file_name;
    std::ostringstream _body;
};
