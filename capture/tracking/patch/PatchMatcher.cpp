/*
 * Runs the patch tracker for single steps on images in memory. The tracker normally asks a
 * callback for its pixels, so small adapters here stand in for a video source. `MakePatchExemplar`
 * serves the image through `VSimpleCallback`, whereas `MatchPatchExemplar` hands it straight to
 * the search and needs only a stub. `TrackPatch` chains the two, and each step builds a tracker of
 * its own.
 */
#include "capture/tracking/patch/PatchMatcher.h"

#include "capture/tracking/patch/btt_tracker_impl.h"
#include "libs/diagnostics/Log.h"

namespace Fenra {
namespace {

class VSimpleTrackerImage final : public btt_tracker_image {
public:
    // Clones the window because the fields set here carry no row step, which a view into a wider
    // image would need. `pixels` points into `m_Copy` and is valid as long as this object.
    explicit VSimpleTrackerImage(const ByteImage& window) : m_Copy(window.clone()) {
        width = m_Copy.width();
        height = m_Copy.height();
        planes = 1;
        pixels = m_Copy.row(0);
    }

    // The object frees itself, so it must come from `new` and must not be used after this call.
    void release() override { delete this; }

private:
    ByteImage m_Copy;
};

/// For a tracker that is handed its image, and so never asks for pixels.
class VVerySimpleCallback : public btt_tracker_callback {
public:
    void progress(int, int, int) override {}
    int last_frame() override { return 0; }
    bool should_stop() override { return false; }

    void image_size(int, int& width, int& height) override {
        // The negated string literal is always false, so this check fails whenever the call is
        // reached.
        VANTRACE_CHECK(!"Not Implemented");
        width = height = 0;
    }
    btt_tracker_image* get_image(int, int, int, int, int) override {
        VANTRACE_CHECK(!"Not Implemented");
        return nullptr;
    }
};

/// Shows the same image in every frame.
class VSimpleCallback final : public VVerySimpleCallback {
public:
    explicit VSimpleCallback(const ByteImage& image) : m_Image(image) {}

    void image_size(int, int& width, int& height) override {
        width = m_Image.width();
        height = m_Image.height();
    }
    // The tracker receives a new image for each request and gives it back through `release`.
    btt_tracker_image* get_image(int, int x0, int y0, int width, int height) override {
        return new VSimpleTrackerImage(m_Image.view_if_inside(x0, y0, width, height));
    }

private:
    ByteImage m_Image;
};

}  // namespace

bool MakePatchExemplar(const ByteImage& i_Image, double i_X, double i_Y, int i_HalfWidth,
                       int i_HalfHeight, btt_exemplar& o_Exemplar) {
    // Declared before the tracker, which holds a pointer to it, and therefore destroyed after it.
    VSimpleCallback callback(i_Image);
    btt_tracker_impl tracker;
    tracker.set_callback(&callback);
    btt_status status;
    return tracker.make_exemplar(status, 0, i_X, i_Y, i_HalfWidth, i_HalfHeight, o_Exemplar) ==
           BTT_OK;
}

bool MatchPatchExemplar(const btt_exemplar& i_Exemplar, const ByteImage& i_Image, double i_X,
                        double i_Y, int i_SearchHalfWidth, int i_SearchHalfHeight,
                        double i_MinScore, double& o_X, double& o_Y, double& o_Score) {
    VVerySimpleCallback callback;
    btt_tracker_impl tracker;
    tracker.set_callback(&callback);
    // The minimum score and the exemplar must both be set before the search that uses them.
    tracker.set_min_score(i_MinScore);
    tracker.add_exemplar(i_Exemplar);
    btt_status status;
    return tracker.search_frame(status, 0, i_X, i_Y, i_SearchHalfWidth, i_SearchHalfHeight, &o_X,
                                &o_Y, &o_Score, i_Image) == BTT_OK;
}

bool TrackPatch(const ByteImage& i_ImageA, const ByteImage& i_ImageB, double i_X, double i_Y,
                int i_HalfWidth, int i_HalfHeight, int i_SearchHalfWidth, int i_SearchHalfHeight,
                double i_MinScore, double& o_X, double& o_Y, double& o_Score) {
    btt_exemplar exemplar;
    // The exemplar must be filled before it is matched. If cutting it fails, `&&` skips the search
    // and the three outputs stay untouched.
    return MakePatchExemplar(i_ImageA, i_X, i_Y, i_HalfWidth, i_HalfHeight, exemplar) &&
           MatchPatchExemplar(exemplar, i_ImageB, i_X, i_Y, i_SearchHalfWidth, i_SearchHalfHeight,
                              i_MinScore, o_X, o_Y, o_Score);
}

bool TrackPatch(const ByteImage& i_ImageA, const ByteImage& i_ImageB,
                const std::array<float, 2>& i_Point, int i_SearchHalfWidth, int i_SearchHalfHeight,
                double i_MinScore, double& o_X, double& o_Y, double& o_Score) {
    // A half size of 12 means 12 pixels to either side of the centre one: 2 * 12 + 1 = 25.
    constexpr int kHalfSize = 12;
    return TrackPatch(i_ImageA, i_ImageB, i_Point[0], i_Point[1], kHalfSize, kHalfSize,
                      i_SearchHalfWidth, i_SearchHalfHeight, i_MinScore, o_X, o_Y, o_Score);
}

}  // namespace Fenra
