#pragma once

#include <stdexcept>

/// Misuse of an image, such as resizing borrowed pixels or reading them as another type.
class tic_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// A refusal by one of the pixel primitives. The text begins with "error : ".
class tic_ipp_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};
