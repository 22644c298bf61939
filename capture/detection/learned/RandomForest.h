#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <span>
#include <string>
#include <vector>

namespace Blob {

struct DecisionTreeNode {
    static constexpr std::int32_t kLeaf = -1;

    std::int32_t feature = 0;
    float threshold = 0;  ///< A sample below it goes left; an equal one, or a NaN, goes right.
    std::int32_t left = kLeaf;
    std::int32_t right = kLeaf;
};

/// A binary decision tree whose nodes lie in one array, the root first.
class DecisionTree {
public:
    /// Reads the 4 + `classCount` lines of one tree. False unless they make a tree that is safe to
    /// walk with `featureCount` features. Throws as `RandomForest::Read` does.
    bool Read(std::istream& stream, std::size_t classCount, std::size_t featureCount);

    /// Writes the class probabilities of the sample's leaf and returns its class. Both spans must
    /// be at least as long as the counts that the tree was read with.
    std::uint64_t Predict(std::span<const float> sample, std::span<float> probabilities) const;

    std::span<const DecisionTreeNode> GetNodes() const { return m_Nodes; }

    /// `classCount` for each node. Only those of leaves count.
    std::span<const float> GetProbabilities() const { return m_Probabilities; }

private:
    std::size_t FindLeaf(std::span<const float> sample) const;
    bool IsTree(std::size_t featureCount) const;
    bool SetLeaf(std::size_t node, std::span<const float> values);

    std::size_t m_ClassCount = 0;
    std::vector<DecisionTreeNode> m_Nodes;
    std::vector<float> m_Probabilities;
    std::vector<std::size_t> m_Classes;
};

/// A trained forest of decision trees. Once read, any number of threads may apply it.
///
/// Its text has comma-separated lines: "trees,T", "classes,C" and "features,F", and then for each
/// tree, with one cell a node, the left children (-1 at a leaf), the right children, the tested
/// features, the thresholds, and for each class its weight.
class RandomForest {
public:
    /// False for a text that is malformed or cut short, has no tree or fewer than two classes, an
    /// index out of range, a cycle or a leaf without weight. A cell that is not a number throws
    /// boost::bad_lexical_cast. Either way the forest stays as it was.
    bool Read(std::istream& stream);

    bool IsEmpty() const { return m_Roots.empty(); }
    std::uint64_t GetFeatureNumber() const { return m_FeatureNumber; }

    /// Replaces `probabilities` by each class's mean over the trees. A sample of the wrong length
    /// is reported to the assertion handler; one too short to evaluate gives zeros.
    void Apply(std::span<const float> i_Sample, std::vector<float>& probabilities) const;

private:
    /// A place to walk from without a branch. A leaf leads to itself.
    struct Junction {
        std::int32_t feature;
        float threshold;
        std::array<std::uint32_t, 2> next;
    };

    void Add(const DecisionTree& tree);
    void FindLeaves(std::span<const float> sample, std::span<std::uint32_t> places) const;

    std::vector<Junction> m_Junctions;   ///< Of all trees, one after the other.
    std::vector<std::uint32_t> m_Roots;  ///< Among the junctions.
    std::vector<float> m_Probabilities;  ///< `m_ClassCount` for each junction.
    std::size_t m_ClassCount = 0;
    std::uint64_t m_FeatureNumber = 0;
};

/// Replaces `cells` by the trimmed cells of the next line. A final comma adds no cell.
void ReadCsvLine(std::istream& stream, std::vector<std::string>& cells);

}  // namespace Blob
