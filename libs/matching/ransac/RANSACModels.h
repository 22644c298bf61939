#pragma once

#include "libs/matching/ransac/RANSACBase.h"

// The best matrices are those of the last `run` that kept a hypothesis, to be refined over the
// inliers: linear fits to these, or to one sample.
namespace Tessel {

/// A homography from view A to view B, judged by the symmetric transfer error.
class RANSACHomography : public RANSACBase {
public:
    RANSACHomography() : RANSACBase(4) {}

    std::string modelName() const override { return "H"; }
    tnl_matrix_3x3 bestHomography() const { return _bestHomography; }

private:
    double inlierThreshold(double sigma) const override;
    int errorDimensions() const override { return 2; }
    void fitSample(const Points& a, const Points& b) override;
    bool refits() const override { return true; }
    bool isCredible() const override;

    tnl_matrix_3x3 _bestHomography = tnl_matrix_3x3::Identity();
};

/// A fundamental matrix with bᵀ F a = 0, judged by the Sampson error. Views of a plane, or from one
/// place, leave it open: the result is then one of many that fit those matches, and may miss a few
/// beside the plane. Mismatches pass for matches when a search kept them all within about three
/// times an inlier's error.
class RANSACEpipolar : public RANSACBase {
public:
    RANSACEpipolar() : RANSACBase(7) {}

    std::string modelName() const override { return "F"; }
    tnl_matrix_3x3 bestFundamental() const { return _bestFundamental; }

protected:
    double inlierThreshold(double sigma) const override;
    int errorDimensions() const override { return 1; }
    void fitSample(const Points& a, const Points& b) override;
    bool refits() const override { return true; }

    tnl_matrix_3x3 _bestFundamental = tnl_matrix_3x3::Zero();
};

/// For views with little parallax, where epipolar geometry alone admits almost anything along the
/// epipolar lines: an inlier must also stay near a homography fitted to the same sample.
class RANSACLowParallax : public RANSACEpipolar {
public:
    /// In pixels of level 0. It must be set, and positive, before `run`.
    void setMaxParallax(double pixels) { _maxParallax = pixels; }

    std::string modelName() const override { return "WeakF"; }
    tnl_matrix_3x3 bestHomography() const { return _bestHomography; }

private:
    bool initialize() override;
    void fitSample(const Points& a, const Points& b) override;

    double _maxParallax = 0;
    tnl_matrix_3x3 _bestHomography = tnl_matrix_3x3::Identity();
};

}  // namespace Tessel
