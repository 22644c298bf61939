#pragma once

namespace quarnel::vision::stabilization {

/// Moves a view along one axis after a camera that would else get too far away. It does as a driver
/// does behind another car: it speeds up and brakes as gently as the room between them allows.
class PanFollower {
public:
    struct Settings {
        double limit;   ///< The largest distance from the camera that may last.
        bool recentre;  ///< Whether the view may come closer than that, and pass the camera.
        double haste;   ///< How many times as quickly as usual the frames follow each other.
        bool hold;      ///< Whether the view stays where it is, wherever the camera goes.
    };
    /// The latest frame, as seen from the view.
    struct Sight {
        double lag;         ///< Of the view behind the camera.
        double cameraStep;  ///< Since the frame before.
        double viewStep;    ///< What the view has moved by unhelped.
    };

    /// Tells by how much further the view must move.
    double follow(Sight seen, const Settings& settings);

private:
    struct Range {
        double low = 0;
        double high = 0;
    };

    void watch(double cameraStep, double haste);
    double coast(const Sight& seen, const Settings& settings) const;
    double slowingAhead(double way, const Sight& seen, const Settings& settings) const;

    double _jitter = 0;       ///< How far the camera is ahead of its path without jitter.
    double _cameraSpeed = 0;  ///< Along that path.
    double _panSpeed = 0;     ///< Free of sways, too.
    double _sway = 0;         ///< How far the camera has moved beside its pan.
    Range _recentSways;
    Range _earlierSways;
    unsigned int _recentFrames = 0;
    double _speed = 0;  ///< The view's.
    double _help = 0;   ///< The part of it that is not the view's own.
};

}  // namespace quarnel::vision::stabilization
