/*
 * Routes a payload operation by the annotation's type: `kindOf` looks the type up among the kinds
 * given at construction, and the match names the table and the format to use. An action without a
 * match has no table to go to. `adjust` gets no action, so no type narrows it to one table.
 */
#pragma once

#include <list>
#include <string>

#include "quarnel/Export.h"
#include "quarnel/strell/database/AnnotationPayloadArchive.h"

namespace quarnel::strell::tools {

/// Stores the three payloads of `SampleAnnotationUtilities`, each in a table of its own. An
/// annotation's type says which it carries; any other type is refused.
class QUARNEL_API SampleAnnotationPayloadArchive : public AnnotationPayloadArchive {
public:
    // Types and tables pair up by name: an annotation of `textType` belongs in `textTable`. The
    // three types must differ, since a lookup by type yields a single kind.
    SampleAnnotationPayloadArchive(DataSource* dataSource, unsigned int binaryType,
                                   unsigned int textType, unsigned int symbolType,
                                   const std::string& binaryTable, const std::string& textTable,
                                   const std::string& symbolTable);

    void getTables(std::list<std::string>& tables) override;
    bool read(AnnotationAction* action, const ArchiveID& archiveID,
              unsigned int connectionNumber) override;
    bool insert(AnnotationAction* action, const ArchiveID& archiveID, unsigned int connectionNumber,
                const std::string& text) override;
    bool remove(AnnotationAction* action, const ArchiveID& archiveID,
                unsigned int connectionNumber) override;
    bool adjust(const ArchiveID& archiveID, unsigned long long amount,
                unsigned int connectionNumber) override;
    bool update(AnnotationAction* action, const ArchiveID& archiveID,
                unsigned long long previousOffset, unsigned int connectionNumber) override;
    bool findsByNumber() const override { return true; }
    // The action is const here, so a payload can be looked for but not filled in, as `read` can.
    PresenceEnum find(const AnnotationAction& action, const ArchiveID& archiveID,
                      unsigned int connectionNumber) override;

protected:
    void readAll(std::list<AnnotationAction*>& actions, const ArchiveID& archiveID,
                 unsigned int connectionNumber) override;
    void removeAll(std::list<AnnotationAction*>& actions, const ArchiveID& archiveID,
                   unsigned int connectionNumber) override;

private:
    struct Format;
    struct Kind {
        unsigned int type;
        std::string table;
        // Not owned: copies of a kind share the format, which must outlive them.
        const Format* format;
    };

    /// Null when the action cannot be stored.
    const Kind* kindOf(const AnnotationAction* action) const;

    // A list keeps its elements in place, so a pointer to a kind stays valid until that kind is
    // erased.
    std::list<Kind> _kinds;
};

}  // namespace quarnel::strell::tools
