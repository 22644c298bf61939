#pragma once

namespace quarnel::test {

/// A free port of the loopback interface, for a program that has yet to open it. `socketType` is
/// SOCK_STREAM or SOCK_DGRAM.
unsigned short freePort(int socketType);

}  // namespace quarnel::test
