#include "quarnel/base/HardwareUtilities.h"

#include <sched.h>

#include <algorithm>
#include <thread>

namespace quarnel {

unsigned int HardwareUtilities::getNumberOfProcessors() {
    cpu_set_t allowed;
    if (::sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
    return std::max(1u, std::thread::hardware_concurrency());
}

}  // namespace quarnel
