#include "quarnel/base/System.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>
#include <sched.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <thread>

#include "quarnel/base/HardwareUtilities.h"
#include "quarnel/base/NetworkUtilities.h"

namespace quarnel {

std::string System::getVersion() {
    return std::to_string(getMajorNumber()) + '.' + std::to_string(getMinorNumber()) + '.' +
           std::to_string(getRevisionNumber());
}

unsigned int System::getMajorNumber() {
    return 3;
}

unsigned int System::getMinorNumber() {
    return 4;
}

unsigned int System::getRevisionNumber() {
    return 1;
}

unsigned int System::getBuildNumber() {
    return 1;
}

std::string getExecutablePath() {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/self/exe", error);
}

std::string getExecutableDirectory() {
    const std::string directory = std::filesystem::path(getExecutablePath()).parent_path();
    return directory.empty() ? "." : directory;
}

unsigned int HardwareUtilities::getNumberOfProcessors() {
    cpu_set_t allowed;
    if (::sched_getaffinity(0, sizeof allowed, &allowed) == 0) return CPU_COUNT(&allowed);
    return std::max(1u, std::thread::hardware_concurrency());
}

bool NetworkUtilities::getMACAddresses(std::list<std::string>& addresses) {
    addresses.clear();
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0) return false;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owner(first, ::freeifaddrs);

    for (const ifaddrs* adapter = first; adapter; adapter = adapter->ifa_next) {
        const bool hardware = adapter->ifa_addr && adapter->ifa_addr->sa_family == AF_PACKET;
        if (!hardware || (adapter->ifa_flags & IFF_LOOPBACK)) continue;
        const auto& bytes = reinterpret_cast<const sockaddr_ll*>(adapter->ifa_addr)->sll_addr;
        char text[sizeof "00:00:00:00:00:00"];
        std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", bytes[0], bytes[1],
                      bytes[2], bytes[3], bytes[4], bytes[5]);
        addresses.emplace_back(text);
    }
    return true;
}

}  // namespace quarnel
