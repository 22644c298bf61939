#include "quarnel/strell/query/QueryConstraintGroup.h"

#include <algorithm>

#include "core/src/strell/query/Comparisons.h"

namespace quarnel::strell {

void QueryConstraintGroup::addConstraint(const QueryConstraint* constraint) {
    if (constraint) _constraints.push_back(constraint);
}

void QueryConstraintGroup::addConstraintGroup(const QueryConstraintGroup* group) {
    if (group) _groups.push_back(group);
}

bool QueryConstraintGroup::getSQL(std::string& sql) const {
    std::vector<const QueryConstraintGroup*> enclosing;
    return getSQL(sql, enclosing);
}

bool QueryConstraintGroup::getSQL(std::string& sql,
                                  std::vector<const QueryConstraintGroup*>& enclosing) const {
    if (std::ranges::find(enclosing, this) != enclosing.end()) return false;

    std::vector<std::string> terms;
    for (const QueryConstraint* constraint : _constraints) {
        if (!constraint->getSQL(terms.emplace_back())) return false;
    }
    enclosing.push_back(this);
    for (const QueryConstraintGroup* group : _groups) {
        if (!group->getSQL(terms.emplace_back(), enclosing)) return false;
    }
    enclosing.pop_back();

    if (terms.empty()) return false;
    sql = combine(terms, _type == AND_GROUP ? " AND " : " OR ");
    return true;
}

}  // namespace quarnel::strell
