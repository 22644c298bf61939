/*
 * Checks property sets, their helpers and the filter that copies one set into another. The
 * wildcard and token tests run over the short texts that AllTexts builds, so they compare with a
 * reference or a round trip instead of picked samples. The PropertySet tests share m_Set and
 * m_Heard, where observers made by Recorder leave their notices in the order of the calls. Order
 * of registration matters throughout: an observer can change a set, or the filter itself, while a
 * notice is still being delivered.
 */
#include <fnmatch.h>
#include <gmock/gmock.h>

#include <boost/asio/ip/address.hpp>
#include <boost/function/function_base.hpp>
#include <sstream>
#include <thread>

#include "capture/notification/IMultiCallback.h"
#include "capture/vesk/properties/PropertiesFilter.h"
#include "capture/vesk/properties/Tokens.h"
#include "capture/vesk/properties/Wildcards.h"
#include "tests/support/log/LogCapture.h"

namespace {

using quarnel::test::LogCapture;
using testing::ElementsAre;
using testing::IsEmpty;

// The vector is its own work queue: each text is extended by each letter, so texts come out by
// length and the loop stops at the first one of full length. AllTexts("ab", 2) gives "", a, b, aa,
// ab, ba, bb. The alphabet must hold a letter unless longest is 0, or the index would run past the
// end.
std::vector<std::string> AllTexts(std::string_view alphabet, std::size_t longest) {
    std::vector<std::string> texts{""};
    for (std::size_t i = 0; texts[i].size() < longest; ++i) {
        for (const char letter : alphabet) texts.push_back(texts[i] + letter);
    }
    return texts;
}

TEST(Wildcards, MatchAsTheCLibraryDoes) {
    // 364 texts on each side. A star in the text is an ordinary character there. The two functions
    // take their arguments in opposite order, and fnmatch returns 0 for a match, hence the
    // negation.
    for (const std::string& pattern : AllTexts("ab*", 5)) {
        for (const std::string& text : AllTexts("ab*", 5)) {
            ASSERT_EQ(FastWildcardMatch(text, pattern), !fnmatch(pattern.c_str(), text.c_str(), 0))
                << text << " against " << pattern;
        }
    }
    // Here the rules part from fnmatch, where a question mark stands for one character. That is
    // why the alphabet above leaves it out.
    EXPECT_FALSE(FastWildcardMatch("a", "?"));
}

TEST(Wildcards, OverlapWhenSomeTextMatchesBoth) {
    // Six letters are enough. In a shortest common text, each letter is matched by a literal of at
    // least one pattern, as one taken by stars on both sides could be dropped. Two patterns with a
    // star have at most three literals each, and a pattern without a star fixes the length at four
    // or less.
    const auto texts = AllTexts("ab", 6);
    for (const std::string& a : AllTexts("ab*", 4)) {
        for (const std::string& b : AllTexts("ab*", 4)) {
            const bool expected = std::ranges::any_of(texts, [&](const std::string& text) {
                return FastWildcardMatch(text, a) && FastWildcardMatch(text, b);
            });
            ASSERT_EQ(VeskWildcardsOverlap(a, b), expected) << a << " and " << b;
        }
    }
    // The capture must be in place before the self test runs, as an entry in the log is the only
    // sign of failure looked at here.
    const LogCapture log;
    VeskWildcardsOverlapSelfTest();
    EXPECT_THAT(log.texts(), IsEmpty());
}

TEST(Tokens, JoinRangesAndFailOnlyPastTheEnd) {
    VTokenInputStream in({"a \"b", "", " c\"  d\\ e"});
    for (const char* expected : {"a", "b c", "", "d e"}) EXPECT_EQ(in.ReadToken(), expected);
    EXPECT_TRUE(in.AtEnd());
    EXPECT_FALSE(in.IsFailed());
    // An empty result alone is ambiguous, since the third token was empty too. Only IsFailed tells
    // a real empty token from a read past the end.
    EXPECT_EQ(in.ReadToken(), "");
    EXPECT_TRUE(in.IsFailed());

    // The empty text is among these, so ToToken must write it as something that reads back as a
    // token and not as the end.
    for (const std::string& text : AllTexts("a \"\\", 4)) {
        const std::string token = ToToken(text);
        VTokenInputStream again(token);
        ASSERT_EQ(again.ReadToken(), text);
        ASSERT_FALSE(again.IsFailed());
    }
}

TEST(Tokens, ConvertToAddresses) {
    const std::string text = "::1 255.255.255.255 host 10.0.0.1";
    VTokenInputStream in(text);
    boost::asio::ip::address address;
    for (const char* expected : {"::1", "255.255.255.255", "0.0.0.0", "0.0.0.0"}) {
        in >> address;
        EXPECT_EQ(address.to_string(), expected);
    }
    EXPECT_TRUE(in.IsFailed());
}

TEST(PropertyTexts, ConvertOnlyAsAWhole) {
    // The number needs more than 32 bits. In the next line a conversion that stopped at the first
    // hyphen would give 2012 and not the fallback 7.
    EXPECT_EQ(ParseOr<std::uint64_t>("201210171306", 7), 201210171306u);
    EXPECT_EQ(ParseOr<std::uint64_t>("2012-10-17", 7), 7u);
    // A single minus sign wraps around, as in the C library's unsigned conversions; a second one
    // makes the text invalid.
    EXPECT_EQ(ParseOr<unsigned>("-1", 7), 0xFFFFFFFFu);
    EXPECT_EQ(ParseOr<unsigned>("--1", 7), 7u);
    // Each fallback is the opposite of what a wrong reading would give: "01" must not pass for
    // true, and "0" must be read as false and not dropped for the fallback.
    EXPECT_FALSE(ParseOr("01", false));
    EXPECT_FALSE(ParseOr("0", true));
}

class PropertySet : public testing::Test {
protected:
    VVeskProperties::TObserver Recorder(const std::string& label) {
        // The observer holds a pointer to the fixture, so it must not be called after the test.
        // Returning 0 keeps it registered.
        return [this, label](const std::string& name, int changes, const VVeskProperty& property) {
            // A property that is new to the observer arrives with the full set of change flags.
            // Otherwise the flags are spelled out with a leading space, as in "inner gain=2 Value
            // Description".
            const bool isNew = changes == EVeskPropertyChangeAll;
            m_Heard.push_back(label + name + '=' + property.m_Value +
                              (isNew ? " new" : PropertyChangesToString(changes)));
            return 0;
        };
    }

    VVeskProperties m_Set;
    // Filled without a lock, so Recorder fits only tests that change the set from one thread.
    std::vector<std::string> m_Heard;
};

TEST_F(PropertySet, NotifiesRealChangesUnderTheLockFirst) {
    m_Set.SetProperty("gain", {"1"});
    // Registration announces the properties already present, so both observers hear gain=1 as new
    // at once.
    const auto removeOuter = m_Set.AddObserver(Recorder("outer "), false);
    m_Set.AddObserver(Recorder("inner "), true);
    // Setting an equal property is no change and leaves no entry in m_Heard.
    m_Set.SetProperty("gain", {"1"});
    // The inner observer, registered with true, hears this before the outer one although it came
    // second.
    m_Set.SetProperty("gain", {.m_Value = "2", .m_Description = "dB"});
    removeOuter();
    // The name exists, so the value 9 is dropped and the result is false. The property is still
    // announced again as new, with its old value 2.
    EXPECT_FALSE(m_Set.AddProperty("gain", {"9"}, true));
    // Both patterns match the same property, which is removed and counted once.
    EXPECT_EQ(m_Set.RemoveProperties({"g*", "gain"}), 1);

    EXPECT_THAT(
        m_Heard,
        ElementsAre("outer gain=1 new", "inner gain=1 new", "inner gain=2 Value Description",
                    "outer gain=2 Value Description", "inner gain=2 new", "inner gain=2 Removed"));
    EXPECT_EQ(m_Set.GetChangeCount(), 4u);
    EXPECT_FALSE(HasProperty(m_Set, "gain"));
}

TEST_F(PropertySet, RefusesValuesOutsideTheirTypedLimits) {
    // Limits are compared by type, not as text: as text "7" sorts after "10" and "1e1" before "2",
    // yet both are refused. The second row has no type, so it is a string and its low value does
    // not stop "7". "01" passes although it equals neither allowed text.
    const struct {
        VVeskProperty property;
        const char* value;
        bool accepted;
    } cases[] = {
        {{.m_Value = "12", .m_Type = EVeskPropertyTypeInt, .m_LowValue = "10"}, "7", false},
        {{.m_Value = "12", .m_LowValue = "10"}, "7", true},
        {{.m_Value = "1", .m_Type = EVeskPropertyTypeFloat, .m_HighValue = "2"}, "1e1", false},
        {{.m_Value = "0", .m_Type = EVeskPropertyTypeBool, .m_AllowedValues{"0", "1"}},
         "true",
         false},
        {{.m_Value = "0", .m_Type = EVeskPropertyTypeBool, .m_AllowedValues{"0", "1"}}, "01", true},
    };
    for (const auto& [property, value, accepted] : cases) {
        m_Set.SetProperty("p", property);
        // Taken after SetProperty, which itself may count as a change, so that only SetValue is
        // measured.
        const auto count = m_Set.GetChangeCount();
        EXPECT_EQ(m_Set.SetValue("p", value), accepted) << value;
        // An accepted value is kept as it was written: "01" does not become "1".
        EXPECT_EQ(GetValueOr(m_Set, "p"), accepted ? value : property.m_Value);
        EXPECT_EQ(m_Set.GetChangeCount(), count + accepted);
    }
}

TEST_F(PropertySet, CheckersVetoAndLeaveNoTrace) {
    m_Set.SetProperty("a", {"1"});
    // A checker is tried on the current contents when it is added. One that already objects is not
    // kept, or the last update of this test would fail.
    EXPECT_FALSE(m_Set.AddConsistencyChecker([](const auto&) { return false; }));
    EXPECT_THROW(m_Set.AddConsistencyChecker({}), boost::bad_function_call);
    // Holds for the present contents, one property with 1 < 5, so it is accepted.
    const auto remove = m_Set.AddConsistencyChecker(
        [](const auto& all) { return all.size() == 1 && std::stoi(all.at("a").m_Value) < 5; });

    // With b added there would be two entries, and the size test fails before the value is looked
    // at. Below, 5 < 5 fails on the value.
    EXPECT_FALSE(m_Set.UpdateProperty("b", {"1"}, EVeskPropertyChangeValue));
    EXPECT_FALSE(m_Set.UpdateProperty("a", {"5"}, EVeskPropertyChangeValue));
    // The exception comes from std::stoi inside the checker and passes through SetValue, which
    // must leave the old value in place.
    EXPECT_THROW(m_Set.SetValue("a", "no number"), std::invalid_argument);
    EXPECT_EQ(m_Set.GetValues(), (TVeskPropertyMap{{"a", "1"}}));
    remove();
    EXPECT_TRUE(m_Set.UpdateProperty("a", {"5"}, EVeskPropertyChangeValue));
}

TEST_F(PropertySet, ObserversCanRemoveThemselves) {
    m_Set.SetProperty("a", {});
    m_Set.SetProperty("b", {});
    int calls = 0;
    // Two properties exist, but the observer leaves on the first notice during registration and
    // does not hear of the second.
    m_Set.AddObserver([&](auto&&...) { return ++calls, VVeskProperties::kRemoveObserver; }, true);
    // Throwing this exception is the other way to leave. The body has no return statement, so the
    // int result has to be spelled out.
    m_Set.AddObserver(
        [&](auto&&...) -> int { ++calls, throw Zelm::VDeregisterWeakCallbackException(); }, false);
    m_Set.SetValue("a", "changed");
    EXPECT_EQ(calls, 2);
}

TEST_F(PropertySet, WaitsForAnotherThreadsAnswer) {
    // Plays the other side: it publishes idle, waits for the request and answers it. The thread is
    // joined when the test ends.
    const std::jthread device([&] {
        m_Set.SetProperty("state", {"idle"});
        m_Set.WaitForValue("state", "start");
        m_Set.SetValue("state", "running");
    });
    // Without this wait, "start" could be set first and then overwritten by "idle", and the device
    // would wait for a request that is gone.
    m_Set.WaitForProperty("state");
    int changes = 0;
    VVeskProperty answer;
    ASSERT_TRUE(m_Set.SetValueAndWait("state", "start", changes, answer));
    EXPECT_EQ(answer.m_Value, "running");
    EXPECT_EQ(changes, EVeskPropertyChangeValue);

    // The value is already "running", so nothing changes and the call must return at once. The
    // device has no answer left to give.
    EXPECT_TRUE(m_Set.SetValueAndWait("state", "running", changes, answer));
    EXPECT_EQ(changes, 0);
}

TEST(PropertyFilter, FollowsTheSourceAndTheNewestPredicate) {
    const auto source = std::make_shared<VVeskProperties>();
    const auto copy = std::make_shared<VVeskProperties>();
    for (const char* name : {"a.1", "b.1", "b.2"}) source->SetProperty(name, {"old"});
    auto filter = MakeVeskPropertiesFilter(source, copy);

    // The second predicate arrives while the first is being applied.
    copy->AddObserver(
        [&](auto&&...) {
            // Removing itself after this call keeps the observer from setting the filter again on
            // each later change of the copy.
            filter->SetFilter([](const std::string& name) { return name.starts_with('b'); });
            return VVeskProperties::kRemoveObserver;
        },
        false);
    // Copying a.1 triggers the observer above, which replaces this predicate halfway. The newer
    // one must win: a.1 has to leave the copy again, and b.1 and b.2 come in.
    filter->SetFilter([](const std::string& name) { return name.starts_with('a'); });
    source->SetValue("a.1", "new");
    source->SetValue("b.1", "new");
    source->RemoveProperty("b.2");
    // Destroying the filter ends the forwarding, so "unseen" stays in the source.
    filter.reset();
    source->SetValue("b.1", "unseen");
    EXPECT_EQ(copy->GetValues(), (TVeskPropertyMap{{"b.1", "new"}}));
}

TEST(PropertyFilter, EndsWithTheLastValueWhateverTheOrderOfNotices) {
    const auto source = std::make_shared<VVeskProperties>();
    const auto copy = std::make_shared<VVeskProperties>();
    source->AddObserver(  // answers before the filter has heard of the change
        [&](const std::string& name, int, const VVeskProperty& property) {
            // The nested call notifies the filter of "answered" before the outer notice of "asked"
            // gets there. The recursion stops because the new value is no longer "asked".
            if (property.m_Value == "asked") source->SetValue(name, "answered");
            return 0;
        },
        false);
    // Has to come after the observer is added, as the test depends on the filter being told last.
    const auto filter = MakeVeskPropertiesFilter(source, copy);
    filter->SetFilter([](const std::string&) { return true; });
    source->SetProperty("name", {"asked"});
    EXPECT_EQ(copy->GetValues(), (TVeskPropertyMap{{"name", "answered"}}));
}

TEST(PropertyText, StarsTheChangedMembers) {
    std::ostringstream text;
    PrintPropertyChange(text, {.m_Value = "a b", .m_AllowedValues{"a b", "c"}},
                        EVeskPropertyChangeValue);
    // Only the value's flag was passed, so only m_Value has a star. Values are written as tokens,
    // with the space escaped and empty texts as a pair of quotes.
    EXPECT_EQ(text.str(), R"({ m_Value*=a\ b m_Type=string m_Readonly=0 m_Description="" )"
                          R"(m_LowValue="" m_HighValue="" AllowedValues={a\ b c} )"
                          R"(Visibility=normal Persistent=false ChangeCount=0})");
}

}  // namespace
