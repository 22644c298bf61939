#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <utility>
#include <vector>

#include "core/src/base/files/File.h"
#include "core/src/vision/mosaic/still/input/ImageMetadata.h"
#include "core/src/vision/mosaic/still/stage/Cluster.h"
#include "libs/imagecore/features/tic_keypoint.h"
#include "libs/imagecore/ops/tic_tone.h"
#include "quarnel/base/MD5Generator.h"

namespace quarnel::vision::sim {

/// The index of a feature in the first image of a pair, and in the second.
using Match = std::pair<int, int>;

/// The entries that feature detection leaves for one image.
struct ImageKeys {
    MD5Generator::Hash featureSet;
    MD5Generator::Hash thumbnail;
    MD5Generator::Hash histograms;
};

/// A folder of intermediate results, each in a file named by the digest of a text that spells out
/// all that the result depends on. Any number of threads may load and save at once.
///
/// An entry appears whole or not at all. A load is false, and leaves its outputs alone, when the
/// entry is missing or malformed; whether its counts and indices suit the job is for the caller to
/// check. A save that fails leaves no entry; those that nothing could replace say so.
class MosaicCache {
public:
    using Hash = MD5Generator::Hash;

    /// Saves the match counts.
    ~MosaicCache();

    /// Creates the folder if need be. Any path but an empty one is kept, even if that fails.
    bool setFolder(const std::string& path);
    /// Ends with a separator, once set.
    std::string getFolder() const;
    /// Deletes all that the folder holds. The match counts in memory stay.
    bool clear();

    static Hash hashKey(const std::string& text);
    /// For an entry made from a file, whose size and time are part of the key.
    static Hash hashImageKey(const std::string& text, const std::optional<files::Version>& file);
    /// A text that stands for the mask in a key; empty for an empty mask.
    static std::string describeMask(const tic_grey_image& mask);

    /// Says nothing of the entry's soundness.
    bool exists(const Hash& key) const;

    bool loadImageMetadata(const Hash& key, ImageMetadata& record) const;
    void saveImageMetadata(const Hash& key, const ImageMetadata& record);

    bool loadFeatureSet(const Hash& key, std::vector<tic_feature>& features) const;
    bool saveFeatureSet(const Hash& key, const std::vector<tic_feature>& features);

    bool loadThumbnail(const Hash& key, tic_grey_image& thumbnail) const;
    bool saveThumbnail(const Hash& key, const tic_grey_image& thumbnail);
    bool getThumbnailPath(const Hash& key, std::string& path) const;

    /// Three of 256 bins.
    bool loadHistograms(const Hash& key, std::vector<tic_histogram>& histograms) const;
    bool saveHistograms(const Hash& key, const std::vector<tic_histogram>& histograms);

    bool loadMatches(const Hash& key, std::vector<Match>& matches, double& score) const;
    void saveMatches(const Hash& key, const std::vector<Match>& matches, double score);

    // Of the radial coefficients there is one for each image. If all are equal, one is stored.

    /// Six significant digits are kept.
    bool loadClusterHomographies(const Hash& key, std::vector<tnl_matrix_3x3>& homographies,
                                 std::vector<double>& radialCoefficients) const;
    void saveClusterHomographies(const Hash& key, const std::vector<tnl_matrix_3x3>& homographies,
                                 const std::vector<double>& radialCoefficients);

    /// Eleven decimals are kept.
    bool loadGeometry(const Hash& key, ClusterGeometry& geometry) const;
    void saveGeometry(const Hash& key, const ClusterGeometry& geometry);

    /// What a stage had to say of the result under `key`, which has an entry of its own.
    bool loadWarnings(const Hash& key, std::vector<std::string>& warnings) const;
    void saveWarnings(const Hash& key, const std::vector<std::string>& warnings);

    // Match counts live in one table in memory, which is loaded when it is first needed.

    bool findMatchCount(const Hash& key, int& count);
    void setMatchCount(const Hash& key, int count);
    /// Does nothing, and is false, unless the table is empty.
    bool loadMatchCounts();
    void saveMatchCounts();

private:
    using FileOperation = std::function<bool(const std::string& path)>;

    /// Not for a thread that holds it already.
    std::shared_lock<std::shared_mutex> holdFolder() const;
    bool load(const std::string& name, const FileOperation& read) const;
    bool save(const std::string& name, const FileOperation& write);
    std::string loadText(const std::string& name) const;
    bool saveText(const std::string& name, const std::string& text);

    /// Shared by loads and saves; held alone to change or clear the folder.
    mutable std::shared_mutex _folderMutex;
    /// Taken first, so that a stream of loads cannot keep the folder from being changed.
    mutable std::mutex _turnMutex;
    std::string _folder;
    std::mutex _countsMutex;  ///< Taken before the others.
    std::map<Hash, std::int32_t> _matchCounts;
};

}  // namespace quarnel::vision::sim
