#pragma once

#include <limits>

#include "capture/subject/Subject.h"

namespace CorePandrelTypes {

/// A subject whose placements, bounds and target states are expressions over named parameters.
/// Fields mean what their namesakes in `VSubject` do, and an empty expression is 0.
struct VSubjectParametrised {
    using TVector3 = VSubject::TVector3;
    using TExpressions3 = std::array<std::string, 3>;

    /// Marks a number that is not set.
    static constexpr double kUnset = std::numeric_limits<double>::max();

    /// Fixed for the subject. Its value is the first that is set of `m_Value`, `m_Expression`
    /// (over earlier static parameters) and `m_DefaultValue`, or else 0.
    struct VStaticParameter {
        std::array<std::uint8_t, 4> m_Flags{};
        std::string m_Name;
        std::string m_Expression;
        double m_Value = kUnset;
        double m_DefaultValue = kUnset;
        std::uint32_t m_Number = 0;

        bool operator==(const VStaticParameter&) const = default;
    };

    /// Hides a static parameter of the same name.
    struct VDynamicParameter {
        std::string m_Name;
        std::uint64_t m_Data = 0;
        double m_Value = 0;

        bool operator==(const VDynamicParameter&) const = default;
    };

    struct VJoint {
        using EJointType = VSubject::VJoint::EJointType;
        using enum VSubject::VJoint::EJointType;

        std::string m_Name;
        EJointType m_JointType = EDummy;
        TVector3 m_JointVector{};
        std::vector<double> m_Covariance;
        std::vector<double> m_Mean;
        std::vector<double> m_ExtraVectorA;
        std::vector<double> m_ExtraVectorB;
        std::vector<double> m_RangeCenteringState;
        std::vector<double> m_RangeMatrix;
        std::vector<double> m_SecondCovariance;
        std::vector<double> m_SecondMean;
        std::vector<double> m_SecondRangeCenteringState;
        std::vector<double> m_SecondRangeMatrix;

        bool operator==(const VJoint&) const = default;
    };

    struct VSegment {
        std::string m_Name;
        std::uint32_t m_Index = 0;
        std::uint32_t m_ParentIndex = VSubject::kNoParent;
        std::uint32_t m_TreeDepth = 0;
        VJoint m_Joint;
        TExpressions3 m_PreRotation{"0", "0", "0"};
        TExpressions3 m_PreTranslation{"0", "0", "0"};
        TVector3 m_AuxVectorA{};
        TVector3 m_AuxVectorB{};
        std::string m_AuxText;
        TExpressions3 m_AuxExpressionsA;
        TExpressions3 m_AuxExpressionsB;
        std::array<std::string, 6> m_Bounds{"0", "0", "0", "0", "0", "0"};

        bool operator==(const VSegment&) const = default;
    };

    struct VMarker {
        std::string m_Name;
        std::uint32_t m_Id = 0;
        bool m_Flag = false;
        double m_Value = 0;
        std::uint64_t m_ExtraValue = 0;
        std::uint64_t m_Data = 0;

        bool operator==(const VMarker&) const = default;
    };

    struct VTarget {
        using EType = VSubject::VTarget::EType;
        using enum VSubject::VTarget::EType;

        std::vector<double> m_Covariance;
        std::vector<std::uint32_t> m_MarkerIndices;
        std::vector<std::uint32_t> m_ParentSegments;
        std::vector<std::string> m_StateExpressions;
        std::vector<double> m_SecondCovariance;
        std::vector<TVector3> m_ViewNormals;
        EType m_Type = ELocalPointToWorldPoint;
        double m_Weight = 1;
        std::uint32_t m_DynamicParameterCount = 0;

        bool operator==(const VTarget&) const = default;
    };

    std::string m_Name;
    std::string m_TextA;
    std::string m_TextB;
    std::int32_t m_SubjectValue = 0;
    std::vector<VStaticParameter> m_StaticParameters;
    std::vector<VDynamicParameter> m_DynamicParameters;
    std::vector<VSegment> m_Segments;
    std::vector<VMarker> m_Markers;
    std::vector<VTarget> m_Targets;

    /// One value, or `kUnset`, for each degree of freedom, segment after segment.
    std::vector<double> m_DofValues;

    bool operator==(const VSubjectParametrised&) const = default;
};

}  // namespace CorePandrelTypes
