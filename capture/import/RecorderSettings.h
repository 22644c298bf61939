#pragma once

#include <memory>
#include <string>

#include "capture/project/PropertyManager.h"
#include "capture/vesk/properties/Properties.h"

namespace Fenra {

/// Sets a project property from a recorder's property, read as bool, int or double. A failure
/// leaves the project as it was and is logged at debug level.
template <class T>
bool CopyVeskProperty(const TVeskPropertyMap& recorded, std::shared_ptr<VPropertyManager> project,
                      const std::string& recorderName, const std::string& projectName);

template <class T>
bool CopyVeskProperty(const VVeskProperties& recorded, std::shared_ptr<VPropertyManager> project,
                      const std::string& recorderName, const std::string& projectName) {
    return CopyVeskProperty<T>(recorded.GetValues(), std::move(project), recorderName, projectName);
}

}  // namespace Fenra
