#pragma once

#include <list>
#include <optional>
#include <unordered_map>
#include <vector>

#include "quarnel/Export.h"
#include "quarnel/strell/database/AnnotationManager.h"
#include "quarnel/strell/protocol/ArchiveInformation.h"

namespace quarnel::strell {

/// Turns the annotations of an archive that is being delivered into annotation media, which a
/// media processor puts into the stream and an `AnnotationHandler` reads. For one thread.
///
/// Each `getMedia` appends to `media`, unless there is nothing to tell. That is one block or, so
/// that each fits into a packet, several.
class QUARNEL_API AnnotationDeliverer {
public:
    /// Tells the media processor which `getMedia` to call for each block.
    enum ModeEnum : unsigned int { OFFSET_MODE = 0, RANGE_MODE = 1 };

    /// `manager` is borrowed.
    explicit AnnotationDeliverer(AnnotationManager* manager) : _manager(manager) {}
    virtual ~AnnotationDeliverer();

    virtual bool initialize() { return true; }
    /// Writes the count, then each action's event in one byte and its annotation.
    virtual void encodeMedia(const std::list<AnnotationAction*>& actions, Buffer& media);

    /// Starts the delivery of an archive.
    void setArchive(const ArchiveInformation& information);
    /// Forgets what was sent, as is due when the direction changes.
    void reset();
    ModeEnum getMode() const { return _mode; }
    void setMode(ModeEnum mode) { _mode = mode; }

    /// What a player at `offset` has not been sent; when `withStatus`, also the state of every
    /// other live annotation. Without that, the cost grows only with the actions just crossed.
    void getMedia(unsigned long long offset, MediaSource::DirectionEnum direction, Buffer& media,
                  bool withStatus);
    /// The actions in [from, to).
    void getMedia(unsigned long long from, unsigned long long to, bool reverse, Buffer& media);
    /// The state of the annotations that are live at `offset`.
    void getMedia(unsigned long long offset, bool clearedOnly, Buffer& media);
    /// Of those that the last `getMedia` appended.
    const std::vector<unsigned int>& getBlockLengths() const { return _blockLengths; }

protected:
    /// True when the annotation was sent by offset, and has not been cleared since.
    bool isActive(unsigned int annotationID) const { return _sent.contains(annotationID); }

private:
    struct SentAction {
        AnnotationAction::EventEnum event;
        unsigned long long offset;
    };

    /// Records the action as sent; false when the client has no need of it.
    bool markSent(const AnnotationAction& action);
    void encodeBlocks(std::list<AnnotationAction*> actions, Buffer& media);

    AnnotationManager* _manager;
    std::optional<ArchiveID> _archiveID;
    ModeEnum _mode = OFFSET_MODE;
    AnnotationManager::Cursor _cursor;
    std::unordered_map<unsigned int, SentAction> _sent;  ///< The last of each annotation.
    std::vector<unsigned int> _blockLengths;
};

}  // namespace quarnel::strell
