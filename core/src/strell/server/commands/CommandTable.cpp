#include "core/src/strell/server/commands/Commands.h"

namespace quarnel::strell::commands {

namespace {

struct Row {
    unsigned int id;
    Handler* handler;
};

constexpr Row kTable[] = {
    {Command::RELEASE_ARCHIVE, handleReleaseArchive},
    {Command::START_MEDIA_ACQUISITION, handleStartMediaAcquisition},
    {Command::STOP_MEDIA_ACQUISITION, handleStopMediaAcquisition},
    {Command::QUERY_SERVER_UDP_MEDIA_SOURCES, handleQueryServerUDPMediaSources},
    {Command::QUERY_ARCHIVES, handleQueryArchives},
    {Command::CUSTOM_QUERY, handleCustomQuery},
    {Command::GET_OFFSET, handleGetOffset},
    {Command::ANNOTATION, handleAnnotation},
    {Command::GET_DISK_INFORMATION, handleGetDiskInformation},
    {Command::GET_SUPPORTED_SERVICES, handleGetSupportedServices},
    {Command::GET_LOADED_SCHEMAS, handleGetLoadedSchemas},
    {Command::GET_CONNECTED_CLIENTS, handleGetConnectedClients},
    {Command::GET_SERVER_CONDUIT_MANAGERS, handleGetServerConduitManagers},
    {Command::LOAD_SCHEMA, handleLoadSchema},
    {Command::ATTACH_SERVER_CONDUIT, handleAttachServerConduit},
    {Command::DETACH_SERVER_CONDUIT, handleDetachServerConduit},
    {Command::GET_SERVER_CONDUIT_INFORMATION, handleGetServerConduitInformation},
    {Command::IMPORT, handleImport},
    {Command::SET_SHARED_MEDIA_SOURCE, handleSetSharedMediaSource},
    {Command::QUERY_ARCHIVE_INFORMATION, handleQueryArchiveInformation},
    {Command::QUERY_ANNOTATION_ACTIONS, handleQueryAnnotationActions},
    {Command::QUERY_ARCHIVES_BY_DESCRIPTION, handleQueryArchivesByDescription},
    {Command::UPDATE_ARCHIVE_DESCRIPTION, handleUpdateArchiveDescription},
    {Command::GET_ANNOTATION_SUPPORTED, handleGetAnnotationSupported},
    {Command::REMOVE_ARCHIVE, handleRemoveArchive},
    {Command::GET_CHANNEL_INFORMATION, handleGetChannelInformation},
    {Command::SET_CHANNEL_MEDIA_DESTINATION, handleSetChannelMediaDestination},
    {Command::START_CHANNEL_MEDIA_DELIVERY, handleStartChannelMediaDelivery},
    {Command::STOP_CHANNEL_MEDIA_DELIVERY, handleStopChannelMediaDelivery},
    {Command::ATTACH_CHANNEL, handleAttachChannel},
    {Command::DETACH_CHANNEL, handleDetachChannel},
    {Command::GET_CHANNEL_MANAGERS, handleGetChannelManagers},
    {Command::QUERY_CONDUIT_ARCHIVE_INFORMATION, handleQueryConduitArchiveInformation},
    {Command::QUERY_ARCHIVE_CONDUIT, handleQueryArchiveConduit},
    {Command::GET_SERVER_PROPERTY, handleGetServerProperty},
    {Command::SET_CHANNEL_LOOPING, handleSetChannelLooping},
    {Command::SET_SHARED_UDP_MEDIA_SOURCE, handleSetSharedUDPMediaSource},
    {Command::DETECT_SCHEMA, handleDetectSchema},
    {Command::REMOTE_IMPORT, handleRemoteImport},
    {Command::KEEP_ALIVE, handleKeepAlive},
};

}  // namespace

Outcome execute(const Context& context) {
    const Row* row = std::ranges::find(kTable, context.request.command().getID(), &Row::id);
    return row == std::end(kTable) ? Outcome(false) : row->handler(context);
}

}  // namespace quarnel::strell::commands
