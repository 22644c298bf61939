#pragma once

#include <iosfwd>
#include <string>
#include <variant>
#include <vector>

#include "libs/numerics/timing/tsl_timer.h"

/// Columns of cells, each as long as it has been filled.
class tor_csv_table {
public:
    using cell = std::variant<std::string, int, double>;

    /// A key that has a column already is left alone.
    void add_column(const std::string& key, const std::string& header);

    /// A cell for a key without a column is dropped, as are all while the table is not enabled.
    void add_int(const std::string& key, int value) { add(key, value); }
    void add_double(const std::string& key, double value) { add(key, value); }
    void add_string(const std::string& key, const std::string& value) { add(key, value); }
    void set_enabled(bool enabled) { _enabled = enabled; }

    void write_csv(std::ostream& stream) const;
    static std::string cell_text(const cell& value);

private:
    struct column {
        std::string key;
        std::string header;
        std::vector<cell> cells;
    };

    column* find(const std::string& key);
    void add(const std::string& key, cell value);

    bool _enabled = true;
    std::vector<column> _columns;
};

/// Times the stages of the detector's passes, in milliseconds. Each record ends one stretch and
/// begins the next. It does nothing unless it was made enabled and is not paused.
class tor_stage_timer {
public:
    explicit tor_stage_timer(bool enabled);

    void set_paused(bool paused) { _paused = paused; }
    void restart();
    float elapsed() const { return _timer.elapsed_ms(); }
    void print_elapsed() const;

    void record_level(int scale, int rows, int columns);
    /// A `counted` time adds to the sum of the pass.
    void record_time(const char* key, bool counted);
    void record_count(const char* key, std::size_t count);
    void record_time_and_hits(const char* time_key, const char* hit_key, std::size_t count);

    /// Ends a pass, and writes all that was ever recorded to `prefix`, the pass's number and
    /// ".csv".
    void write(const std::string& prefix);

private:
    bool is_recording() const { return _enabled && !_paused; }

    bool _enabled;
    bool _paused = false;
    tsl_timer _timer;
    int _frame = 0;
    double _sum_ms = 0;
    tor_csv_table _table;
};
