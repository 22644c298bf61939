#pragma once

#include <string>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

/// Joins constraints and other groups, all of them borrowed.
class QUARNEL_API QueryConstraintGroup {
public:
    enum TypeEnum : unsigned int { AND_GROUP = 0, OR_GROUP = 1 };

    QueryConstraintGroup() = default;
    explicit QueryConstraintGroup(TypeEnum type) : _type(type) {}

    TypeEnum getType() const { return _type; }
    void setType(TypeEnum type) { _type = type; }

    /// Each ignores null.
    void addConstraint(const QueryConstraint* constraint);
    void addConstraintGroup(const QueryConstraintGroup* group);

    /// False for a group that is empty, holds itself, or has a member that fails.
    bool getSQL(std::string& sql) const;

private:
    bool getSQL(std::string& sql, std::vector<const QueryConstraintGroup*>& enclosing) const;

    TypeEnum _type = AND_GROUP;
    std::vector<const QueryConstraint*> _constraints;
    std::vector<const QueryConstraintGroup*> _groups;
};

}  // namespace quarnel::strell
