#pragma once

#include <string>

#include "core/src/strell/server/state/Tables.h"

namespace quarnel::strell {

/// Keeps the servers of other processes away from a folder of archives, which each would take for
/// its own: one could remove what another records. Null where such a server runs already.
Claim claimFolder(const std::string& folder);

}  // namespace quarnel::strell
