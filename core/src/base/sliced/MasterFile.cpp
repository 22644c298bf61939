#include "core/src/base/sliced/MasterFile.h"

#include <algorithm>
#include <string_view>

#include "core/src/base/files/File.h"
#include "core/src/base/sliced/Layout.h"
#include "libs/text/Number.h"
#include "quarnel/base/FileUtilities.h"

namespace quarnel::sliced {
namespace {

using std::string_view;

constexpr auto npos = string_view::npos;
constexpr string_view kOpening = "<Slice";
constexpr string_view kClosing = "</Slice>";
constexpr std::size_t kAttributeSpace = 24;

/// Takes from `text` all up to the next `delimiter`, and drops that.
string_view takeUntil(string_view& text, char delimiter) {
    const string_view piece = text.substr(0, text.find(delimiter));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    return piece;
}

string_view trim(string_view text, string_view set) {
    const std::size_t first = text.find_first_not_of(set);
    if (first == npos) return {};
    return text.substr(first, text.find_last_not_of(set) - first + 1);
}

std::optional<unsigned long long> parseLength(string_view value) {
    const auto length = parseNumber<long long>(value);
    if (!length || *length < 0) return std::nullopt;
    return *length;
}

std::optional<unsigned long long> findLength(string_view attributes) {
    std::optional<unsigned long long> length;
    while (attributes.find('=') != npos) {
        const string_view key = trim(takeUntil(attributes, '='), " \t\f\v\n\r");
        const string_view value = trim(takeUntil(attributes, '='), " \t\f\v\n\r\"");
        if (key == "length") length = parseLength(value);
    }
    return length;
}

std::optional<Entry> parseLine(string_view line) {
    const std::size_t opening = line.find(kOpening);
    if (opening == npos) return std::nullopt;
    line.remove_prefix(opening + kOpening.size());
    const string_view attributes = takeUntil(line, '>');
    const std::size_t closing = line.find(kClosing);
    if (closing == npos) return std::nullopt;
    return Entry{std::string(line.substr(0, closing)), findLength(attributes)};
}

std::string formatLength(unsigned long long length) {
    return " length=\"" + std::to_string(length) + '"';
}

std::string formatLine(const std::string& attributes, const std::string& name) {
    return std::string(kOpening) + attributes + '>' + name + std::string(kClosing) + '\n';
}

std::string formatPaddedLine(std::string attributes, const std::string& name) {
    attributes.resize(1 + kAttributeSpace, ' ');
    return formatLine(attributes, name);
}

bool seekBeforeEnd(const files::File& file, std::size_t distance) {
    return ::fseeko(file.get(), -static_cast<off_t>(distance), SEEK_END) == 0;
}

bool endsWith(const files::File& file, string_view expected) {
    std::string tail(expected.size(), '\0');
    return seekBeforeEnd(file, tail.size()) &&
           std::fread(tail.data(), 1, tail.size(), file.get()) == tail.size() && tail == expected;
}

}  // namespace

std::optional<Entries> readEntries(const std::string& masterFilename) {
    const auto contents = files::readAll(masterFilename);
    if (!contents) return std::nullopt;
    Entries entries;
    for (string_view rest = *contents; !rest.empty();) {
        if (auto entry = parseLine(takeUntil(rest, '\n'))) entries.push_back(std::move(*entry));
    }
    return entries;
}

std::string resolve(const std::string& masterFilename, const std::string& name) {
    const std::string beside = besideMaster(masterFilename, name);
    const bool elsewhere =
        beside != name && !FileUtilities::fileExists(beside) && FileUtilities::fileExists(name);
    return elsewhere ? name : beside;
}

bool isStorable(const std::string& name) {
    return name.find('\n') == npos && name.find(kClosing) == npos;
}

std::string formatEntries(const Entries& entries) {
    std::string text;
    for (const Entry& entry : entries) {
        text += formatLine(entry.length ? formatLength(*entry.length) : "", entry.name);
    }
    return text;
}

bool rewriteEntries(const std::string& masterFilename, const Entries& entries) {
    files::Replacement master(masterFilename);
    return master.stage(formatEntries(entries)) && master.commit();
}

bool blankEntry(const std::string& masterFilename, const std::string& name) {
    const auto contents = files::readAll(masterFilename);
    files::File master = files::open(masterFilename, "r+");
    if (!contents || !master) return false;
    for (string_view rest = *contents; !rest.empty();) {
        const string_view line = takeUntil(rest, '\n');
        if (const auto entry = parseLine(line); !entry || entry->name != name) continue;
        return ::fseeko(master.get(), line.data() - contents->data(), SEEK_SET) == 0 &&
               files::write(master, std::string(line.size(), ' ')) && files::close(master);
    }
    return false;
}

bool appendEntry(const std::string& masterFilename, const std::string& name) {
    files::File master = files::open(masterFilename, "a+");
    if (!master) return false;
    // A line that was left unfinished would swallow this one.
    const bool atLineStart = files::length(masterFilename) == 0 || endsWith(master, "\n");
    const std::string line = (atLineStart ? "" : "\n") + formatPaddedLine("", name);
    return seekBeforeEnd(master, 0) && files::write(master, line) && files::close(master);
}

bool recordLength(const std::string& masterFilename, const std::string& name,
                  unsigned long long length) {
    files::File master = files::open(masterFilename, "r+");
    if (!master) return false;
    const std::string attribute = formatLength(length);
    if (attribute.size() > 1 + kAttributeSpace || !endsWith(master, formatPaddedLine("", name))) {
        return true;
    }
    const std::string line = formatPaddedLine(attribute, name);
    return seekBeforeEnd(master, line.size()) && files::write(master, line) && files::close(master);
}

}  // namespace quarnel::sliced
