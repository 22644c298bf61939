/*
 * Matches the whole text, not a part, against an expression compiled per call.
 */
#include <boost/regex.hpp>

#include "quarnel/base/StringUtilities.h"

namespace quarnel {

bool StringUtilities::matchesRegEx(const std::string& text, const std::string& expression) {
    return boost::regex_match(text, boost::regex(expression));
}

}  // namespace quarnel
