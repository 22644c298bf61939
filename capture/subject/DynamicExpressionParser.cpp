/*
 * Evaluates a subject's expressions with a parser whose factory holds static parameters as
 * constants and dynamic ones as variables. InitialiseFromSubject has to run first: it clears both
 * factories, adds the static parameters through the base class and sets the dynamic ones directly.
 * The OnStaticParameter hooks carry static values over into the dynamic factory. The query methods
 * then only parse or evaluate against that state.
 */
#include "capture/subject/DynamicExpressionParser.h"

namespace CorePandrelTypesUtils {

template <class TFactory>
void VDynamicExpressionParserBase<TFactory>::Clear() {
    VStaticExpressionParser::Clear();
    m_DynamicFactory.ClearVariables();
    m_DynamicFactory.ClearConstants();
}

template <class TFactory>
bool VDynamicExpressionParserBase<TFactory>::InitialiseFromSubject(
    const VSubjectParametrised& i_rSubject, std::vector<std::string>& io_rErrors) {
    Clear();
    // Callers may pass a list that already has messages, so success means that it did not grow: 2
    // before and 2 after is true.
    const std::size_t earlierErrors = io_rErrors.size();
    for (const auto& parameter : i_rSubject.m_StaticParameters) {
        if (std::string error; !Load(parameter, error)) io_rErrors.push_back(error);
    }
    for (const auto& parameter : i_rSubject.m_DynamicParameters) {
        m_DynamicFactory.SetVariable(parameter.m_Name, VSingleElementIVector(parameter.m_Value));
    }
    return io_rErrors.size() == earlierErrors;
}

template <class TFactory>
bool VDynamicExpressionParserBase<TFactory>::ValidateExpression(const std::string& i_rExpression,
                                                                std::string& o_rMessage) const {
    return Validate(m_DynamicParser, i_rExpression, o_rMessage);
}

template <class TFactory>
void VDynamicExpressionParserBase<TFactory>::EvaluateExpression(const std::string& i_rExpression,
                                                                double& o_rValue) const {
    o_rValue = Evaluate(m_DynamicParser, i_rExpression);
}

template <class TFactory>
bool VDynamicExpressionParserBase<TFactory>::GetExpressionReferences(
    const std::string& i_rExpression, std::set<std::string>& io_rNames) const {
    return CollectNames(m_DynamicParser, i_rExpression, io_rNames);
}

// A name used by both a target and a segment's placement is left out. With targets naming "arm"
// and "knee" and a segment naming "knee", the result is "arm".
template <class TFactory>
bool VDynamicExpressionParserBase<TFactory>::GetSubjectReferences(
    const VSubjectParametrised& i_rSubject, std::set<std::string>& o_rNames) const {
    bool allParse = true;
    const auto collect = [&](std::span<const std::string> texts, std::set<std::string>& names) {
        // `&=` does not short-circuit, so after a failure the remaining texts are still parsed and
        // their names collected.
        for (const std::string& text : texts) allParse &= GetExpressionReferences(text, names);
    };

    std::set<std::string> placing;
    for (const auto& segment : i_rSubject.m_Segments) {
        collect(segment.m_PreRotation, placing);
        collect(segment.m_PreTranslation, placing);
    }
    o_rNames.clear();
    for (const auto& target : i_rSubject.m_Targets) collect(target.m_StateExpressions, o_rNames);
    // Removal waits until all targets are collected, since a later target could otherwise bring a
    // name back.
    for (const std::string& name : placing) o_rNames.erase(name);
    return allParse;
}

template <class TFactory>
void VDynamicExpressionParserBase<TFactory>::OnStaticParameterAdded(const std::string& i_rName,
                                                                    double i_Value) {
    m_DynamicFactory.SetConstant(i_rName, VSingleElementIVector(i_Value));
}

template <class TFactory>
void VDynamicExpressionParserBase<TFactory>::OnStaticParameterChanged(const std::string& i_rName,
                                                                      double i_Value) {
    m_DynamicFactory.SetConstant(i_rName, VSingleElementIVector(i_Value));
}

// The first source that is set wins: the value, then the expression, then the default, then 0.
// With no value, no expression and a default of 1.5, the parameter becomes 1.5.
template <class TFactory>
bool VDynamicExpressionParserBase<TFactory>::Load(
    const VSubjectParametrised::VStaticParameter& i_rParameter, std::string& o_rError) {
    constexpr double kUnset = VSubjectParametrised::kUnset;
    const std::string& name = i_rParameter.m_Name;
    // kUnset is a marker and not a measured number, which is why it is compared exactly.
    if (i_rParameter.m_Value != kUnset) {
        return AddStaticParameter(name, i_rParameter.m_Value, o_rError);
    }
    if (!i_rParameter.m_Expression.empty()) {
        return AddStaticParameter(name, i_rParameter.m_Expression, o_rError);
    }
    const double fallback = i_rParameter.m_DefaultValue;
    return AddStaticParameter(name, fallback == kUnset ? 0.0 : fallback, o_rError);
}

// The member definitions are visible only here, and the header declares this instantiation as
// extern. A parser with another factory needs its own line.
template class VDynamicExpressionParserBase<VMathFactorySimpleLinear>;

// Does not stop at the first failure, so one call reports every bad expression, in the order
// given. As above, success is judged by whether the list grew.
bool ValidateExpressionGroup(const VDynamicExpressionParserSimple& i_rParser,
                             std::span<const std::string> i_Expressions,
                             std::vector<std::string>& io_rErrors) {
    const std::size_t earlierErrors = io_rErrors.size();
    for (const std::string& expression : i_Expressions) {
        std::string message;
        if (!i_rParser.ValidateExpression(expression, message)) io_rErrors.push_back(message);
    }
    return io_rErrors.size() == earlierErrors;
}

}  // namespace CorePandrelTypesUtils
