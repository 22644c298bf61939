#pragma once

#include <memory>

namespace Fenra {

class VPropertyManager;

/// Defines every group and property that the product and its user interface know, with their
/// defaults. Fires no notification.
void RegisterApplicationProperties(const std::shared_ptr<VPropertyManager>& manager);

}  // namespace Fenra
