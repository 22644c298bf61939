/*
 * Parses the numbers, pairs and threshold cells found in XCP attributes. Single values go through
 * one whole-text parser, which leaves its target alone on failure. Threshold text is cut into
 * words, and the cells they describe are merged by an encoder into 16-bit run lengths.
 */
#include "capture/formats/xcp/XcpValues.h"

#include <algorithm>

#include "libs/text/Number.h"

namespace Xcp {
namespace {

constexpr std::int64_t kLongestRun = 65535;
constexpr std::int64_t kMostCells = 1 << 26;
constexpr std::string_view kWhiteSpace = " \t\n\v\f\r";

template <class T>
bool ParseWhole(std::string_view text, T& value) {
    const auto parsed = quarnel::parseNumber<T>(text);
    if (parsed) value = *parsed;
    return parsed.has_value();
}

/// Takes the next word; empty when there is none.
std::string_view TakeToken(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
    const std::string_view token = text.substr(0, text.find_first_of(kWhiteSpace));
    text.remove_prefix(token.size());
    return token;
}

// Builds runs that start with off cells, so a grid whose first cell is on begins with a run of 0.
// `m_Length` is the run still open, and `m_IsOn` its state.
class VRunEncoder {
public:
    void Add(bool isOn, std::int64_t cells) {
        // A count of zero must not end the run, or it would split one run in two.
        if (cells > 0 && isOn != m_IsOn) EndRun();
        m_Length += cells;
    }

    std::vector<std::uint16_t> Finish() {
        if (m_Length > 0) EndRun();
        return std::move(m_Runs);
    }

private:
    void EndRun() {
        // A long run is split by empty runs of the opposite state, which keeps the alternation:
        // 70000 cells become 65535, 0, 4465.
        for (; m_Length > kLongestRun; m_Length -= kLongestRun) {
            m_Runs.insert(m_Runs.end(), {kLongestRun, 0});
        }
        m_Runs.push_back(static_cast<std::uint16_t>(m_Length));
        m_Length = 0;
        m_IsOn = !m_IsOn;
    }

    std::vector<std::uint16_t> m_Runs;
    std::int64_t m_Length = 0;
    bool m_IsOn = false;
};

}  // namespace

bool ParseInteger(std::string_view text, std::int32_t& value) {
    return ParseWhole(text, value);
}

std::array<std::int32_t, 2> ParseIntegerPair(std::string_view text) {
    std::array<std::int32_t, 2> pair{};
    const std::size_t firstEnd = text.find(' ');
    if (firstEnd == std::string_view::npos) return pair;
    const auto second = text.substr(std::min(text.find_first_not_of(' ', firstEnd), text.size()));
    // A third part, or even a trailing blank, makes both values zero, whereas "640 x" still gives
    // 640 and 0.
    if (second.find(' ') != std::string_view::npos) return pair;
    ParseWhole(text.substr(0, firstEnd), pair[0]);
    ParseWhole(second, pair[1]);
    return pair;
}

bool ParseNumbers(std::string_view text, std::span<double> values) {
    // `values` must not be empty, as its size less one would wrap. Numbers read before a failure
    // stay written.
    for (double& value : values.first(values.size() - 1)) {
        const std::size_t end = text.find(' ');
        if (end == std::string_view::npos || !ParseWhole(text.substr(0, end), value)) return false;
        text.remove_prefix(end + 1);
    }
    // The last number takes all the remaining text, so a surplus number makes the parse fail.
    return ParseWhole(text, values.back());
}

// "v 0 0 1 r 4 1 2 0" gives 2 off, 1 + 4 on and 2 off, hence the runs 2, 5, 2.
std::vector<std::uint16_t> ParseThresholdRuns(std::string_view text) {
    VRunEncoder runs;
    bool isCounted = false;
    std::int64_t total = 0;
    for (auto token = TakeToken(text); !token.empty(); token = TakeToken(text)) {
        if (token == "v" || token == "r") {
            isCounted = token == "r";
            continue;
        }
        std::int32_t cells = 1;
        if (isCounted) {
            if (!ParseWhole(token, cells) || cells < 0) return {};
            token = TakeToken(text);
        }
        // Checking after each addition keeps the 64-bit total far from overflow, as one count fits
        // 32 bits.
        if ((total += cells) > kMostCells) return {};
        // A count at the end of the text with no value after it adds no cells.
        if (!token.empty()) runs.Add(token != "0", cells);
    }
    return runs.Finish();
}

}  // namespace Xcp
