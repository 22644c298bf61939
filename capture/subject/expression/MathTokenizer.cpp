/*
 * Cuts an expression into tokens in one forward pass over a view of the text. NextToken skips
 * white space, chooses the kind of token from its first character, and lets a reader consume the
 * rest through Take, which moves the shared position. The token's constructor then converts a
 * number's text or classifies an operator's. Faults are thrown with the column that the position
 * has reached.
 */
#include "capture/subject/expression/MathTokenizer.h"

#include <algorithm>

#include "capture/subject/expression/NumberText.h"

namespace CorePandrelTypesUtils {
namespace {

// In the order of their token types, from EMathTokenPlus on.
constexpr std::string_view kOperators = "+-*/^()";

bool IsSpace(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}
bool IsDigit(char c) {
    return c >= '0' && c <= '9';
}
bool IsDigitOrPoint(char c) {
    return IsDigit(c) || c == '.';
}
bool IsNameCharacter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || IsDigit(c) || c == '_';
}

// The index in kOperators is added to the first operator type, so '*' at index 2 becomes
// EMathTokenMultiply. EMathTokenEnd means that the character is no operator.
EMathTokenType ClassifyOperator(char character) {
    const std::size_t index = kOperators.find(character);
    if (index == kOperators.npos) return EMathTokenEnd;
    return static_cast<EMathTokenType>(EMathTokenPlus + index);
}

}  // namespace

VMathToken::VMathToken(EMathTokenType i_Type, std::string i_Text)
    : m_Type(i_Type), m_Text(std::move(i_Text)) {
    if (m_Type == EMathTokenNumber) m_Value = ReadNumber(m_Text);
    if (m_Type == EMathTokenOperator) m_Type = ClassifyOperator(m_Text[0]);
}

VMathTokenizer::VMathTokenizer(std::string_view i_Text, char i_Delimiter)
    : m_Text(i_Text), m_Delimiter(i_Delimiter) {
    // White space is skipped before a token is read, so a space could never be seen as a
    // delimiter.
    if (m_Delimiter == ' ') Fail("Invalid delimiting character ' '");
}

void VMathTokenizer::NextToken(VMathToken& o_rToken) {
    TakeWhile(IsSpace);
    o_rToken = ReadToken();
}

void VMathTokenizer::Fail(const std::string& i_rMessage) const {
    throw VMathParseException(i_rMessage, m_Position + 1);
}

void VMathTokenizer::FailUnexpected(std::string_view i_Token) const {
    Fail("Unexpected token \"" + std::string(i_Token) + '"');
}

VMathToken VMathTokenizer::ReadToken() {
    if (AtEnd()) return VMathToken();
    const char first = m_Text[m_Position];
    // Tested before the operators, so a delimiter that is also an operator character separates
    // arguments.
    if (first == m_Delimiter) return VMathToken(EMathTokenDelimiter, Take(1));
    if (ClassifyOperator(first) != EMathTokenEnd) return VMathToken(EMathTokenOperator, Take(1));
    // Must come before the test for name characters, which include digits; so an unquoted name
    // cannot start with a digit.
    if (IsDigitOrPoint(first)) return VMathToken(EMathTokenNumber, ReadNumberText());
    if (IsNameCharacter(first)) return VMathToken(EMathTokenIdentifier, TakeWhile(IsNameCharacter));
    if (first == '\'') return VMathToken(EMathTokenQuotedIdentifier, ReadQuotedName());
    FailUnexpected(m_Text.substr(m_Position, 1));
}

std::string VMathTokenizer::ReadNumberText() {
    std::string text = TakeWhile(IsDigitOrPoint);
    if (text == "1." && IsAt('#')) return ReadSpecialNumberText();
    // The exponent's sign is made explicit, so 2e5 becomes "2e+5". Only a lower-case e starts an
    // exponent.
    if (IsAt('e')) {
        text += Take(1);
        text += IsAt('-') || IsAt('+') ? Take(1) : "+";
        text += TakeWhile(IsDigitOrPoint);
    }
    return text;
}

// An infinity or a NaN as subject files hold it. It ends the expression, but for padding zeros.
std::string VMathTokenizer::ReadSpecialNumberText() {
    std::string text = "1." + Take(1);
    const std::string_view kind = m_Text.substr(m_Position, 3);
    if (kind != "INF" && kind != "IND") FailUnexpected(text);
    text += Take(kind.size());
    TakeWhile([](char c) { return c == '0'; });
    if (!AtEnd()) FailUnexpected(m_Text);
    return text;
}

std::string VMathTokenizer::ReadQuotedName() {
    std::string name;
    Take(1);
    while (!IsAt('\'')) {
        // The backslash is dropped and the next character taken as it is, so 'a\'b' names a'b. The
        // text may end right after it, hence the check that follows.
        if (IsAt('\\')) Take(1);
        if (AtEnd()) Fail("Missing variable name terminator before end of expression");
        name += Take(1);
    }
    Take(1);
    return name;
}

// Near the end substr gives fewer characters; moving by what was really taken keeps the position
// within the text, as AtEnd needs.
std::string VMathTokenizer::Take(std::size_t i_Count) {
    std::string taken(m_Text.substr(m_Position, i_Count));
    m_Position += taken.size();
    return taken;
}

std::string VMathTokenizer::TakeWhile(bool (*i_pAccepts)(char)) {
    const std::string_view rest = m_Text.substr(m_Position);
    return Take(std::ranges::find_if_not(rest, i_pAccepts) - rest.begin());
}

}  // namespace CorePandrelTypesUtils
