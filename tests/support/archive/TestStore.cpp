/*
 * Builds the archive and annotation managers over one data source and plays their host. The host's
 * answers come straight from `recorded`, `recordedOffset` and `delivered`, which a test sets to
 * pretend that the server is recording or playing. `record` makes an archive but leaves those
 * fields alone, so a test that wants it reported as being recorded must set them itself.
 */
#include "tests/support/archive/TestStore.h"

#include <stdexcept>

namespace quarnel::test {

using namespace strell;

TestStore::TestStore(DataSource& dataSource, const std::string& home, ArchiveID::TypeEnum idType)
    : payloads(&dataSource, kBinary, kText, kSymbol, "AnnotationBinary", "AnnotationText",
               "AnnotationSymbol"),
      actions(&dataSource, "AnnotationAction") {
    adopt(annotations);
    if (!archives.initialize(home, &dataSource, "Archive", idType)) {
        throw std::runtime_error("cannot initialize the archive manager");
    }
}

ArchiveID TestStore::record(Archive& archive, const std::string& description) {
    ArchiveInformation information({}, "", kService, description, 0);
    // The first step that fails stops the rest, and all failures end in the same exception.
    if (!archives.newArchive(information, "ts", archives.getArchivesHome(), true) ||
        !archive.initialize(information, "ts") || !archives.open(archive)) {
        throw std::runtime_error("cannot create an archive");
    }
    return information.getID();
}

bool TestStore::getServiceStorage(ServiceStorage& storage, const std::string& serviceID) {
    // The payload archive is filled in for any service; only the result tells whether the service
    // is the known one.
    storage.payloadArchive = &payloads;
    return serviceID == kService;
}

bool TestStore::mapArchiveToConduit(unsigned int& conduit, const ArchiveID& archive) {
    conduit = 0;
    // An empty optional equals no archive, so the answer is false while nothing is recorded.
    return recorded == archive;
}

bool TestStore::mapConduitToArchive(ArchiveID& archive, unsigned int conduit) {
    // With nothing recorded, the caller's archive keeps its value and the result is false.
    archive = recorded.value_or(archive);
    return recorded && conduit == 0;
}

bool TestStore::getConduitOffset(unsigned long long& offset, unsigned int conduit) {
    offset = recordedOffset;
    return recorded && conduit == 0;
}

}  // namespace quarnel::test
