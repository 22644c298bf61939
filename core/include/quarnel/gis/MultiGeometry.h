#pragma once

#include "quarnel/gis/Polygon.h"

namespace quarnel::gis {

/// A geometry made of others. Members keep the subtype with which they are added.
class QUARNEL_API MultiGeometry : public Geometry {
public:
    virtual unsigned int getNumberOfGeometries() const = 0;

    /// The index must be below the count.
    virtual Geometry& getGeometry(unsigned int index) = 0;
    virtual const Geometry& getGeometry(unsigned int index) const = 0;
    /// False when there is no such member, or `target` is of another class.
    virtual bool getGeometry(Geometry& target, unsigned int index) const;

    bool isEmpty() const override { return getNumberOfGeometries() == 0; }
    bool getEnvelope(Point& min, Point& max) const override;
    using Geometry::getEnvelope;

protected:
    using Geometry::Geometry;
    void alignMembers() override;
};

/// What the three collections of a single kind share.
template <class Member>
class QUARNEL_API MultiGeometryOf : public MultiGeometry {
public:
    GeometryTypeEnum getPointSubtype() const { return getSubtypeOf(POINT); }

    Member& operator[](unsigned int index) { return _members[index]; }
    const Member& operator[](unsigned int index) const { return _members[index]; }

    unsigned int getNumberOfGeometries() const override {
        return static_cast<unsigned int>(_members.size());
    }
    Geometry& getGeometry(unsigned int index) override { return _members[index]; }
    const Geometry& getGeometry(unsigned int index) const override { return _members[index]; }
    using MultiGeometry::getGeometry;

    int getDimension() const override { return Member().getDimension(); }

    void clear() override {
        _members.clear();
        _type = getBaseType();
    }

protected:
    using MultiGeometry::MultiGeometry;

    std::vector<Member> _members;

private:
    friend class WKBReader;
    friend class WKTReader;
};

}  // namespace quarnel::gis
