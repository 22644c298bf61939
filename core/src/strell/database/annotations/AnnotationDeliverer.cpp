#include "quarnel/strell/database/AnnotationDeliverer.h"

#include <algorithm>
#include <unordered_set>

#include "quarnel/base/BufferSerializer.h"
#include "quarnel/base/Logger.h"

namespace quarnel::strell {

namespace {

using Actions = AnnotationManager::Actions;

constexpr unsigned int kLongestBlock = 60000;
constexpr std::size_t kMostActions = 256;  // In a block.

/// Frees the answer to a query at the end of its scope.
struct Answer {
    Actions actions;

    ~Answer() { AnnotationAction::deallocate(actions); }
};

unsigned int idOf(const AnnotationAction& action) {
    return action.getAnnotation()->getID();
}

bool isChange(const AnnotationAction& action) {
    return action.getEventID() == AnnotationAction::MOVE ||
           action.getEventID() == AnnotationAction::MODIFY;
}

}  // namespace

AnnotationDeliverer::~AnnotationDeliverer() = default;

void AnnotationDeliverer::encodeMedia(const Actions& actions, Buffer& media) {
    BufferSerializer out(&media);
    out.serialize(static_cast<unsigned int>(actions.size()));
    for (const AnnotationAction* action : actions) {
        if (!action || !action->getAnnotation()) {
            media.clear();
            return Logger::log("AnnotationDeliverer", "encodeMedia", "Annotation is NULL.");
        }
        out.serializeAll(static_cast<unsigned char>(action->getEventID()),
                         *action->getAnnotation());
    }
}

/// Only an annotation that is too long by itself makes a longer block.
void AnnotationDeliverer::encodeBlocks(Actions actions, Buffer& media) {
    _blockLengths.clear();
    for (std::size_t count = kMostActions; !actions.empty();) {
        const auto end = std::next(actions.begin(), std::min(count, actions.size()));
        const Actions portion(actions.begin(), end);
        Buffer block;
        encodeMedia(portion, block);
        const unsigned int length = block.getLength();
        if (length > kLongestBlock && portion.size() > 1) {
            count = std::max<std::size_t>(portion.size() * kLongestBlock / length, 1);
            continue;
        }
        actions.erase(actions.begin(), end);
        media.write(block, length);
        _blockLengths.push_back(length);
    }
}

void AnnotationDeliverer::setArchive(const ArchiveInformation& information) {
    _archiveID = information.getID();
    reset();
}

void AnnotationDeliverer::reset() {
    _sent.clear();
    _cursor = {};
}

bool AnnotationDeliverer::markSent(const AnnotationAction& action) {
    const SentAction sending{action.getEventID(), action.getOffset()};
    if (sending.event == AnnotationAction::CLEAR) return _sent.erase(idOf(action)) != 0;

    const auto [entry, isFirst] = _sent.try_emplace(idOf(action), sending);
    if (isFirst) return true;
    SentAction& sent = entry->second;
    const bool isKnownFromStatus =
        sent.event == AnnotationAction::STATUS && sending.event == AnnotationAction::CREATE;
    if (isKnownFromStatus || sent.offset == sending.offset) return false;
    sent = sending;
    return true;
}

void AnnotationDeliverer::getMedia(unsigned long long offset, MediaSource::DirectionEnum direction,
                                   Buffer& media, bool withStatus) {
    if (!_manager || !_archiveID) return;
    Answer crossed;
    Answer live;
    _manager->advance(_cursor, *_archiveID, offset, direction, crossed.actions,
                      withStatus ? &live.actions : nullptr);

    Actions due;
    std::unordered_set<unsigned int> told;
    std::unordered_set<unsigned int> unknown;
    for (AnnotationAction* action : crossed.actions) {
        const bool isKnown = isActive(idOf(*action));
        if (!markSent(*action)) continue;
        if (!isKnown && isChange(*action)) {
            // A client drops a change to an annotation that it lacks, so it gets the whole. That is
            // what an action in reverse holds.
            if (direction == MediaSource::FORWARD) {
                unknown.insert(idOf(*action));
                continue;
            }
            action->setEventID(AnnotationAction::STATUS);
        }
        due.push_back(action);
        told.insert(idOf(*action));
    }
    if (!unknown.empty() && !withStatus) {
        _manager->getStatus(*_archiveID, offset, live.actions, false);
    }
    for (AnnotationAction* status : live.actions) {
        const unsigned int id = idOf(*status);
        if (withStatus) {
            _sent.try_emplace(id, SentAction{status->getEventID(), status->getOffset()});
        }
        if (withStatus ? !told.contains(id) : unknown.contains(id)) due.push_back(status);
    }
    encodeBlocks(std::move(due), media);
}

void AnnotationDeliverer::getMedia(unsigned long long from, unsigned long long to, bool reverse,
                                   Buffer& media) {
    Answer answer;
    if (_manager && _archiveID) _manager->query(*_archiveID, from, to, answer.actions, reverse);
    encodeBlocks(answer.actions, media);
}

void AnnotationDeliverer::getMedia(unsigned long long offset, bool clearedOnly, Buffer& media) {
    Answer answer;
    if (_manager && _archiveID) {
        _manager->getStatus(*_archiveID, offset, answer.actions, clearedOnly);
    }
    encodeBlocks(answer.actions, media);
}

}  // namespace quarnel::strell
