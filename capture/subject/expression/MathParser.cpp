/*
 * Evaluates an expression while reading it: each level of precedence has a method that calls the
 * next tighter one and hands the partial results to the factory, so no syntax tree is kept. Sums
 * call products, products call powers, powers call signed primaries, and groups and function
 * arguments lead back to sums. Except for the primaries, these methods return with the current
 * token just behind what they read. Faults leave the descent as exceptions, which Parse turns into
 * a message.
 */
#include "capture/subject/expression/MathParser.h"

#include "capture/subject/expression/MathTokenizer.h"

namespace CorePandrelTypesUtils {
namespace {

using TNode = TMathPtr<IMathNode>;

// Keeps a hostile text from exhausting the stack.
constexpr int kMaxNesting = 256;

std::string Quoted(const std::string& text) {
    return '"' + text + '"';
}

/// One recursive descent through one text, with one token of lookahead.
class VDescent {
public:
    VDescent(IMathFactory& factory, const std::string& text, char delimiter)
        : m_Factory(factory), m_Tokenizer(text, delimiter) {}

    TNode ParseExpression() {
        // Loads the first token, which the parsing methods expect to find as the current one.
        Advance();
        if (Is(EMathTokenEnd)) m_Tokenizer.Fail("Empty expression");
        TNode root = ParseSum();
        // ParseSum stops at the first token it cannot use, so in "( a ) )" the last parenthesis is
        // reported here.
        if (!Is(EMathTokenEnd)) m_Tokenizer.FailUnexpected(m_Token.m_Text);
        return root;
    }

private:
    TNode ParseSum() {
        // Groups and arguments both recurse through here, so one counter covers them. The
        // outermost sum counts as 1: 255 nested parentheses pass and the 256th fails.
        if (++m_Nesting > kMaxNesting) m_Tokenizer.Fail("Expression is nested too deeply");
        TNode sum = ParseProduct();
        for (;;) {
            if (TakeInfix(EMathTokenPlus)) {
                // The right operand is a temporary that lives until the end of the full statement,
                // so the factory may read it and it is freed afterwards.
                sum = Own(m_Factory.Add(sum.get(), ParseProduct().get()),
                          "Plus operator invalid for arguments");
            } else if (TakeInfix(EMathTokenMinus)) {
                const char* refusal = "Minus operator invalid for arguments";
                // The factory has no subtraction, so the negated operand is added. The loop groups
                // from the left: 10 - 4 - 3 becomes 10 + -4 = 6, then 6 + -3 = 3.
                const TNode negated = Own(m_Factory.Negate(ParseProduct().get()), refusal);
                sum = Own(m_Factory.Add(sum.get(), negated.get()), refusal);
            } else {
                --m_Nesting;
                return sum;
            }
        }
    }

    TNode ParseProduct() {
        TNode product = ParsePower();
        for (;;) {
            if (TakeInfix(EMathTokenMultiply)) {
                product = Own(m_Factory.Multiply(product.get(), ParsePower().get()),
                              "Multiply operator invalid for arguments");
            } else if (TakeInfix(EMathTokenDivide)) {
                const char* refusal = "Divide operator invalid for arguments";
                // Division multiplies by the reciprocal: 10 / 4 becomes 10 * 0.25 = 2.5. The
                // rounding can therefore differ slightly from a direct division.
                const TNode inverse = Own(m_Factory.Reciprocal(ParsePower().get()), refusal);
                product = Own(m_Factory.Multiply(product.get(), inverse.get()), refusal);
            } else {
                return product;
            }
        }
    }

    // Powers group from the left and a sign binds tighter than a power: 2 ^ 3 ^ 2 is 8 ^ 2 = 64,
    // and -2 ^ 2 is 4.
    TNode ParsePower() {
        TNode power = ParseSigned();
        while (TakeInfix(EMathTokenPower)) {
            power = Own(m_Factory.Power(power.get(), ParseSigned().get()),
                        "Power operator invalid for arguments");
        }
        return power;
    }

    TNode ParseSigned() {
        const bool negative = Is(EMathTokenMinus);
        // Takes one sign at most. "a - -b" works, because the first minus is an infix operator,
        // but a second sign in a row reaches ParsePrimary and is refused.
        if (negative || Is(EMathTokenPlus)) Advance();
        TNode primary = ParsePrimary();
        Advance();
        if (!negative) return primary;
        return Own(m_Factory.Negate(primary.get()), "Minus operator invalid for argument");
    }

    /// Leaves the primary's last token as the current one.
    TNode ParsePrimary() {
        switch (m_Token.m_Type) {
            case EMathTokenOpenParenthesis: return ParseGroup();
            case EMathTokenNumber: return ParseNumber();
            // A name is a call only if the tokenizer stands at a parenthesis right behind it; a
            // quoted name is never a call.
            case EMathTokenIdentifier: return m_Tokenizer.IsAt('(') ? ParseCall() : ParseName();
            case EMathTokenQuotedIdentifier: return ParseName();
            default: m_Tokenizer.FailUnexpected(m_Token.m_Text);
        }
    }

    TNode ParseGroup() {
        Advance();
        if (Is(EMathTokenCloseParenthesis)) m_Tokenizer.Fail("Missing argument");
        TNode inside = ParseSum();
        RequireClosingParenthesis();
        return inside;
    }

    TNode ParseNumber() {
        TNode number(m_Factory.CreateNumber(m_Token.m_Value));
        if (!number) m_Tokenizer.FailUnexpected(m_Token.m_Text);
        return number;
    }

    TNode ParseName() {
        const std::string& name = m_Token.m_Text;
        TNode node(m_Factory.GetVariable(name));
        // Constants come second, so a variable hides a constant of the same name.
        if (!node) node.reset(m_Factory.GetConstant(name));
        if (!node) m_Tokenizer.Fail("ID " + Quoted(name) + " was referenced but never declared");
        return node;
    }

    TNode ParseCall() {
        // Copied now, because parsing the arguments overwrites m_Token.
        const std::string name = Quoted(m_Token.m_Text);
        const TMathPtr<IMathFunction> function(m_Factory.GetFunction(m_Token.m_Text));
        // A function that reports 0 arguments is treated like an unknown one.
        const unsigned required = function ? function->GetArgumentCount() : 0;
        if (required == 0) m_Tokenizer.Fail("Unkown function " + name);

        const std::vector<TNode> arguments = ParseArguments(name);
        if (arguments.size() != required) {
            m_Tokenizer.Fail("Cannot evaluate " + name + " for " +
                             std::to_string(arguments.size()) + " input arguments (" +
                             std::to_string(required) + " arguments required)");
        }
        // Plain pointers for the call only; `arguments` keeps ownership and frees the nodes
        // afterwards.
        std::vector<IMathNode*> borrowed;
        for (const TNode& argument : arguments) borrowed.push_back(argument.get());
        return Own(function->Evaluate(borrowed), "Error in function " + name);
    }

    std::vector<TNode> ParseArguments(const std::string& functionName) {
        std::vector<TNode> arguments;
        Advance();  // to the opening parenthesis
        Advance();
        do {
            // Also reached after a delimiter, so a call that ends in a delimiter and a closing
            // parenthesis fails like one with no arguments.
            if (Is(EMathTokenCloseParenthesis) || Is(EMathTokenDelimiter)) {
                m_Tokenizer.Fail("Missing argument(s) in function " + functionName);
            }
            arguments.push_back(ParseSum());
        } while (TakeInfix(EMathTokenDelimiter));
        RequireClosingParenthesis();
        return arguments;
    }

    bool Is(EMathTokenType type) const { return m_Token.m_Type == type; }
    void Advance() { m_Tokenizer.NextToken(m_Token); }

    /// An operator that ends the text is left alone, so that the error names it.
    bool TakeInfix(EMathTokenType type) {
        // In "1 +" the plus stays current, the methods return, and ParseExpression reports "+"
        // instead of the end of the text.
        if (!Is(type) || m_Tokenizer.AtEnd()) return false;
        Advance();
        return true;
    }

    void RequireClosingParenthesis() const {
        if (!Is(EMathTokenCloseParenthesis)) m_Tokenizer.Fail("Unbalanced parentheses");
    }

    TNode Own(IMathNode* made, std::string_view refusal) const {
        // The factories signal refusal by null; here it becomes an error at the tokenizer's
        // position.
        if (!made) m_Tokenizer.Fail(std::string(refusal));
        return TNode(made);
    }

    IMathFactory& m_Factory;
    VMathTokenizer m_Tokenizer;
    VMathToken m_Token;
    int m_Nesting = 0;
};

}  // namespace

bool VMathParser::Parse(const std::string& i_rExpression, IMathNode& o_rResult,
                        std::string& o_rMessage, char i_Delimiter) const {
    try {
        // The result is assigned only after the whole text has been parsed, so a parse error
        // leaves `o_rResult` unchanged. It must be of the factory's own kind of node, since the
        // `std::bad_cast` from Assign is not caught here.
        o_rResult.Assign(*VDescent(*m_pFactory, i_rExpression, i_Delimiter).ParseExpression());
        o_rMessage = "Parse Succeeded";
        return true;
    } catch (const VMathParseException& error) {
        o_rMessage =
            "Parse Error at column " + std::to_string(error.Column()) + ": " + error.what();
        return false;
    }
}

}  // namespace CorePandrelTypesUtils
