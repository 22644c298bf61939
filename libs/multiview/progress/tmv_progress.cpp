/*
 * Each node rescales a fraction into its own range and calls its parent, until the root drops the
 * steps too small to show and hands the rest to its sink. Cancellation is asked for along the same
 * chain of calls, and asking is also what drives the sink's heartbeat. The root's clocks start
 * when it is constructed, and the estimated finish counts from there.
 */
#include "libs/multiview/progress/tmv_progress.h"

#include <cstdio>
#include <ctime>
#include <utility>

namespace {

constexpr double kHeartbeatIntervalMs = 500.0;
constexpr double kSmallestStep = 0.001;
constexpr double kNearlyDone = 0.99;
constexpr double kSecondsPerDay = 86400.0;

}  // namespace

void tmv_progress_base::advance(tmv_progress_cursor& cursor) {
    // Reported before the cursor moves: a default cursor gives 0, then 0.5, then 0.75.
    update(cursor.from);
    cursor.advance();
}

tmv_progress tmv_progress_base::sub_progress(tmv_progress_cursor& cursor) {
    const tmv_progress node(cursor.from, cursor.to, this);
    cursor.advance();
    return node;
}

tmv_progress tmv_progress_base::sub_progress(double lo, double hi) {
    return {lo, hi, this};
}

tmv_progress::tmv_progress(double lo, double hi, tmv_progress_base* parent)
    : _parent(parent), _lo(lo), _hi(hi) {}

tmv_progress::tmv_progress(const tmv_progress& other)
    : tmv_progress(other._lo, other._hi, other._parent) {}

// A message already set on the target stays, since only the range and the parent are taken over.
tmv_progress& tmv_progress::operator=(const tmv_progress& other) {
    _parent = other._parent;
    _lo = other._lo;
    _hi = other._hi;
    return *this;
}

void tmv_progress::update(double fraction, const std::string& message) {
    if (!_parent) return;
    _message = message;
    update(fraction);
}

void tmv_progress::update(double fraction) {
    if (!_parent) return;
    // A node over [0.5, 0.75] that is told 0.4 passes on 0.5 + 0.25 * 0.4 = 0.6.
    const double mapped = _lo + (_hi - _lo) * fraction;
    if (_message) {
        _parent->update(mapped, *_message);
    } else {
        _parent->update(mapped);
    }
}

bool tmv_progress::is_cancelled() {
    return _parent && _parent->is_cancelled();
}

void tmv_progress::advance(tmv_progress_cursor& cursor) {
    if (_parent) tmv_progress_base::advance(cursor);
}

tmv_progress tmv_progress::sub_progress(tmv_progress_cursor& cursor) {
    return _parent ? tmv_progress_base::sub_progress(cursor) : tmv_progress();
}

tmv_progress tmv_progress::sub_progress(double lo, double hi) {
    return _parent ? tmv_progress_base::sub_progress(lo, hi) : tmv_progress();
}

tmv_progress_root::tmv_progress_root(tmv_progress_gui* sink, std::string title, bool show)
    : _sink(sink), _title(std::move(title)) {
    if (!_sink) return;
    _sink->begin(show);
    _sink->set_fraction(0.0);
}

tmv_progress_root::tmv_progress_root(const std::shared_ptr<tmv_progress_gui>& sink,
                                     std::string title, bool show)
    : tmv_progress_root(sink.get(), std::move(title), show) {}

tmv_progress_root::~tmv_progress_root() {
    // Qualified because virtual dispatch must not be relied on in a destructor. A fraction of 1 is
    // past `kNearlyDone`, so a sink gets it however small the last step was.
    tmv_progress_root::update(1.0, _title);
}

void tmv_progress_root::update(double fraction, const std::string& message) {
    // Below `kNearlyDone`, a fraction that falls behind the last one shown is dropped as well.
    const bool worth_showing =
        fraction >= kNearlyDone || fraction - _last_fraction >= kSmallestStep;
    if (!_sink || !worth_showing) return;
    _sink->set_text((message + estimate(fraction)).c_str());
    _sink->set_fraction(fraction);
    _last_fraction = fraction;
}

void tmv_progress_root::update(double fraction) {
    update(fraction, _title);
}

bool tmv_progress_root::is_cancelled() {
    if (!_sink) return false;
    const double now = elapsed_ms();
    // Only this poll sends heartbeats, so a computation that never asks about cancellation sends
    // none.
    if (now - _last_heartbeat_ms > kHeartbeatIntervalMs) {
        _last_heartbeat_ms = now;
        _sink->heartbeat(now);
    }
    return _sink->is_cancelled();
}

std::string tmv_progress_root::estimate(double fraction) const {
    if (!_sink) return "Progress Bar: Error in ETA";
    // The constants keep the first estimates finite and on the cautious side.
    const double done = fraction > 0.0 ? fraction : 0.0;
    // The total time, not the time left. At the start it is 10 / 0.01 = 1000 s; half done after 91
    // s, it is 101 / 0.505 = 200 s.
    return tmv_finish_text(_start, (elapsed_ms() * 0.001 + 10.0) / (0.99 * done + 0.01));
}

double tmv_progress_root::elapsed_ms() const {
    const auto elapsed = std::chrono::steady_clock::now() - _timer;
    return static_cast<double>(std::chrono::floor<std::chrono::milliseconds>(elapsed).count());
}

std::string tmv_finish_text(std::chrono::system_clock::time_point start, double seconds) {
    const double start_seconds = std::chrono::duration<double>(start.time_since_epoch()).count();
    const auto finish = static_cast<std::time_t>(start_seconds + seconds);
    std::tm local{};
    localtime_r(&finish, &local);

    // Hours 0 and 12 both leave 0, which is printed as 12; hour 15 becomes 3.
    const int hour = local.tm_hour % 12;
    char clock[64];
    std::snprintf(clock, sizeof clock, ". Estimated Finish: %i:%02i %s", hour == 0 ? 12 : hour,
                  local.tm_min, local.tm_hour > 11 ? "pm" : "am");

    // Counts whole days of duration, not midnights passed: 100000 s gives 1.
    const int days = static_cast<int>(seconds / kSecondsPerDay);
    if (days == 0) return clock;
    return clock + (" +" + std::to_string(days)) + (days == 1 ? " day" : " days");
}
