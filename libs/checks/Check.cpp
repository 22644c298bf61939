/*
 * Routes a failed check to one receiver: the thread's innermost scope, else the process-wide
 * handler, else `std::cerr`. Scopes form a linked list through `_outer`, headed by a thread-local
 * pointer, so they need no lock.
 */
#include "libs/checks/Check.h"

#include <atomic>
#include <iostream>
#include <string>
#include <utility>

namespace quarnel::checks {
namespace {

constinit std::atomic<FailureHandler*> generalHandler = nullptr;
constinit thread_local const ScopedFailureHandler* innermost = nullptr;

}  // namespace

void reportFailure(const char* expression, const char* file, int line) {
    if (ScopedFailureHandler::take(expression, file, line)) return;
    // Loaded once, so another thread clearing the handler between test and call cannot cause a
    // null call.
    if (FailureHandler* const handler = generalHandler) return handler(expression, file, line);
    std::cerr << file + (':' + std::to_string(line)) + ": Assert failure: " + expression + '\n';
}

FailureHandler* setFailureHandler(FailureHandler* handler) {
    return generalHandler.exchange(handler);
}

ScopedFailureHandler::ScopedFailureHandler(std::function<FailureHandler> handler)
    : _handler(std::move(handler)), _outer(std::exchange(innermost, this)) {}

ScopedFailureHandler::~ScopedFailureHandler() {
    // Correct only if this scope is the innermost, hence the nesting rule.
    innermost = _outer;
}

bool ScopedFailureHandler::take(const char* expression, const char* file, int line) {
    if (!innermost) return false;
    innermost->_handler(expression, file, line);
    return true;
}

}  // namespace quarnel::checks
