#pragma once

#include <optional>
#include <vector>

#include "libs/imagecore/pyramid/tic_dyadic_pyramid.h"
#include "libs/matching/features/MatchSet.h"
#include "libs/multiview/tmv_sampson_metrics.h"

namespace Tessel {

/// Matches the features of two nearby frames by their raw descriptors, level by level, within a
/// window around a predicted position. Positions are in pixels of level 0.
class ShortBaselineMatcher {
public:
    enum Direction { AtoB, BtoA };
    enum PredictionMode { NoPrediction = 0, Translation = 1, Homography = 2, Epipolar = 3 };

    /// Of one pass of `extend`.
    struct ExtensionStatistics {
        int accepted = 0;
        float percentNew = 0;  ///< This and the next are of the accepted tracks.
        float percentLinked = 0;
        int rejected = 0;
        float percentLost = 0;  ///< These five are of the rejected tracks.
        float percentForwardBackward = 0;
        float percentTrackError = 0;
        float percentOutOfRange = 0;
        float percentEpipolar = 0;
        float milliseconds = 0;
    };

    /// Of the last call of `match` or `matchAndExtend`.
    struct Statistics {
        int featuresA = 0;
        int featuresB = 0;
        int matches = 0;           ///< Descriptor matches and accepted tracks, linked or not.
        float percentMatched = 0;  ///< Of the larger feature set.
        int withoutCandidate = 0;
        int descriptorMatches = 0;
        float percentDescriptorMatches = 0;
        int rejected = 0;
        float percentRejectedForDifference = 0;
        float percentRejectedForRatio = 0;
        ExtensionStatistics extensionAtoB;
        ExtensionStatistics extensionBtoA;
        float percentAtoB = 0;  ///< Of the matches.
        float percentBtoA = 0;
        float milliseconds = 0;
        float percentTimeMatching = 0;
        float percentTimeAtoB = 0;
        float percentTimeBtoA = 0;
        PredictionMode mode = NoPrediction;
    };

    /// A position in pixels of its own pyramid level.
    struct LevelPoint {
        float x = 0;
        float y = 0;
        int level = 0;
    };

    /// A feature of one image followed into the other.
    struct Track {
        int sourceIndex = 0;
        LevelPoint start;
        LevelPoint end;  ///< The guess, until the track is found.
        bool found = false;
        float forwardBackwardError = 0;  ///< A squared distance on the track's level.
        float trackError = 0;            ///< A mean absolute difference in grey levels.
    };

    /// Half the window's width and height. It must reach beyond the motion. Features that the
    /// common motion takes out of their windows stay unmatched, since only repetitions are left
    /// there, such as the next window of a house. Where that befalls most features, none is
    /// matched.
    void setSearchRadius(int radiusX, int radiusY);
    /// A match's difference for each descriptor byte must be below this.
    void setMaxMeanAbsDiff(double difference) { _maxMeanAbsDiff = difference; }
    /// The best difference over the second best must be below this.
    void setMaxRatio(double ratio) { _maxRatio = ratio; }

    /// The prediction from A to B; each call replaces the last.
    void setTranslation(double tx, double ty);
    void setHomography(const tnl_matrix_3x3& H);
    void clearPrediction();
    void predictAtoB(double x, double y, double& xB, double& yB) const;
    void predictBtoA(double x, double y, double& xA, double& yA) const;

    /// Admits only pairs whose Sampson error under xBᵀ F xA = 0 is below `threshold` times the
    /// square of the feature's scale.
    void setFundamental(const tnl_matrix_3x3& F, double threshold);
    void clearFundamental() { _epipolarMetric.reset(); }
    /// `p` lies in A and `q` in B, or the reverse when `backward`. True without a matrix.
    bool isEpipolarConsistent(const tnl_vector_2& p, const tnl_vector_2& q, bool backward,
                              double scale) const;

    /// Both sets need descriptors of one length, a multiple of 16.
    void match(const FeatureSetPtr& featuresA, const FeatureSetPtr& featuresB);
    /// `match`, then `extend` in both directions. **Adds features to both sets.**
    void matchAndExtend(const tic_grey_pyramid& pyramidA, const tic_grey_pyramid& pyramidB,
                        const FeatureSetPtr& featuresA, const FeatureSetPtr& featuresB);

    /// Each matching makes a new set, which shares the two feature sets. Null before the first.
    MatchSet2ViewPtr getMatches() const { return _matchSet; }
    const Statistics& statistics() const { return _statistics; }

    /// Follows one set's unmatched features into the other image, and matches each good track
    /// with the one free feature at its end, or with a new one if there is none. The sets must be
    /// those of the last matching.
    void extend(const tic_grey_pyramid& pyramidA, const tic_grey_pyramid& pyramidB,
                const FeatureSetPtr& featuresA, const FeatureSetPtr& featuresB, Direction direction,
                ExtensionStatistics& record);

    /// Follows each track from its start by Lucas-Kanade, and back again.
    static void trackForwardBackward(const tic_grey_pyramid& source, const tic_grey_pyramid& target,
                                     std::vector<Track>& tracks);

private:
    struct Rejections;
    /// The common motion from A to B, where it takes many features out of their windows.
    struct Escape {
        tnl_matrix_3x3 motion;
        bool isOfMost;
    };
    struct Links {
        int created = 0;
        int linked = 0;
    };

    static float percent(double part, double whole) { return whole > 0 ? 100 * part / whole : 0; }

    tnl_vector_2 predict(const FeaturePoint& feature, Direction direction) const;
    /// Sets `_escape`.
    void findEscape(const FeatureSet& A, const FeatureSet& B);
    bool escapes(const FeaturePoint& feature, Direction direction) const;
    bool isInWindow(const FeaturePoint& feature, const tnl_vector_2& place,
                    Direction direction) const;
    std::vector<Match2View> matchLevel(const FeatureSet& A, const FeatureSet& B, int level,
                                       int& rejectedForDifference);
    Track startTrack(const FeatureSet& source, int index, Direction direction) const;
    bool acceptTrack(const Track& track, const FeaturePoint& source, const tic_grey_pyramid& target,
                     Direction direction, Rejections& rejections) const;
    Links linkTracks(int firstLevel, int lastLevel, const std::vector<Track>& tracks,
                     FeatureSet& target, const std::vector<bool>& targetMatched,
                     Direction direction);

    int _searchRadiusX = 50;
    int _searchRadiusY = 50;
    double _maxMeanAbsDiff = 10.0;
    double _maxRatio = 0.75;
    float _maxForwardBackwardError = 1.0f;
    float _maxTrackError = 10.0f;
    PredictionMode _prediction = NoPrediction;
    tnl_matrix_3x3 _h = tnl_matrix_3x3::Identity();
    tnl_matrix_3x3 _hinv = tnl_matrix_3x3::Identity();
    std::optional<tmv_F_sampson_metric> _epipolarMetric;
    double _epipolarThreshold = 0;
    std::optional<Escape> _escape;
    MatchSet2ViewPtr _matchSet;
    Statistics _statistics;
};

}  // namespace Tessel
