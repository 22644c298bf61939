#pragma once

#include <list>
#include <memory>
#include <utility>

#include "quarnel/Export.h"
#include "quarnel/display/Primitive.h"
#include "quarnel/display/directx/Transformation.h"

namespace quarnel::display::directx {

/// Points, lines or triangles.
class QUARNEL_API Primitive : public virtual display::Primitive {
public:
    enum TypeEnum : unsigned int {
        POINT_LIST = 1,
        LINE_LIST = 2,
        LINE_STRIP = 3,
        TRIANGLE_LIST = 4,
        TRIANGLE_STRIP = 5,
        TRIANGLE_FAN = 6,
    };

    TypeEnum getType() const { return _type; }
    void setType(TypeEnum type) { _type = type; }
    std::list<Transformation> getTransformations() const { return _transformations; }
    /// They are applied in this order.
    void setTransformations(std::list<Transformation> transformations) {
        _transformations = std::move(transformations);
    }

    /// What to draw with. The display calls this.
    virtual void setDirect3DDevice(const std::shared_ptr<Renderer>& renderer) {
        _renderer = renderer;
    }
    /// Use the display's `draw`. False when the vertices do not make whole lines or triangles.
    bool draw(const Size& displaySize) override;

protected:
    std::weak_ptr<Renderer> _renderer;

private:
    TypeEnum _type = POINT_LIST;
    std::list<Transformation> _transformations;
};

}  // namespace quarnel::display::directx
