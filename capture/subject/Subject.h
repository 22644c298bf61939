#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace CorePandrelTypes {

/// A tracked object as a kinematic model: a tree of jointed segments, named markers, and targets
/// that tie markers to a segment.
///
/// Indices are positions in the subject's own vectors, and matrices are square and row-major. The
/// model validates nothing by itself: see `CheckSubject`.
struct VSubject {
    using TVector3 = std::array<double, 3>;

    /// The parent index of the root.
    static constexpr std::uint32_t kNoParent = 0xFFFFFFFF;

    struct VJoint {
        enum EJointType : std::int32_t { EFree, EThreeDof, ETwoDof, EOneDofA, EOneDofB, EDummy };

        std::string m_Name;
        EJointType m_JointType = EDummy;
        TVector3 m_JointVector{};

        // Sized by the joint's degrees of freedom. The range is optional, as a pair.
        std::vector<double> m_Covariance;
        std::vector<double> m_Mean;
        std::vector<double> m_RangeCenteringState;
        std::vector<double> m_RangeMatrix;

        bool operator==(const VJoint&) const = default;
    };

    struct VSegment {
        std::string m_Name;
        std::uint32_t m_Index = 0;
        std::uint32_t m_ParentIndex = kNoParent;  ///< Parents come before their children.
        std::uint32_t m_TreeDepth = 0;
        TVector3 m_PreRotation{};  ///< The axis times the angle in radians.
        TVector3 m_PreTranslation{};
        TVector3 m_AuxVectorA{};
        TVector3 m_AuxVectorB{};
        std::array<double, 6> m_Bounds{};
        VJoint m_Joint;

        bool operator==(const VSegment&) const = default;
    };

    /// Name and id are unique within the subject; the rest is only carried.
    struct VMarker {
        std::string m_Name;
        std::uint32_t m_Id = 0;
        double m_Value = 0;
        bool m_Flag = false;
        std::uint64_t m_Data = 0;

        bool operator==(const VMarker&) const = default;
    };

    struct VTarget {
        enum EType : std::int32_t {
            ELocalPointToWorldPoint,
            ELocalPointToWorldPointGaussian,
            ELocalPlaneToWorldPoint,
            ELocalPlaneToWorldPointGaussian,
            ELocalLineToWorldPoint,
            ELocalLineToWorldPointGaussian,
            /// State: rotation vector, translation, then each marker's local position.
            /// Covariance: 6 x 6 for the pose, then 3 x 3 for each marker.
            ERigidBody,
            EPCA,
            ETargetType8,
            ETargetType9,
        };

        EType m_Type = ELocalPointToWorldPoint;
        double m_Weight = 1;  ///< Among the targets that place the same marker.
        std::uint32_t m_DynamicParameterCount = 0;  ///< For `EPCA` only.
        std::vector<std::uint32_t> m_MarkerIndices;
        std::vector<std::uint32_t> m_ParentSegments;
        std::vector<double> m_State;
        std::vector<double> m_Covariance;
        std::vector<TVector3> m_ViewNormals;  ///< One a marker, each zero or of unit length.

        bool operator==(const VTarget&) const = default;
    };

    std::string m_Name;
    std::int32_t m_SubjectValue = 0;
    std::vector<VSegment> m_Segments;
    std::vector<VMarker> m_Markers;
    std::vector<VTarget> m_Targets;

    bool operator==(const VSubject&) const = default;
};

/// 0 for a type that is not known.
constexpr std::size_t JointDegreesOfFreedom(VSubject::VJoint::EJointType i_Type) {
    using enum VSubject::VJoint::EJointType;
    switch (i_Type) {
        case EFree: return 6;
        case EThreeDof: return 3;
        case ETwoDof: return 2;
        case EOneDofA:
        case EOneDofB: return 1;
        default: return 0;
    }
}

}  // namespace CorePandrelTypes
