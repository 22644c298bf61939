#pragma once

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
