#pragma once

#include "quarnel/codecs/cot/Fragment.h"

namespace quarnel::codecs::cot {

/// A child of an event's "detail" element. This class holds any element as text; its subclasses
/// give typed access to the elements that the SDK knows.
class QUARNEL_API Detail : public Fragment {};

}  // namespace quarnel::codecs::cot
