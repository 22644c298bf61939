#include "core/src/strell/server/commands/Commands.h"
#include "quarnel/strell/server/Channel.h"

namespace quarnel::strell::commands {

namespace {

using ChannelEntry = Registry<Channel>::Entry;

/// Runs `work` on the entry of the channel whose number comes next in the request.
template <class Work>
Outcome withChannel(const Context& context, Work work) {
    unsigned int number = 0;
    if (!context.request.read(number)) return failure(kDeserializationError);
    const auto entry = context.core.channels.lease(number);
    if (!entry) return failure("Channel " + std::to_string(number) + " does not exist.");
    return work(*entry);
}

/// The same for a channel that clients may drive.
template <class Work>
Outcome withManagedChannel(const Context& context, Work work) {
    return withChannel(context, [&](const ChannelEntry& entry) -> Outcome {
        if (!entry.isManaged()) return failure("Channel cannot be managed remotely.");
        return work(*entry.object);
    });
}

}  // namespace

Outcome handleGetChannelInformation(const Context& context) {
    return withChannel(context, [&](const ChannelEntry& entry) {
        const Channel& channel = *entry.object;
        ArchiveInformation archive;
        std::string address;
        unsigned int port = 0;
        const bool hasDestination = channel.getMediaDestination(archive, address, port);
        unsigned long long offset = 0;
        channel.getOffset(offset);
        return require(context.request.write(hasDestination, archive, address, port,
                                             channel.isDeliveringMedia(), offset,
                                             channel.isEndOfMedia(), channel.isLoopingEnabled(),
                                             channel.getPayloadLength(), channel.getTimeToLive()),
                       kSerializationError);
    });
}

Outcome handleSetChannelMediaDestination(const Context& context) {
    return withManagedChannel(context, [&](Channel& channel) {
        ArchiveInformation archive;
        std::string address;
        unsigned int port = 0;
        unsigned int payloadLength = 0;
        unsigned char timeToLive = 0;
        if (!context.request.read(archive, address, port, payloadLength, timeToLive)) {
            return failure(kDeserializationError);
        }
        return require(
            channel.setMediaDestination(archive, address, port, payloadLength, timeToLive),
            "Failed to set archive.");
    });
}

Outcome handleStartChannelMediaDelivery(const Context& context) {
    return withManagedChannel(context, [](Channel& channel) {
        return require(channel.startMediaDelivery(), "Failed to start media delivery.");
    });
}

Outcome handleStopChannelMediaDelivery(const Context& context) {
    return withManagedChannel(context, [](Channel& channel) {
        return require(channel.stopMediaDelivery(), "Failed to stop media delivery.");
    });
}

Outcome handleSetChannelLooping(const Context& context) {
    return withManagedChannel(context, [&](Channel& channel) -> Outcome {
        bool looping = false;
        if (!context.request.read(looping)) return failure(kDeserializationError);
        channel.setLoopingEnabled(looping);
        return true;
    });
}

Outcome handleAttachChannel(const Context& context) {
    const auto number = context.core.attachChannel();
    if (!number) return failure("Attach failed.");
    return numbered(context, require(context.request.write(*number), kSerializationError));
}

Outcome handleDetachChannel(const Context& context) {
    unsigned int number = 0;
    const Outcome allowed = withChannel(context, [&](const ChannelEntry& entry) {
        number = entry.number;
        return require(entry.isManaged(), "Cannot remotely detach unmanaged Channel.");
    });
    if (!allowed) return allowed;
    return require(context.core.detach<Channel>(number), "Failed to detach channel.");
}

Outcome handleGetChannelManagers(const Context& context) {
    const auto entries = context.core.channels.leaseAll();
    bool written = context.request.write(static_cast<unsigned int>(entries.size()));
    for (const auto& entry : entries) {
        written = written && context.request.write(entry->number, entry->isManaged());
    }
    return numbered(context, require(written, kSerializationError));
}

}  // namespace quarnel::strell::commands
