/*
 * Default behaviour for a store of annotation payloads: operations on single rows report failure,
 * and those on whole lists do nothing, so a subclass overrides what it supports. Only find() does
 * real work, asking the tables that getTables() names for a row of the annotation. With the empty
 * default list it has nothing to ask.
 */
#include "quarnel/strell/database/AnnotationPayloadArchive.h"

#include "core/src/strell/database/Sql.h"
#include "core/src/strell/query/SqlText.h"

namespace quarnel::strell {

AnnotationPayloadArchive::~AnnotationPayloadArchive() = default;

void AnnotationPayloadArchive::getTables(std::list<std::string>& tables) {
    tables.clear();
}

bool AnnotationPayloadArchive::read(AnnotationAction*, const ArchiveID&, unsigned int) {
    return false;
}

bool AnnotationPayloadArchive::insert(AnnotationAction*, const ArchiveID&, unsigned int,
                                      const std::string&) {
    return false;
}

bool AnnotationPayloadArchive::remove(AnnotationAction*, const ArchiveID&, unsigned int) {
    return false;
}

bool AnnotationPayloadArchive::adjust(const ArchiveID&, unsigned long long, unsigned int) {
    return false;
}

bool AnnotationPayloadArchive::update(AnnotationAction*, const ArchiveID&, unsigned long long,
                                      unsigned int) {
    return false;
}

AnnotationPayloadArchive::PresenceEnum AnnotationPayloadArchive::find(
    const AnnotationAction& action, const ArchiveID& archiveID, unsigned int connectionNumber) {
    std::list<std::string> tables;
    getTables(tables);
    // Nothing to ask counts as PRESENT, so that ABSENT is reported only when every table has
    // answered without a row.
    if (!_dataSource || !action.getAnnotation() || tables.empty()) return PRESENT;

    // A row at another offset may be this action's, if the shifting of the offsets was cut short.
    const Condition where{" WHERE ARCHIVE_ID = ? AND ANNOTATION_ID = ?",
                          {toValue(archiveID), toValue(action.getAnnotation()->getID())}};
    for (const std::string& table : tables) {
        // A table name cannot be a bound value in SQL, so it becomes part of the text and has to
        // be a plain identifier.
        if (!isPlainIdentifier(table)) return UNREACHABLE;
        const Rows rows = run(*_dataSource, connectionNumber,
                              "SELECT ANNOTATION_ID FROM " + table + where.sql, where.values);
        // A failed query settles nothing, so the search ends without a verdict on the payload.
        if (!rows) return UNREACHABLE;
        if (!rows->isEmpty()) return PRESENT;
    }
    return ABSENT;
}

void AnnotationPayloadArchive::readAll(std::list<AnnotationAction*>&, const ArchiveID&,
                                       unsigned int) {}

void AnnotationPayloadArchive::removeAll(std::list<AnnotationAction*>&, const ArchiveID&,
                                         unsigned int) {}

}  // namespace quarnel::strell
