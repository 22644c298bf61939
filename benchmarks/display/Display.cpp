// Both displays, off screen, with 1280 x 720 frames against a bare loop that uploads and draws one
// texture.

#define GL_GLEXT_PROTOTYPES
#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GL/gl.h>

#include <algorithm>
#include <cstdio>

#include "benchmarks/support/Bench.h"
#include "quarnel/display/directx/Display.h"
#include "quarnel/display/directx/Image.h"
#include "quarnel/display/opengl/Context.h"
#include "quarnel/display/opengl/Display.h"
#include "quarnel/display/opengl/Image.h"
#include "tests/support/Files.h"

using namespace quarnel;

namespace {

constexpr int kWidth = 1280;
constexpr int kHeight = 720;
constexpr int kFrames = 60;
const Size kSize(kWidth, kHeight);

// The yardstick: a pbuffer context of its own, one texture and one quad in immediate mode. No
// texture is ever bound by name, so every texture call here works on the context's default
// texture.
class BareLoop {
public:
    BareLoop() {
        // The surfaceless platform lets this run without a window system.
        _display =
            eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        eglInitialize(_display, nullptr, nullptr);
        eglBindAPI(EGL_OPENGL_API);
        const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE,
                                 EGL_OPENGL_BIT,   EGL_ALPHA_SIZE,  8,
                                 EGL_NONE};
        const EGLint size[] = {EGL_WIDTH, kWidth, EGL_HEIGHT, kHeight, EGL_NONE};
        EGLConfig config = nullptr;
        EGLint count = 0;
        eglChooseConfig(_display, wanted, &config, 1, &count);
        _surface = eglCreatePbufferSurface(_display, config, size);
        _context = eglCreateContext(_display, config, EGL_NO_CONTEXT, nullptr);
        makeCurrent();
        glEnable(GL_TEXTURE_2D);
        // The default minifying filter expects mipmaps. Only level 0 is ever given, so without
        // this line the texture would be incomplete and the quad would be drawn untextured.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        // A null pointer only reserves the storage; draw fills it anew for each frame.
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, kWidth, kHeight, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                     nullptr);
    }

    // The constructor checks none of its steps, so this result is how main learns whether there is
    // a usable context.
    bool makeCurrent() { return eglMakeCurrent(_display, _surface, _surface, _context); }

    static void draw(const Image& frame) {
        glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWidth, kHeight, GL_BGRA, GL_UNSIGNED_BYTE,
                        frame.getBaseAddress());
        glBegin(GL_QUADS);
        for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
            // Corners run from 0 to 1 and are stretched to clip space from -1 to 1, which the
            // untouched identity matrices pass through. Corner (0, 0) becomes vertex (-1, -1) with
            // texture coordinate (0, 1): the frame's first row is its top, so its last row belongs
            // at the bottom.
            glTexCoord2i(x, 1 - y);
            glVertex2i(2 * x - 1, 2 * y - 1);
        }
        glEnd();
        // Waits for the drawing itself; otherwise the time would cover little more than queueing
        // the commands.
        glFinish();
    }

private:
    EGLDisplay _display;
    EGLSurface _surface;
    EGLContext _context;
};

}  // namespace

int main() {
    BareLoop bare;
    Image frame, planes;
    if (!bare.makeCurrent() || !frame.setParameters(kSize, Image::BGR32, Image::TOP_LEFT)) {
        std::fputs("display: there is no OpenGL\n", stderr);
        return 1;
    }
    const test::Bytes noise = test::randomBytes(frame.getEndAddress() - frame.getBaseAddress(), 1);
    std::ranges::copy(noise, frame.getBaseAddress());
    frame.convert(planes, Image::YUV420);

    display::opengl::Context context;
    display::opengl::Display opengl(&context, kSize);
    display::opengl::Image openglImage;
    openglImage.setImage(&frame);
    display::directx::Display directx(display::WindowHandle::offScreen(kSize));
    display::directx::Image directxImage;
    if (!context.initialize(kSize, nullptr) || !directx.initialize()) return 1;

    const auto drawWithOpenGL = [&] {
        for (int i = 0; i < kFrames; ++i) {
            opengl.startDrawing();
            opengl.draw(openglImage);
            opengl.endDrawing();
            // The bare loop finishes each frame too, so both sides are timed up to the same point.
            glFinish();
        }
    };
    const auto drawWithDirectX = [&](Image& image) {
        directxImage.setImage(&image);
        for (int i = 0; i < kFrames; ++i) {
            directx.draw(directxImage);
            directx.render();
        }
        // Done once for 60 frames. The picture read back replaces the source image, in the
        // source's own colour space.
        directx.captureBackBuffer(image, image.getColorSpace());
    };
    const auto drawBare = [&] {
        // A thread has one current context for OpenGL, and the display measured in turn with this
        // loop may have left its own in place.
        bare.makeCurrent();
        for (int i = 0; i < kFrames; ++i) BareLoop::draw(frame);
    };

    const bench::Timing first = bench::compare(drawWithOpenGL, drawBare, 10);
    const bench::Timing second = bench::compare([&] { drawWithDirectX(frame); }, drawBare, 10);
    // Only our time is kept: the run from YUV is printed but does not count in the score.
    const double yuv = bench::compare([&] { drawWithDirectX(planes); }, drawBare, 10).ours;
    // A run of 0.03 s over 60 frames gives 0.5 ms.
    const auto milliseconds = [](double seconds) { return seconds * 1e3 / kFrames; };
    // The score is the smaller of the two ratios, and the bare time shown is the better of its two
    // measurements.
    bench::report("display", std::min(first.ratio(), second.ratio()),
                  "opengl %.2f ms a frame, directx %.2f ms and %.2f ms from YUV, bare %.2f ms",
                  milliseconds(first.ours), milliseconds(second.ours), milliseconds(yuv),
                  milliseconds(std::min(first.peer, second.peer)));
}
