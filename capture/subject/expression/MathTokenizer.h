#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>

namespace CorePandrelTypesUtils {

enum EMathTokenType : std::int32_t {
    EMathTokenEnd,
    EMathTokenNumber,
    EMathTokenIdentifier,
    EMathTokenDelimiter,
    EMathTokenOperator,  ///< Only asks `VMathToken` to tell which of the following it is.
    EMathTokenPlus,
    EMathTokenMinus,
    EMathTokenMultiply,
    EMathTokenDivide,
    EMathTokenPower,
    EMathTokenOpenParenthesis,
    EMathTokenCloseParenthesis,
    EMathTokenQuotedIdentifier,
};

struct VMathToken {
    /// Converts a number's text and classifies an operator's.
    explicit VMathToken(EMathTokenType i_Type = EMathTokenEnd, std::string i_Text = {});

    EMathTokenType m_Type;
    std::string m_Text;
    double m_Value = 0;
};

class VMathParseException : public std::runtime_error {
public:
    VMathParseException(const std::string& i_rMessage, std::uint64_t i_Column)
        : std::runtime_error(i_rMessage), m_Column(i_Column) {}

    /// Where reading had got to, counted from 1.
    std::uint64_t Column() const { return m_Column; }

private:
    std::uint64_t m_Column;
};

/// Cuts an expression into tokens. Reads the text in place, so the text must outlive it. Faults
/// are thrown as `VMathParseException`.
class VMathTokenizer {
public:
    /// The delimiter separates a function's arguments, and must not be a space.
    VMathTokenizer(std::string_view i_Text, char i_Delimiter);

    void NextToken(VMathToken& o_rToken);

    bool AtEnd() const { return m_Position == m_Text.size(); }

    /// Whether the very next character, white space included, is this one.
    bool IsAt(char i_Character) const { return !AtEnd() && m_Text[m_Position] == i_Character; }

    /// Throws, naming the present column.
    [[noreturn]] void Fail(const std::string& i_rMessage) const;
    [[noreturn]] void FailUnexpected(std::string_view i_Token) const;

private:
    VMathToken ReadToken();
    std::string ReadNumberText();
    std::string ReadSpecialNumberText();
    std::string ReadQuotedName();
    std::string Take(std::size_t i_Count);
    std::string TakeWhile(bool (*i_pAccepts)(char));

    std::string_view m_Text;
    std::size_t m_Position = 0;
    char m_Delimiter;
};

}  // namespace CorePandrelTypesUtils
