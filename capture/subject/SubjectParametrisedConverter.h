#pragma once

#include "capture/subject/DynamicExpressionParser.h"
#include "capture/subject/expression/NumberText.h"

// Between the two forms of a subject. Outputs are resized, not cleared: what the other form does
// not hold stays as it was. Faults are logged as errors in "SubjectUtils".
namespace CorePandrelTypesUtils {

using CorePandrelTypes::VSubject;

/// Evaluates every expression. False when one cannot be evaluated, or a joint's statistics have the
/// wrong size. After such a joint or a failed static parameter, only the targets are converted.
bool ConvertSubject(const VSubjectParametrised& i_rInput, VSubject& o_rOutput);

/// False when the joint cannot be converted, or the placement or the bounds cannot be evaluated,
/// which then keep their former values.
bool ConvertSegment(const VDynamicExpressionParserSimple& i_rParser,
                    const VSubjectParametrised::VSegment& i_rInput, VSubject::VSegment& o_rOutput,
                    bool i_UseSecondSet);

/// False when a statistic is neither empty nor sized by the degrees of freedom.
bool ConvertJoint(const VSubjectParametrised::VJoint& i_rInput, VSubject::VJoint& o_rOutput,
                  bool i_UseSecondSet);

bool ConvertMarker(const VSubjectParametrised::VMarker& i_rInput, VSubject::VMarker& o_rOutput);

/// Writes each number as an expression that evaluates to it exactly. Statistics go into both sets.
void ConvertSubjectToParametrised(const VSubject& i_rInput, VSubjectParametrised& o_rOutput);
void ConvertSegmentToParametrised(const VSubject::VSegment& i_rInput,
                                  VSubjectParametrised::VSegment& o_rOutput);
void ConvertJointToParametrised(const VSubject::VJoint& i_rInput,
                                VSubjectParametrised::VJoint& o_rOutput);
bool ConvertMarkerToParametrised(const VSubject::VMarker& i_rInput,
                                 VSubjectParametrised::VMarker& o_rOutput);

}  // namespace CorePandrelTypesUtils
