#include "core/src/strell/query/TextSearch.h"

#include <locale.h>
#include <cwctype>

#include "libs/unicode/Unicode.h"

namespace quarnel::strell {
namespace {

/// SQLite's LIKE takes only the letters of English in either case, so its GLOB gets both.
std::string toGlob(std::string_view text) {
    static const locale_t all = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    static const locale_t letters = all ? all : newlocale(LC_CTYPE_MASK, "C", nullptr);
    std::wstring glob;
    for (const wchar_t character : unicode::toWide(text)) {
        const wchar_t lower = towlower_l(character, letters);
        const wchar_t upper = towupper_l(character, letters);
        if (character == L'%') {
            glob += L'*';
        } else if (character == L'_') {
            glob += L'?';
        } else if (lower != upper) {
            glob += {L'[', lower, upper, L']'};
        } else if (std::wstring_view(L"*?[").find(character) != std::wstring_view::npos) {
            glob += {L'[', character, L']'};
        } else {
            glob += character;
        }
    }
    return unicode::toUtf8(glob);
}

/// Databases differ on whether a backslash escapes, so a search names an escape of its own.
std::string escape(std::string_view text) {
    std::string pattern;
    for (const char c : text) pattern.append(c == '!' ? 2 : 1, c);
    return pattern;
}

}  // namespace

TextSearch::TextSearch(std::string_view text, DataSource::DBMSTypeEnum dbms) {
    if (dbms == DataSource::SQLITE) {
        sql = " GLOB ?";
        pattern = toGlob(text);
    } else {
        sql = dbms == DataSource::POSTGRESQL ? " ILIKE ? ESCAPE '!'" : " LIKE ? ESCAPE '!'";
        pattern = escape(text);
    }
}

}  // namespace quarnel::strell
