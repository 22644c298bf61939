#pragma once

#include <optional>
#include <string>

#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/tools/SampleAnnotationPayloadArchive.h"
#include "tests/support/archive/TestDatabase.h"

namespace quarnel::test {

/// The whole archive store over a `TestDatabase`, with this object in the place of the server. A
/// second one over the same database is the first one restarted.
class TestStore : public strell::ArchiveHost {
public:
    enum AnnotationType : unsigned int { kBinary = 1, kText = 2, kSymbol = 3 };
    static constexpr char kService[] = "test";

    TestStore(TestDatabase& database, const std::string& home,
              strell::ArchiveID::TypeEnum idType = strell::ArchiveID::NUMERIC_ID)
        : TestStore(database.dataSource(), home, idType) {}
    /// Through a connection to the `TestDatabase` of the caller's own.
    TestStore(DataSource& dataSource, const std::string& home,
              strell::ArchiveID::TypeEnum idType = strell::ArchiveID::NUMERIC_ID);

    /// Opens `archive` as a new one with a master file and one empty slice.
    strell::ArchiveID record(strell::Archive& archive, const std::string& description = "");

    strell::ArchiveManager* getArchiveManager() override { return &archives; }
    strell::AnnotationManager* getAnnotationManager() override { return &annotations; }
    bool getServiceStorage(ServiceStorage& storage, const std::string& serviceID) override;
    bool mapArchiveToConduit(unsigned int& conduit, const strell::ArchiveID& archive) override;
    bool mapConduitToArchive(strell::ArchiveID& archive, unsigned int conduit) override;
    bool getConduitOffset(unsigned long long& offset, unsigned int conduit) override;
    bool isArchiveOpen(const strell::ArchiveID& archive) override { return delivered == archive; }

    strell::tools::SampleAnnotationPayloadArchive payloads;
    strell::AnnotationActionArchive actions;
    strell::AnnotationManager annotations{&actions};
    strell::ArchiveManager archives{this};

    /// What the server is said to be doing: conduit 0 records.
    std::optional<strell::ArchiveID> recorded;
    unsigned long long recordedOffset = 0;
    std::optional<strell::ArchiveID> delivered;
};

}  // namespace quarnel::test
