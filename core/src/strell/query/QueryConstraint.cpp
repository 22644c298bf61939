#include "quarnel/strell/query/QueryConstraint.h"

namespace quarnel::strell {

bool QueryConstraint::getSQL(std::string&) const {
    return false;
}

}  // namespace quarnel::strell
