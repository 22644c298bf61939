/*
 * Turns a client's query text into a new statement with bound values. The parser consumes the text
 * from the front while it appends to the new SQL; names are looked up in the scope and literals
 * become placeholders, so only fixed tokens and checked names are carried over. Columns can be
 * qualified only once the tables are known, which is why the select list is held back until FROM
 * has been read. The first step that fails ends the parse with no statement at all.
 */
#include "core/src/strell/server/commands/QueryParser.h"

#include <algorithm>
#include <map>
#include <utility>

#include "core/src/strell/query/SqlText.h"
#include "core/src/strell/query/TextSearch.h"
#include "libs/text/Number.h"
#include "quarnel/base/StringUtilities.h"

namespace quarnel::strell {

namespace {

// Bounds the recursion of `condition`, and with it the stack that a client's parentheses can use.
constexpr int kDeepestNesting = 64;
// Counted over the whole statement. A comparison binds one value at most, so this also bounds the
// number of values.
constexpr std::size_t kMaximumComparisons = 4096;
// Applies to each list of names separately.
constexpr std::size_t kMaximumNames = 1024;

constexpr std::string_view kNameCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.";
constexpr std::string_view kNumberCharacters = "0123456789+-.e";
/// Each before those that it begins with.
constexpr std::string_view kComparators[] = {"<=", ">=", "<>", "=", "<", ">"};

using Names = std::vector<std::string>;

template <class Tables>
const std::string* findTable(const Tables& tables, const std::string& name) {
    // Case is ignored, but the result points to the table's own spelling. The pointer holds only
    // while the container is left unchanged.
    const auto found =
        std::ranges::find(tables, StringUtilities::toLowercase(name), StringUtilities::toLowercase);
    return found == tables.end() ? nullptr : &*found;
}

/// Recursive descent. Each step takes its part off the text, and is false when that is not there.
class Parser {
public:
    Parser(std::string_view text, const QueryScope& scope) : _rest(text), _scope(scope) {}

    // With a known table "notes", "SELECT id FROM Notes" becomes "SELECT notes.id FROM notes". May
    // be called only once, since the result is moved out of the parser.
    std::optional<BoundQuery> parse() {
        Names columns;
        if (!copy("SELECT ")) return std::nullopt;
        copy("DISTINCT ");
        if (!readNames(columns) || !accept(" FROM ") || !readTables() || !qualify(columns)) {
            return std::nullopt;
        }
        _query.columnCount = columns.size();
        _query.sql += join(columns, ", ") + " FROM " + join(_tables, ", ");

        if (copy(" WHERE ") && !condition(0)) return std::nullopt;
        if (copy(" GROUP BY ") && !columnList()) return std::nullopt;
        _query.isOrdered = copy(" ORDER BY ");
        if (_query.isOrdered && !(columnList() && copy(" ASC"))) return std::nullopt;
        // Text left over means that something did not fit the grammar, so it is refused rather
        // than ignored.
        return _rest.empty() ? std::optional(std::move(_query)) : std::nullopt;
    }

private:
    bool accept(std::string_view token) {
        if (!_rest.starts_with(token)) return false;
        _rest.remove_prefix(token.size());
        return true;
    }

    /// Accepts a token that goes into the new statement as it is.
    bool copy(std::string_view token) {
        if (!accept(token)) return false;
        _query.sql += token;
        return true;
    }

    std::string_view takeWhile(std::string_view characters) {
        const std::string_view run = _rest.substr(0, _rest.find_first_not_of(characters));
        _rest.remove_prefix(run.size());
        return run;
    }

    bool readName(std::string& name) {
        name = takeWhile(kNameCharacters);
        return isPlainIdentifier(name);
    }

    bool readNames(Names& names) {
        do {
            // The size is tested before a name is added, and a separator must be followed by
            // another name, so "a, " fails.
            if (names.size() == kMaximumNames || !readName(names.emplace_back())) return false;
        } while (accept(", "));
        return true;
    }

    bool readTables() {
        Names names;
        if (!readNames(names)) return false;
        for (const std::string& name : names) {
            const std::string* known = findTable(_scope.tables, name);
            // A table named twice is refused even in different case, as there are no aliases to
            // tell the two apart.
            if (!known || findTable(_tables, name)) return false;
            _tables.push_back(*known);
        }
        return true;
    }

    bool hasColumn(const std::string& table, const std::string& column) {
        // The scope's answer can cost a database statement, so it is kept. The lowercase key lets
        // "ID" and "id" share one probe.
        const auto [cached, isNew] =
            _columns.try_emplace({table, StringUtilities::toLowercase(column)});
        if (isNew) cached->second = _scope.hasColumn(table, column);
        return cached->second;
    }

    /// The one table of the query that has this column, or null.
    const std::string* findOwner(const std::string& column) {
        const std::string* owner = nullptr;
        for (const std::string& table : _tables) {
            if (!hasColumn(table, column)) continue;
            // A bare name found in two tables is ambiguous and counts as not found.
            if (owner) return nullptr;
            owner = &table;
        }
        return owner;
    }

    bool qualify(std::string& column) {
        // The last dot separates the column, so "a.b.c" is column "c" of table "a.b". The table
        // part is replaced by the known spelling, while the column keeps the client's.
        const std::size_t dot = column.rfind('.');
        const bool isBare = dot == std::string::npos;
        const std::string name = column.substr(isBare ? 0 : dot + 1);
        const std::string* table =
            isBare ? findOwner(name) : findTable(_tables, column.substr(0, dot));
        if (!table || !hasColumn(*table, name)) return false;
        column = *table + '.' + name;
        return true;
    }

    bool qualify(Names& columns) {
        return std::ranges::all_of(columns, [this](std::string& name) { return qualify(name); });
    }

    bool column(std::string& name) {
        if (!readName(name) || !qualify(name)) return false;
        _query.sql += name;
        return true;
    }

    bool columnList() {
        Names columns;
        if (!readNames(columns) || !qualify(columns)) return false;
        _query.sql += join(columns, ", ");
        return true;
    }

    /// A comparison or a group of conditions, in parentheses.
    bool condition(int depth) {
        // In "((a=1) AND (b=2))" the outer call at depth 0 sees a second parenthesis and loops
        // over the group; both comparisons are read at depth 1. Depth 63 is the last one accepted.
        if (depth == kDeepestNesting || !copy("(")) return false;
        if (!_rest.starts_with('(')) return comparison() && copy(")");
        do {
            if (!condition(depth + 1)) return false;
        } while (copy(" AND ") || copy(" OR "));
        return copy(")");
    }

    bool comparison() {
        std::string name;
        // `column` writes the qualified name to the SQL and leaves it in `name`, which `operand`
        // needs to ask whether the column holds times.
        if (++_comparisons > kMaximumComparisons || !column(name)) return false;
        if (accept(" LIKE ")) return pattern();
        return std::ranges::any_of(kComparators, [this](auto token) { return copy(token); }) &&
               operand(name);
    }

    bool pattern() {
        const std::optional<std::string> text = readString();
        if (!text) return false;
        TextSearch search(*text, _scope.dbms);
        // " LIKE " was accepted but not copied, so the operator has to come from the search's SQL
        // along with the rest.
        _query.sql += search.sql;
        _query.values.emplace_back(std::move(search.pattern));
        return true;
    }

    /// A quoted ISO 8601 time is a time where the column holds times, and a text elsewhere.
    bool quoted(const std::string& comparedColumn) {
        const std::optional<std::string> text = readString();
        Timestamp time;
        // The column is asked last, as that can run a statement, and only for text that reads as a
        // time.
        const bool isTime =
            text && time.setISO8601String(*text) && _scope.holdsTimes(comparedColumn);
        return isTime ? bind(std::optional(time)) : bind(text);
    }

    bool operand(const std::string& comparedColumn) {
        if (_rest.starts_with('\'')) return quoted(comparedColumn);
        if (accept("{ts ")) return bind(readTimestamp()) && accept("}");
        // Whatever does not start with a digit or a minus sign must be another column, which
        // allows joins such as "a.id=b.id".
        if (std::string other; _rest.find_first_of("-0123456789") != 0) return column(other);
        const std::string_view number = takeWhile(kNumberCharacters);
        // A whole number is tried first and a double only if that gives nothing. A failed `bind`
        // adds nothing, so a single value is bound.
        return bind(parseNumber<long long>(number)) || bind(parseNumber<double>(number));
    }

    std::optional<std::string> readString() {
        if (!accept("'")) return std::nullopt;
        std::string text;
        for (;;) {
            const std::size_t quote = _rest.find('\'');
            if (quote == std::string_view::npos) return std::nullopt;
            text += _rest.substr(0, quote);
            _rest.remove_prefix(quote + 1);
            // A doubled quote stands for one quote and the loop goes on: 'it''s' yields "it", then
            // the quote, then "s". Without a closing quote there is no string.
            if (!accept("'")) return text;
            text += '\'';
        }
    }

    std::optional<Timestamp> readTimestamp() {
        std::optional<std::string> text = readString();
        if (!text) return std::nullopt;
        // The escape has a space between date and time where ISO 8601 has a T: "2024-05-01
        // 10:30:00" becomes "2024-05-01T10:30:00".
        std::ranges::replace(*text, ' ', 'T');
        Timestamp time;
        return time.setISO8601String(*text) ? std::optional(time) : std::nullopt;
    }

    template <class Value>
    bool bind(std::optional<Value> value) {
        if (!value) return false;
        // Placeholder and value are added together, because values are matched to the question
        // marks by position.
        _query.sql += '?';
        _query.values.emplace_back(std::move(*value));
        return true;
    }

    // A view into the caller's text, which has to outlive the parser, as does the scope.
    std::string_view _rest;
    const QueryScope& _scope;
    Names _tables;
    std::map<std::pair<std::string, std::string>, bool> _columns;
    std::size_t _comparisons = 0;
    BoundQuery _query;
};

}  // namespace

BoundQuery BoundQuery::ordered() const {
    BoundQuery query = *this;
    // Sets the flag and tests its old value, so calling this on an ordered statement adds no
    // second ORDER BY. Three columns give " ORDER BY 1, 2, 3".
    if (std::exchange(query.isOrdered, true)) return query;
    for (std::size_t column = 1; column <= columnCount; ++column) {
        query.sql += (column == 1 ? " ORDER BY " : ", ") + std::to_string(column);
    }
    return query;
}

std::optional<BoundQuery> bindQuery(std::string_view text, const QueryScope& scope) {
    // Covers the whole text, since `readString` would take a zero byte inside a literal like any
    // other character.
    if (text.find('\0') != std::string_view::npos) return std::nullopt;
    return Parser(text, scope).parse();
}

}  // namespace quarnel::strell
