/*
 * Takes the last part of each path as a name and numbers only the repeats, in the order of the
 * paths.
 */
#include "core/src/vision/mosaic/still/output/OutputNames.h"

#include <filesystem>
#include <set>

namespace quarnel::vision::sim {

std::vector<std::string> nameOutputs(std::span<const std::string> paths) {
    std::vector<std::string> names;
    for (const std::filesystem::path path : paths) names.push_back(path.filename());
    // Holds later names too, so no number lands on one: a.jpg, a.jpg, a_2.jpg gives a.jpg,
    // a_3.jpg, a_2.jpg.
    std::set<std::string> taken(names.begin(), names.end()), seen;
    for (std::string& name : names) {
        if (seen.insert(name).second) continue;
        const std::filesystem::path path = name;
        for (int number = 2; !taken.insert(name).second; ++number) {
            name = path.stem().string() + '_' + std::to_string(number) + path.extension().string();
        }
    }
    return names;
}

}  // namespace quarnel::vision::sim
