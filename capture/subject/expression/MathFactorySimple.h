#pragma once

#include <cstddef>
#include <memory>
#include <set>
#include <string>

#include "capture/subject/expression/MathFactory.h"

namespace CorePandrelTypesUtils {

/// The text of a node. The result of an operator shares the characters of its left operand, so that
/// a long sum takes linear time.
class VMathText {
public:
    VMathText(std::string i_Text = {})
        : m_pCharacters(std::make_shared<std::string>(std::move(i_Text))),
          m_Length(m_pCharacters->size()) {}

    std::string Get() const;
    /// "( this symbol right )"
    VMathText Join(const char* i_pSymbol, const VMathText& i_rRight) const;

private:
    std::size_t m_OpenParentheses = 0;  ///< That come before the characters.
    std::shared_ptr<std::string> m_pCharacters;
    std::size_t m_Length;  ///< What follows belongs to other texts.
};

/// A number, computed at once, with the expression that gave it.
class VMathNodeSimple final : public IMathNode {
public:
    explicit VMathNodeSimple(VMathText i_Text = {}, double i_Value = 0)
        : m_Text(std::move(i_Text)), m_Value(i_Value) {}

    void Release() override { delete this; }
    IMathNode& Assign(const IMathNode& i_rSource) override;

    VMathText m_Text;  ///< Fully parenthesised, for display.
    double m_Value;

    /// The names that the value depends on. Only the linear factory records them.
    std::set<std::string> m_ConstantNames;
    std::set<std::string> m_VariableNames;
};

/// A trigonometric function of one angle in radians.
class VMathFunctionSimple final : public IMathFunction {
public:
    enum EKind { ESine, ECosine, ETangent };

    explicit VMathFunctionSimple(EKind i_Kind) : m_Kind(i_Kind) {}

    void Release() override { delete this; }
    unsigned GetArgumentCount() const override { return 1; }
    IMathNode* Evaluate(std::vector<IMathNode*> i_Arguments) override;

private:
    EKind m_Kind;
};

/// The four operations on `VMathNodeSimple`, which both factories share. A name stands for the
/// first of its values, and is refused when it has none.
class VMathFactoryArithmetic
    : public VMathFactoryConstantMap<VMathFactoryVariableMap<IMathFactory>> {
public:
    IMathNode* Add(const IMathNode* i_pA, const IMathNode* i_pB) override;
    IMathNode* Multiply(const IMathNode* i_pA, const IMathNode* i_pB) override;
    IMathNode* Negate(const IMathNode* i_pA) override;
    IMathNode* Reciprocal(const IMathNode* i_pA) override;
    IMathNode* CreateNumber(double i_Value) override;

    /// A text that is no number has the value 0.
    IMathNode* CreateNumberFromText(const std::string& i_rText) override;
};

/// Evaluates the whole language, powers and sin, cos and tan included.
class VMathFactorySimple : public VMathFactoryArithmetic {
public:
    IMathNode* Power(const IMathNode* i_pA, const IMathNode* i_pB) override;
    IMathFunction* GetFunction(const std::string& i_rName) override;
    IMathNode* CreateVariableNode(const std::string& i_rName,
                                  const std::vector<double>& i_rValues) override;
    IMathNode* CreateConstantNode(const std::string& i_rName,
                                  const std::vector<double>& i_rValues) override;
};

/// Refuses powers and functions, and records the names that each node depends on.
class VMathFactorySimpleLinear : public VMathFactoryArithmetic {
public:
    IMathNode* Power(const IMathNode*, const IMathNode*) override { return nullptr; }
    IMathFunction* GetFunction(const std::string&) override { return nullptr; }
    IMathNode* CreateVariableNode(const std::string& i_rName,
                                  const std::vector<double>& i_rValues) override;
    IMathNode* CreateConstantNode(const std::string& i_rName,
                                  const std::vector<double>& i_rValues) override;
};

}  // namespace CorePandrelTypesUtils
