#pragma once

/// A token runs up to the next space. Double quotes group characters, and a backslash takes the
/// next one as it is. Tabs and line ends are ordinary characters.

#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

namespace boost::asio::ip {
class address;
}

/// Borrowed characters.
struct VTextRange {
    VTextRange(const char* begin, const char* end) : m_Begin(begin), m_End(end) {}
    VTextRange(const char* text) : VTextRange(text, text + std::string_view(text).size()) {}

    const char* m_Begin;
    const char* m_End;
};

/// Reads tokens from borrowed texts, which join without a separator.
class VTokenInputStream {
public:
    VTokenInputStream() = default;
    VTokenInputStream(const char* begin, const char* end);
    explicit VTokenInputStream(const std::string& text);
    explicit VTokenInputStream(std::string&&) = delete;
    explicit VTokenInputStream(std::vector<VTextRange> texts);

    /// A text added after the others were read through is not read.
    void AddText(const char* begin, const char* end);

    /// 0 to 255, or -1. The first -1 only marks the end; asking again fails the stream.
    int GetChar();
    std::string ReadToken();

    bool AtEnd() const { return m_AtEnd; }
    bool IsFailed() const { return m_Failed; }
    void SetFailed(bool failed) { m_Failed = failed; }

private:
    std::vector<VTextRange> m_Texts;  ///< Each shrinks from the front as it is read.
    std::size_t m_TextsPos = 0;
    bool m_AtEnd = true;
    bool m_Failed = false;
};

VTokenInputStream& operator>>(VTokenInputStream& in, std::string& token);
/// A token that is no IPv6 or IPv4 address gives 0.0.0.0 and fails the stream.
VTokenInputStream& operator>>(VTokenInputStream& in, boost::asio::ip::address& address);

/// The token that reads back as `text`.
std::string ToToken(std::string_view text);
