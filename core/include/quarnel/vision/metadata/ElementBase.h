#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "quarnel/Export.h"

namespace Metadata {

class DocumentWriter;

/// An element that owns others. Pointers to them stay valid for as long as it holds them.
class QUARNEL_API ElementBase {
public:
    virtual ~ElementBase() = default;

    /// With 1, as in a new document, a getter creates the child that it is asked for. With 0, as
    /// in one that was loaded, it returns null for a child that is absent.
    int getCreateOnAccess() const { return _createOnAccess; }
    /// Reaches the whole subtree.
    void setCreateOnAccess(int value) {
        for (ElementBase* child : getChildren()) {
            if (child) child->setCreateOnAccess(value);
        }
        _createOnAccess = value;
    }

protected:
    template <class Element>
    using Child = std::unique_ptr<Element>;

    /// Absent ones are null.
    virtual std::vector<ElementBase*> getChildren() const { return {}; }

    template <class Element>
    Element* access(Child<Element>& child) const {
        if (!child && _createOnAccess == 1) child = std::make_unique<Element>();
        return child.get();
    }
    /// Null outside the list.
    template <class Element>
    Element* access(std::vector<Child<Element>>& list, int index) const {
        return index >= 0 && index < std::ssize(list) ? access(list[index]) : nullptr;
    }

private:
    int _createOnAccess = 1;
};

}  // namespace Metadata
