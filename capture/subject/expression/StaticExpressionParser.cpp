/*
 * Keeps named numbers up to date while the values or expressions behind them change. Records stay
 * in order of addition, a map finds them by name, and the factory holds their values as constants
 * for the parser to use in other expressions. Adding checks a record, stores it, publishes its
 * value to the factory and then calls the subclass's hook. Replacing keeps the record's place and
 * evaluates the expressions again: with a = 2 and b = a*3, setting a to 5 takes b from 6 to 15.
 */
#include "capture/subject/expression/StaticExpressionParser.h"

#include <utility>

#include "libs/diagnostics/Log.h"

namespace CorePandrelTypesUtils {
namespace {

bool ParseUnlessEmpty(const VMathParser& parser, const std::string& expression,
                      VMathNodeSimple& result, std::string& message) {
    // An empty expression does not reach the parser, so the result and the message stay as the
    // caller made them.
    return expression.empty() || parser.Parse(expression, result, message);
}

}  // namespace

void VStaticExpressionParser::VSingleElementIVector::Set(const double* i_pValues,
                                                         std::uint32_t i_Count) {
    VANTRACE_CHECK(i_Count == 1);
    // A count of 0 keeps the old value, and i_pValues is then not read.
    if (i_Count > 0) m_Value = *i_pValues;
}

// Records and positions must go together, since the positions are indexes into the records. The
// factory is emptied too, or later expressions could still use the old names.
void VStaticExpressionParser::Clear() {
    m_Records.clear();
    m_Positions.clear();
    m_Factory.ClearVariables();
    m_Factory.ClearConstants();
}

bool VStaticExpressionParser::AddStaticParameter(const std::string& i_rName,
                                                 const std::string& i_rExpression,
                                                 std::string& o_rError) {
    // A text selects the record constructor that sets m_HasExpression, while a number leaves it
    // false and the expression empty.
    return Add({i_rName, i_rExpression}, o_rError);
}

bool VStaticExpressionParser::AddStaticParameter(const std::string& i_rName, double i_Value,
                                                 std::string& o_rError) {
    return Add({i_rName, i_Value}, o_rError);
}

bool VStaticExpressionParser::SetStaticParameter(const std::string& i_rName,
                                                 std::string i_Expression, std::string& o_rError) {
    return Replace({i_rName, std::move(i_Expression)}, o_rError);
}

bool VStaticExpressionParser::SetStaticParameter(const std::string& i_rName, double i_Value,
                                                 std::string& o_rError) {
    return Replace({i_rName, i_Value}, o_rError);
}

bool VStaticExpressionParser::HasStaticParameter(const std::string& i_rName) const {
    return m_Positions.contains(i_rName);
}

bool VStaticExpressionParser::GetStaticParameter(const std::string& i_rName,
                                                 double& o_rValue) const {
    const VStaticParameterRecord* record = FindStaticParameter(i_rName);
    if (record) o_rValue = record->m_Value;
    return record != nullptr;
}

bool VStaticExpressionParser::GetStaticParameterExpression(const std::string& i_rName,
                                                           std::string& o_rExpression) const {
    const VStaticParameterRecord* record = FindStaticParameter(i_rName);
    if (record) o_rExpression = record->m_Expression;
    return record != nullptr;
}

const VStaticParameterRecord* VStaticExpressionParser::FindStaticParameter(
    const std::string& i_rName) const {
    const auto entry = m_Positions.find(i_rName);
    // Records leave the vector only in Clear, so a stored index stays right even when the vector
    // moves its contents.
    return entry == m_Positions.end() ? nullptr : &m_Records[entry->second];
}

VStaticParameterRecord* VStaticExpressionParser::FindStaticParameter(const std::string& i_rName) {
    // as_const selects the const overload; without it this function would call itself forever. The
    // cast removes only the const added here.
    return const_cast<VStaticParameterRecord*>(std::as_const(*this).FindStaticParameter(i_rName));
}

// Records given as plain numbers are skipped, because Add or Replace has already published them.
// The hook is called for each expression, even when its value comes out the same. An override must
// not add parameters, since that can move m_Records during this loop.
void VStaticExpressionParser::ReevaluateStaticParameters() {
    for (VStaticParameterRecord& record : m_Records) {
        if (!record.m_HasExpression) continue;
        Publish(record);
        OnStaticParameterChanged(record.m_Name, record.m_Value);
    }
}

bool VStaticExpressionParser::ValidateStaticExpression(const std::string& i_rExpression,
                                                       std::string& o_rMessage) const {
    return Validate(m_Parser, i_rExpression, o_rMessage);
}

void VStaticExpressionParser::EvaluateStaticExpression(const std::string& i_rExpression,
                                                       double& o_rValue) const {
    o_rValue = Evaluate(m_Parser, i_rExpression);
}

bool VStaticExpressionParser::GetStaticExpressionReferences(
    const std::string& i_rExpression, std::set<std::string>& io_rNames) const {
    return CollectNames(m_Parser, i_rExpression, io_rNames);
}

bool VStaticExpressionParser::Validate(const VMathParser& i_rParser,
                                       const std::string& i_rExpression, std::string& o_rMessage) {
    VMathNodeSimple result;
    return ParseUnlessEmpty(i_rParser, i_rExpression, result, o_rMessage);
}

double VStaticExpressionParser::Evaluate(const VMathParser& i_rParser,
                                         const std::string& i_rExpression) {
    VMathNodeSimple result;
    std::string message;
    // The outcome and the message are dropped: a failed parse leaves the result as it was, so the
    // value of the fresh node is returned.
    ParseUnlessEmpty(i_rParser, i_rExpression, result, message);
    return result.m_Value;
}

bool VStaticExpressionParser::CollectNames(const VMathParser& i_rParser,
                                           const std::string& i_rExpression,
                                           std::set<std::string>& io_rNames) {
    VMathNodeSimple result;
    std::string message;
    if (!ParseUnlessEmpty(i_rParser, i_rExpression, result, message)) return false;
    // merge moves the names across and leaves behind those that io_rNames already has, which are
    // dropped with the result.
    io_rNames.merge(result.m_ConstantNames);
    io_rNames.merge(result.m_VariableNames);
    return true;
}

// Both checks come before the first change, so a refused record leaves no trace in the records,
// the map or the factory. The expression is parsed and evaluated before its own name is published.
bool VStaticExpressionParser::Add(VStaticParameterRecord i_Record, std::string& o_rError) {
    if (HasStaticParameter(i_Record.m_Name)) {
        o_rError = Vantrace::Format(
            "Cannot add StaticParameter '%s', a StaticParameter with that name already exists.",
            i_Record.m_Name);
        return false;
    }
    if (!Accepts(i_Record, o_rError)) return false;

    // Must come before the push: the present size is the index that the new record will get, and
    // the name is read before the record is moved from.
    m_Positions.emplace(i_Record.m_Name, m_Records.size());
    VStaticParameterRecord& record = m_Records.emplace_back(std::move(i_Record));
    // Published before the hook is called, so the hook receives the evaluated number and the
    // factory already has the constant.
    Publish(record);
    OnStaticParameterAdded(record.m_Name, record.m_Value);
    return true;
}

// The name and its index do not change, so m_Positions needs no update and the parameter keeps its
// place in the order of evaluation.
bool VStaticExpressionParser::Replace(VStaticParameterRecord i_Record, std::string& o_rError) {
    VStaticParameterRecord* record = FindStaticParameter(i_Record.m_Name);
    if (!record) {
        o_rError = Vantrace::Format("SetStaticParameter call failed, '%s' could not be found.",
                                    i_Record.m_Name);
        return false;
    }
    if (!Accepts(i_Record, o_rError)) return false;

    *record = std::move(i_Record);
    // The pass below skips plain numbers, so one must be published and announced here, and first,
    // for the expressions to see it. A new expression is left to that pass, which evaluates and
    // announces it once.
    if (!record->m_HasExpression) {
        Publish(*record);
        OnStaticParameterChanged(record->m_Name, record->m_Value);
    }
    ReevaluateStaticParameters();
    return true;
}

bool VStaticExpressionParser::Accepts(const VStaticParameterRecord& i_rRecord,
                                      std::string& o_rError) const {
    // The parser also writes a message when it succeeds; a local one keeps o_rError untouched
    // unless the record is refused.
    std::string message;
    // A record given as a number has an empty expression, which is valid, so it passes.
    if (ValidateStaticExpression(i_rRecord.m_Expression, message)) return true;
    o_rError = Vantrace::Format("Validation of StaticParameter '%s' expression '%s' failed, %s.",
                                i_rRecord.m_Name, i_rRecord.m_Expression, message);
    return false;
}

// Brings the record's value up to date, and offers it to later expressions.
void VStaticExpressionParser::Publish(VStaticParameterRecord& io_rRecord) {
    // A plain number already has its value in the record and goes straight to the factory.
    if (io_rRecord.m_HasExpression) {
        EvaluateStaticExpression(io_rRecord.m_Expression, io_rRecord.m_Value);
    }
    m_Factory.SetConstant(io_rRecord.m_Name, VSingleElementIVector(io_rRecord.m_Value));
}

}  // namespace CorePandrelTypesUtils
