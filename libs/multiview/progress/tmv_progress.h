#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

// A long computation reports fractions 0..1 of its own work to a node, and hands sub-ranges to the
// computations that it calls. Fractions travel up to a root, and cancellation travels back down.
// A tree is used by one thread at a time.

class tmv_progress;

/// Hands out ever shorter ranges when the number of steps is not known in advance.
struct tmv_progress_cursor {
    double from = 0.0;
    double to = 0.5;
    double ratio = 0.5;  ///< The share of what remains that the next range takes.

    void advance() {
        from = to;
        to += (1.0 - to) * ratio;
    }
};

/// Where a root shows its progress.
class tmv_progress_gui {
public:
    virtual ~tmv_progress_gui() = default;

    virtual bool is_cancelled() { return false; }
    virtual void begin(bool /*show*/) {}
    virtual void set_text(const char* /*text*/) {}
    virtual void set_fraction(double /*fraction*/) {}
    /// Called at most twice a second, and only while someone asks about cancellation.
    virtual void heartbeat(double /*elapsed_ms*/) {}
};

class tmv_progress_base {
public:
    virtual ~tmv_progress_base() = default;

    virtual void update(double fraction, const std::string& message) = 0;
    virtual void update(double fraction) = 0;
    virtual bool is_cancelled() = 0;

    /// Reports the start of the cursor's range and moves the cursor on.
    virtual void advance(tmv_progress_cursor& cursor);
    /// A node over the cursor's range, which moves on. It must not outlive this one.
    virtual tmv_progress sub_progress(tmv_progress_cursor& cursor);
    /// A node over [lo, hi] of this one's work. It must not outlive this one.
    virtual tmv_progress sub_progress(double lo, double hi);
};

/// Maps its own 0..1 into a range of its parent. Copies do not take over the message.
class tmv_progress : public tmv_progress_base {
public:
    /// A detached node: it ignores what it is told, moves no cursor and is never cancelled.
    tmv_progress() = default;
    tmv_progress(double lo, double hi, tmv_progress_base* parent);
    tmv_progress(const tmv_progress& other);
    tmv_progress& operator=(const tmv_progress& other);

    /// The message also accompanies this node's later updates.
    void update(double fraction, const std::string& message) override;
    void update(double fraction) override;
    bool is_cancelled() override;
    void advance(tmv_progress_cursor& cursor) override;
    tmv_progress sub_progress(tmv_progress_cursor& cursor) override;
    tmv_progress sub_progress(double lo, double hi) override;

private:
    tmv_progress_base* _parent = nullptr;
    double _lo = 0.0;
    double _hi = 0.0;
    std::optional<std::string> _message;
};

/// Passes at most one update for each thousandth of progress to a sink, with an estimated finish.
class tmv_progress_root : public tmv_progress_base {
public:
    /// A silent root.
    tmv_progress_root() = default;
    /// The sink is borrowed in both forms and must outlive the root.
    tmv_progress_root(tmv_progress_gui* sink, std::string title, bool show);
    tmv_progress_root(const std::shared_ptr<tmv_progress_gui>& sink, std::string title, bool show);
    tmv_progress_root(const tmv_progress_root&) = delete;
    tmv_progress_root& operator=(const tmv_progress_root&) = delete;
    /// Reports the end.
    ~tmv_progress_root() override;

    void update(double fraction, const std::string& message) override;
    void update(double fraction) override;
    bool is_cancelled() override;

    /// The text that follows the message when `fraction` of the work is done.
    std::string estimate(double fraction) const;

private:
    double elapsed_ms() const;

    tmv_progress_gui* _sink = nullptr;
    std::string _title;
    std::chrono::steady_clock::time_point _timer = std::chrono::steady_clock::now();
    std::chrono::system_clock::time_point _start = std::chrono::system_clock::now();
    double _last_fraction = 0.0;
    double _last_heartbeat_ms = 0.0;
};

/// ". Estimated Finish: 3:07 pm +1 day", in local time, for work that takes `seconds` in all.
std::string tmv_finish_text(std::chrono::system_clock::time_point start, double seconds);
