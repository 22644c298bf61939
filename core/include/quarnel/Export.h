#pragma once

/// Marks a class or function as part of a shared library's interface. All else is hidden.
#define QUARNEL_API __attribute__((visibility("default")))
