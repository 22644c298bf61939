#include "core/src/codecs/klv/Framers.h"

namespace quarnel::codecs::klv {
namespace {

/// What a run of bytes begins with.
struct Header {
    enum Verdict { Complete, Incomplete, Refused };

    Verdict verdict;
    Kind kind = Kind::Invalid;
    std::size_t size = 0;  ///< Of key and length; if refused, the bytes to skip.
    std::size_t valueLength = 0;

    std::size_t end() const { return size + valueLength; }
};

Header readHeader(ByteSpan data, std::uint32_t maximumLength) {
    if (data.size() < kKeyLength) return {Header::Incomplete};
    const Kind kind = classify(data.data());
    if (kind == Kind::Invalid) return {Header::Refused, kind, 1};
    if (kind == Kind::Label) return {Header::Complete, kind, kKeyLength};

    bytes::ByteReader reader(data);
    reader.skip(kKeyLength);
    // What looks like a long length may be the front of the next item.
    const Header refusal{Header::Refused, kind, kKeyLength + 1};
    if (reader.peek() > 0x80 + byteWidth(maximumLength)) return refusal;
    const std::uint32_t length = readBerLength(reader);
    if (!reader.ok()) return {Header::Incomplete};
    if (length > maximumLength) return refusal;
    const auto verdict = length > reader.remaining() ? Header::Incomplete : Header::Complete;
    return {verdict, kind, reader.position(), length};
}

/// Where in a run of bytes the next item begins, if the first one lost bytes on its way and so
/// reaches into it. That shows in the first one's own key, or in a set or pack that begins inside
/// the first one but ends beyond it. Looks only at places from `start` on.
std::optional<std::size_t> findSwallowedItem(ByteSpan data, const Header& first,
                                             std::size_t start) {
    const bool isComplete = first.verdict == Header::Complete;
    const std::size_t end = isComplete ? first.end() : data.size();
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    const std::string_view prefix(reinterpret_cast<const char*>(kKeyPrefix.data()),
                                  kKeyPrefix.size());
    // Where another key follows at once, or the data end, it has lost nothing.
    if (isComplete && prefix.starts_with(text.substr(end, prefix.size()))) return std::nullopt;
    for (std::size_t at = text.find(prefix, start); at < end && at + kKeyLength <= data.size();
         at = text.find(prefix, at + 1)) {
        if (text.substr(at, kKeyLength) == text.substr(0, kKeyLength)) return at;
        if (!isComplete) continue;
        const Header next = readHeader(data.subspan(at), UINT32_MAX);
        const bool isSetOrPack = next.kind >= Kind::UniversalSet;
        if (isSetOrPack && at + next.end() > end) return at;
    }
    return std::nullopt;
}

}  // namespace

bool ForwardFramer::read(ByteSpan block) {
    _window.dropBack(_window.size() - _unfinished);
    return _window.append(block);
}

Packet ForwardFramer::next(std::uint32_t maximumLength) {
    for (;;) {
        const ByteSpan held = _window.bytes();
        _window.dropFront(std::ranges::find(held, kKeyPrefix[0]) - held.begin());

        const ByteSpan data = _window.bytes();
        const Header header = readHeader(data, maximumLength);
        const bool isComplete = header.verdict == Header::Complete;
        if (header.verdict != Header::Refused) {
            const std::size_t start = isComplete ? 0 : _searched;
            if (const auto next = findSwallowedItem(data, header, std::max(start, kKeyLength))) {
                _searched = 0;
                _window.dropFront(*next);
                continue;
            }
        }
        if (header.verdict == Header::Incomplete) {
            _unfinished = data.size();
            _searched = data.size() - std::min(data.size(), kKeyLength - 1);
            return {};
        }
        _unfinished = _searched = 0;
        _window.dropFront(header.end());
        if (isComplete) {
            return {header.kind, data.data(), data.subspan(header.size, header.valueLength)};
        }
    }
}

bool ReverseFramer::read(ByteSpan block, std::uint32_t maximumLength) {
    if (block.size() > MAXIMUM_BUFFER_LENGTH) return false;
    makeRoom(block.size());
    if (!_window.prepend(block)) return false;
    _windowBegin -= std::ssize(block);

    const ByteSpan held = _window.bytes();
    for (std::size_t offset = block.size(); offset-- > 0;) {
        if (held[offset] != kKeyPrefix[0]) continue;
        const Header header = readHeader(held.subspan(offset), maximumLength);
        if (header.verdict != Header::Complete) continue;
        const std::int64_t begin = _windowBegin + static_cast<std::int64_t>(offset);
        const std::int64_t value = begin + static_cast<std::int64_t>(header.size);
        add({header.kind, begin, value, value + static_cast<std::int64_t>(header.valueLength)});
    }
    _withheld = _withheld == 0 && isCutAtItems(block.size()) ? 0 : countPossibleMembers();
    return true;
}

Packet ReverseFramer::next() {
    if (_waiting <= _withheld) return {};
    const Found& item = _found[--_waiting];
    const auto at = [this](std::int64_t position) {
        return _window.bytes().data() + (position - _windowBegin);
    };
    return {item.kind, at(item.begin), {at(item.value), at(item.end)}};
}

void ReverseFramer::makeRoom(std::size_t count) {
    if (_window.size() + count <= MAXIMUM_BUFFER_LENGTH) return;
    _window.dropBack(_window.size() + count - MAXIMUM_BUFFER_LENGTH);
    const std::int64_t windowEnd = _windowBegin + std::ssize(_window);
    while (!_found.empty() && _found.back().end > windowEnd) _found.pop_back();
    _waiting = std::min(_waiting, _found.size());
}

void ReverseFramer::add(const Found& item) {
    std::size_t enclosed = 0;
    if (!_found.empty() && _found.front().begin < item.end) {
        const auto after = std::ranges::upper_bound(_found, item.end, {}, &Found::end);
        // An item that ends inside a later one was cut short; the later one stands.
        if (after != _found.end() && after->begin < item.end) return;
        enclosed = after - _found.begin();
        _found.erase(_found.begin(), after);
    }
    _found.push_front(item);
    _waiting = _waiting - std::min(_waiting, enclosed) + 1;
}

// A block of whole items, or of the key and front of a single one, was hardly cut by chance.
bool ReverseFramer::isCutAtItems(std::size_t blockLength) const {
    if (blockLength < kKeyLength || _found.empty()) return false;
    const std::int64_t blockEnd = _windowBegin + static_cast<std::int64_t>(blockLength);
    if (_found.front().begin == _windowBegin && _found.front().end > blockEnd) return true;
    std::int64_t position = _windowBegin;
    for (const Found& item : _found) {
        if (item.begin != position || position >= blockEnd) break;
        position = item.end;
    }
    return position == blockEnd;
}

std::size_t ReverseFramer::countPossibleMembers() const {
    constexpr std::size_t kMostMembers = 64;  // twice what the largest MISB universal set has
    std::size_t count = 0;
    while (count < std::min(_waiting, kMostMembers) && _found[count].kind == Kind::DataItem &&
           (count == 0 || _found[count].begin == _found[count - 1].end)) {
        ++count;
    }
    return count;
}

}  // namespace quarnel::codecs::klv
