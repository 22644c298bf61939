/*
 * Adds a program stream decoder to the recording of a conduit's media, so that a subclass can see
 * the packets through a hook. It overrides the short forms of receiveMedia and mediaSourceSet,
 * which the base reaches from the longer forms that the conduit calls.
 */
#pragma once

#include <string>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/ProgramStreamDecoder.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::strell::tools {

/// Records a program stream, and shows its packets to a subclass.
class QUARNEL_API MPEG2PSServerMediaHandler : public ServerMediaHandler {
public:
    // The default slice length is 100 * 1024 * 1024 = 104857600 bytes, which is 100 MiB.
    explicit MPEG2PSServerMediaHandler(DataSource* dataSource = nullptr,
                                       const std::string& archiveExtension = "mpg",
                                       unsigned int maximumSliceLength = 104857600)
        : ServerMediaHandler(dataSource, archiveExtension, maximumSliceLength) {}

    bool initialize() override;
    using ServerMediaHandler::mediaSourceSet;
    using ServerMediaHandler::receiveMedia;
    // Without the using declarations, this override would hide the base's longer form from callers
    // that hold this type.
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& lengthRead, Archive* archive,
                      unsigned long long& offsetAdjustment) override;
    bool mediaSourceSet(ArchiveInformation& archive, bool managesTiming) override;

protected:
    /// The packet lasts only for the call.
    virtual void onPESPacket(codecs::mpeg2::PESPacket* packet);

private:
    codecs::mpeg2::ProgramStreamDecoder _decoder;
};

}  // namespace quarnel::strell::tools
