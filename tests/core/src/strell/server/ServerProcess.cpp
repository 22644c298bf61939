// Usage: test_server_process CONNECTION_STRING FOLDER. Prints its port, and serves until killed.

#include <unistd.h>

#include <iostream>

#include "tests/support/archive/TestDatabase.h"
#include "tests/support/server/TestServer.h"

int main(int argc, char** argv) {
    using namespace quarnel;
    ODBCDataSource dataSource;
    if (argc != 3 || !dataSource.initialize(argv[1], false)) return 1;
    const test::TestServer host(dataSource, argv[2]);
    std::cout << host.server.getPort() << std::endl;
    pause();
}
