#include "core/src/strell/server/acquisition/ConduitAccess.h"
#include "core/src/strell/server/commands/Commands.h"
#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/database/ArchiveManager.h"

namespace quarnel::strell::commands {

namespace {

constexpr const char* kUnreadableArchiveID = "Deserialization error (archive ID).";
constexpr const char* kUnreadableQueriedID = "Failed to deserialize the archive ID.";
constexpr const char* kNoArchiveManager = "Archive Manager is NULL.";

bool writeArchive(ServerRequest& request, ArchiveManager& manager, const ArchiveID& id) {
    ArchiveInformation information;
    return manager.getArchive(id, information) && request.write(information);
}

bool writeAction(ServerRequest& request, const AnnotationAction& action) {
    return action.getAnnotation() && request.write(static_cast<unsigned int>(action.getEventID()),
                                                   action.getOffset(), *action.getAnnotation());
}

bool findOffset(const Context& context, unsigned int location, Buffer& sample,
                unsigned long long& offset) {
    const Command& command = context.request.command();
    if (location == Command::MEDIA_DELIVERY_THREAD) {
        MediaDeliveryThread* delivery = context.deliveries.find(command.getOriginConduitNumber());
        return delivery && delivery->getSynchronizedOffset(sample, offset);
    }
    if (location != Command::SERVER_MEDIA_HANDLER) return false;
    const auto conduit = context.core.conduits.lease(command.getDestinationConduitNumber());
    const auto thread =
        conduit ? ConduitAccess::getMediaAcquisitionThread(*conduit->object) : nullptr;
    return thread && thread->getSynchronizedOffset(sample, offset);
}

}  // namespace

Outcome handleReleaseArchive(const Context& context) {
    return context.deliveries.release(context.request.command().getOriginConduitNumber());
}

Outcome handleQueryArchives(const Context& context) {
    std::list<ArchiveInformation> archives;
    return context.core.server.getArchives(archives) && context.request.writeList(archives);
}

Outcome handleGetOffset(const Context& context) {
    unsigned int location = 0;
    Buffer sample;
    unsigned long long offset = 0;
    return context.request.read(location, sample) &&
           findOffset(context, location, sample, offset) && context.request.write(offset);
}

Outcome handleAnnotation(const Context& context) {
    std::string serviceID;
    if (!context.request.read(serviceID)) return false;
    const Service* service = context.core.catalog.getService(serviceID);
    AnnotationManager* manager = context.core.annotationManager;
    if (!service || !service->getAnnotationPayloadArchive() || !manager) return false;
    Command& command = context.request.command();
    command.getPayload()->reset();
    return manager->handleCommand(command);
}

Outcome handleQueryArchiveInformation(const Context& context) {
    ArchiveManager* manager = context.core.archiveManager;
    if (!manager) return false;
    ArchiveID id;
    if (!context.request.read(id)) return failure(kUnreadableQueriedID);
    return writeArchive(context.request, *manager, id);
}

Outcome handleQueryAnnotationActions(const Context& context) {
    AnnotationManager* manager = context.core.annotationManager;
    if (!manager) return false;
    ArchiveID id;
    if (!context.request.read(id)) return failure(kUnreadableQueriedID);

    AnnotationManager::Actions actions;
    const bool written = manager->getAnnotationActions(id, actions) &&
                         context.request.write(static_cast<unsigned int>(actions.size())) &&
                         std::ranges::all_of(actions, [&](const AnnotationAction* action) {
                             return writeAction(context.request, *action);
                         });
    AnnotationAction::deallocate(actions);
    return written;
}

Outcome handleQueryArchivesByDescription(const Context& context) {
    std::string description;
    bool exact = false;
    if (!context.request.read(description, exact)) return failure(kDeserializationError);
    ArchiveManager* manager = context.core.archiveManager;
    if (!manager) return failure(kNoArchiveManager);
    std::list<ArchiveInformation> archives;
    if (!manager->queryDescriptions(archives, description, exact)) return failure("Query failed.");
    return require(context.request.writeList(archives), kSerializationError);
}

Outcome handleUpdateArchiveDescription(const Context& context) {
    ArchiveID id;
    if (!context.request.read(id)) return failure(kUnreadableArchiveID);
    std::string description;
    if (!context.request.read(description)) return failure(kDeserializationError);
    ArchiveManager* manager = context.core.archiveManager;
    if (!manager) return failure(kNoArchiveManager);
    return require(manager->updateDescription(id, description), "Update failed.");
}

Outcome handleGetAnnotationSupported(const Context& context) {
    std::string serviceID;
    if (!context.request.read(serviceID)) return failure(kDeserializationError);
    const Service* service = context.core.catalog.getService(serviceID);
    if (!service) return failure("Service is NULL");
    return context.request.write(service->getAnnotationPayloadArchive() != nullptr);
}

Outcome handleRemoveArchive(const Context& context) {
    ArchiveID id;
    if (!context.request.read(id)) return failure(kUnreadableArchiveID);
    ArchiveManager* manager = context.core.archiveManager;
    if (!manager) return failure("The Server does not have a valid ArchiveManager.");
    ArchiveInformation information;
    if (!manager->getArchive(id, information)) {
        return failure("Unable to get information about requested archive.");
    }
    return require(manager->removeArchive(information),
                   "The ArchiveManager failed to remove the archive.");
}

Outcome handleQueryConduitArchiveInformation(const Context& context) {
    ArchiveManager* manager = context.core.archiveManager;
    unsigned int conduitNumber = 0;
    if (!manager || !context.request.read(conduitNumber)) return false;
    const auto id = context.core.recordings.archiveOf(conduitNumber);
    return id && writeArchive(context.request, *manager, *id);
}

Outcome handleQueryArchiveConduit(const Context& context) {
    ArchiveID id;
    if (!context.request.read(id)) return failure(kUnreadableArchiveID);
    const auto conduitNumber = context.core.recordings.conduitOf(id);
    return conduitNumber && context.request.write(*conduitNumber);
}

}  // namespace quarnel::strell::commands
