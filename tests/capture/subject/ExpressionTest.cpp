/*
 * Checks the expression parser and the parameter table built on it through values, error messages
 * and generated texts. Calculator ties one factory, one result and one message together, and the
 * factory type decides what a parsed node records. Reference values come from a Python script,
 * while damaged and deeply nested texts check that a parse still ends in an answer. The parameter
 * tests then follow values from static and dynamic parameters into the expressions that use them.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <sstream>

#include "capture/subject/DynamicExpressionParser.h"
#include "capture/subject/expression/NumberText.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace CorePandrelTypesUtils {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Number = VStaticExpressionParser::VSingleElementIVector;

// Keeps the factory beside the outputs of the latest parse. The parser gets a pointer to the
// factory, so the factory has to outlive the call, and result and message persist between calls,
// which lets a test see what a failed parse leaves behind.
template <class TFactory>
struct Calculator {
    Calculator() {
        factory.SetVariable("x", Number(1.25));
        factory.SetConstant("x", Number(99));  // hidden by the variable
        factory.SetConstant("y", Number(-3));
        // A quote inside a name has to be escaped in an expression, so this constant is reached as
        // 'a\'b'.
        factory.SetConstant("a'b", Number(7));
    }
    bool parse(const std::string& text) {
        return VMathParser(&factory).Parse(text, result, message);
    }

    TFactory factory;
    VMathNodeSimple result;
    std::string message;
};

TEST(Expression, RandomExpressionsEqualPythons) {
    std::istringstream cases(
        quarnel::test::runPython("tests/capture/subject/reference.py", {"expressions"}));
    Calculator<VMathFactorySimple> calculator;
    int count = 0;
    double expected;
    // A line holds the expected number followed by the expression. Extraction stops right after
    // the number, so getline takes the rest of that same line, leading space included.
    for (std::string text; cases >> expected && std::getline(cases, text); ++count) {
        ASSERT_TRUE(calculator.parse(text)) << text << calculator.message;
        // The tolerance is absolute near zero and relative for large values: 1e-11 for an expected
        // 0, about 1e-8 for 1000.
        EXPECT_NEAR(calculator.result.m_Value, expected, 1e-11 * (1 + std::abs(expected))) << text;
    }
    // An unreadable number or empty script output ends the loop without an error, so the count is
    // what proves that the cases ran.
    EXPECT_EQ(count, 200);
}

TEST(Expression, PrecedenceAndSpellings) {
    // Powers group from the left, so 2^3^2 is 8^2 = 64 and not 2^9, and a leading sign binds
    // tighter than a power, so -2^2 is 4. Numbers may overflow to infinity or underflow to 0, and
    // an incomplete tail is dropped: "2e" reads as 2 and "1.2.3" as 1.2.
    const std::pair<const char*, double> cases[] = {
        {"6/3*2", 4},    {"2-3-4", -5},           {"2^3^2", 64},          {"-2^2", 4},
        {"2^-1", 0.5},   {"2e3", 2000},           {"1.2.3", 1.2},         {R"('a\'b')", 7},
        {"COS(0)", 1},   {"1e999", INFINITY},     {"1e-999", 0},          {"2e", 2},
        {"2e-3", 0.002}, {"1.#INF000", INFINITY}, {"-1.#INF", -INFINITY},
    };
    Calculator<VMathFactorySimple> calculator;
    for (const auto& [text, value] : cases) {
        ASSERT_TRUE(calculator.parse(text)) << text;
        EXPECT_EQ(calculator.result.m_Value, value) << text;
    }
}

TEST(Expression, ErrorsNameTheColumnAndKeepTheResult) {
    // Columns count from 1 and mostly point just past the text already read: in "--2" the second
    // minus stands at column 2 and is reported at 3. An unreadable character is reported at its
    // own place, as with the $ at column 5. The 100000 parentheses must stop at the depth limit,
    // after 257 of them, and not at the end of the text.
    const std::pair<std::string, const char*> cases[] = {
        {"   ", "4: Empty expression"},
        {"1 + $", "5: Unexpected token \"$\""},
        {"x +", "4: Unexpected token \"+\""},
        {"--2", "3: Unexpected token \"-\""},
        {"2E3", "4: Unexpected token \"E3\""},
        {"(", "2: Unexpected token \"\""},
        {"(1", "3: Unbalanced parentheses"},
        {"()", "3: Missing argument"},
        {"1.#X", "4: Unexpected token \"1.#\""},
        {"1.#INF+1", "7: Unexpected token \"1.#INF+1\""},
        {"'ab\\", "5: Missing variable name terminator before end of expression"},
        {"sin (x)", "4: ID \"sin\" was referenced but never declared"},
        {"Sin(0)", "4: Unkown function \"Sin\""},
        {"sin(,x)", "6: Missing argument(s) in function \"sin\""},
        {"sin(x,y)", "9: Cannot evaluate \"sin\" for 2 input arguments (1 arguments required)"},
        {std::string(100000, '('), "258: Expression is nested too deeply"},
    };
    Calculator<VMathFactorySimple> calculator;
    // A known result is needed first, so that the loop can tell an untouched value from an
    // overwritten one.
    ASSERT_TRUE(calculator.parse("42"));
    for (const auto& [text, message] : cases) {
        EXPECT_FALSE(calculator.parse(text));
        EXPECT_EQ(calculator.message, std::string("Parse Error at column ") + message);
        EXPECT_EQ(calculator.result.m_Value, 42);
    }
}

TEST(Expression, DamagedTextGetsAnAnswer) {
    const std::string valid = R"(sin(x*2e-3)^2 + (y - 'a\'b')/-1.#INF00)";
    Calculator<VMathFactorySimple> calculator;
    quarnel::test::Mutator mutator(16);
    for (int round = 0; round < 2000; ++round) {
        // Damage starts from the valid text again in each round, so it does not pile up until
        // nothing of the syntax is left.
        const auto bytes = mutator.mutate(quarnel::test::Bytes(valid.begin(), valid.end()));
        const bool parsed = calculator.parse({bytes.begin(), bytes.end()});
        // Most damaged texts have no known value, so the rule checked is that the return value and
        // the message agree.
        EXPECT_EQ(parsed, calculator.message == "Parse Succeeded");
    }
}

TEST(Expression, LinearFactoryRecordsNamesAndRefusesPowersAndFunctions) {
    Calculator<VMathFactorySimpleLinear> calculator;
    ASSERT_TRUE(calculator.parse("x - 2/y"));
    // The recorded text has no subtraction or division: x - 2/y becomes x plus a negated product,
    // and dividing by y becomes multiplying by 1/y.
    EXPECT_EQ(calculator.result.m_Text.Get(), "( x + -( 2 * 1/y ) )");
    // The name x exists both as a variable and as a constant, but it is listed only as the
    // variable it resolved to.
    EXPECT_THAT(calculator.result.m_VariableNames, ElementsAre("x"));
    EXPECT_THAT(calculator.result.m_ConstantNames, ElementsAre("y"));
    EXPECT_FALSE(calculator.parse("x^2"));
    EXPECT_THAT(calculator.message, HasSubstr("Power operator invalid for arguments"));
    EXPECT_FALSE(calculator.parse("sin(x)"));
}

TEST(Expression, TextsShareTheirCharactersButNotTheirEnds) {
    const VMathText a(std::string("a"));
    const VMathText sum = a.Join(" + ", a);
    // Using sum for both operands checks that a shared text can appear twice in one result, and
    // the checks below that later joins leave sum itself unchanged.
    EXPECT_EQ(sum.Join(" * ", sum).Get(), "( ( a + a ) * ( a + a ) )");
    EXPECT_EQ(sum.Join(" ^ ", a).Get(), "( ( a + a ) ^ a )");
    EXPECT_EQ(sum.Get() + a.Get(), "( a + a )a");

    // Minutes, if each operator copied the text before it.
    constexpr int kOperators = 1'000'000;
    std::string text = "1";
    for (int i = 0; i < kOperators; ++i) text += "+1";
    Calculator<VMathFactorySimpleLinear> calculator;
    ASSERT_TRUE(calculator.parse(text));
    // One operator turns a text t into "( t + 1 )", which adds 8 characters: "1" has 1 and "( 1 +
    // 1 )" has 9.
    EXPECT_EQ(calculator.result.m_Text.Get().size(), 1 + std::size_t{8} * kOperators);
}

TEST(Expression, EveryNumberSurvivesItsText) {
    Calculator<VMathFactorySimpleLinear> calculator;
    // Covers a fraction with no exact binary form, the smallest and largest positive doubles, and
    // both infinities. The comparison is exact because the text must give back the same double.
    for (const double value : {0.1, -1e300, 5e-324, 1.7976931348623157e308, HUGE_VAL, -HUGE_VAL}) {
        ASSERT_TRUE(calculator.parse(ToExpressionText(value))) << value;
        EXPECT_EQ(calculator.result.m_Value, value);
    }
    // NaN is unequal to itself, so it cannot go through the loop above.
    ASSERT_TRUE(calculator.parse(ToExpressionText(NAN)));
    EXPECT_TRUE(std::isnan(calculator.result.m_Value));
    // Seventeen significant digits are enough to identify any double, which is why 0.1 is not
    // written in its short form.
    EXPECT_EQ(ToExpressionText(0.1), "0.10000000000000001");
}

TEST(Parameters, ChangesFlowToLaterParametersAndIntoExpressions) {
    VDynamicExpressionParserSimple parser;
    std::string error;
    ASSERT_TRUE(parser.AddStaticParameter("a", 2.0, error));
    ASSERT_TRUE(parser.AddStaticParameter("b", "a^2*3", error));
    // b was computed as 2^2*3 = 12, and this change must recompute it as 5^2*3 = 75.
    ASSERT_TRUE(parser.SetStaticParameter("a", 5.0, error));

    EXPECT_FALSE(parser.AddStaticParameter("a", 1.0, error));
    EXPECT_THAT(error, HasSubstr("already exists"));
    EXPECT_FALSE(parser.SetStaticParameter("b", "c", error));
    EXPECT_EQ(error,
              "Validation of StaticParameter 'b' expression 'c' failed, Parse Error at column 2: "
              "ID \"c\" was referenced but never declared.");
    EXPECT_FALSE(parser.SetStaticParameter("c", 1.0, error));

    double value = 0;
    parser.EvaluateExpression("b + a", value);
    // 75 + 5 = 80 also shows that the refused calls above changed nothing; a stale b would give 12
    // + 5 = 17.
    EXPECT_EQ(value, 80);
}

TEST(Parameters, LoadingASubjectGoesOnAfterAFailure) {
    // Each parameter adds its own decimal digit to the sum below, so a wrong source shows up in
    // the total. A set value beats an expression, an expression beats a default, a parameter with
    // none of them counts as 0, and the dynamic x beats the static one.
    const VSubjectParametrised subject{
        .m_StaticParameters = {{.m_Name = "value", .m_Expression = "2", .m_Value = 1},
                               {.m_Name = "broken", .m_Expression = "later"},
                               {.m_Name = "text", .m_Expression = "20", .m_DefaultValue = 3},
                               {.m_Name = "later", .m_DefaultValue = 300},
                               {.m_Name = "nothing"},
                               {.m_Name = "x", .m_Value = 5}},
        .m_DynamicParameters = {{.m_Name = "x", .m_Value = 4000}},
        .m_Segments = {{.m_PreRotation = {"x", "", ""}}},
        .m_Targets = {{.m_StateExpressions = {"x*text"}}}};
    VDynamicExpressionParserSimple parser;
    std::vector<std::string> errors;
    EXPECT_FALSE(parser.InitialiseFromSubject(subject, errors));
    // "broken" refers to "later", which is declared after it, and parameters can use only earlier
    // ones. The entries after it must still load.
    EXPECT_THAT(errors, ElementsAre(HasSubstr("'broken'")));

    double value = 0;
    parser.EvaluateExpression("value + text + later + nothing + x", value);
    // 1 + 20 + 300 + 0 + 4000.
    EXPECT_EQ(value, 4321);
    std::set<std::string> names{"stale"};
    EXPECT_TRUE(parser.GetSubjectReferences(subject, names));
    // The old content of the set is replaced. The name x is left out because the dynamic parameter
    // hides the static one, and "later" because only another parameter's expression mentions it.
    EXPECT_THAT(names, ElementsAre("text"));
}

}  // namespace
}  // namespace CorePandrelTypesUtils
