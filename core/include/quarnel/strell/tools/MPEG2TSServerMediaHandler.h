#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/codecs/mpeg2/systems/PESPacket.h"
#include "quarnel/codecs/mpeg2/systems/ProgramAssociationTable.h"
#include "quarnel/codecs/mpeg2/systems/ProgramMapTable.h"
#include "quarnel/strell/server/ServerMediaHandler.h"

namespace quarnel::strell::tools {

/// Records a transport stream, shows its packets and tables to a subclass, and answers
/// `MPEG2TSControl` about the recording.
class QUARNEL_API MPEG2TSServerMediaHandler : public ServerMediaHandler {
public:
    explicit MPEG2TSServerMediaHandler(DataSource* dataSource = nullptr,
                                       const std::string& archiveExtension = "mpg",
                                       unsigned int maximumSliceLength = 104857600);
    ~MPEG2TSServerMediaHandler() override;

    void receiveCommand(Command& command) override;
    bool initialize() override;
    using ServerMediaHandler::mediaSourceSet;
    using ServerMediaHandler::receiveMedia;
    bool receiveMedia(const unsigned char* data, unsigned int length, unsigned long long offset,
                      unsigned int& lengthRead, Archive* archive,
                      unsigned long long& offsetAdjustment) override;
    bool mediaSourceSet(ArchiveInformation& archive, bool managesTiming) override;
    /// The log tells when nothing has come that was a transport stream.
    void mediaAcquisitionStopped() override;

protected:
    /// `offset` is that of the block that completed the packet, which lasts only for the call.
    virtual void onPESPacket(codecs::mpeg2::PESPacket* packet, unsigned short pid,
                             unsigned long long offset);
    virtual void onProgramAssociationTable(codecs::mpeg2::ProgramAssociationTable& table);
    virtual void onProgramMapTable(codecs::mpeg2::ProgramMapTable& table);

private:
    struct Parts;

    void reportOtherMedia();

    const std::unique_ptr<Parts> _parts;
    std::atomic<unsigned long long> _lastOffset = 0;
};

}  // namespace quarnel::strell::tools
