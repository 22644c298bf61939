/*
 * Collects a value and a matching getter for each tag while the set is filled, then checks them
 * together in `verify`. The set is copied, the copy encoded, and the bytes go both to `update` and
 * to the Python reader, whose output drives the comparison. The recorded map is the shared
 * expectation, so filling must come before `verify`, and recording a tag twice keeps only the
 * later value.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <sstream>

#include "core/src/codecs/klv/Wire.h"
#include "quarnel/misb/MetadataSet.h"
#include "tests/support/Files.h"
#include "tests/support/Mutator.h"
#include "tests/support/Process.h"

namespace quarnel::misb {

/// Fills a set item by item, then checks that the independent Python reader and our own `update`
/// both find each value within one coding step, and that damage to the packet does no harm.
template <class Set>
class ItemCheck {
public:
    using NumberReader = std::function<bool(const Set&, double&)>;
    using TextReader = std::function<bool(const Set&, std::string&)>;

    Set set;

    void number(unsigned int tag, bool accepted, double value, NumberReader reader) {
        EXPECT_TRUE(accepted) << "tag " << tag;
        _items[tag] = {value, reader, {}, {}};
    }

    template <class Owner, class Argument, class Result, class T, class Value>
    void item(unsigned int tag, bool (Owner::*setter)(Argument), Result (Owner::*getter)(T&) const,
              Value value) {
        // Converting to the setter's own parameter type first makes the expectation the value it
        // really received: 0.1 given to a float setter is later compared as that float, not as the
        // double.
        const auto argument = static_cast<std::decay_t<Argument>>(value);
        if constexpr (std::is_same_v<T, std::string>) {
            text(tag, (set.*setter)(argument), argument, getter);
        } else {
            number(tag, (set.*setter)(argument), static_cast<double>(argument),
                   [getter](const Set& from, double& number) {
                       T read{};
                       // The getter's result may be bool or a status enumeration; 1 cast to that
                       // type means true for the one and the enumerator with value 1 for the
                       // other.
                       const bool isValid = (from.*getter)(read) == static_cast<Result>(1);
                       number = static_cast<double>(read);
                       return isValid;
                   });
        }
    }

    void bytes(unsigned int tag, bool (Set::*setter)(const Buffer&),
               bool (Set::*getter)(Buffer&) const, const std::string& value) {
        Buffer buffer;
        buffer.write(value);
        text(tag, (set.*setter)(buffer), value, [getter](const Set& from, std::string& text) {
            Buffer read;
            return (from.*getter)(read) && read.read(text, read.getLength()) > 0;
        });
    }

    /// `names` are the texts that stand for enumerated items in this form.
    template <class Carrier>
    void verify(const std::map<unsigned int, std::string>& names = {}) {
        Set twin, decoded;
        Carrier carrier;
        ASSERT_TRUE(set.copy(twin));
        ASSERT_TRUE(twin.encode(carrier));
        ASSERT_TRUE(decoded.update(carrier));
        const std::string packet =
            test::toHex(klv::makePacket(carrier.getKey(), carrier.getBytes()));
        std::istringstream lines(test::runPython("tests/support/klv_reader.py", {}, packet));

        std::size_t count = 0;
        for (unsigned int tag = 0; lines >> tag; ++count) {
            SCOPED_TRACE("tag " + std::to_string(tag));
            // `at` throws for a tag that was never recorded, so an unexpected item in the packet
            // fails the test.
            const Item& item = _items.at(tag);
            std::string kind, found;
            // Stays 0 for whatever the reader reports as text, which makes `expectValue` compare
            // an enumerated item's number exactly.
            double step = 0;
            lines >> kind >> found;
            if (kind == "number") {
                lines >> step;
                EXPECT_NEAR(std::stod(found), item.number, step);
            } else {
                const std::string& text = names.contains(tag) ? names.at(tag) : item.text;
                EXPECT_EQ(test::fromHex(found), test::Bytes(text.begin(), text.end()));
            }
            expectValue(decoded, item, step);
        }
        // Catches recorded items that never reached the packet.
        EXPECT_EQ(count, _items.size());
        survivesDamage(carrier);
    }

private:
    struct Item {
        double number;
        NumberReader readNumber;
        std::string text;
        TextReader readText;
    };

    void text(unsigned int tag, bool accepted, const std::string& value, TextReader reader) {
        EXPECT_TRUE(accepted) << "tag " << tag;
        _items[tag] = {0, {}, value, reader};
    }

    // The value of the other kind keeps its default on both sides, 0 or an empty string, so both
    // comparisons can run for each item.
    static void expectValue(const Set& from, const Item& item, double step) {
        double number = 0;
        std::string text;
        EXPECT_TRUE(item.readNumber ? item.readNumber(from, number) : item.readText(from, text));
        EXPECT_NEAR(number, item.number, step);
        EXPECT_EQ(text, item.text);
    }

    // Refusing a damaged value and accepting it both pass; what `update` accepts must also get
    // through `encode` without crashing.
    template <class Carrier>
    static void survivesDamage(const Carrier& valid) {
        test::Mutator mutator(5);
        for (int round = 0; round < 200; ++round) {
            Carrier damaged;
            Set decoded;
            ASSERT_TRUE(damaged.set(valid.getKey(), mutator.mutate(valid.getBytes())));
            if (decoded.update(damaged)) decoded.encode(damaged);
        }
    }

    std::map<unsigned int, Item> _items;
};

}  // namespace quarnel::misb
