#pragma once

#include <list>
#include <vector>

#include "core/src/strell/database/annotations/AnnotationLog.h"

namespace quarnel::strell::replay {

// What a player is told of a log. Each function appends copies that the list's owner frees.

using Actions = std::list<AnnotationAction*>;
using ID = AnnotationLog::ID;
using Offset = AnnotationLog::Offset;

/// The latest action of each of the annotations at or before `offset`, the latest first.
void forward(const AnnotationLog& log, const std::vector<ID>& ids, Offset offset, Actions& result);
/// The earliest action of each at or after `offset`, the earliest first, turned backwards.
void backward(const AnnotationLog& log, const std::vector<ID>& ids, Offset offset, Actions& result);
/// The actions from `first` to `last` inclusive; when `reverse`, each turned backwards by itself.
void range(const AnnotationLog& log, Offset first, Offset last, bool reverse, Actions& result);
/// The states of the live annotations, in the order of their creation.
void states(const AnnotationLog& log, Offset offset, bool clearedOnly, Actions& result);

}  // namespace quarnel::strell::replay
