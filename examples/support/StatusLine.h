#pragma once

#include <unistd.h>

#include <iostream>
#include <string>

/// One line on the error stream that is written over and over, and erased at the end. Nothing is
/// shown unless that stream is a terminal.
class StatusLine {
public:
    explicit StatusLine(bool wanted = true) : _shown(wanted && isatty(STDERR_FILENO)) {}
    StatusLine(const StatusLine&) = delete;
    ~StatusLine() { show(""); }

    void show(const std::string& text) {
        if (!_shown || text == _text) return;
        _text = text;
        std::cerr << "\r\033[K" + text;
    }

private:
    bool _shown;
    std::string _text;
};
