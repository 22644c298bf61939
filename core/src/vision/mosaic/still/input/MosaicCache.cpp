/*
 * Keeps intermediate results as files in one folder, named by hashes, and match counts in a table
 * that has a single file of its own. Loads and saves share the folder lock while they work on a
 * file, and setFolder and clear take it alone. A save writes to a staged path and commits only if
 * that worked. The table is read at the first lookup or change, and written by saveMatchCounts,
 * which the destructor calls too. Locks are taken in the order counts, turn, folder.
 */
#include "core/src/vision/mosaic/still/input/MosaicCache.h"

#include <filesystem>

#include "core/src/base/text/Format.h"
#include "core/src/vision/mosaic/still/files/ImageFile.h"
#include "core/src/vision/mosaic/still/files/PngWriter.h"
#include "libs/bytes/ByteReader.h"
#include "libs/bytes/ByteWriter.h"
#include "libs/imagecore/features/tic_feature_file.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::vision::sim {
namespace {

constexpr char kMatchCountsName[] = "MatchCache";
// 16 bytes of digest and 4 of count. With the leading number of records, a table of 3 takes 4 + 3
// * 20 = 64 bytes.
constexpr std::size_t kMatchCountBytes = 20;

// The ending keeps this file apart from a feature set saved under the same key, which has no
// ending.
std::string thumbnailName(const MosaicCache::Hash& key) {
    return key.text + ".png";
}

std::string warningsName(const MosaicCache::Hash& key) {
    return key.text + ".warnings";
}

}  // namespace

MosaicCache::~MosaicCache() {
    try {
        // An exception that left a destructor would end the program.
        saveMatchCounts();
    } catch (const std::exception&) {
        // They will be counted again.
    }
}

bool MosaicCache::setFolder(const std::string& path) {
    if (path.empty()) return false;
    const std::lock_guard turn(_turnMutex);
    const std::lock_guard lock(_folderMutex);
    // File names are appended to the folder as they are, so it must end with a separator. The
    // match counts in memory are kept, and a later save writes them to the new folder.
    _folder = path.ends_with('/') || path.ends_with('\\') ? path : path + '/';
    return FileUtilities::directoryExists(path) || FileUtilities::createDirectory(path);
}

std::string MosaicCache::getFolder() const {
    const auto lock = holdFolder();
    return _folder;
}

bool MosaicCache::clear() {
    namespace fs = std::filesystem;
    const std::lock_guard turn(_turnMutex);
    const std::lock_guard lock(_folderMutex);
    try {
        // The folder itself stays, since it may be a link or a mount point.
        const std::vector<fs::path> entries(fs::directory_iterator(_folder), {});
        // The entries were listed beforehand, as deleting during the walk could change what it
        // visits. If one cannot be deleted, those before it are gone all the same.
        for (const fs::path& entry : entries) fs::remove_all(entry);
        return true;
    } catch (const fs::filesystem_error&) {
        return false;
    }
}

MosaicCache::Hash MosaicCache::hashKey(const std::string& text) {
    Hash hash;
    MD5Generator::generate(text, hash);
    return hash;
}

MosaicCache::Hash MosaicCache::hashImageKey(const std::string& text,
                                            const std::optional<files::Version>& file) {
    if (!file) return hashKey(text);
    return hashKey(text + formatText(" File(%llu,%lld.%09lld)", file->length, file->seconds,
                                     file->nanoseconds));
}

std::string MosaicCache::describeMask(const tic_grey_image& mask) {
    if (mask.empty()) return {};
    // The hash runs over size() elements from row 0 in one stretch, so it counts on the clone
    // having no gaps between rows. Width and height go in as well, as a 2 by 8 and a 4 by 4 mask
    // may hold the same pixels.
    const tic_grey_image packed = mask.clone();
    const Hash pixels = hashKey({packed.row(0), packed.row(0) + packed.size()});
    return formatText(" Filled(%i,%i,%s)", mask.width(), mask.height(), pixels.text.c_str());
}

std::shared_lock<std::shared_mutex> MosaicCache::holdFolder() const {
    // A thread that changes the folder keeps the turn while it waits, so new loads queue here and
    // the running ones drain. A second call by a thread that still holds the folder could
    // therefore wait forever.
    const std::lock_guard turn(_turnMutex);
    return std::shared_lock(_folderMutex);
}

bool MosaicCache::load(const std::string& name, const FileOperation& read) const {
    const auto lock = holdFolder();
    // The lock is held while `read` runs, so `read` must not call back into anything that takes
    // the folder.
    return FileUtilities::fileExists(_folder + name) && read(_folder + name);
}

bool MosaicCache::save(const std::string& name, const FileOperation& write) {
    const auto lock = holdFolder();
    if (!_folder.empty()) files::createDirectories(_folder);  // somebody may have deleted it
    files::Replacement entry(_folder + name);
    // The order matters: a failed write stops the chain before the commit.
    return entry.isOpen() && write(entry.stagedPath()) && entry.commit();
}

std::string MosaicCache::loadText(const std::string& name) const {
    const auto lock = holdFolder();
    // A missing file gives an empty text, which the parsers reject, as each needs at least one
    // number.
    return files::readAll(_folder + name).value_or("");
}

bool MosaicCache::saveText(const std::string& name, const std::string& text) {
    return save(name, [&](const std::string& path) { return files::writeAll(path, text); });
}

bool MosaicCache::exists(const Hash& key) const {
    return FileUtilities::fileExists(getFolder() + key.text);
}

bool MosaicCache::loadFeatureSet(const Hash& key, std::vector<tic_feature>& features) const {
    std::vector<tic_feature> found;
    if (!load(key.text, [&](const auto& path) { return tic_read_feature_file(path, found); })) {
        return false;
    }
    // One test does for three values: a sum with an infinity or a NaN in it is not finite, even
    // when infinities of opposite sign meet.
    const auto isPlaced = [](const tic_feature& f) { return std::isfinite(f.x + f.y + f.scale); };
    if (!std::ranges::all_of(found, isPlaced)) return false;
    features = std::move(found);
    return true;
}

bool MosaicCache::saveFeatureSet(const Hash& key, const std::vector<tic_feature>& features) {
    return save(key.text,
                [&](const std::string& path) { return tic_write_feature_file(path, features); });
}

bool MosaicCache::loadThumbnail(const Hash& key, tic_grey_image& thumbnail) const {
    return load(thumbnailName(key), [&](const auto& path) { return readPNG(path, thumbnail); });
}

bool MosaicCache::saveThumbnail(const Hash& key, const tic_grey_image& thumbnail) {
    return save(thumbnailName(key),
                [&](const std::string& path) { return writePNG(path, thumbnail); });
}

bool MosaicCache::getThumbnailPath(const Hash& key, std::string& path) const {
    // Only the file's presence is tested, not its contents. The lock ends with the call, so a
    // later clear may delete the file.
    return load(thumbnailName(key), [&](const std::string& found) {
        path = found;
        return true;
    });
}

bool MosaicCache::loadWarnings(const Hash& key, std::vector<std::string>& warnings) const {
    return load(warningsName(key), [&](const std::string& path) {
        const std::optional<std::string> text = files::readAll(path);
        // An empty file is a sound entry that means no warnings. Any other must end with a zero,
        // or it was cut short.
        if (!text || (!text->empty() && text->back() != '\0')) return false;
        std::vector<std::string> found;
        // Each step passes a text and its zero: "a" and "bc" take 5 bytes and start at 0 and 2.
        for (std::size_t start = 0; start < text->size(); start += found.back().size() + 1) {
            found.emplace_back(text->c_str() + start);
        }
        warnings = std::move(found);
        return true;
    });
}

void MosaicCache::saveWarnings(const Hash& key, const std::vector<std::string>& warnings) {
    std::string text;
    for (const std::string& warning : warnings) text += warning + '\0';  // a path may have lines
    saveText(warningsName(key), text);
}

bool MosaicCache::findMatchCount(const Hash& key, int& count) {
    loadMatchCounts();
    const std::lock_guard lock(_countsMutex);
    const auto found = _matchCounts.find(key);
    if (found == _matchCounts.end()) return false;
    count = found->second;
    return true;
}

void MosaicCache::setMatchCount(const Hash& key, int count) {
    // Must come before the insertion. Once the table has an entry the file is no longer read, and
    // the next save would replace its counts with the new ones alone. It also must come before the
    // lock, which it takes itself.
    loadMatchCounts();
    const std::lock_guard lock(_countsMutex);
    _matchCounts[key] = count;
}

bool MosaicCache::loadMatchCounts() {
    const std::lock_guard lock(_countsMutex);
    if (!_matchCounts.empty()) return false;
    const std::string file = loadText(kMatchCountsName);
    bytes::LittleEndianReader reader(reinterpret_cast<const std::uint8_t*>(file.data()),
                                     file.size());
    const std::size_t records = reader.u32();
    // The size must match exactly, so a file that is cut short or has extra bytes adds nothing to
    // the table.
    if (!reader.ok() || records * kMatchCountBytes != reader.remaining()) return false;
    while (!reader.atEnd()) {
        Hash key;
        std::ranges::copy(reader.bytes(key.bytes.size()), key.bytes.begin());
        key.updateString();
        if (const std::int32_t count = reader.i32(); count >= 0) _matchCounts[key] = count;
    }
    return true;
}

void MosaicCache::saveMatchCounts() {
    const std::lock_guard lock(_countsMutex);
    // An empty table is not written, so it cannot wipe out counts saved before.
    if (_matchCounts.empty() || getFolder().empty()) return;
    std::vector<std::uint8_t> file;
    bytes::LittleEndianWriter writer(file);
    writer.u32(static_cast<std::uint32_t>(_matchCounts.size()));
    for (const auto& [key, count] : _matchCounts) writer.bytes(key.bytes).i32(count);
    saveText(kMatchCountsName, {file.begin(), file.end()});
}

}  // namespace quarnel::vision::sim
