#pragma once

#include <sys/resource.h>

#include <charconv>
#include <csignal>
#include <string_view>

/// False unless all of the text is a port.
inline bool parsePort(unsigned short& port, std::string_view text) {
    const auto result = std::from_chars(text.begin(), text.end(), port);
    return result.ec == std::errc() && result.ptr == text.end();
}

/// Called before any thread starts, it makes Ctrl+C and SIGTERM wait for `sigwait`.
inline sigset_t holdInterrupts() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return signals;
}

/// Lets the server have as many clients as the system allows, and outlive the reader of its output.
inline void prepareToServe() {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;  // Usually 1,024 at first.
    setrlimit(RLIMIT_NOFILE, &files);
    std::signal(SIGPIPE, SIG_IGN);
}
