/*
 * Keeps a mixed list of geometries in two views: _members owns them in order, and _byKind lists
 * plain pointers to the same objects by base type. add() fills both and clearKind() empties both,
 * so the two must change together. Copies are deep, rebuilt member by member through add().
 */
#include "quarnel/gis/GeometryCollection.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "core/src/gis/geometry/Kinds.h"

namespace quarnel::gis {

GeometryCollection::GeometryCollection(const GeometryCollection& other) : MultiGeometry(other) {
    for (const auto& member : other._members) add(duplicate(*member));
}

GeometryCollection& GeometryCollection::operator=(GeometryCollection other) {
    _type = other._type;
    // Swapping moves the owning pointers and not the geometries, so the addresses in _byKind still
    // hold.
    _members.swap(other._members);
    _byKind.swap(other._byKind);
    return *this;
}

Geometry& GeometryCollection::getGeometry(unsigned int index) {
    return const_cast<Geometry&>(std::as_const(*this).getGeometry(index));
}

const Geometry& GeometryCollection::getGeometry(unsigned int index) const {
    if (index < _members.size()) return *_members[index];
    throw std::out_of_range("GeometryCollection::getGeometry(" + std::to_string(index) +
                            ") out of range");
}

int GeometryCollection::getDimension() const {
    int dimension = -1;
    for (const auto& member : _members) dimension = std::max(dimension, member->getDimension());
    return dimension;
}

Geometry& GeometryCollection::add(std::unique_ptr<Geometry> member) {
    Geometry& added = *_members.emplace_back(std::move(member));
    _byKind[added.getBaseType()].push_back(&added);
    return added;
}

void GeometryCollection::clearKind(GeometryTypeEnum kind) {
    _byKind[kind].clear();
    std::erase_if(_members, [&](const auto& member) { return member->getBaseType() == kind; });
}

// The index counts within the kind of the target: among point, line, point, index 1 with a Point
// target finds the third member.
bool GeometryCollection::copyMember(Geometry& target, unsigned int index) const {
    const GeometryTypeEnum kind = target.getBaseType();
    return index < count(kind) && _byKind[kind][index]->copy(target);
}

}  // namespace quarnel::gis
