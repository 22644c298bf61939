/*
 * Grafts a rigid body into a subject as a segment with its own target and markers, and takes such
 * bodies out again. Adding turns a copy of the body into a single target; the numeric and the
 * parametrised form then meet in Attach, which adopts the markers, renumbers the segments and
 * inserts the new one. Removal goes from target to markers to segment. These parts refer to each
 * other by vector position, so inserting or erasing in the middle has to go with a renumbering.
 * Edits run through AllOrNothing, so a refusal leaves the caller's subject as it was.
 */
#include <ranges>
#include <set>

#include "capture/subject/RigidBodyDetail.h"
#include "capture/subject/SubjectCheck.h"

namespace CorePandrelTypesUtils::RigidBodyUtils {
namespace {

constexpr const char* kNotARigidBody = "Invalid inptut, subject %1% is not a rigid body!";
constexpr const char* kNoSuchSegment =
    "Cannot attach rigid body to segment %1% the segment does not exist!";

/// Runs an edit on a copy, so that one which fails half-way leaves no trace.
template <class TSubject>
bool AllOrNothing(TSubject& subject, auto edit) {
    TSubject edited = subject;
    if (!edit(edited)) return false;
    subject = std::move(edited);
    return true;
}

/// Adds `shift` to every reference to a segment behind the one at `position`.
void RenumberSegmentsAfter(auto& subject, std::uint32_t position, int shift) {
    const auto renumber = [&](std::uint32_t& index) {
        // The segment at `position` keeps its number, and so do references to it. kNoParent is no
        // position and must not be shifted.
        if (index > position && index != VSubject::kNoParent) index += shift;
    };
    // Runs before the vector itself grows or shrinks. Inserting behind segment 2 turns segment 4
    // with parent 3 into 5 with parent 4, while segment 3 with parent 2 becomes 4 and keeps its
    // parent. Parents of earlier segments are not visited, so a parent has to stand before its
    // children.
    for (auto& segment : subject.m_Segments | std::views::drop(position + 1)) {
        segment.m_Index += shift;
        renumber(segment.m_ParentIndex);
    }
    for (auto& target : subject.m_Targets) std::ranges::for_each(target.m_ParentSegments, renumber);
}

/// Appends copies of the target's markers to the subject's, and points the target at the copies.
template <class TMarker>
bool AdoptMarkers(std::vector<TMarker>& markers, auto& target, const std::string& bodyName,
                  const std::vector<TMarker>& bodyMarkers, std::uint32_t nextId) {
    std::set<std::string> names;
    for (const TMarker& marker : markers) {
        names.insert(marker.m_Name);
        // Ends up above the highest id in use: with a start value of 1, ids 0, 4 and 7 give 8.
        nextId = std::max(nextId, marker.m_Id + 1);
    }
    for (std::uint32_t& index : target.m_MarkerIndices) {
        if (index >= bodyMarkers.size()) return false;
        TMarker marker = bodyMarkers[index];
        marker.m_Name = bodyName + "_" + marker.m_Name;
        marker.m_Id = nextId++;
        // The set holds the subject's names as well as those adopted so far, so a target that
        // lists one marker twice is refused too.
        if (!names.insert(marker.m_Name).second) {
            return Refuse("Cannot add this marker, duplicate name: %1%", marker.m_Name);
        }
        index = static_cast<std::uint32_t>(markers.size());
        markers.push_back(std::move(marker));
    }
    return true;
}

/// A rigid body on its way into a subject of the same form.
template <class TSubject>
struct VGraft {
    std::string m_Name;
    typename TSubject::VSegment m_Segment;
    typename TSubject::VTarget m_Target;
    std::vector<typename TSubject::VMarker> m_Markers;
    // The id of the first adopted marker if the subject has no markers yet.
    std::uint32_t m_LowestMarkerId;
};

/// Makes the body the first child of the segment at `parent`.
template <class TSubject>
bool Attach(VGraft<TSubject> body, std::uint32_t parent, TSubject& subject) {
    if (body.m_Target.m_ParentSegments.size() != 1) {
        return Refuse("A rigid body target must have a single parent segment!");
    }
    if (StateOf(body.m_Target).size() != StateSize(body.m_Target.m_MarkerIndices.size())) {
        return Refuse("Cannot attach the rigid body, Incorrect state size!");
    }
    if (!AdoptMarkers(subject.m_Markers, body.m_Target, body.m_Name, body.m_Markers,
                      body.m_LowestMarkerId)) {
        return false;
    }

    auto& segment = body.m_Segment;
    segment.m_Name = segment.m_Joint.m_Name = body.m_Name;
    // Directly behind the parent and so ahead of its present children, which move back by one.
    segment.m_Index = parent + 1;
    segment.m_ParentIndex = parent;
    segment.m_TreeDepth = subject.m_Segments[parent].m_TreeDepth + 1;
    body.m_Target.m_ParentSegments = {segment.m_Index};

    // The new target joins the subject only after this call. Its parent index is parent + 1, which
    // the renumbering would take for an old segment and push to parent + 2.
    RenumberSegmentsAfter(subject, parent, +1);
    subject.m_Segments.insert(subject.m_Segments.begin() + segment.m_Index, segment);
    subject.m_Targets.push_back(std::move(body.m_Target));
    return true;
}

/// Makes room for a free joint directly behind the segment at `parent`.
void InsertUnsetDofValues(VSubjectParametrised& subject, std::uint32_t parent) {
    constexpr double kUnset = VSubjectParametrised::kUnset;
    // `before` counts the values up to and including the parent's joint. With joints of 6, 3 and 1
    // degrees of freedom and parent 1 it is 9, so the new values go in front of the last joint's.
    std::size_t before = 0;
    std::size_t total = 0;
    for (std::size_t i = 0; i < subject.m_Segments.size(); ++i) {
        total += CorePandrelTypes::JointDegreesOfFreedom(subject.m_Segments[i].m_Joint.m_JointType);
        if (i == parent) before = total;
    }
    std::vector<double>& values = subject.m_DofValues;
    if (values.size() < total) values.resize(total, kUnset);  // a created subject has none
    values.insert(values.begin() + before, kPoseSize, kUnset);
}

// Appends the body's parameters to the subject's. Static and dynamic ones share one set of names,
// so a static name that the subject already uses for a dynamic parameter is refused as well.
bool AdoptParameters(VSubjectParametrised& subject, const VSubjectParametrised& body) {
    std::set<std::string> names;
    for (const auto& parameter : subject.m_StaticParameters) names.insert(parameter.m_Name);
    for (const auto& parameter : subject.m_DynamicParameters) names.insert(parameter.m_Name);

    const auto adopt = [&](auto& own, const auto& incoming, const char* clash) {
        for (const auto& parameter : incoming) {
            if (!names.insert(parameter.m_Name).second) return Refuse(clash, parameter.m_Name);
            own.push_back(parameter);
        }
        return true;
    };
    return adopt(subject.m_StaticParameters, body.m_StaticParameters,
                 "Cannot add the rigid body, static parameter name clash: %1%") &&
           adopt(subject.m_DynamicParameters, body.m_DynamicParameters,
                 "Cannot add the rigid body, dynamic parameter name clash: %1%");
}

// Erases the markers at the `removed` positions and closes the gaps in the indices of the
// remaining targets. The body's own target must be gone by now, or it would count as another user.
bool RemoveMarkers(VSubject& subject, const std::set<std::uint32_t>& removed) {
    for (VSubject::VTarget& target : subject.m_Targets) {
        for (std::uint32_t& index : target.m_MarkerIndices) {
            if (removed.contains(index)) {
                return Refuse(
                    "No other target should be associated with a target that is part of a "
                    "RigidBody!");
            }
            // Moves down by the number of removed markers in front of it: with 2, 3 and 7 removed,
            // index 5 becomes 3 and index 8 becomes 5.
            index -= std::distance(removed.begin(), removed.lower_bound(index));
        }
    }
    // From the back, so that an erasure does not move the markers still to be erased.
    for (const std::uint32_t index : removed | std::views::reverse) {
        subject.m_Markers.erase(subject.m_Markers.begin() + index);
    }
    return true;
}

// Segment 0, and a segment that still carries another target, stay without an error. Children are
// a reason to refuse only when the segment would really go.
bool RemoveSegmentUnlessNeeded(VSubject& subject, std::uint32_t index) {
    const auto hangsOnIt = [&](const VSubject::VTarget& target) {
        return std::ranges::count(target.m_ParentSegments, index) > 0;
    };
    if (index == 0 || std::ranges::any_of(subject.m_Targets, hangsOnIt)) return true;
    if (std::ranges::count(subject.m_Segments, index, &VSubject::VSegment::m_ParentIndex) > 0) {
        return Refuse("No other segment should be parented to a RigidBody segment!");
    }
    RenumberSegmentsAfter(subject, index, -1);
    subject.m_Segments.erase(subject.m_Segments.begin() + index);
    return true;
}

}  // namespace

bool AttachRigidBodyTarget(const VRigidBodyAttachment& i_rAttachment, const std::string& i_rName,
                           const VSubject::VTarget& i_rTarget,
                           const std::vector<VSubject::VMarker>& i_rMarkers,
                           VSubject& io_rSubject) {
    if (i_rTarget.m_Type != ERigidBody) return Refuse("The input target is not of rigid body type");

    const auto& [segmentName, mean, covariance, rangeCentre, rangeMatrix] = i_rAttachment;
    const auto& segments = io_rSubject.m_Segments;
    // Searched from the back, so the last of several segments with this name becomes the parent.
    const auto found = std::ranges::find(segments.rbegin(), segments.rend(), segmentName,
                                         &VSubject::VSegment::m_Name);
    if (found == segments.rend()) return Refuse(kNoSuchSegment, segmentName);
    // The distance to the reverse end is one more than the forward position: among 4 segments, a
    // hit on the last gives 4 - 1 = 3 and on the first 1 - 1 = 0.
    const auto parent = static_cast<std::uint32_t>(segments.rend() - found - 1);

    if (mean.size() != kPoseSize || covariance.size() != kPoseSize * kPoseSize ||
        rangeCentre.size() != kPoseSize || rangeMatrix.size() != kPoseSize * kPoseSize) {
        return Refuse("Incorrectly sized attachment information!");
    }
    const VGraft<VSubject> body{.m_Name = i_rName,
                                .m_Segment = {.m_Joint = {.m_JointType = EFree,
                                                          .m_Covariance = covariance,
                                                          .m_Mean = mean,
                                                          .m_RangeCenteringState = rangeCentre,
                                                          .m_RangeMatrix = rangeMatrix}},
                                .m_Target = i_rTarget,
                                .m_Markers = i_rMarkers,
                                .m_LowestMarkerId = 1};
    return AllOrNothing(io_rSubject,
                        [&](VSubject& subject) { return Attach(body, parent, subject); });
}

bool AddRigidBody(const VSubject& i_rRigidBody, const std::string& i_rSegmentName,
                  double i_MinimumDeviation, VSubject& io_rSubject) {
    // The conversion merges targets and raises variances, which must not reach the caller's body.
    VSubject body = i_rRigidBody;
    if (!ConvertToRigidBodyTarget(i_MinimumDeviation, body)) {
        return Refuse(kNotARigidBody, body.m_Name);
    }
    const VSubject::VJoint& joint = body.m_Segments[0].m_Joint;
    const VRigidBodyAttachment attachment{i_rSegmentName, joint.m_Mean, joint.m_Covariance,
                                          joint.m_RangeCenteringState, joint.m_RangeMatrix};
    return AttachRigidBodyTarget(attachment, body.m_Name, body.m_Targets[0], body.m_Markers,
                                 io_rSubject);
}

// Unlike the numeric form, this keeps the body's whole root segment, takes over its parameters and
// picks the first segment with the given name.
bool AddRigidBody(const VSubjectParametrised& i_rRigidBody, const std::string& i_rSegmentName,
                  double i_MinimumDeviation, VSubjectParametrised& io_rSubject) {
    VSubjectParametrised body = i_rRigidBody;
    if (!ConvertToRigidBodyTarget(i_MinimumDeviation, body)) {
        return Refuse(kNotARigidBody, body.m_Name);
    }
    const auto& segments = io_rSubject.m_Segments;
    const auto found =
        std::ranges::find(segments, i_rSegmentName, &VSubjectParametrised::VSegment::m_Name);
    if (found == segments.end()) return Refuse(kNoSuchSegment, i_rSegmentName);
    const auto parent = static_cast<std::uint32_t>(found - segments.begin());

    const VGraft<VSubjectParametrised> graft{.m_Name = body.m_Name,
                                             .m_Segment = body.m_Segments[0],
                                             .m_Target = body.m_Targets[0],
                                             .m_Markers = body.m_Markers,
                                             .m_LowestMarkerId = 0};
    return AllOrNothing(io_rSubject, [&](VSubjectParametrised& subject) {
        // Has to see the segments without the new one. Afterwards the total would include the new
        // joint, and a subject without values would get that room twice.
        InsertUnsetDofValues(subject, parent);
        return Attach(graft, parent, subject) && AdoptParameters(subject, body);
    });
}

bool RemoveRigidBody(unsigned i_TargetIndex, VSubject& io_rSubject) {
    if (i_TargetIndex >= io_rSubject.m_Targets.size()) {
        return Refuse("Cannot remove ERigidBody target, out of range target index!");
    }
    // Refers to the caller's subject, not to the copy edited below, so it can still be read after
    // the copy's target is erased.
    const VSubject::VTarget& body = io_rSubject.m_Targets[i_TargetIndex];
    if (body.m_Type != ERigidBody) return Refuse("Cannot remove a non RigidBody target!");
    if (!CheckSubject(io_rSubject)) return false;

    return AllOrNothing(io_rSubject, [&](VSubject& subject) {
        // Comes first because the next two steps treat each target still present as another user
        // of the markers and the segment.
        subject.m_Targets.erase(subject.m_Targets.begin() + i_TargetIndex);
        return RemoveMarkers(subject, {body.m_MarkerIndices.begin(), body.m_MarkerIndices.end()}) &&
               RemoveSegmentUnlessNeeded(subject, body.m_ParentSegments[0]);
    });
}

bool RemoveRigidBodies(VSubject& io_rSubject) {
    return AllOrNothing(io_rSubject, [](VSubject& subject) {
        // The index stays after a removal, as the next target has moved into the same position.
        // The enclosing copy makes the whole run one edit: a failure at the third body also brings
        // back the first two.
        for (unsigned index = 0; index < subject.m_Targets.size();) {
            if (subject.m_Targets[index].m_Type != ERigidBody) {
                ++index;
            } else if (!RemoveRigidBody(index, subject)) {
                return false;
            }
        }
        return true;
    });
}

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
