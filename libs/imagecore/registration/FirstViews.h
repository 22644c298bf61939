#pragma once

#include <map>
#include <memory>
#include <tuple>
#include <vector>

#include "libs/imagecore/tic_image.h"
#include "libs/numerics/tnl_matrix.h"

namespace imagecore {

class FirstView;

/// Keeps points that are followed from frame to frame with what they showed at first. The errors of
/// the single steps are small, but many of them go the same way.
///
/// Points are known by their positions, so their owner need not do anything to be served.
class FirstViews {
public:
    FirstViews();
    ~FirstViews();

    /// Forgets all points.
    void clear();
    /// Makes the frame that points were last followed into the one that they are followed from.
    void advance();
    /// Corrects the ends of those that were found, which must be right to a pixel or so. Windows of
    /// more than 64 pixels are left as they are.
    void correct(const tic_grey_image& from, const tic_grey_image& to, int window,
                 const std::vector<tnl_vector_2>& starts, const std::vector<bool>& found,
                 std::vector<tnl_vector_2>& ends);

private:
    using Key = std::tuple<float, float, int>;
    using Views = std::map<Key, std::shared_ptr<FirstView>>;

    static Key keyOf(const tnl_vector_2& point, int window);

    Views _before;
    Views _now;
};

}  // namespace imagecore
