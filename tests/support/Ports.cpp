#include "tests/support/Ports.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <stdexcept>

namespace quarnel::test {

unsigned short freePort(int socketType) {
    // The system gives ports from 32768 on to whoever asks for any, so one of those could be taken
    // before its program opens it. Here each process looks in a place of its own.
    constexpr int kFirst = 22'000, kCount = 10'000;
    static std::atomic<int> next = getpid() * 10;
    for (int attempt = 0; attempt < kCount; ++attempt) {
        const auto port = static_cast<unsigned short>(kFirst + next++ % kCount);
        const sockaddr_in address{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        const int probe = socket(AF_INET, socketType, 0);
        const bool isFree =
            bind(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
        close(probe);
        if (isFree) return port;
    }
    throw std::runtime_error("no free port");
}

}  // namespace quarnel::test
