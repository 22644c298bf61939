#pragma once

#include <string>
#include <string_view>

#include "quarnel/base/DataSource.h"

namespace quarnel::strell {

/// A condition that matches a whole column with a text in which only "%" and "_" have a meaning.
/// The case of letters does not count, in any alphabet that the database knows.
struct TextSearch {
    TextSearch(std::string_view text, DataSource::DBMSTypeEnum dbms);

    const char* sql;      ///< Follows the name of the column.
    std::string pattern;  ///< The value for its question mark.
};

}  // namespace quarnel::strell
