/*
 * Splits borrowed text into tokens and turns text back into a token. Characters flow from the
 * stored ranges through `GetChar`, which hides the joins between ranges, into `ReadToken`, on
 * which both extraction operators build. Reaching the end and failing are separate states, so the
 * last token may stop at the end of the text without an error, while the next read fails.
 */
#include "capture/vesk/properties/Tokens.h"

#include <boost/asio/ip/address.hpp>
#include <ostream>
#include <utility>

#include "libs/diagnostics/Log.h"

VTokenInputStream::VTokenInputStream(const char* begin, const char* end) {
    AddText(begin, end);
}

VTokenInputStream::VTokenInputStream(const std::string& text)
    : VTokenInputStream(text.data(), text.data() + text.size()) {}

VTokenInputStream::VTokenInputStream(std::vector<VTextRange> texts)
    : m_Texts(std::move(texts)), m_AtEnd(m_Texts.empty()) {}

void VTokenInputStream::AddText(const char* begin, const char* end) {
    if (m_Texts.empty()) m_AtEnd = false;
    m_Texts.emplace_back(begin, end);
}

int VTokenInputStream::GetChar() {
    if (m_AtEnd) m_Failed = true;
    if (m_Failed) return -1;

    for (; m_TextsPos < m_Texts.size(); ++m_TextsPos) {
        VTextRange& text = m_Texts[m_TextsPos];
        VANTRACE_CHECK(text.m_Begin <= text.m_End);
        // Through `unsigned char`, so that a byte 0xFF gives 255 and is not taken for the end mark
        // -1.
        if (text.m_Begin < text.m_End) return static_cast<unsigned char>(*text.m_Begin++);
    }
    m_AtEnd = true;
    return -1;
}

// A space at the very end still announces a token: `a ` reads as `a` and then as an empty text,
// without failing.
std::string VTokenInputStream::ReadToken() {
    std::string token;
    bool quoted = false;
    for (int character = GetChar(); character != -1; character = GetChar()) {
        if (character == ' ' && !quoted) break;
        if (character == '"') {
            quoted = !quoted;
            continue;
        }
        if (character == '\\') character = GetChar();
        if (character == -1) {
            m_Failed = true;
            break;
        }
        token += static_cast<char>(character);
    }
    return token;
}

VTokenInputStream& operator>>(VTokenInputStream& in, std::string& token) {
    token = in.ReadToken();
    return in;
}

VTokenInputStream& operator>>(VTokenInputStream& in, boost::asio::ip::address& address) {
    const std::string token = in.ReadToken();
    if (in.IsFailed()) return in;

    boost::system::error_code error;
    address = boost::asio::ip::make_address(token, error);
    in.SetFailed(error.failed());
    return in;
}

std::string ToToken(std::string_view text) {
    if (text.empty()) return "\"\"";
    std::string token;
    for (const char character : text) {
        if (character == ' ' || character == '"' || character == '\\') token += '\\';
        token += character;
    }
    return token;
}
