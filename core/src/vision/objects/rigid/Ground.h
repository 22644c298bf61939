#pragma once

#include <memory>

#include "core/src/vision/objects/rigid/Box.h"
#include "core/src/vision/objects/rigid/Similarity.h"
#include "core/src/vision/objects/rigid/View.h"
#include "quarnel/base/Rectangle.h"
#include "quarnel/image/Image.h"

namespace quarnel::vision {

/// The ground around a moving object as it looks without the object, which is what tells the two
/// apart: where the object is, the ground has changed. Frames are `RGB24` or YUV, and all
/// coordinates those of frames that are `shrinkage` times smaller. Colours are those that
/// `tone` makes of the first frame, and of the next ones in their light.
class Ground {
public:
    /// Unless `object` holds it all, limbs that stick out must not pass for ground that moves or
    /// for what is seen there now and then.
    Ground(std::shared_ptr<const Image> frame, const objects::Box& object, int shrinkage,
           const objects::Tone& tone = {}, bool isWhole = true);

    /// Finds the ground in the next frame, and returns its motion since the last one. That is the
    /// `camera`'s, unless what surrounds the object's last place clearly moves otherwise. The frame
    /// is seen in the light that `tone` brings it into.
    objects::Similarity follow(const Image& frame, const objects::Similarity& camera,
                               const objects::Tone& tone = {});
    /// Whether the frame still shows it. After a cut, everything differs from the ground, and not
    /// just the object.
    bool isThere() const { return _isThere; }
    /// How much brighter it is than when `learn` was called.
    double light() const { return _light; }
    /// In squared grey levels: what differs by more from the ground is something else, and neither
    /// noise nor a trace of the compression.
    float change() const { return _change; }

    /// What `frame` shows. The fourth value says from 0 to 1 how far that differs from the ground,
    /// and a little where the ground has not been seen without the object. It is -1 on text.
    objects::View compare(const Image& frame, const Rectangle& area) const;
    /// Takes the ground from the frame, except below `object`.
    void learn(std::shared_ptr<const Image> frame, const objects::Box& object);
    /// Takes for ground what `frame` shows where the object was last, since it has left.
    void uncover(const Image& frame);
    /// Whether what lies there in the frame has been seen without the object.
    bool isKnownAt(double x, double y) const;
    /// In squared grey levels: how far `now` is from the ground that lies there in the frame.
    float differenceAt(double x, double y, const objects::Colour& now) const;
    /// From 0 to 1: how much of what lies below the object has.
    double known() const { return _known; }

private:
    /// What passed by at that place of the picture, or is hidden by what passes by. Nothing if it
    /// was hardly seen.
    const objects::Colour* newcomerAt(double x, double y) const;
    objects::View pictureOf(const Rectangle& area) const;
    void redraw();

    int _shrinkage;
    objects::Tone _tone;  ///< Of the latest frame.
    bool _isWhole;
    // The picture stays as it began until the ground has grown much, for moving it in each frame
    // would blur it. Its fourth value is 1 where the ground has been seen without the object.
    objects::View _picture;
    objects::View _newcomers;  ///< What may be passing by there, or else become the ground.
    objects::Box _object;      ///< In the picture, with a margin.
    // From the picture to the latest frame, and back.
    objects::Similarity _placement;
    objects::Similarity _origin;
    objects::Similarity _motion;  ///< In that frame.
    bool _isThere = true;
    double _light = 1;
    double _known = 0;
    float _change;
    std::shared_ptr<const Image> _frame;  ///< The last that was learnt: the ground farther away.
    objects::Similarity _framePlacement;
    objects::Tone _frameTone;
};

}  // namespace quarnel::vision
