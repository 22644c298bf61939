/*
 * Helpers for setters and getters that write only if a condition holds, and return that condition.
 */
#pragma once

namespace quarnel::gis {

template <class T>
bool copyIf(bool condition, T& target, const T& source) {
    if (condition) target = source;
    return condition;
}

template <class T>
bool storeIf(bool valid, T& field, bool& isSet, T value) {
    isSet = isSet || valid;
    return copyIf(valid, field, value);
}

}  // namespace quarnel::gis
