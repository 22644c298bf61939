#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "core/src/strell/server/commands/QueryParser.h"
#include "quarnel/base/Thread.h"

namespace quarnel::strell {

/// The database connection of one client's query. A join can run for days, so a statement is
/// interrupted once nobody can be waiting for its result.
class QueryConnection : private Thread {
public:
    /// `isAbandoned` is asked from another thread.
    QueryConnection(DataSource& dataSource, std::function<bool()> isAbandoned);
    ~QueryConnection() override;

    bool open();

    /// Null on failure. The result must go before the connection does.
    std::shared_ptr<ResultSet> select(BoundQuery query, unsigned int maximumRows);
    /// Both names must be plain identifiers.
    bool hasColumn(const std::string& table, const std::string& column);
    /// `column` must be a plain identifier behind that of its table.
    bool holdsTimes(const std::string& column);

private:
    /// Watches the statements.
    void run() override;

    DataSource& _dataSource;
    const std::function<bool()> _isAbandoned;
    unsigned int _number = 0;
    bool _isConnected = false;

    std::mutex _mutex;
    std::condition_variable _ended;
    bool _isEnding = false;
};

}  // namespace quarnel::strell
