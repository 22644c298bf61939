#include "core/src/strell/server/acquisition/ConduitAccess.h"
#include "core/src/strell/server/commands/Commands.h"
#include "quarnel/strell/media/FileMediaSource.h"
#include "quarnel/strell/media/SlicedFileMediaSource.h"
#include "quarnel/strell/media/TCPMediaSource.h"
#include "quarnel/strell/media/UDPMediaSource.h"

namespace quarnel::strell::commands {

namespace {

constexpr const char* kConduitNotFound = "Conduit not found";
constexpr unsigned int kLargestBufferLength = 16 << 20;
/// A connection and a sample, one after the other, still end before a client gives up.
constexpr unsigned int kLongestWaitMilliseconds = 20'000;

enum SourceKind : unsigned int { FILE_SOURCE = 0, UDP_SOURCE = 1, TCP_SOURCE = 2 };

/// To a source, a time-out of 0 means none.
unsigned int boundConnectionTimeout(unsigned int milliseconds) {
    return milliseconds == 0 ? kLongestWaitMilliseconds
                             : std::min(milliseconds, kLongestWaitMilliseconds);
}

template <class Work>
Outcome withManagedConduit(const Context& context, unsigned int number, Work work) {
    const auto entry = context.core.conduits.lease(number);
    if (!entry) return failure("Conduit does not exist.");
    if (!entry->isManaged()) return failure("Conduit cannot be managed remotely.");
    return work(*entry->object);
}

Outcome setAcquiring(const Context& context, unsigned int number, bool acquiring) {
    return withManagedConduit(context, number, [&](ServerConduit& conduit) {
        return acquiring ? conduit.startMediaAcquisition() : conduit.stopMediaAcquisition();
    });
}

/// A client expects the call from the address at which it has reached the server.
std::unique_ptr<TCPMediaSource> makeSource(const Context& context, unsigned short port,
                                           unsigned int timeout) {
    auto source = std::make_unique<TCPMediaSource>(context.endpoints.peerAddress, port, false, 0);
    source->setNetworkInterface(context.endpoints.localAddress);
    source->setConnectionTimeout(boundConnectionTimeout(timeout));
    return source;
}

/// Null when it would take the datagrams of a conduit other than the one that it is for.
std::unique_ptr<UDPMediaSource> makeSource(const Context& context,
                                           const UDPMediaSourceInformation& stream,
                                           std::optional<unsigned int> conduitNumber = {}) {
    const bool isMulticast = stream.hasGroup() && Socket::isMulticast(stream.getAddress());
    if (!isMulticast && context.core.feedPorts.isHeld(stream.getPort(), conduitNumber)) {
        Logger::log("Refused UDP port " + std::to_string(stream.getPort()) +
                    ", which a conduit holds.");
        return nullptr;
    }
    auto source = std::make_unique<UDPMediaSource>(stream.getPort(), stream.hasGroup(),
                                                   stream.getAddress(), 0);
    if (!stream.hasGroup()) source->setNetworkInterface(context.core.reach.getNetworkInterface());
    return source;
}

Outcome setSharedSource(const Context& context, bool continuesArchive) {
    unsigned int number = 0;
    if (!context.request.read(number)) return false;
    const auto entry = context.core.conduits.lease(number);
    if (!entry || !entry->isManaged()) return failure(kConduitNotFound);

    UDPMediaSourceInformation stream;
    unsigned int bufferLength = 0;
    unsigned int receiveBufferLength = 0;
    ArchiveInformation archive;
    if (!context.request.read(stream, bufferLength, receiveBufferLength) ||
        (continuesArchive && !context.request.read(archive)) ||
        bufferLength > kLargestBufferLength) {
        return false;
    }
    auto source = makeSource(context, stream, number);
    if (!source) return failure("The port is in use by another conduit.");
    if (receiveBufferLength != 0) {
        source->setReceiveBufferLength(std::min(receiveBufferLength, kLargestBufferLength));
    }
    return ConduitAccess::setSharedMediaSource(
        *entry->object, std::move(source), bufferLength,
        continuesArchive ? std::optional(archive.getID()) : std::nullopt);
}

/// False when the request cannot be read. A source that the client may not reach stays null.
bool readSampleSource(const Context& context, SourceKind kind,
                      std::unique_ptr<MediaSource>& source) {
    if (kind == UDP_SOURCE) {
        UDPMediaSourceInformation stream;
        if (!context.request.read(stream)) return false;
        source = makeSource(context, stream);
    } else if (kind == FILE_SOURCE) {
        std::string filename;
        bool sliced = false;
        if (!context.request.read(filename, sliced)) return false;
        if (!context.core.reach.mayRead(filename, sliced)) return true;
        if (sliced) {
            source = std::make_unique<SlicedFileMediaSource>(filename, 0);
        } else {
            source = std::make_unique<FileMediaSource>(filename, 0);
        }
    } else {
        std::string host;
        unsigned short port = 0;
        unsigned int timeout = 0;
        if (!context.request.read(host, port, timeout)) return false;
        if (context.endpoints.isPeer(host)) source = makeSource(context, port, timeout);
    }
    return true;
}

}  // namespace

Outcome steerAcquisition(const Context& context) {
    const Command& command = context.request.command();
    const unsigned int number = command.getDestinationConduitNumber();
    switch (command.getID()) {
        case Command::START_MEDIA_ACQUISITION: return setAcquiring(context, number, true);
        case Command::STOP_MEDIA_ACQUISITION: return setAcquiring(context, number, false);
        case Command::SET_MEDIA_ACQUISITION_DIRECTION:
            return withManagedConduit(context, number, [&](ServerConduit& conduit) {
                unsigned int direction = 0;
                return context.request.read(direction) &&
                       conduit.setMediaAcquisitionDirection(MediaSource::DirectionEnum{direction});
            });
        default: return false;
    }
}

Outcome handleStartMediaAcquisition(const Context& context) {
    unsigned int number = 0;
    return context.request.read(number) ? setAcquiring(context, number, true) : Outcome(false);
}

Outcome handleStopMediaAcquisition(const Context& context) {
    unsigned int number = 0;
    return context.request.read(number) ? setAcquiring(context, number, false) : Outcome(false);
}

Outcome handleQueryServerUDPMediaSources(const Context& context) {
    return context.request.writeList(context.core.getSharedSources());
}

Outcome handleGetServerConduitManagers(const Context& context) {
    const auto entries = context.core.conduits.leaseAll();
    bool written = context.request.write(static_cast<unsigned int>(entries.size()));
    for (const auto& entry : entries) {
        const std::string serviceID = entry->object->getConfiguration()->getServiceID();
        written = written && context.request.write(entry->number, serviceID, entry->isManaged());
    }
    return numbered(context, written);
}

Outcome handleAttachServerConduit(const Context& context) {
    std::string serviceID;
    if (!context.request.read(serviceID)) return false;
    const auto number = context.core.attachServerConduit(serviceID);
    return numbered(context, number && context.request.write(*number));
}

Outcome handleDetachServerConduit(const Context& context) {
    unsigned int number = 0;
    if (!context.request.read(number)) return failure(kDeserializationError);
    auto entry = context.core.conduits.lease(number);
    if (!entry) return failure("ServerConduit " + std::to_string(number) + " does not exist.");
    if (!entry->isManaged()) return failure("Cannot remotely detach unmanaged ServerConduit.");
    entry.reset();  // Detaching waits for every lease.
    return require(context.core.server.detach(number), "Failed to detach ServerConduit.");
}

Outcome handleGetServerConduitInformation(const Context& context) {
    unsigned int number = 0;
    if (!context.request.read(number)) return false;
    const auto entry = context.core.conduits.lease(number);
    if (!entry) return failure(kConduitNotFound);
    const ServerConduit& conduit = *entry->object;
    // In this order, a conduit that is reported as stopped is reported with its final offset.
    const bool acquiring = conduit.isAcquiringMedia();
    unsigned long long offset = 0;
    if (!conduit.getOffset(offset)) return failure("Failed to get offset.");
    return context.request.write(static_cast<unsigned int>(conduit.getMediaSourceType()), acquiring,
                                 offset);
}

Outcome handleImport(const Context& context) {
    unsigned int number = 0;
    bool sliced = false;
    std::string filename;
    if (!context.request.read(number, sliced, filename)) return false;
    return withManagedConduit(context, number, [&](ServerConduit& conduit) -> Outcome {
        // A forbidden file fails like a missing one, which tells a client nothing of the disk.
        const bool mayRead =
            context.core.reach.mayRead(filename, sliced) ||
            kServerLog.fail("import", "A client named no file of the import directories.");
        unsigned long long length = 0;
        if (!mayRead || !conduit.import(filename, sliced, length)) {
            return failure("ServerConduit::import() failed for file " + filename + ".");
        }
        return context.request.write(length);
    });
}

Outcome handleRemoteImport(const Context& context) {
    unsigned int number = 0;
    std::string host;
    unsigned short port = 0;
    unsigned int timeout = 0;
    if (!context.request.read(number, host, port, timeout)) return false;
    return withManagedConduit(context, number, [&](ServerConduit& conduit) -> Outcome {
        if (context.endpoints.isPeer(host) &&
            ConduitAccess::import(conduit, makeSource(context, port, timeout))) {
            return true;
        }
        return failure("ServerConduit::import() failed for " + host + " : " + std::to_string(port) +
                       ".");
    });
}

Outcome handleSetSharedMediaSource(const Context& context) {
    return setSharedSource(context, false);
}

Outcome handleSetSharedUDPMediaSource(const Context& context) {
    return setSharedSource(context, true);
}

Outcome handleDetectSchema(const Context& context) {
    unsigned int kind = 0;
    unsigned int length = 0;
    unsigned int milliseconds = 0;
    if (!context.request.read(kind, length, milliseconds)) return failure(kDeserializationError);
    if (kind > TCP_SOURCE) return false;
    std::unique_ptr<MediaSource> source;
    if (!readSampleSource(context, SourceKind{kind}, source)) return failure(kDeserializationError);

    const SchemaCatalog::SampleLimits limits{std::min(length, kLargestBufferLength),
                                             std::min(milliseconds, kLongestWaitMilliseconds),
                                             [&] { return context.connection.isAbandoned(); }};
    std::string serviceID;
    if (!source || !context.core.catalog.detect(serviceID, *source, limits)) {
        return failure("Schema detection failed.");
    }
    return require(context.request.write(serviceID), kSerializationError);
}

}  // namespace quarnel::strell::commands
