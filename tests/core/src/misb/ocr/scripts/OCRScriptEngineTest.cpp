#include "core/src/misb/ocr/scripts/OCRScriptEngine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "quarnel/base/Logger.h"
#include "quarnel/base/Size.h"
#include "tests/support/Process.h"

namespace quarnel::misb {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class OCRScripts : public testing::Test, private LogWriter {
protected:
    OCRScripts() {
        Logger::setWriter(this);
        EXPECT_TRUE(engine.initialize());
    }
    ~OCRScripts() override { Logger::setWriter(nullptr); }

    /// What a script makes of `value`, or "failed".
    std::string convert(const std::string& source, const std::string& value = "12.5") {
        std::string output = "not set";
        return engine.convert(output, value, source) ? output : "failed";
    }

    OCRScriptEngine engine;
    std::vector<std::string> messages;  ///< "method level: message"

private:
    void write(const std::string&, const std::string& method, const std::string& message,
               unsigned int level) override {
        messages.push_back(method + ' ' + std::to_string(level) + ": " + message);
    }
    void write(const std::string&, unsigned int) override {}
};

TEST_F(OCRScripts, LocateGridReferencesLikeGeoConvert) {
    std::mt19937 random(5);
    std::uniform_real_distribution<> latitude(-79, 83), longitude(-180, 180);
    std::ostringstream places;
    for (int i = 0; i < 200; ++i) places << latitude(random) << ' ' << longitude(random) << '\n';
    const std::string references = test::run({"GeoConvert", "-m"}, places.str());
    std::istringstream grid(references);
    std::istringstream expected(test::run({"GeoConvert", "-g", "-n", "-p", "4"}, references));

    ASSERT_TRUE(engine.runScript(R"(
        var locate = (function() {
            var calls = 0;
            return function(text) {
                var parts = /^(\d+[A-Z])([A-Z]{2})(\d{5})(\d{5})$/.exec(text.replace(/[ .]+/g, ''));
                return parts && [++calls].concat(convertMGRS(parts.slice(1).join('')));
            };
        })();)"));
    int calls = 0;
    for (std::string reference; grid >> reference;) {
        std::istringstream found(
            convert("locate(value).join(' ')", reference.insert(reference.size() - 10, " . ")));
        double number, north, east, trueNorth, trueEast;
        ASSERT_TRUE(found >> number >> north >> east) << reference;
        ASSERT_TRUE(expected >> trueNorth >> trueEast);
        EXPECT_EQ(number, ++calls);
        EXPECT_NEAR(north, trueNorth, 2e-5) << reference;
        EXPECT_NEAR(east, trueEast, 2e-5) << reference;
    }
    EXPECT_EQ(calls, 200);
    EXPECT_EQ(convert("typeof convertMGRS(value) + typeof convertMGRS()"), "undefinedundefined");
}

TEST_F(OCRScripts, SeeTheFrameAndItsEarlierTexts) {
    ASSERT_TRUE(engine.beginFrame("predatorMetadataItem", Size(640, 480)));
    ASSERT_TRUE(engine.setResult("time", "12:30"));
    EXPECT_EQ(convert("[associate, image.width, image.height, ocr.time, ocr.date, value].join()"),
              "predatorMetadataItem,640,480,12:30,,12.5");
    EXPECT_EQ(convert("value * 2"), "") << "a number is no text";
    EXPECT_EQ(convert("value + '\u00B0'", "12\u00B0"), "12\u00B0\u00B0");
    EXPECT_EQ(convert("typeof value", "\xFF\x81"), "string");
    EXPECT_EQ(convert("value + '\\uD83D\\uDE00'", "\xF0\x9F\x98\x80"),
              "\xF0\x9F\x98\x80\xF0\x9F\x98\x80");
    EXPECT_EQ(convert("ocr = 3; 'replaced'"), "replaced");
    EXPECT_TRUE(engine.setResult("time", "12:31"));
    ASSERT_TRUE(engine.beginFrame("predatorMetadataItem", Size(640, 480)));
    EXPECT_EQ(convert("typeof ocr + typeof ocr.time"), "objectundefined");
    EXPECT_THAT(messages, ElementsAre(HasSubstr("a number, not a text")));
}

TEST_F(OCRScripts, LogAtTheirLevels) {
    Logger::setVerbosityLevel(4);
    EXPECT_EQ(convert("log('one'); log('two', 3); log('three', 'x'); log(); 'done'"), "done");
    Logger::setVerbosityLevel(0);
    EXPECT_THAT(messages, ElementsAre("log 4: one", "log 3: two", "log 4: three"));
}

TEST_F(OCRScripts, ReportWhereTheyFail) {
    EXPECT_EQ(convert("\nvalue +"), "failed");
    EXPECT_THAT(messages, ElementsAre("convert 0: Compilation error in script:\n\nvalue +",
                                      StartsWith("reportException 0: SyntaxError: "),
                                      StartsWith("reportException 0: SyntaxError: "),
                                      "reportException 0: Error at line: 2"));
    messages.clear();
    EXPECT_EQ(convert("\n\nmissing(value)"), "failed");
    EXPECT_THAT(messages, ElementsAre(HasSubstr("'missing' undefined"), HasSubstr("(script:3)"),
                                      "reportException 0: Error at line: 3",
                                      StartsWith("convert 0: Runtime error in script:\n")));
    messages.clear();
    EXPECT_FALSE(engine.runScript("throw {toString: function() { throw 1; }}"));
    EXPECT_THAT(messages, ElementsAre(StartsWith("runScript 0: Runtime error in script:\n"),
                                      "reportException 0: <string conversion failed>"));
}

TEST_F(OCRScripts, CannotTakeTheHostDown) {
    const std::string many(100'000, '(');
    const std::string scripts[] = {
        "for (;;);",
        "try { for (;;); } finally { for (;;); }",
        "/^(a|a)*$/.test(Array(60).join('a') + 'b')",
        "Array(4294967295).join('')",
        "for (var text = 'x';;) text += text;",
        "for (var list = [];;) list.push(list.length + 'x');",
        "for (var first = {}, last = first;;) last = last.next = {};",
        "(function endless() { endless(); })()",
        "/(?:a|b)*c/.test(Array(100000).join('ab'))",
        "JSON.parse(Array(100000).join('['))",
        "for (var text = 'a'; text.length < 2e6;) text += text;"
        "text.indexOf(text.substr(1e6) + 'b') + ''",
        "for (var text = 'a'; text.length < 5e5;) text += text;"
        "for (var list = [text + 'b', text + 'c']; list.length < 1e5;) list = list.concat(list);"
        "list.sort()[0].substr(0, 1)",
        many,
    };
    for (const std::string& script : scripts) {
        EXPECT_EQ(convert(script), "failed") << script.substr(0, 60);
        EXPECT_EQ(convert("text = list = null; value + '!'"), "12.5!");
    }
}

TEST_F(OCRScripts, StartAfreshWhenTheHeapStaysFull) {
    ASSERT_TRUE(engine.runScript("function mark(text) { return '<' + text + '>'; }"));
    ASSERT_TRUE(engine.beginFrame("predatorMetadataItem", Size(640, 480)));
    ASSERT_TRUE(engine.setResult("time", "12:30"));
    for (const std::string keep : {"for (var kept = [];;) kept.push({});",
                                   "for (var kept = 'x'; kept.length < 3e6;) kept += kept;"}) {
        convert(keep);
        convert("for (var more = value; more.length < 3e6;) more += more;");
        EXPECT_EQ(convert("typeof kept + mark([associate, image.width, ocr.time])"),
                  "undefined<predatorMetadataItem,640,12:30>");
    }
    EXPECT_FALSE(engine.runScript("for (var list = [];;) list.push({});"));
    EXPECT_EQ(convert("mark(value)"), "<12.5>");
}

TEST_F(OCRScripts, ReachNothingOutsideTheEngine) {
    // All but the language's own objects.
    EXPECT_EQ(convert(R"(Object.getOwnPropertyNames(this).filter(function(name) {
        return !/^([A-Z]|undefined|eval|parse|is|decodeURI|encodeURI|escape|unescape)/.test(name);
    }).sort().join())"),
              "convertMGRS,globalThis,log,performance,value");
    EXPECT_EQ(convert("typeof Duktape"), "undefined");
}

}  // namespace
}  // namespace quarnel::misb
