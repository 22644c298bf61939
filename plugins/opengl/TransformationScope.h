/*
 * Brackets drawing with a push and a pop of the current matrix, so that transformations end with
 * the C++ scope, even on an early return.
 */
#pragma once

#include <list>

#include "plugins/gl/GL.h"
#include "quarnel/display/opengl/Transformation.h"

namespace quarnel::display::opengl {

/// Applies transformations to what is drawn while it lives.
class TransformationScope {
public:
    // Taken by value because apply is not const.
    explicit TransformationScope(std::list<Transformation> transformations) {
        glPushMatrix();
        for (Transformation& transformation : transformations) transformation.apply();
    }
    // A copy would pop the matrix a second time.
    TransformationScope(const TransformationScope&) = delete;
    TransformationScope& operator=(const TransformationScope&) = delete;
    ~TransformationScope() { glPopMatrix(); }
};

}  // namespace quarnel::display::opengl
