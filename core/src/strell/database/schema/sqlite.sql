-- The tables of a Quarnel media server on SQLite:
--
--     sqlite3 archives.db < sqlite.sql
--
-- Archives have numbers here. For ArchiveID::UUID_ID, give the type CHAR(36) to every column that
-- is marked "archive key". Unsigned 32-bit values lie in INTEGER columns with the same bits.
--
-- Annotation tables that lack the column ACTION_NUMBER get it and an index when the server first
-- uses them. Run this again only after that.

-- With a write-ahead log, a slow query holds up no writer. The file remembers this mode.
PRAGMA journal_mode = WAL;

CREATE TABLE IF NOT EXISTS Archive (
    ID                INTEGER PRIMARY KEY AUTOINCREMENT, -- archive key
    FILENAME          TEXT NOT NULL,
    SERVICE_ID        TEXT NOT NULL,
    DESCRIPTION       TEXT NOT NULL,
    DATE_TIME_CREATED TIMESTAMP NOT NULL -- UTC
);
CREATE INDEX IF NOT EXISTS ArchiveByFilename ON Archive (FILENAME);

-- An annotation may have several actions at one offset; ACTION_NUMBER orders them.
CREATE TABLE IF NOT EXISTS AnnotationAction (
    ARCHIVE_ID    INTEGER, -- archive key
    ACTION_NUMBER INTEGER,
    OFFSET        BIGINT NOT NULL,
    ANNOTATION_ID INTEGER NOT NULL,
    EVENT_ID      INTEGER NOT NULL, -- 0 create, 1 move, 2 modify, 3 clear
    TYPE          INTEGER NOT NULL,
    AUTHOR        TEXT NOT NULL,
    X             INTEGER NOT NULL,
    Y             INTEGER NOT NULL,
    SOURCE        INTEGER NOT NULL,
    PRIMARY KEY (ARCHIVE_ID, ACTION_NUMBER)
);

-- The three tables of tools::SampleAnnotationPayloadArchive.

CREATE TABLE IF NOT EXISTS AnnotationBinary (
    ARCHIVE_ID    INTEGER, -- archive key
    ACTION_NUMBER INTEGER NOT NULL,
    OFFSET        BIGINT NOT NULL,
    ANNOTATION_ID INTEGER NOT NULL,
    BINARY_DATA   TEXT NOT NULL -- Base64
);
CREATE INDEX IF NOT EXISTS AnnotationBinaryByAnnotation
    ON AnnotationBinary (ARCHIVE_ID, ANNOTATION_ID, ACTION_NUMBER);

CREATE TABLE IF NOT EXISTS AnnotationText (
    ARCHIVE_ID    INTEGER, -- archive key
    ACTION_NUMBER INTEGER NOT NULL,
    OFFSET        BIGINT NOT NULL,
    ANNOTATION_ID INTEGER NOT NULL,
    ANNOTATION_TEXT TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS AnnotationTextByAnnotation
    ON AnnotationText (ARCHIVE_ID, ANNOTATION_ID, ACTION_NUMBER);

CREATE TABLE IF NOT EXISTS AnnotationSymbol (
    ARCHIVE_ID    INTEGER, -- archive key
    ACTION_NUMBER INTEGER NOT NULL,
    OFFSET        BIGINT NOT NULL,
    ANNOTATION_ID INTEGER NOT NULL,
    ID            INTEGER NOT NULL,
    WIDTH         INTEGER NOT NULL,
    HEIGHT        INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS AnnotationSymbolByAnnotation
    ON AnnotationSymbol (ARCHIVE_ID, ANNOTATION_ID, ACTION_NUMBER);
