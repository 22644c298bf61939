#pragma once

#include <list>

#include "quarnel/Export.h"
#include "quarnel/strell/query/QueryResult.h"
#include "quarnel/strell/query/QueryStatement.h"

namespace quarnel::strell {

/// Whatever can have a custom query answered, such as a connected `Client`.
class QUARNEL_API QueryRunner {
public:
    virtual ~QueryRunner() = default;

    /// A `maximumRows` of 0 sets no limit; otherwise the first rows come, in the order of their
    /// columns. The caller frees the data buffers of the results.
    virtual bool query(const QueryStatement& statement, std::list<QueryResult>& results,
                       unsigned int maximumRows) = 0;
};

}  // namespace quarnel::strell
