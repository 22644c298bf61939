#include "quarnel/base/NetworkUtilities.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netpacket/packet.h>

#include <cstdio>
#include <memory>

namespace quarnel {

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
