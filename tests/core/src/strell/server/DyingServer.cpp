// Usage: test_dying_server CONNECTION_STRING FOLDER STEP. Starts a slice, removes a slice and
// removes an archive, and is killed before that many file and database calls of those are done.

#include <unistd.h>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "quarnel/strell/odbc/ODBCDataSource.h"
#include "quarnel/strell/tools/SampleAnnotationUtilities.h"
#include "tests/support/Files.h"
#include "tests/support/server/TestServer.h"

namespace {

using namespace quarnel;
using namespace strell;
using Payloads = tools::SampleAnnotationUtilities;

// Zero means that no death is due, so the calls made by record() and by the teardown in main()
// pass uncounted.
std::atomic<int> stepsLeft = 0;  // For the thread that moves the annotations, too.

// The call that brings the count from 1 to 0 dies before its real function runs: with STEP 1 not
// even the first counted call is done. SIGKILL cannot be caught, so no destructor runs and no
// buffer is flushed.
void step() {
    if (stepsLeft > 0 && --stepsLeft == 0) ::kill(::getpid(), SIGKILL);
}

/// Two slices of 100 bytes. One annotation lives across their border and changes its type before
/// it; the other begins after it.
bool record(test::TestServer& host, Archive& archive, const test::Bytes& media) {
    ArchiveInformation information({}, "", test::TestServer::kService, "", 0);
    Buffer payload;
    Annotation note(0, 3, &payload, "", {}, 0);
    if (!host.archives.newArchive(information, "ts", host.archives.getArchivesHome(), true) ||
        !archive.initialize(information, "ts") || !archive.open() ||
        !archive.write(&media[0], 100) || !archive.newSlice() || !archive.write(&media[100], 100) ||
        !archive.flush() || !Payloads::setSymbol(&note, 1, 2, 3) ||
        !host.annotations.create(note, information.getID(), 10, "")) {
        return false;
    }
    // The annotation began as a symbol of type 3 at offset 10 and goes on from offset 50 as a text
    // of type 2, still in the first slice.
    note.setType(2);
    return Payloads::setText(&note, "across") &&
           host.annotations.modify(information.getID(), 50, note, "") &&
           Payloads::setText(&note, "after") &&
           host.annotations.create(note, information.getID(), 150, "");
}

}  // namespace

// The names are those of the linker's --wrap option: calls of a wrapped function arrive at
// __wrap_, and __real_ leads to the original.
#define QUARNEL_STEP(Result, name, parameters, arguments) \
    extern "C" Result __real_##name parameters;           \
    extern "C" Result __wrap_##name parameters {          \
        step();                                           \
        return __real_##name arguments;                   \
    }

QUARNEL_STEP(int, fflush, (std::FILE * file), (file))
QUARNEL_STEP(int, fclose, (std::FILE * file), (file))
QUARNEL_STEP(int, rename, (const char* from, const char* to), (from, to))
QUARNEL_STEP(int, remove, (const char* path), (path))
QUARNEL_STEP(int, rmdir, (const char* path), (path))
QUARNEL_STEP(short, SQLExecute, (void* statement), (statement))
QUARNEL_STEP(short, SQLExecDirect, (void* statement, void* sql, int size), (statement, sql, size))

extern "C" std::FILE* __real_fopen(const char* path, const char* mode);
// Files opened only for reading are not counted, since that changes nothing on disk.
extern "C" std::FILE* __wrap_fopen(const char* path, const char* mode) {
    if (std::strcmp(mode, "re") != 0) step();
    return __real_fopen(path, mode);
}

int main(int argc, char** argv) {
    ODBCDataSource dataSource;
    if (argc != 4 || !dataSource.initialize(argv[1], false)) return 1;
    test::TestServer host(dataSource, argv[2]);
    const test::Bytes media = test::randomBytes(300, 1);
    Archive kept, doomed;
    if (!record(host, kept, media) || !record(host, doomed, media)) return 1;

    // Armed only now, so that a killed run has both archives completely recorded.
    stepsLeft = std::stoi(argv[3]);
    unsigned long long removed = 0;
    AnnotationManager::Actions moved;
    ArchiveInformation information;
    // The third slice makes 300 bytes and the removal of the first leaves bytes 100 to 300. A
    // failure ends the chain and gives exit code 1.
    const bool done = kept.newSlice() && kept.write(&media[200], 100) && kept.flush() &&
                      host.archives.removeArchiveSlice(removed, kept) &&
                      kept.getArchiveInformation(information) &&
                      host.annotations.getAnnotationActions(information.getID(), moved) &&
                      host.archives.removeArchive(doomed);
    // Disarmed, so that a run that got this far ends with its own exit code.
    stepsLeft = 0;
    AnnotationAction::deallocate(moved);
    return done ? 0 : 1;
}
