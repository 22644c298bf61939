#pragma once

#include <climits>
#include <functional>
#include <memory>
#include <string>

#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/database/ArchiveManager.h"
#include "quarnel/strell/server/Server.h"
#include "quarnel/strell/server/ServerConduit.h"
#include "quarnel/strell/tools/SampleAnnotationPayloadArchive.h"
#include "tests/support/server/PlainSchema.h"

namespace quarnel::test {

/// Waits for `condition`; false when it has not come in half a minute.
bool eventually(const std::function<bool()>& condition);

/// A running, uncapped server on loopback with the `PlainSchema` "plain". In `folder`, archives go
/// to "archives", and clients may read "imports". Throws on failure.
class TestServer {
public:
    static constexpr char kService[] = "plain";

    /// `dataSource` has the tables of a `TestDatabase`.
    TestServer(DataSource& dataSource, const std::string& folder,
               unsigned int sliceLength = 100'000,
               strell::ArchiveID::TypeEnum idType = strell::ArchiveID::NUMERIC_ID);
    ~TestServer();

    /// Records a file into a new archive.
    strell::ArchiveInformation import(const std::string& filename);

    strell::tools::SampleAnnotationPayloadArchive payloads;
    PlainSchema schema;
    const std::unique_ptr<strell::Service> service{schema.allocateService(nullptr)};
    strell::Server server;
    strell::AnnotationActionArchive actions;
    strell::AnnotationManager annotations{&actions};
    strell::ArchiveManager archives{&server};

private:
    unsigned int _sliceLength;
};

}  // namespace quarnel::test
