#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "capture/subject/expression/Vector.h"

namespace CorePandrelTypesUtils {

/// What a factory makes of a part of an expression.
class IMathNode {
public:
    virtual ~IMathNode() = default;
    virtual void Release() = 0;

    /// Becomes a copy of `i_rSource`. Throws `std::bad_cast` for another factory's kind of node.
    virtual IMathNode& Assign(const IMathNode& i_rSource) = 0;
};

class IMathFunction {
public:
    virtual ~IMathFunction() = default;
    virtual void Release() = 0;

    virtual unsigned GetArgumentCount() const = 0;

    /// A new node, or null. The arguments stay the caller's.
    virtual IMathNode* Evaluate(std::vector<IMathNode*> i_Arguments) = 0;
};

struct VMathReleaser {
    void operator()(auto* i_pObject) const { i_pObject->Release(); }
};

/// Owns a node or a function.
template <class T>
using TMathPtr = std::unique_ptr<T, VMathReleaser>;

/// Gives an expression its meaning, piece by piece, while it is parsed. Every returned object is
/// new and is freed by the caller with `Release`; null means that the factory refuses.
class IMathFactory {
public:
    virtual ~IMathFactory() = default;

    virtual IMathNode* Add(const IMathNode* i_pA, const IMathNode* i_pB) = 0;
    virtual IMathNode* Multiply(const IMathNode* i_pA, const IMathNode* i_pB) = 0;
    virtual IMathNode* Power(const IMathNode* i_pA, const IMathNode* i_pB) = 0;
    virtual IMathNode* Negate(const IMathNode* i_pA) = 0;
    virtual IMathNode* Reciprocal(const IMathNode* i_pA) = 0;

    virtual void SetVariable(const std::string& i_rName, const IVector<double>& i_rValues) = 0;
    virtual IMathNode* GetVariable(const std::string& i_rName) = 0;
    virtual void ClearVariables() = 0;

    virtual void SetConstant(const std::string& i_rName, const IVector<double>& i_rValues) = 0;
    virtual IMathNode* GetConstant(const std::string& i_rName) = 0;
    virtual void ClearConstants() = 0;

    virtual IMathNode* CreateNumber(double i_Value) = 0;
    virtual IMathNode* CreateNumberFromText(const std::string& i_rText) = 0;
    virtual IMathFunction* GetFunction(const std::string& i_rName) = 0;
};

/// The layer of a factory that keeps its variables.
template <class TBase>
class VMathFactoryVariableMap : public TBase {
public:
    void SetVariable(const std::string& i_rName, const IVector<double>& i_rValues) override {
        VVectorStdAdapter<double> entry(m_Variables[i_rName]);
        entry = i_rValues;
    }

    IMathNode* GetVariable(const std::string& i_rName) override {
        const auto entry = m_Variables.find(i_rName);
        return entry == m_Variables.end() ? nullptr : CreateVariableNode(i_rName, entry->second);
    }

    void ClearVariables() override { m_Variables.clear(); }

    virtual IMathNode* CreateVariableNode(const std::string& i_rName,
                                          const std::vector<double>& i_rValues) = 0;

private:
    std::map<std::string, std::vector<double>> m_Variables;
};

/// The layer of a factory that keeps its constants.
template <class TBase>
class VMathFactoryConstantMap : public TBase {
public:
    void SetConstant(const std::string& i_rName, const IVector<double>& i_rValues) override {
        VVectorStdAdapter<double> entry(m_Constants[i_rName]);
        entry = i_rValues;
    }

    IMathNode* GetConstant(const std::string& i_rName) override {
        const auto entry = m_Constants.find(i_rName);
        return entry == m_Constants.end() ? nullptr : CreateConstantNode(i_rName, entry->second);
    }

    void ClearConstants() override { m_Constants.clear(); }

    virtual IMathNode* CreateConstantNode(const std::string& i_rName,
                                          const std::vector<double>& i_rValues) = 0;

private:
    std::map<std::string, std::vector<double>> m_Constants;
};

}  // namespace CorePandrelTypesUtils
