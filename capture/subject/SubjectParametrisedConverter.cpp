/*
 * Converts a subject between a form whose placements, bounds and target states are expression
 * texts and a form that holds them as numbers. Towards numbers, one parser is prepared from the
 * subject's static parameters and shared by the segments and targets, while markers and joint
 * statistics are copied without it. Failures are gathered into the returned bool, and what was
 * already written stays in the output. In both directions CopySubjectFields must run first,
 * because it sizes the lists that the loops then index.
 */
#include "capture/subject/SubjectParametrisedConverter.h"

#include "libs/diagnostics/Log.h"
#include "libs/numerics/rotations/Rotations.h"

namespace CorePandrelTypesUtils {
namespace {

// The fields that both forms share are copied alike in either direction.

void CopySubjectFields(const auto& from, auto& to) {
    to.m_Name = from.m_Name;
    to.m_SubjectValue = from.m_SubjectValue;
    to.m_Segments.resize(from.m_Segments.size());
    to.m_Markers.resize(from.m_Markers.size());
    to.m_Targets.resize(from.m_Targets.size());
}

void CopySegmentFields(const auto& from, auto& to) {
    to.m_Name = from.m_Name;
    to.m_Index = from.m_Index;
    to.m_ParentIndex = from.m_ParentIndex;
    to.m_TreeDepth = from.m_TreeDepth;
    to.m_AuxVectorA = from.m_AuxVectorA;
    to.m_AuxVectorB = from.m_AuxVectorB;
}

// The parametrised form has two sets of statistics, and this copies the first. Towards numbers,
// ConvertJoint may then replace it with the second.
void CopyJointFields(const auto& from, auto& to) {
    to.m_Name = from.m_Name;
    to.m_JointType = from.m_JointType;
    to.m_JointVector = from.m_JointVector;
    to.m_Covariance = from.m_Covariance;
    to.m_Mean = from.m_Mean;
    to.m_RangeCenteringState = from.m_RangeCenteringState;
    to.m_RangeMatrix = from.m_RangeMatrix;
}

void CopyMarkerFields(const auto& from, auto& to) {
    to.m_Name = from.m_Name;
    to.m_Id = from.m_Id;
    to.m_Value = from.m_Value;
    to.m_Flag = from.m_Flag;
    to.m_Data = from.m_Data;
}

// The state is left to the callers, because it is numbers on one side and texts on the other.
void CopyTargetFields(const auto& from, auto& to) {
    to.m_Type = from.m_Type;
    to.m_Weight = from.m_Weight;
    to.m_DynamicParameterCount = from.m_DynamicParameterCount;
    to.m_MarkerIndices = from.m_MarkerIndices;
    to.m_ParentSegments = from.m_ParentSegments;
    to.m_Covariance = from.m_Covariance;
    to.m_ViewNormals = from.m_ViewNormals;
}

/// Writes all of the values, or none.
bool EvaluateGroup(const VDynamicExpressionParserSimple& parser, std::span<const std::string> texts,
                   std::span<double> values) {
    // The whole group is validated before the first value is written, so one bad text among three
    // leaves all three values as they were. `values` needs at least as many elements as `texts`,
    // since one index serves both.
    if (std::vector<std::string> errors; !ValidateExpressionGroup(parser, texts, errors)) {
        return false;
    }
    for (std::size_t i = 0; i < texts.size(); ++i) parser.EvaluateExpression(texts[i], values[i]);
    return true;
}

bool ConvertTarget(const VDynamicExpressionParserSimple& parser,
                   const VSubjectParametrised::VTarget& input, VSubject::VTarget& output) {
    CopyTargetFields(input, output);
    // Evaluated into a local vector, so that a failure leaves m_State as it was, although the
    // other fields have been copied by then.
    std::vector<double> state(input.m_StateExpressions.size());
    if (!EvaluateGroup(parser, input.m_StateExpressions, state)) return false;
    output.m_State = std::move(state);
    return true;
}

// An empty statistic counts as absent and fits. With 3 degrees of freedom a mean needs 3 values
// and a covariance 3 * 3 = 9, so one of 6 is refused.
bool HasFittingStatistics(const VSubject::VJoint& joint) {
    const std::size_t freedoms = CorePandrelTypes::JointDegreesOfFreedom(joint.m_JointType);
    const auto fits = [](const std::vector<double>& values, std::size_t size) {
        return values.empty() || values.size() == size;
    };
    return fits(joint.m_Mean, freedoms) && fits(joint.m_RangeCenteringState, freedoms) &&
           fits(joint.m_Covariance, freedoms * freedoms) &&
           fits(joint.m_RangeMatrix, freedoms * freedoms);
}

}  // namespace

bool ConvertSubject(const VSubjectParametrised& i_rInput, VSubject& o_rOutput) {
    VDynamicExpressionParserSimple parser;
    std::vector<std::string> errors;
    bool converted = parser.InitialiseFromSubject(i_rInput, errors);
    if (!converted) {
        VANTRACE_ERROR("SubjectUtils", "Error parsing subject static parameter expressions");
    }

    CopySubjectFields(i_rInput, o_rOutput);
    // Kept apart from `converted`, since a segment whose expressions fail must not stop the loop.
    bool isPlaced = true;
    for (std::size_t i = 0; converted && i < i_rInput.m_Segments.size(); ++i) {
        VSubject::VSegment& segment = o_rOutput.m_Segments[i];
        isPlaced &= ConvertSegment(parser, i_rInput.m_Segments[i], segment, false);
        // ConvertSegment returns false for either kind of failure, so the joint is checked again
        // to tell them apart. If the second of three segments has a bad bound, the third is still
        // converted; if its mean has the wrong size, the third and all markers are skipped.
        converted = HasFittingStatistics(segment.m_Joint);
    }
    for (std::size_t i = 0; converted && i < i_rInput.m_Markers.size(); ++i) {
        converted = ConvertMarker(i_rInput.m_Markers[i], o_rOutput.m_Markers[i]);
    }
    // Runs whatever happened before, so one call logs the faults of all targets. A later success
    // cannot hide an earlier failure, because `converted` is only lowered here.
    for (std::size_t i = 0; i < i_rInput.m_Targets.size(); ++i) {
        if (ConvertTarget(parser, i_rInput.m_Targets[i], o_rOutput.m_Targets[i])) continue;
        VANTRACE_ERROR("SubjectUtils", "Could not evaluate state expressions in target %1%", i);
        converted = false;
    }
    return converted && isPlaced;
}

bool ConvertSegment(const VDynamicExpressionParserSimple& i_rParser,
                    const VSubjectParametrised::VSegment& i_rInput, VSubject::VSegment& o_rOutput,
                    bool i_UseSecondSet) {
    CopySegmentFields(i_rInput, o_rOutput);
    bool converted = ConvertJoint(i_rInput.m_Joint, o_rOutput.m_Joint, i_UseSecondSet);
    if (!converted) {
        VANTRACE_ERROR("SubjectUtils", "Could not generate joint for segment '%1%'",
                       i_rInput.m_Name);
    }

    // Lowers `converted` by reference instead of returning a result, so a bad group does not keep
    // the next ones from being evaluated.
    const auto evaluate = [&](const char* field, const auto& texts, auto& values) {
        if (EvaluateGroup(i_rParser, texts, values)) return;
        VANTRACE_ERROR("SubjectUtils", "Could not evaluate %1% expressions in segment '%2%'", field,
                       i_rInput.m_Name);
        converted = false;
    };
    evaluate("m_PreTranslation", i_rInput.m_PreTranslation, o_rOutput.m_PreTranslation);
    evaluate("m_PreRotation", i_rInput.m_PreRotation, o_rOutput.m_PreRotation);
    evaluate("m_Bounds", i_rInput.m_Bounds, o_rOutput.m_Bounds);
    WrapRotationVector(o_rOutput.m_PreRotation);
    return converted;
}

bool ConvertJoint(const VSubjectParametrised::VJoint& i_rInput, VSubject::VJoint& o_rOutput,
                  bool i_UseSecondSet) {
    CopyJointFields(i_rInput, o_rOutput);
    if (i_UseSecondSet) {
        o_rOutput.m_Covariance = i_rInput.m_SecondCovariance;
        o_rOutput.m_Mean = i_rInput.m_SecondMean;
        o_rOutput.m_RangeCenteringState = i_rInput.m_SecondRangeCenteringState;
        o_rOutput.m_RangeMatrix = i_rInput.m_SecondRangeMatrix;
    }
    // Judges the set that was chosen, after the copy: statistics that do not fit are already in
    // the output when this returns false.
    return HasFittingStatistics(o_rOutput);
}

bool ConvertMarker(const VSubjectParametrised::VMarker& i_rInput, VSubject::VMarker& o_rOutput) {
    CopyMarkerFields(i_rInput, o_rOutput);
    return true;
}

void ConvertSubjectToParametrised(const VSubject& i_rInput, VSubjectParametrised& o_rOutput) {
    CopySubjectFields(i_rInput, o_rOutput);
    for (std::size_t i = 0; i < i_rInput.m_Segments.size(); ++i) {
        ConvertSegmentToParametrised(i_rInput.m_Segments[i], o_rOutput.m_Segments[i]);
    }
    for (std::size_t i = 0; i < i_rInput.m_Markers.size(); ++i) {
        ConvertMarkerToParametrised(i_rInput.m_Markers[i], o_rOutput.m_Markers[i]);
    }
    for (std::size_t i = 0; i < i_rInput.m_Targets.size(); ++i) {
        const VSubject::VTarget& plain = i_rInput.m_Targets[i];
        VSubjectParametrised::VTarget& target = o_rOutput.m_Targets[i];
        CopyTargetFields(plain, target);
        target.m_SecondCovariance = plain.m_Covariance;
        target.m_StateExpressions = StateToExpressionTexts(plain.m_State);
    }
}

void ConvertSegmentToParametrised(const VSubject::VSegment& i_rInput,
                                  VSubjectParametrised::VSegment& o_rOutput) {
    CopySegmentFields(i_rInput, o_rOutput);
    ConvertJointToParametrised(i_rInput.m_Joint, o_rOutput.m_Joint);
    // These are the three groups that ConvertSegment evaluates; a field added here needs its
    // counterpart there.
    o_rOutput.m_PreTranslation = ToExpressionTexts(i_rInput.m_PreTranslation);
    o_rOutput.m_PreRotation = ToExpressionTexts(i_rInput.m_PreRotation);
    o_rOutput.m_Bounds = ToExpressionTexts(i_rInput.m_Bounds);
}

void ConvertJointToParametrised(const VSubject::VJoint& i_rInput,
                                VSubjectParametrised::VJoint& o_rOutput) {
    CopyJointFields(i_rInput, o_rOutput);
    // With both sets equal, ConvertJoint gives back the same statistics whatever its
    // i_UseSecondSet says. Sizes are not checked here, so a misfit shows only on the way back.
    o_rOutput.m_SecondCovariance = i_rInput.m_Covariance;
    o_rOutput.m_SecondMean = i_rInput.m_Mean;
    o_rOutput.m_SecondRangeCenteringState = i_rInput.m_RangeCenteringState;
    o_rOutput.m_SecondRangeMatrix = i_rInput.m_RangeMatrix;
}

bool ConvertMarkerToParametrised(const VSubject::VMarker& i_rInput,
                                 VSubjectParametrised::VMarker& o_rOutput) {
    CopyMarkerFields(i_rInput, o_rOutput);
    return true;
}

}  // namespace CorePandrelTypesUtils
