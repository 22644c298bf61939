/*
 * Gathers timings and counts from the detector's passes in a table of columns and writes them as
 * CSV. The timer's constructor creates the columns; each record then appends one cell to its own
 * column and restarts the clock, and `write` closes the pass with its total. Columns grow
 * independently, so a cell's row depends only on how many cells its column already holds.
 */
#include "capture/detection/tor/tor_statistics.h"

#include <algorithm>
#include <fstream>
#include <iostream>
#include <sstream>
#include <utility>

#include "capture/detection/common/BorderTest.h"

namespace {

// Pairs of the key used when recording and the heading in the file, in the order of output. A new
// key needs an entry here, or its cells are dropped.
constexpr std::pair<const char*, const char*> kColumns[] = {
    {"Frame", "F"},    {"Scale", "S"},       {"Rows", "Rows"},   {"Cols", "Cols"},
    {"N", "N"},        {"TI", "T(I)ms"},     {"TD", "T(Dec)ms"}, {"T1", "T(s1)ms"},
    {"T2", "T(s2)ms"}, {"TNMS", "T(NMS)ms"}, {"TC", "T(C)ms"},   {"T3", "T(s3)ms"},
    {"T", "T(sum)ms"}, {"H1", "Hits(s1)"},   {"H2", "Hits(s2)"}, {"HNMS", "Hits(NMS)"},
    {"HC", "Hits(C)"}, {"H", "Hits(s3)"},
};

}  // namespace

// The pointer leads into `_columns`, so it must not be kept across a call that adds a column.
tor_csv_table::column* tor_csv_table::find(const std::string& key) {
    const auto found = std::ranges::find(_columns, key, &column::key);
    return found != _columns.end() ? &*found : nullptr;
}

void tor_csv_table::add_column(const std::string& key, const std::string& header) {
    if (!find(key)) _columns.push_back({key, header, {}});
}

void tor_csv_table::add(const std::string& key, cell value) {
    if (column* target = find(key); target && _enabled) target->cells.push_back(std::move(value));
}

std::string tor_csv_table::cell_text(const cell& value) {
    std::ostringstream text;
    // A global locale with a decimal comma would otherwise split 1.5 into two CSV fields. Doubles
    // keep the stream's default of six significant digits, so 12.3456789 becomes 12.3457.
    text.imbue(std::locale::classic());
    std::visit([&](const auto& content) { text << content; }, value);
    return text.str();
}

void tor_csv_table::write_csv(std::ostream& stream) const {
    const auto write_line = [&](auto text_of) {
        for (const column& each : _columns) {
            stream << (&each == _columns.data() ? "" : ",") << text_of(each);
        }
        stream << '\n';
    };
    write_line([](const column& each) { return each.header; });

    // The longest column sets the number of rows. If one has 3 cells and another 1, the shorter
    // leaves its field empty in the last two rows.
    std::size_t rows = 0;
    for (const column& each : _columns) rows = std::max(rows, each.cells.size());
    for (std::size_t row = 0; row < rows; ++row) {
        write_line([&](const column& each) {
            return row < each.cells.size() ? cell_text(each.cells[row]) : std::string();
        });
    }
}

tor_stage_timer::tor_stage_timer(bool enabled) : _enabled(enabled) {
    if (!enabled) return;
    for (const auto& [key, header] : kColumns) _table.add_column(key, header);
    _table.add_int("Frame", _frame);
}

void tor_stage_timer::restart() {
    if (is_recording()) _timer.start();
}

void tor_stage_timer::print_elapsed() const {
    if (is_recording()) std::cout << "Time = " << elapsed() << std::endl;
}

void tor_stage_timer::record_level(int scale, int rows, int columns) {
    constexpr std::size_t kBorder = Blob::kWindowSide - 1;
    record_count("Scale", scale);
    record_count("Rows", rows);
    record_count("Cols", columns);
    // The number of window positions: 100 rows and a window side of 20 would give 81 vertical
    // ones.
    record_count("N", (rows - kBorder) * (columns - kBorder));
}

void tor_stage_timer::record_time(const char* key, bool counted) {
    if (!is_recording()) return;
    const double milliseconds = elapsed();
    _table.add_double(key, milliseconds);
    if (counted) _sum_ms += milliseconds;
    // Restarting last keeps the bookkeeping above out of the next stage's time.
    restart();
}

void tor_stage_timer::record_count(const char* key, std::size_t count) {
    if (!is_recording()) return;
    _table.add_int(key, static_cast<int>(count));
    restart();
}

void tor_stage_timer::record_time_and_hits(const char* time_key, const char* hit_key,
                                           std::size_t count) {
    // The time must come first, because recording a count restarts the clock and would discard the
    // stage's time.
    record_time(time_key, true);
    record_count(hit_key, count);
}

void tor_stage_timer::write(const std::string& prefix) {
    if (!is_recording()) return;
    _timer.stop();
    // Only counted times are in the sum: 1.5 and 2 give 3.5. The exchange also resets it for the
    // next pass.
    _table.add_double("T", std::exchange(_sum_ms, 0));
    const std::string path = prefix + std::to_string(_frame++) + ".csv";
    std::cout << "Output file name :" << path << std::endl;
    std::ofstream file(path);
    _table.write_csv(file);
}
