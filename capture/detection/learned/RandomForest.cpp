/*
 * Reads decision trees from lines of comma-separated text and averages their class probabilities
 * for a sample. Each DecisionTree is read and checked on its own, then RandomForest::Add appends
 * its nodes to one array shared by all trees, where Apply walks several trees at a time. The
 * checks at reading time are what allow the walks to go without bounds tests. A forest must have
 * been read before Apply gives probabilities.
 */
#include "capture/detection/learned/RandomForest.h"

#include <algorithm>
#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <charconv>
#include <cmath>
#include <istream>
#include <limits>
#include <numeric>
#include <string_view>

#include "libs/diagnostics/Log.h"

namespace Blob {
namespace {

constexpr std::int64_t kLargestIndex = std::numeric_limits<std::int32_t>::max();

std::string_view Trim(std::string_view text) {
    constexpr std::string_view kSpace = " \t\r\n\v\f";
    text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
    // For blank text the search finds nothing, and npos + 1 wraps to 0, which gives an empty view.
    return text.substr(0, text.find_last_not_of(kSpace) + 1);
}

/// The whole cell as a number, whatever the locale. Integers wrap, so that "-1" and the largest
/// unsigned value are one number.
template <class T>
T Convert(std::string_view cell) {
    const bool negative = cell.starts_with('-');
    // std::from_chars takes no plus sign, and no minus for an unsigned type, so the sign is
    // removed here and applied at the end.
    if (negative || cell.starts_with('+')) cell.remove_prefix(1);
    std::conditional_t<std::is_integral_v<T>, std::uint64_t, T> value{};
    const auto [end, error] = std::from_chars(cell.data(), cell.data() + cell.size(), value);
    // The whole cell must be used up, so "12x" and an empty cell are refused. The last test stops
    // a second sign, as in "--1", which from_chars would accept for a float.
    if (error != std::errc() || end != cell.data() + cell.size() || cell.starts_with('-')) {
        throw boost::bad_lexical_cast(typeid(std::string), typeid(T));
    }
    return static_cast<T>(negative ? -value : value);
}

template <class T>
std::vector<T> ReadNumbers(std::istream& stream) {
    std::vector<std::string> cells;
    ReadCsvLine(stream, cells);
    std::vector<T> numbers(cells.size());
    std::ranges::transform(cells, numbers.begin(), Convert<T>);
    return numbers;
}

/// Fills one field of every node from the next line. An index too large to hold stays invalid.
template <class T>
bool ReadField(std::istream& stream, T DecisionTreeNode::*field,
               std::vector<DecisionTreeNode>& nodes) {
    using Stored = std::conditional_t<std::is_integral_v<T>, std::int64_t, T>;
    const std::vector<Stored> numbers = ReadNumbers<Stored>(stream);
    // The first field read fixes the number of nodes, and every later line must have as many
    // cells.
    if (nodes.empty()) nodes.resize(numbers.size());
    if (numbers.empty() || numbers.size() != nodes.size()) return false;
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        if constexpr (std::is_integral_v<T>) {
            // Narrowing alone could turn 2^32 + 5 into the plausible index 5. Clamped to 2^31 - 1,
            // it lies outside the ranges that IsTree accepts.
            nodes[i].*field = static_cast<T>(std::clamp(numbers[i], -kLargestIndex, kLargestIndex));
        } else {
            nodes[i].*field = numbers[i];
        }
    }
    return true;
}

bool ReadCount(std::istream& stream, std::string_view keyword, std::uint64_t& count) {
    std::vector<std::string> cells;
    ReadCsvLine(stream, cells);
    if (cells.size() < 2 || cells[0] != keyword) return false;
    count = Convert<std::uint64_t>(cells[1]);
    // Staying below 2^31 - 1 makes sure that a clamped feature index is never less than the
    // feature count.
    return count < kLargestIndex;
}

}  // namespace

void ReadCsvLine(std::istream& stream, std::vector<std::string>& cells) {
    cells.clear();
    std::string line;
    std::getline(stream, line);
    // "a,,b" gives three cells with an empty one in the middle, "a," gives one, and a blank line
    // or the end of the stream gives none.
    for (std::string_view rest = Trim(line); !rest.empty();) {
        const std::size_t length = std::min(rest.find(','), rest.size());
        cells.emplace_back(Trim(rest.substr(0, length)));
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
}

bool DecisionTree::Read(std::istream& stream, std::size_t classCount, std::size_t featureCount) {
    m_Nodes.clear();
    // Each call consumes one line, so the order of these tests is the order of the lines. A tree
    // that is refused is left partly filled, and a malformed number leaves as an exception instead
    // of false.
    if (classCount < 2 || !ReadField(stream, &DecisionTreeNode::left, m_Nodes) ||
        !ReadField(stream, &DecisionTreeNode::right, m_Nodes) ||
        !ReadField(stream, &DecisionTreeNode::feature, m_Nodes) ||
        !ReadField(stream, &DecisionTreeNode::threshold, m_Nodes)) {
        return false;
    }
    std::vector<std::vector<float>> valuesByClass;
    while (valuesByClass.size() < classCount) {
        // Each line holds one class with a value for every node, so all of them are needed before
        // a leaf can be set. Growing by lines actually read keeps a false class count from
        // allocating much.
        valuesByClass.push_back(ReadNumbers<float>(stream));
        if (valuesByClass.back().size() != m_Nodes.size()) return false;
    }

    m_ClassCount = classCount;
    m_Probabilities.assign(m_Nodes.size() * classCount, 0.0f);
    m_Classes.assign(m_Nodes.size(), 0);
    std::vector<float> values(classCount);
    for (std::size_t node = 0; node < m_Nodes.size(); ++node) {
        if (m_Nodes[node].left != DecisionTreeNode::kLeaf) continue;
        for (std::size_t c = 0; c < classCount; ++c) values[c] = valuesByClass[c][node];
        if (!SetLeaf(node, values)) return false;
    }
    return IsTree(featureCount);
}

bool DecisionTree::SetLeaf(std::size_t node, std::span<const float> values) {
    const float sum = std::accumulate(values.begin(), values.end(), 0.0f);
    // A normal sum is neither zero, subnormal, infinite nor NaN, so dividing by it gives finite
    // shares.
    if (!std::isnormal(sum) || std::ranges::min(values) < 0) return false;

    float* probabilities = &m_Probabilities[node * m_ClassCount];
    if (m_ClassCount == 2) {
        probabilities[0] = values[0] / sum;
        probabilities[1] = 1 - probabilities[0];
        // Values 3 and 1 give 0.75 and 0.25 and class 0. A tie goes to class 1 here, whereas with
        // more classes the first of the largest wins.
        m_Classes[node] = values[1] >= values[0];
    } else {
        std::ranges::transform(values, probabilities, [&](float v) { return v * (1 / sum); });
        m_Classes[node] = std::ranges::max_element(values) - values.begin();
    }
    return true;
}

// No walk from the root can loop if no node has two parents and the root has none.
bool DecisionTree::IsTree(std::size_t featureCount) const {
    std::vector<bool> hasParent(m_Nodes.size());
    for (const DecisionTreeNode& node : m_Nodes) {
        if (node.left == DecisionTreeNode::kLeaf) continue;
        // The walks index the sample by this number unchecked. Leaves are skipped because their
        // feature decides nothing.
        if (node.feature < 0 || static_cast<std::size_t>(node.feature) >= featureCount) {
            return false;
        }
        for (const std::int32_t child : {node.left, node.right}) {
            // Index 0 is the root, which may not be a child. The range is tested first, so that
            // the lookup in hasParent stays inside.
            if (child <= 0 || child >= std::ssize(m_Nodes) || hasParent[child]) return false;
            hasParent[child] = true;
        }
    }
    return true;
}

std::size_t DecisionTree::FindLeaf(std::span<const float> sample) const {
    std::size_t index = 0;
    while (m_Nodes[index].left != DecisionTreeNode::kLeaf) {
        const DecisionTreeNode& node = m_Nodes[index];
        // A value equal to the threshold goes right, and so does NaN. RandomForest::FindLeaves
        // must keep the same rule for both to reach the same leaf.
        index = node.threshold > sample[node.feature] ? node.left : node.right;
    }
    return index;
}

std::uint64_t DecisionTree::Predict(std::span<const float> sample,
                                    std::span<float> probabilities) const {
    const std::size_t leaf = FindLeaf(sample);
    // The caller's span must have room for one value per class.
    std::copy_n(&m_Probabilities[leaf * m_ClassCount], m_ClassCount, probabilities.begin());
    return m_Classes[leaf];
}

bool RandomForest::Read(std::istream& stream) {
    std::uint64_t treeCount = 0;
    std::uint64_t classCount = 0;
    std::uint64_t featureCount = 0;
    if (!ReadCount(stream, "trees", treeCount) || !ReadCount(stream, "classes", classCount) ||
        !ReadCount(stream, "features", featureCount) || treeCount == 0) {
        // A forest without trees is refused, since Apply divides by their number.
        return false;
    }
    RandomForest forest;
    // One tree object is reused: each turn reads it anew, and Add then copies it into the local
    // forest. The current forest is replaced only after the last tree, so a failure or an
    // exception leaves it as it was.
    for (DecisionTree tree; forest.m_Roots.size() < treeCount; forest.Add(tree)) {
        if (!tree.Read(stream, classCount, featureCount)) return false;
    }
    forest.m_ClassCount = classCount;
    forest.m_FeatureNumber = featureCount;
    *this = std::move(forest);
    return true;
}

void RandomForest::Add(const DecisionTree& tree) {
    const auto root = static_cast<std::uint32_t>(m_Junctions.size());
    m_Roots.push_back(root);
    for (const DecisionTreeNode& node : tree.GetNodes()) {
        const auto self = static_cast<std::uint32_t>(m_Junctions.size());
        if (node.left == DecisionTreeNode::kLeaf) {
            // A leaf leads to itself on both sides, so a place that has arrived stays there while
            // other trees are still walking. It still reads feature 0, which is why FindLeaves
            // needs a sample with at least one value.
            m_Junctions.push_back({0, 0, {self, self}});
        } else {
            // Child numbers count from the tree's own root: in a tree that starts at junction 7,
            // child 2 becomes 9.
            m_Junctions.push_back(
                {node.feature, node.threshold, {root + node.left, root + node.right}});
        }
    }
    // Inner nodes have rows here too, filled with zeros, so a junction's number also finds its row
    // of probabilities.
    m_Probabilities.insert(m_Probabilities.end(), tree.GetProbabilities().begin(),
                           tree.GetProbabilities().end());
}

/// Moves each place from a tree's root to the sample's leaf. In step, and without branches to
/// guess, the processor waits for the nodes of all trees at once.
void RandomForest::FindLeaves(std::span<const float> sample,
                              std::span<std::uint32_t> places) const {
    if (sample.empty()) return;  // Then every root is a leaf.
    for (std::uint32_t moves = 1; moves != 0;) {
        moves = 0;
        for (std::uint32_t& place : places) {
            const Junction& at = m_Junctions[place];
            // The negated comparison is the index: 0 for left when the threshold is greater,
            // otherwise 1 for right.
            const std::uint32_t next = at.next[!(at.threshold > sample[at.feature])];
            // Gathers the changed bits of all places and stays 0 only when none has moved. Leaves
            // at depths 3 and 5 therefore take six passes, the last one without a move.
            moves |= next ^ place;
            place = next;
        }
    }
}

void RandomForest::Apply(std::span<const float> i_Sample, std::vector<float>& probabilities) const {
    probabilities.assign(m_ClassCount, 0.0f);
    // Only a sample that is too short ends here, with all zeros, because a feature index could
    // point past its end. Surplus values are not read.
    if (!VANTRACE_CHECK(i_Sample.size() == m_FeatureNumber) && i_Sample.size() < m_FeatureNumber) {
        return;
    }
    std::array<std::uint32_t, 16> room;
    // Takes the trees in groups of at most 16, so 40 trees make groups of 16, 16 and 8, and no
    // memory is allocated for the places.
    for (std::span<const std::uint32_t> roots(m_Roots); !roots.empty();) {
        const auto leaves = std::span(room).first(std::min(room.size(), roots.size()));
        std::copy_n(roots.begin(), leaves.size(), leaves.begin());
        roots = roots.subspan(leaves.size());
        FindLeaves(i_Sample, leaves);
        for (std::size_t c = 0; c < m_ClassCount; ++c) {
            // Carries on from the earlier groups, so the values are added in the order of the
            // trees.
            float sum = probabilities[c];
            for (const std::size_t leaf : leaves) sum += m_Probabilities[leaf * m_ClassCount + c];
            probabilities[c] = sum;
        }
    }
    // Turns the sums into means: two trees that give 0.75 and 0.25 for a class yield 0.5.
    for (float& probability : probabilities) probability *= 1.0f / m_Roots.size();
}

}  // namespace Blob
