/*
 * Checks how XML text becomes a tree of elements that can be looked up by names, by indexes or by
 * both. Documents come from memory, a file or a buffer, and each read replaces the previous
 * document, even when it fails. The later tests feed in external references, excessive nesting or
 * growth, and randomly damaged text, which must be refused or read without harm to the process.
 */
#include "quarnel/base/ConfigurationFile.h"

#include <gmock/gmock.h>

#include <thread>

#include "quarnel/base/Buffer.h"
#include "tests/support/Mutator.h"
#include "tests/support/TemporaryDirectory.h"

namespace quarnel::test {
namespace {

using Names = ConfigurationFile::Names;
using Indexes = ConfigurationFile::Indexes;
using testing::ElementsAre;
using testing::Pair;

// The processing instruction counts as the child with index 0, which makes the camera 1 and the
// lens 2, while the comment has no index. The word after the camera stands behind a child and does
// not show up in the root's value.
const std::string kSettings = R"(<?xml version="1.0"?>
<!DOCTYPE settings [<!ENTITY unit "mm">]>
<settings> Zürich <![CDATA[ <1> ]]><?hint x?><!-- no index -->
  <camera> 25 </camera> lost <lens a="1" b="50 &unit;"> </lens>
</settings>)";

bool read(ConfigurationFile& file, std::string_view text) {
    return file.read(reinterpret_cast<const unsigned char*>(text.data()), text.size());
}

std::string repeat(const std::string& text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

TEST(ConfigurationFile, LooksUpByNamesAndIndexes) {
    ConfigurationFile file;
    ASSERT_TRUE(read(file, kSettings));
    std::string value;
    EXPECT_TRUE(file.getValue(value, Names{"settings"}));
    // The text and the CDATA section are each trimmed and then joined, so no blank remains between
    // them.
    EXPECT_EQ(value, "Zürich<1>");
    EXPECT_TRUE(file.getValue(value, Indexes{0, 1}));
    EXPECT_EQ(value, "25");
    // The first index stands for the root. Names and indexes must lead to the same element and be
    // equally long: index 2 is the lens, and a single index cannot match two names.
    EXPECT_TRUE(file.getValue(value, Names{"settings", "camera"}, Indexes{0, 1}));
    EXPECT_FALSE(file.getValue(value, Names{"settings", "camera"}, Indexes{0, 2}));
    EXPECT_FALSE(file.getValue(value, Names{"settings", "camera"}, Indexes{0}));
    EXPECT_FALSE(file.getValue(value, Names{"settings", "lens"}));
    EXPECT_FALSE(file.getValue(value, Names{}));

    Names children;
    EXPECT_TRUE(file.getElements(children, Names{"settings"}));
    EXPECT_TRUE(file.getElements(children, Indexes{0, 1}));
    EXPECT_FALSE(file.getElements(children, Names{"settings", "camera"}, Indexes{0, 1}));
    // The calls share one list, and the camera, which has no children, adds nothing to it.
    EXPECT_THAT(children, ElementsAre("hint", "camera", "lens"));

    ConfigurationFile::Attributes attributes{{"old", ""}};
    EXPECT_TRUE(file.getAttributes(attributes, Indexes{0, 2}));
    // The old entry is gone, the entity is expanded, and the attributes come in the reverse of
    // their order in the document.
    EXPECT_THAT(attributes, ElementsAre(Pair("b", "50 mm"), Pair("a", "1")));

    ConfigurationFileElement root = file.getRootElement();
    EXPECT_FALSE(root.setValue("x"));
    EXPECT_FALSE(root.addElement({}));
    EXPECT_EQ(root.getElements().back().getAttributeValue("a"), "1");
}

TEST(ConfigurationFile, ReadsFilesAndBuffersAndForgetsOnFailure) {
    const TemporaryDirectory folder;
    writeText(folder / "a.xml", kSettings);
    ConfigurationFile file;
    // A copy reads here, so the original still has no document when it is given a folder instead
    // of a file.
    EXPECT_TRUE(ConfigurationFile(file).read(folder / "a.xml"));
    EXPECT_FALSE(file.read(folder.path()));

    Buffer buffer;
    buffer.write(std::string("<a/><b/>"));
    // Four bytes are exactly the first element, so the second one stays unread in the buffer.
    EXPECT_TRUE(file.read(buffer, 4));
    EXPECT_EQ(file.getRootElement().getName(), "a");
    EXPECT_FALSE(file.read(buffer, 0xFFFFFFFF));
    EXPECT_FALSE(file.isInitialized());
    EXPECT_EQ(file.getRootElement().getName(), "");
}

TEST(ConfigurationFile, OpensNothingThatADocumentNames) {
    const TemporaryDirectory folder;
    writeText(folder / "secret", "secret");
    writeText(folder / "a.dtd", "<!ATTLIST a leaked CDATA 'yes'>");
    // The slash binds tighter than the plus, so the closing quote becomes part of the path that is
    // appended.
    const std::string dtd = " SYSTEM 'file://" + folder / "a.dtd'";

    ConfigurationFile file;
    // An external DTD is passed over without an error, and its default attribute must not appear.
    // External entities that the document uses make it fail instead, although their files exist.
    ASSERT_TRUE(read(file, "<!DOCTYPE a" + dtd + "><a/>"));
    EXPECT_TRUE(file.getRootElement().getAttributes().empty());
    EXPECT_FALSE(read(file, "<!DOCTYPE a [<!ENTITY % p" + dtd + "> %p;]><a/>"));
    EXPECT_FALSE(read(file, "<!DOCTYPE a [<!ENTITY e SYSTEM '" + folder / "secret'>]><a>&e;</a>"));
}

TEST(ConfigurationFile, BoundsNestingAndGrowth) {
    ConfigurationFile file;
    // A depth of 256 is the limit; the list below has a document with 257.
    EXPECT_TRUE(read(file, repeat("<a>", 256) + repeat("</a>", 256)));
    EXPECT_TRUE(read(file, "<a>" + repeat("<b c=''/>&amp;", 60'000) + "</a>"));

    const std::string big = repeat("x", 50'000);
    // The entity f is only two characters long when expanded, but an entity inside an entity is
    // already refused. The attribute and the defaulted attributes would each grow to 50,000 times
    // 20,000, a billion characters. The last two have content models with 200,000 nested groups
    // and with 300,001 names.
    const std::string hostile[] = {
        "<a><b></a>",
        repeat("<a>", 257) + repeat("</a>", 257),
        repeat("<a><b/>", 100'000) + repeat("</a>", 100'000),
        "<!DOCTYPE a [<!ENTITY e 'x'><!ENTITY f '&e;&#38;e;'>]><a>&f;</a>",
        "<!DOCTYPE a [<!ENTITY e '" + big + "'>]><a b='" + repeat("&e;", 20'000) + "'/>",
        "<!DOCTYPE a [<!ATTLIST b c CDATA '" + big + "'>]><a>" + repeat("<b/>", 20'000) + "</a>",
        "<!DOCTYPE a [<!ELEMENT a " + repeat("(", 200'000) + "b" + repeat(")", 200'000) + ">]><a>",
        "<!DOCTYPE a [<!ELEMENT a (b" + repeat(",b", 300'000) + ")>]><a>",
    };
    for (const std::string& text : hostile) EXPECT_FALSE(read(file, text)) << text.substr(0, 40);
}

TEST(ConfigurationFile, SurvivesDamageOnManyThreads) {
    std::vector<std::jthread> threads;
    for (int seed = 0; seed < 4; ++seed) {
        threads.emplace_back([seed] {
            Mutator mutator(seed);
            for (int round = 0; round < 200; ++round) {
                const Bytes bytes = mutator.mutate(Bytes(kSettings.begin(), kSettings.end()));
                ConfigurationFile file;
                const bool accepted = file.read(bytes.data(), bytes.size());
                // Damage may leave a document readable, so either outcome is fine as long as a
                // root name exists exactly when the text was accepted.
                EXPECT_NE(accepted, file.getRootElement().getName().empty());
            }
        });
    }
}

}  // namespace
}  // namespace quarnel::test
