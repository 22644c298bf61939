#pragma once

#include <span>

#include "capture/subject/SubjectParametrised.h"
#include "capture/subject/expression/StaticExpressionParser.h"

namespace CorePandrelTypesUtils {

using CorePandrelTypes::VSubjectParametrised;

/// Evaluates a subject's expressions with a factory of its own, in which the static parameters
/// are constants and the dynamic parameters variables. An empty expression is valid and is 0.
template <class TFactory>
class VDynamicExpressionParserBase : public VStaticExpressionParser {
public:
    void Clear() override;

    /// Replaces all parameters by the subject's. A static parameter that fails stays undeclared,
    /// appends its message and makes the result false; the others are still loaded.
    bool InitialiseFromSubject(const VSubjectParametrised& i_rSubject,
                               std::vector<std::string>& io_rErrors);

    bool ValidateExpression(const std::string& i_rExpression, std::string& o_rMessage) const;

    /// Gives 0 for a text that does not parse.
    void EvaluateExpression(const std::string& i_rExpression, double& o_rValue) const;

    /// Adds the parameters that the expression names.
    bool GetExpressionReferences(const std::string& i_rExpression,
                                 std::set<std::string>& io_rNames) const;

    /// The parameters that the targets use and the placement of the segments does not. False when
    /// one of these expressions does not parse.
    bool GetSubjectReferences(const VSubjectParametrised& i_rSubject,
                              std::set<std::string>& o_rNames) const;

protected:
    void OnStaticParameterAdded(const std::string& i_rName, double i_Value) override;
    void OnStaticParameterChanged(const std::string& i_rName, double i_Value) override;

private:
    bool Load(const VSubjectParametrised::VStaticParameter& i_rParameter, std::string& o_rError);

    TFactory m_DynamicFactory;
    VMathParser m_DynamicParser{&m_DynamicFactory};
};

extern template class VDynamicExpressionParserBase<VMathFactorySimpleLinear>;

/// Allows powers and functions in static parameters only.
class VDynamicExpressionParserSimple
    : public VDynamicExpressionParserBase<VMathFactorySimpleLinear> {};

/// Appends the message of each expression that does not parse. True when all do.
bool ValidateExpressionGroup(const VDynamicExpressionParserSimple& i_rParser,
                             std::span<const std::string> i_Expressions,
                             std::vector<std::string>& io_rErrors);

}  // namespace CorePandrelTypesUtils
