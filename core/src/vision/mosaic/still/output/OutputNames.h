#pragma once

#include <map>
#include <string>

#include "core/src/vision/mosaic/still/stage/StageContext.h"

namespace quarnel::vision::sim {

/// Keeps images of one name, from different folders, from overwriting each other's output.
class OutputNames {
public:
    /// False, with a log line, if an earlier image has taken `name`.
    bool claim(const std::string& name, const std::string& imagePath, const StageLog& log) {
        const auto [owner, isNew] = _owners.emplace(name, imagePath);
        if (!isNew) {
            log.error("Not writing " + name + " for " + imagePath + " : the name is taken by " +
                      owner->second);
        }
        return isNew;
    }

private:
    std::map<std::string, std::string> _owners;
};

}  // namespace quarnel::vision::sim
