#pragma once

#include "core/src/strell/server/ServerCore.h"
#include "core/src/strell/server/session/ClientDeliveries.h"

/// The commands that clients address to the server itself. Each runs on its session's thread.
namespace quarnel::strell::commands {

struct Context {
    ServerCore& core;
    ServerRequest& request;
    ClientDeliveries& deliveries;
    const Endpoints& endpoints;
    const ServerSendThread& connection;
};

/// The outcome of a command that gives the numbers of conduits or channels. In its text a client
/// finds in which run of the server they hold.
inline Outcome numbered(const Context& context, Outcome outcome) {
    if (outcome) outcome.text = context.core.run.toString();
    return outcome;
}

/// Runs the handler of the request's ID; an ID without one fails.
Outcome execute(const Context& context);
/// Runs a command for a conduit's acquisition thread, as far as a client may.
Outcome steerAcquisition(const Context& context);

using Handler = Outcome(const Context&);

// Archives and annotations.
Handler handleReleaseArchive, handleQueryArchives, handleCustomQuery, handleGetOffset,
    handleAnnotation, handleQueryArchiveInformation, handleQueryAnnotationActions,
    handleQueryArchivesByDescription, handleUpdateArchiveDescription, handleGetAnnotationSupported,
    handleRemoveArchive, handleQueryConduitArchiveInformation, handleQueryArchiveConduit;

// Conduits.
Handler handleStartMediaAcquisition, handleStopMediaAcquisition, handleQueryServerUDPMediaSources,
    handleGetServerConduitManagers, handleAttachServerConduit, handleDetachServerConduit,
    handleGetServerConduitInformation, handleImport, handleSetSharedMediaSource,
    handleSetSharedUDPMediaSource, handleRemoteImport, handleDetectSchema;

// Channels.
Handler handleGetChannelInformation, handleSetChannelMediaDestination,
    handleStartChannelMediaDelivery, handleStopChannelMediaDelivery, handleAttachChannel,
    handleDetachChannel, handleGetChannelManagers, handleSetChannelLooping;

// Administration.
Handler handleGetDiskInformation, handleGetSupportedServices, handleGetLoadedSchemas,
    handleGetConnectedClients, handleLoadSchema, handleGetServerProperty, handleKeepAlive;

}  // namespace quarnel::strell::commands
