/*
 * Computes expressions piece by piece: each operation takes finished nodes and returns a new one
 * with the resulting number and a display text composed from the operands' texts. ApplyUnary,
 * ApplyBinary and CreateNamedNode do this for both factories, which differ in what they refuse and
 * in whether names are recorded. A refusal is a null pointer, and it passes through, since an
 * operation on a null operand gives null again. Texts may share one character buffer, which Join
 * lengthens in place.
 */
#include "capture/subject/expression/MathFactorySimple.h"

#include <cmath>
#include <functional>
#include <string_view>

#include "capture/subject/expression/NumberText.h"

namespace CorePandrelTypesUtils {
namespace {

// Both spellings are compared exactly, so "sin" and "SIN" are found but "Sin" is not.
struct VFunction {
    const char* m_Name;
    const char* m_UpperCaseName;
    double (*m_Apply)(double);
};

// In the order of VMathFunctionSimple::EKind.
constexpr VFunction kFunctions[] = {
    {"sin", "SIN", [](double angle) { return std::sin(angle); }},
    {"cos", "COS", [](double angle) { return std::cos(angle); }},
    {"tan", "TAN", [](double angle) { return std::tan(angle); }},
};

IMathNode* ApplyUnary(const IMathNode* operand, const std::string& prefix, auto operation,
                      const char* suffix = "") {
    const auto* a = dynamic_cast<const VMathNodeSimple*>(operand);
    if (!a) return nullptr;
    // Starting from a copy carries over the recorded names, which a unary operation does not
    // change.
    auto node = std::make_unique<VMathNodeSimple>(*a);
    // Makes a text with characters of its own, so the operand's shared buffer is not touched.
    node->m_Text = prefix + a->m_Text.Get() + suffix;
    node->m_Value = operation(a->m_Value);
    return node.release();
}

IMathNode* ApplyBinary(const IMathNode* left, const char* symbol, const IMathNode* right,
                       auto operation) {
    const auto* a = dynamic_cast<const VMathNodeSimple*>(left);
    const auto* b = dynamic_cast<const VMathNodeSimple*>(right);
    if (!a || !b) return nullptr;
    auto node = std::make_unique<VMathNodeSimple>(a->m_Text.Join(symbol, b->m_Text),
                                                  operation(a->m_Value, b->m_Value));
    // The names of both operands are united, and a name used on both sides is kept once. With
    // VMathFactorySimple the sets are empty and this adds nothing.
    for (const VMathNodeSimple* operand : {a, b}) {
        node->m_ConstantNames.insert(operand->m_ConstantNames.begin(),
                                     operand->m_ConstantNames.end());
        node->m_VariableNames.insert(operand->m_VariableNames.begin(),
                                     operand->m_VariableNames.end());
    }
    return node.release();
}

/// `recordIn` is the set of the node that takes the name, if any does.
IMathNode* CreateNamedNode(const std::string& name, const std::vector<double>& values,
                           std::set<std::string> VMathNodeSimple::*recordIn = nullptr) {
    // For a variable without values this null makes the parser look for a constant of the same
    // name.
    if (values.empty()) return nullptr;
    auto node = std::make_unique<VMathNodeSimple>(name, values.front());
    if (recordIn) (*node.*recordIn).insert(name);
    return node.release();
}

}  // namespace

// Opening parentheses are counted, not stored, because putting them in front would move all the
// characters. A count of 2 with "a + b ) * c )" gives "( ( a + b ) * c )".
std::string VMathText::Get() const {
    std::string text;
    for (std::size_t i = 0; i < m_OpenParentheses; ++i) text += "( ";
    return text.append(*m_pCharacters, 0, m_Length);
}

VMathText VMathText::Join(const char* i_pSymbol, const VMathText& i_rRight) const {
    const std::string added = i_pSymbol + i_rRight.Get() + " )";
    VMathText joined = *this;
    // Joining "a" with " + " and "b" turns the buffer into "a + b )", while the text "a" keeps its
    // length of 1. If "a" is then joined with " * " and "c", the size 7 exceeds 1, so "a" is
    // copied first; otherwise the addition would land behind "b )".
    if (m_pCharacters->size() > m_Length) {  // Another text has gone on from here.
        joined.m_pCharacters = std::make_shared<std::string>(*m_pCharacters, 0, m_Length);
    }
    *joined.m_pCharacters += added;
    joined.m_Length = joined.m_pCharacters->size();
    ++joined.m_OpenParentheses;
    return joined;
}

IMathNode& VMathNodeSimple::Assign(const IMathNode& i_rSource) {
    return *this = dynamic_cast<const VMathNodeSimple&>(i_rSource);
}

IMathNode* VMathFunctionSimple::Evaluate(std::vector<IMathNode*> i_Arguments) {
    if (i_Arguments.empty()) return nullptr;
    const VFunction& function = kFunctions[m_Kind];
    // The text takes the lower-case name, even when the expression said "SIN".
    return ApplyUnary(i_Arguments.front(), std::string(function.m_Name) + "( ", function.m_Apply,
                      " )");
}

IMathNode* VMathFactoryArithmetic::Add(const IMathNode* i_pA, const IMathNode* i_pB) {
    return ApplyBinary(i_pA, " + ", i_pB, std::plus());
}

IMathNode* VMathFactoryArithmetic::Multiply(const IMathNode* i_pA, const IMathNode* i_pB) {
    return ApplyBinary(i_pA, " * ", i_pB, std::multiplies());
}

IMathNode* VMathFactoryArithmetic::Negate(const IMathNode* i_pA) {
    return ApplyUnary(i_pA, "-", std::negate());
}

IMathNode* VMathFactoryArithmetic::Reciprocal(const IMathNode* i_pA) {
    return ApplyUnary(i_pA, "1/", [](double value) { return 1 / value; });
}

IMathNode* VMathFactoryArithmetic::CreateNumber(double i_Value) {
    // Concerns the display text only; the node's value is `i_Value` itself.
    constexpr int kDisplayDigits = 53;
    return new VMathNodeSimple(WriteNumber(i_Value, kDisplayDigits), i_Value);
}

IMathNode* VMathFactoryArithmetic::CreateNumberFromText(const std::string& i_rText) {
    return new VMathNodeSimple(i_rText, ReadNumber(i_rText));
}

IMathNode* VMathFactorySimple::Power(const IMathNode* i_pA, const IMathNode* i_pB) {
    // The lambda is needed because std::pow is overloaded and cannot be passed by name to an
    // `auto` parameter.
    return ApplyBinary(i_pA, " ^ ", i_pB, [](double a, double b) { return std::pow(a, b); });
}

IMathFunction* VMathFactorySimple::GetFunction(const std::string& i_rName) {
    using enum VMathFunctionSimple::EKind;
    for (const auto kind : {ESine, ECosine, ETangent}) {
        // The kind doubles as the index into kFunctions, so the enumerators and the rows must keep
        // the same order.
        if (i_rName == kFunctions[kind].m_Name || i_rName == kFunctions[kind].m_UpperCaseName) {
            return new VMathFunctionSimple(kind);
        }
    }
    return nullptr;
}

IMathNode* VMathFactorySimple::CreateVariableNode(const std::string& i_rName,
                                                  const std::vector<double>& i_rValues) {
    return CreateNamedNode(i_rName, i_rValues);
}

IMathNode* VMathFactorySimple::CreateConstantNode(const std::string& i_rName,
                                                  const std::vector<double>& i_rValues) {
    return CreateNamedNode(i_rName, i_rValues);
}

IMathNode* VMathFactorySimpleLinear::CreateVariableNode(const std::string& i_rName,
                                                        const std::vector<double>& i_rValues) {
    // Passing the member set is what records the name; ApplyBinary and ApplyUnary then carry it up
    // to the result.
    return CreateNamedNode(i_rName, i_rValues, &VMathNodeSimple::m_VariableNames);
}

IMathNode* VMathFactorySimpleLinear::CreateConstantNode(const std::string& i_rName,
                                                        const std::vector<double>& i_rValues) {
    return CreateNamedNode(i_rName, i_rValues, &VMathNodeSimple::m_ConstantNames);
}

}  // namespace CorePandrelTypesUtils
