#pragma once

#include <functional>

namespace quarnel::parallel {

/// Calls `work`, and keeps OpenCV's loops in it on the calling thread: for small images, waking
/// others costs more than it saves. Until it returns, OpenCV starts no threads for loops elsewhere
/// in the process either.
void onThisThread(const std::function<void()>& work);

}  // namespace quarnel::parallel
