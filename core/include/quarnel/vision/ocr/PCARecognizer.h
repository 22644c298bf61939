#pragma once

#include "quarnel/base/Point.h"
#include "quarnel/vision/ocr/Recognizer.h"

namespace quarnel {
class Buffer;
}

namespace quarnel::vision::ocr {

class PCAModel;

/// Compares a cell with a principal-component model of each class of characters, at the nominal
/// position and then at a few pixels around it, until one class fits much better than the others.
///
