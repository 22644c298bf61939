#pragma once

#include <algorithm>

#include "capture/subject/RigidBodyLayout.h"
#include "capture/subject/RigidBodyUtils.h"
#include "libs/diagnostics/Log.h"

// What the sources of RigidBodyUtils share.
namespace CorePandrelTypesUtils::RigidBodyUtils {

using namespace RigidBodyLayout;
using enum VSubject::VTarget::EType;
using enum VSubject::VJoint::EJointType;

/// Logs an error, for `return Refuse(...)`.
bool Refuse(const char* message, const auto&... arguments) {
    VANTRACE_ERROR("RigidBodyUtils", message, arguments...);
    return false;
}

/// Logs why a question is answered with no, which is no error.
inline bool Deny(const char* reason) {
    VANTRACE_DEBUG("RigidBodyUtils", reason);
    return false;
}

inline bool IsSingleMarker(VSubject::VTarget::EType type) {
    return type == ELocalPointToWorldPoint || type == ELocalPointToWorldPointGaussian;
}

// A target's state in either form: numbers or expressions.
inline auto& StateOf(VSubject::VTarget& target) {
    return target.m_State;
}
inline auto& StateOf(VSubjectParametrised::VTarget& target) {
    return target.m_StateExpressions;
}

/// `Count` consecutive values, which must exist.
template <std::size_t Count, class T>
std::array<T, Count> Slice(const std::vector<T>& values, std::size_t first) {
    std::array<T, Count> slice;
    std::copy_n(values.begin() + first, Count, slice.begin());
    return slice;
}

}  // namespace CorePandrelTypesUtils::RigidBodyUtils
