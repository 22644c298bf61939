#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "core/src/vision/objects/rigid/Box.h"
#include "core/src/vision/objects/rigid/Ground.h"
#include "core/src/vision/objects/rigid/ShadeEdge.h"
#include "core/src/vision/objects/rigid/Shades.h"
#include "core/src/vision/objects/rigid/Similarity.h"
#include "core/src/vision/objects/rigid/View.h"
#include "quarnel/base/Point.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// What a rigid object looks like, however it turns.
///
/// Its first picture is kept for good and alone says where the object is, since one that is renewed
/// in every frame adds up their errors. How it looked of late helps to tell whether it is there.
/// Each pixel speaks for the object as far as that explains it better than the ground does, so that
/// neither the ground in its box nor a similar piece of ground is taken for it. Large objects are
/// looked at in smaller pictures of the frames, which are `RGB24` or YUV, or `RGBA32` and
/// transparent where text is burned into them.
class Look {
public:
    struct Pose {
        Point<double> centre;
        double angle = 0;  ///< In radians, since the first picture; so the camera's turn counts.
        double scale = 1;
        double light = 1;  ///< The brightness, relative to the first picture's.
    };

    struct Found {
        Pose pose;
        double likeness = 0;  ///< From 0 to 1: how much of what is new there suits the object.
        /// The same, where the last frames' leaves no doubt either: strong compression and a zoom
        /// change the look of what goes on standing there.
        double usualLikeness = 0;
        double presence = 0;  ///< From 0 to 1: the evidence, compared with the last frames'.
        /// About 1, and less where a part of it is hidden, however slowly. 0 as long as too little
        /// of it has been seen on ground that is known.
        double wholeness = 0;
    };

    /// Whether its region holds the whole object and hardly anything else, or may be mostly ground
    /// and leave out a limb.
    enum class Fit { Tight, Loose };

    /// Another object, which is surely seen and is at `centre` in the latest frame.
    struct Other {
        const Look* look;
        Point<double> centre;
    };

    /// How many times smaller the pictures are that show enough of an object of that size.
    static int shrinkageFor(const Size& size);

    Look(std::shared_ptr<const Image> frame, const Rectangle& region, const Point<double>& centre,
         Fit fit = Fit::Tight);

    /// Turns to the next frame, before which the `camera` has moved the picture, and which `tone`
    /// brings into the light of the last one. Returns how the ground has moved.
    objects::Similarity follow(std::shared_ptr<const Image> frame,
                               const objects::Similarity& camera, const objects::Tone& tone = {});
    /// Says that both show the same thing, or one a part of the other.
    void join(const Look& other) { _thing = other._thing; }
    bool isJoined(const Look& other) const { return _thing == other._thing; }
    /// Until the next frame, what shows these is not taken for the object.
    void setOthers(std::vector<Other> others) { _others = std::move(others); }
    /// The one that it has turned to.
    const std::shared_ptr<const Image>& frame() const { return _frame; }
    /// Looks where the object was at first, so that `find` heeds little what is still there, unless
    /// that may be the object itself: wherever `find` looks, or only near the places where it is
    /// `expected`, and then `find` goes no farther than its reach. Once the object has been told
    /// from the ground there, these places may be `doubt` pixels off. This and `leaveGroundBehind`
    /// suit boxes that may be mostly ground.
    void lookBack(const std::vector<Point<double>>& expected = {}, double doubt = 0);
    /// Searches that frame `reach` pixels around each of `starts`, and then as far as `farthest`
    /// if what is found there looks less like the object than usual.
    Found find(const std::vector<Point<double>>& starts, double reach, double farthest = 0);
    /// Whether what was found at `pose` in that frame looks more like the ground than like the
    /// object, or stands on the ground and has the colours of what is around it, rather than those
    /// that the object had at first. Where all the ground is new, anything may be that.
    bool isGround(const Pose& pose) const;
    /// From 0 to 1: how much of an object at `centre` in that frame may be there, or be hidden by
    /// something else, as the ground there is not seen.
    float coverAt(const Point<double>& centre) const;
    /// Tells the object, which is at `pose` in that frame, from the ground in its first box, which
    /// stayed behind.
    void leaveGroundBehind(const Pose& pose);
    /// Takes the object to be at `pose` in that frame.
    void learn(const Pose& pose);
    /// Goes on learning the ground while the object is out of sight, perhaps at `centre`.
    void wait(const Point<double>& centre);

private:
    struct Pixel {
        double x, y;  ///< From the centre.
        objects::Colour colour;
        objects::Colour latest;  ///< Over the last few frames, in the first one's light.
        objects::Colour slopeX, slopeY;
        float weight;        ///< From 0 to 1: how surely it belongs to the object.
        float stayed = 0;    ///< From 0 to 1: how far it is still seen where it was at first.
        float covered = 0;   ///< From 0 to 1: how far that may be the object itself.
        float distinct = 0;  ///< From 0 to 1: how far nothing beside the object had its colour.
        float stands = 0;    ///< From 0 to 1: how surely that part still stands there.
        int seen = 0;        ///< In how many frames that could be told.
        float lasting = 0;   ///< The weight, averaged over many more frames.
    };

    /// The light on each place of an object. Shades lie on the ground, and the object drives
    /// through them: what one part of it has shown there holds for the next.
    class Light {
    public:
        Light(const Look& look, const Pose& pose);
        float operator()(double x, double y) const {
            if (_edge) return _mean * _edge->lightAt(_toShades.x(x, y), _toShades.y(x, y));
            return _shades ? _mean * (*_shades)(_toShades.x(x, y), _toShades.y(x, y)) : _mean;
        }

    private:
        // If there are any.
        const objects::ShadeEdge* _edge = nullptr;
        const objects::Shades* _shades = nullptr;
        float _mean;
        objects::Similarity _toShades;  ///< To the place where these were seen.
    };

    enum class Memory { First, All };

    /// Squared grey levels, which the noise in a plain object stays below.
    static constexpr float kNoise = 150;
    /// In pixels from the box to the ground that is looked at there.
    static constexpr double kMargin = 2.5;
    /// Squared grey levels, which the details of dull ground and of plain objects stay below.
    static constexpr float kDull = 50;
    /// A pixel of less weight does not count.
    static constexpr float kLeastWeight = 0.02;
    /// How fast the latest look follows what is seen.
    static constexpr float kRenewal = 0.2;
    /// After fewer frames without the object, it may have changed and may have others beside it.
    /// Later, that would rather be something else.
    static constexpr int kLost = 4;

    struct Match {
        double evidence = 0;  ///< Up to 1; below 0 if more speaks for the ground.
        double likeness = 0;
        double wholeness = 0;
        float seen = 1;  ///< The share that text leaves.
    };

    /// Whether it has been out of sight for longer than a moment.
    bool isLost() const { return _missed >= kLost; }

    // From here on, all is in pixels of the smaller pictures.

    /// What maps points of the look into the frame.
    static objects::Similarity placementOf(const Pose& pose);
    /// The object's box, which turns with it.
    objects::Box boxOf(const Pose& pose) const;
    static Pose moved(const Pose& pose, const objects::Similarity& motion);
    /// Text that was found since has been taken for a part of the object.
    void leaveOutText();
    /// Finds the mean and the variance of the object's first colours.
    void weighColours();

    // The place where it was first seen.

    /// Whether the object still stands where it was at first, though `pose` suits it better: ground
    /// that its neighbour leaves may look like it. What it would have uncovered tells.
    bool hasStayed(const Pose& pose) const;
    /// From 0 to 1: how much of what tells the object from the ground still stands there.
    double standing() const;
    /// Whether what is there stands where the object was at first, but much of it has changed
    /// since: the ground in its first box, such as the edge of a shade, which it has left.
    bool isLeftBehind(const Pose& pose) const;

    // What other objects and text hide.

    /// What the frame shows there, with the change of the ground as the fourth value. More than 1
    /// marks what shows another object, unless the object hides that where it is `expected`, and
    /// less than 0 marks text.
    objects::View compare(const Rectangle& area, const Pose& expected) const;
    void markOther(const Other& other, const Pose& expected, objects::View& shown) const;
    static bool showsText(const objects::Colour& now) { return now[3] < 0; }
    /// Text or another object.
    static bool showsOther(const objects::Colour& now) { return now[3] > 1 || showsText(now); }
    /// Where another object is in the latest frame, in pixels of its own pictures.
    Pose poseOf(const Other& other) const;
    /// Whether another one is seen there. However alike they look, one that is lost is elsewhere.
    bool isTaken(const objects::View& shown, const Pose& pose) const;
    /// From 0 to 1: how much of this object would be seen on the other one, and not below it.
    float shareOn(const Other& other, const objects::View& shown, const Pose& pose) const;
    /// The mean over what belongs to the object: little if it is as dull as the ground.
    float usualWeight() const;

    // Where it is.

    Pose search(const objects::View& shown, const Point<double>& start, double reach) const;
    /// Takes one Gauss-Newton step.
    Pose refine(const objects::View& shown, Pose pose) const;
    /// How well the object may be at `pose`: the more, the better.
    double rank(const objects::View& shown, const Pose& pose, std::size_t stride = 1) const;
    /// The same, wherever it is expected.
    double fitness(const objects::View& shown, const Pose& pose, std::size_t stride = 1) const;
    /// From 0 to 1: how little the frame tells how far the object has turned.
    double roundnessOf(const objects::View& shown) const;
    /// In the next frame. What the frames do not go on showing fades.
    double expectedTurn() const;
    /// What speaks against another turn than that.
    double doubtOfTurn(const Pose& pose) const;

    // How well what a frame shows suits it.

    /// Nothing outside the look, or if it began at the frame's edge and so lacks some.
    const Pixel* pixelAt(double x, double y) const;
    /// The same, but nothing either where it rather shows the ground, or has not been told from it.
    const Pixel* ownPixelAt(double x, double y) const;
    /// The pixels in a row; 0 if it began at the frame's edge and so lacks some.
    int columns() const;
    /// From 0 to 1: how far the object itself, which has moved since the start, hides the ground at
    /// that pixel's first place and looks the same there.
    float coverOf(const Pixel& pixel, const objects::Similarity& fromStart) const;
    /// Looks at each `stride`th pixel.
    Match match(const objects::View& shown, const Pose& pose, std::size_t stride = 1,
                Memory memory = Memory::First) const;
    /// How much beside the object looks like a part of it, as a share of the object.
    float overhang(const objects::View& shown, const Pose& pose, std::size_t stride) const;
    /// How far pixels lose their weight that are still seen where the object was at first.
    float staying() const;
    /// From 0 to 1: how much of the ground below the object has been seen without it.
    float knownBelow(const objects::View& shown, const Pose& pose) const;
    /// From 0 to 1: to its first colour, but for the noise.
    static float likeness(const Pixel& pixel, const objects::Colour& now, double light);
    /// In squared grey levels: what noise, coding and blur make of the object.
    float noise() const;
    /// The same; more just says that a pixel differs.
    float tolerance(float light) const;
    /// From 0 to 1, which is the tolerance.
    static float difference(const Pixel& pixel, const objects::Colour& now, float light,
                            float tolerance, Memory memory);
    /// The mean of what it says, by weight, of the pixels and the colours `shown` in their places.
    template <typename Measure>
    float meanOf(const objects::View& shown, const Pose& pose, const Measure& measure) const;
    /// Those of the ground right next to the object's box.
    std::vector<objects::Colour> coloursAround(const objects::View& shown, const Pose& pose) const;
    /// The mean of these.
    objects::Colour rimOf(const objects::View& shown, const Pose& pose) const;
    /// From 0 to 1: how much of the object looks more like itself there than like the ground.
    float distinctionOf(const objects::View& shown, const Pose& pose) const;
    bool standsOut(const objects::View& shown, const Pose& pose) const;
    /// In squared grey levels: how much the object differs from that.
    float contrastOf(const objects::View& shown, const Pose& pose) const;

    // How light falls on it.

    /// The light on it in the first picture, relative to the whole.
    float firstShadeOn(const Pixel& pixel) const {
        return _edge ? _edge->lightAt(pixel.x, pixel.y) : 1;
    }
    /// From here on, the shades are learnt as the object drives through them.
    void leaveFirstPlace();
    /// An edge that goes along with the object, such as that of a dark cab, is none of a shade, but
    /// a part of its look.
    void judgeEdge(const objects::View& shown, Pose& pose);
    void takeEdgeForOwn();
    /// Finds out how light falls on the parts of the object, which is at `pose`, and on the whole.
    void learnShades(const objects::View& shown, Pose& pose);

    Fit _fit;
    Point<double> _firstPlace;  ///< In the first frame.
    int _shrinkage;
    /// Brings the latest frame into the light of the first one, and lets grey levels count alike in
    /// any weather.
    objects::Tone _tone;
    objects::Tone _lightChange;  ///< Since the last frame.
    std::shared_ptr<const Image> _frame;
    std::vector<Pixel> _pixels;
    std::vector<Point<double>> _outside;              ///< What is around its box, from the centre.
    objects::Colour _mean = objects::Colour::Zero();  ///< Of what surely belongs to the object.
    std::vector<objects::Colour> _firstRim;           ///< The ground right next to its first box.
    // In squared grey levels.
    float _variance = 0;  ///< Of the object's own colours.
    float _contrast = 0;  ///< Its mean difference from the ground around it, over a few frames.
    float _firstContrast = 0;
    float _usualChange = 0;  ///< Of its own colours since the first picture.
    Size _size;
    Ground _ground;
    std::shared_ptr<const char> _thing = std::make_shared<const char>();
    std::vector<Other> _others;
    Point<double> _expected;  ///< Its place in the latest frame.
    bool _isLeaving = false;  ///< There, a part of it is out of the picture.
    double _hidden = 0;       ///< The share of it that others hide there, while it is seen.
    objects::Similarity _groundMotion;  ///< Since the last frame.
    Pose _start;                        ///< Of the ground on which the object was first seen.
    bool _isExpected = false;           ///< At places that are known.
    Pose _pose;
    objects::Shades _shades;                  ///< There.
    std::optional<objects::ShadeEdge> _edge;  ///< Across the object in its first place.
    bool _isAtEdge = false;                   ///< Until it has left that place.
    double _roundness = 0;                    ///< In the last frame; 0 in a loose box.
    double _turn = 0;                         ///< In a frame, averaged over the last few.
    int _missed = 0;                          ///< The frames since it was last found.
    double _evidence = 0;                     ///< In the last frame.
    double _usualEvidence;
    double _likeness = 0;  ///< In the last frame.
    double _usualLikeness = 1;
    float _usualLasting = 0;  ///< The same, by the lasting weights.
    double _usualChangeAround = 0;
    float _distinction = 1;  ///< Of what was found in the last frame.
    float _usualDistinction = 1;
};

template <typename Measure>
float Look::meanOf(const objects::View& shown, const Pose& pose, const Measure& measure) const {
    const objects::Similarity place = placementOf(pose);
    float sum = 0, weights = 0;
    for (const Pixel& pixel : _pixels) {
        const double x = place.x(pixel.x, pixel.y);
        const double y = place.y(pixel.x, pixel.y);
        if (!shown.contains(x, y)) continue;
        sum += pixel.weight * measure(pixel, shown(x, y));
        weights += pixel.weight;
    }
    return weights > 0 ? sum / weights : 0;
}

}  // namespace quarnel::vision
