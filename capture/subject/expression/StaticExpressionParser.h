#pragma once

#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "capture/subject/expression/MathFactorySimple.h"
#include "capture/subject/expression/MathParser.h"

namespace CorePandrelTypesUtils {

struct VStaticParameterRecord {
    VStaticParameterRecord(std::string i_Name, std::string i_Expression)
        : m_Name(std::move(i_Name)), m_Expression(std::move(i_Expression)), m_HasExpression(true) {}
    VStaticParameterRecord(std::string i_Name, double i_Value)
        : m_Name(std::move(i_Name)), m_Value(i_Value) {}

    std::string m_Name;
    std::string m_Expression;
    double m_Value = 0;
    bool m_HasExpression = false;
};

/// Named numbers, each given directly or by an expression over those added before it.
///
/// An empty expression is valid and is 0. An operation that fails says why in `o_rError` and
/// changes nothing.
class VStaticExpressionParser {
public:
    /// One number as an array.
    class VSingleElementIVector final : public IVector<double> {
    public:
        explicit VSingleElementIVector(double i_Value = 0) : m_Value(i_Value) {}
        void Set(const double* i_pValues, std::uint32_t i_Count) override;
        void CopyTo(IVector<double>& o_rTarget) const override { o_rTarget.Set(&m_Value, 1); }

    private:
        double m_Value;
    };

    VStaticExpressionParser() = default;
    VStaticExpressionParser(const VStaticExpressionParser&) = delete;
    VStaticExpressionParser& operator=(const VStaticExpressionParser&) = delete;
    virtual ~VStaticExpressionParser() = default;

    virtual void Clear();

    bool AddStaticParameter(const std::string& i_rName, const std::string& i_rExpression,
                            std::string& o_rError);
    bool AddStaticParameter(const std::string& i_rName, double i_Value, std::string& o_rError);

    /// Both go on to `ReevaluateStaticParameters`.
    bool SetStaticParameter(const std::string& i_rName, std::string i_Expression,
                            std::string& o_rError);
    bool SetStaticParameter(const std::string& i_rName, double i_Value, std::string& o_rError);

    bool HasStaticParameter(const std::string& i_rName) const;
    bool GetStaticParameter(const std::string& i_rName, double& o_rValue) const;
    bool GetStaticParameterExpression(const std::string& i_rName, std::string& o_rExpression) const;

    /// Null when there is none; valid until the next addition.
    const VStaticParameterRecord* FindStaticParameter(const std::string& i_rName) const;
    VStaticParameterRecord* FindStaticParameter(const std::string& i_rName);

    /// Evaluates every expression anew, once, in the order of addition.
    void ReevaluateStaticParameters();

    bool ValidateStaticExpression(const std::string& i_rExpression, std::string& o_rMessage) const;

    /// Gives 0 for a text that does not parse.
    void EvaluateStaticExpression(const std::string& i_rExpression, double& o_rValue) const;

    /// Tells whether the text parses. Static expressions record no names, so none is added.
    bool GetStaticExpressionReferences(const std::string& i_rExpression,
                                       std::set<std::string>& io_rNames) const;

protected:
    virtual void OnStaticParameterAdded(const std::string& /*name*/, double /*value*/) {}
    virtual void OnStaticParameterChanged(const std::string& /*name*/, double /*value*/) {}

    // The three questions that can be asked of an expression, under any factory.
    static bool Validate(const VMathParser& i_rParser, const std::string& i_rExpression,
                         std::string& o_rMessage);
    static double Evaluate(const VMathParser& i_rParser, const std::string& i_rExpression);
    static bool CollectNames(const VMathParser& i_rParser, const std::string& i_rExpression,
                             std::set<std::string>& io_rNames);

private:
    bool Add(VStaticParameterRecord i_Record, std::string& o_rError);
    bool Replace(VStaticParameterRecord i_Record, std::string& o_rError);
    bool Accepts(const VStaticParameterRecord& i_rRecord, std::string& o_rError) const;
    void Publish(VStaticParameterRecord& io_rRecord);

    std::vector<VStaticParameterRecord> m_Records;
    std::unordered_map<std::string, std::size_t> m_Positions;
    VMathFactorySimple m_Factory;
    VMathParser m_Parser{&m_Factory};
};

}  // namespace CorePandrelTypesUtils
