/*
 * Checks how property values turn into text and back, and how the manager stores, groups and
 * reports them. The text functions are compared with Boost's lexical cast on chosen and random
 * input. The fixture registers four properties, counts notifications and captures the log, so a
 * test can tell a stored value from a refused one. Refusals show up in the return value or the log
 * rather than as exceptions.
 */
#include <gmock/gmock.h>

#include <bit>
#include <boost/lexical_cast.hpp>
#include <random>

#include "capture/project/PropertyManager.h"
#include "capture/project/PropertyText.h"
#include "tests/support/log/LogCapture.h"

using namespace Fenra;
using testing::ElementsAre;
using testing::Pair;

namespace {

template <class T>
void expectReadLikeBoost(const std::string& text) {
    T expected{};
    const bool isValid = boost::conversion::try_lexical_convert(text, expected);
    const std::optional<T> read = ReadPropertyText<T>(text);
    // Both must accept or both refuse. Failing here leaves just this helper, so the caller goes on
    // with its next text.
    ASSERT_EQ(read.has_value(), isValid) << '[' << text << "] as " << typeid(T).name();
    // The first test keeps an empty optional from being read. NaN differs from itself, so an
    // expected NaN is let through without comparing the value.
    EXPECT_TRUE(!isValid || *read == expected || std::isnan(expected)) << text;
}

TEST(PropertyText, AgreesWithBoostLexicalCast) {
    std::vector<std::string> texts{
        "2147483647", "2147483648", "-2147483648", "-2147483649",
        "true",       "nan",        "-NaN",        "+inf",
        "-Infinity",  "infin",      "1e-999",      "1e999",
        "4.9e-324",   "0x10",       "1,5",         "0000000000000000000001"};
    std::mt19937_64 random(3);
    // The digits 0 and 1 appear twice, so that more of the random texts are numbers. Lengths run
    // from 0 to 5, which includes the empty text.
    const std::string alphabet = "00112+-.e ";
    for (int i = 0; i < 20000; ++i) {
        texts.emplace_back(random() % 6, ' ');
        for (char& letter : texts.back()) letter = alphabet[random() % alphabet.size()];
    }
    for (const std::string& text : texts) {
        expectReadLikeBoost<bool>(text);
        expectReadLikeBoost<int>(text);
        expectReadLikeBoost<double>(text);
    }
    for (int i = 0; i < 20000; ++i) {
        // Odd rounds take random bits, which reach extreme exponents; even rounds give the plain
        // decimals 0, 0.01, 0.02 and so on up to 99.99.
        const double number = i % 2 ? std::bit_cast<double>(random()) : i / 200.0;
        ASSERT_EQ(DoubleToPropertyText(number), boost::lexical_cast<std::string>(number));
    }
}

class Properties : public testing::Test {
protected:
    Properties() {
        // Listens before anything is registered, so a registration that notified would upset the
        // counts in the tests.
        manager.GetChangedNotifier().Add([this] { ++notifications; });
        manager.RegisterString("Name", "x");
        manager.RegisterInt("Count", 3).SetCategory(1).SetRange(0, 4, 1).SetLabel("How many");
        manager.RegisterDouble("Blur", 0.35).SetCategory(1);
        manager.RegisterBool("On", true);
    }

    quarnel::test::LogCapture log;
    VPropertyManager manager;
    int notifications = 0;
};

TEST_F(Properties, TheRequestedTypeDecidesTheConversion) {
    int number = 0;
    unsigned natural = 5;
    std::string text;
    EXPECT_TRUE(manager.SetValue("Name", -7));
    EXPECT_TRUE(manager.GetValue("Name", number));
    EXPECT_EQ(number, -7);
    // A failed read without a default leaves the variable as it was; with one, as for Blur below,
    // the variable receives the default.
    EXPECT_FALSE(manager.GetValue("Name", natural));
    EXPECT_EQ(natural, 5u);
    EXPECT_FALSE(manager.GetValue("Blur", number, 11));
    EXPECT_EQ(number, 11);
    EXPECT_FALSE(manager.SetValue("name", "y"));

    manager.SetValue("Name", UINT64_MAX);
    manager.GetValue("Name", text);
    EXPECT_EQ(text, "18446744073709551615");
    manager.SetValue("Name", "literal");
    manager.GetValue("Name", text);
    EXPECT_EQ(text, "literal");

    // The three successful writes to Name. The write to the unknown "name" adds none, as names are
    // case-sensitive.
    EXPECT_EQ(notifications, 3);
    EXPECT_THAT(log.texts(),
                ElementsAre("Property [Name] not of type unsigned int. Value is [-7]",
                            "Property [Blur] not of type int", "No property named [name]"));
}

TEST_F(Properties, BulkWritesNotifyOnceIfAnythingIsStored) {
    manager.ResetToDefaults();
    // Neither entry can be stored: text for a bool must be 0 or 1, and Other is not registered. So
    // nobody is notified.
    manager.SetProperties({{"On", "true"}, {"Other", "1"}});
    EXPECT_EQ(notifications, 0);
    EXPECT_THAT(log.texts(), ElementsAre("Value [true] is wrong type for property [On] c.",
                                         "Property [Other] has not been registered."));

    // Blur refuses its text and keeps its default, while the other two are stored with one
    // notification between them.
    manager.SetProperties({{"Blur", "x"}, {"Count", "05"}, {"On", "0"}});
    VPropertyManager::TTextMap saved{{"stale", ""}};
    manager.GetPropertiesInCategory(VProperty::kProjectCategory, saved);
    // The stale entry is gone, On is left out for its category, and Count keeps its text as
    // written instead of becoming "5".
    EXPECT_THAT(saved, ElementsAre(Pair("Blur", "0.34999999999999998"), Pair("Count", "05")));

    manager.ResetToDefaults();
    manager.GetProperties(saved);
    EXPECT_EQ(saved.at("On"), "1");
    EXPECT_EQ(notifications, 2);
}

TEST_F(Properties, RegisteringAgainKeepsPlaceAndDescription) {
    // The type and default change to a double, but the property stays second in the list and keeps
    // its label and its limit of 4.
    manager.RegisterDouble("Count", 2.5);
    manager.SetValue("On", "maybe");
    VPropertyManager::TValueList values;
    manager.GetProperties(values);
    // On is missing because "maybe" cannot be converted to its type.
    EXPECT_EQ(values,
              (VPropertyManager::TValueList{{"Name", "x"}, {"Count", 2.5}, {"Blur", 0.35}}));
    EXPECT_THAT(log.texts(), ElementsAre("Failed to convert [maybe]"));

    VProperty count;
    ASSERT_TRUE(manager.GetProperty("Count", count));
    EXPECT_EQ(count.Label, "How many");
    EXPECT_EQ(count.Max, TPropertyLimit(4));
}

}  // namespace
