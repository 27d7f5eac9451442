#pragma once

#include "Platform/Net/Http.h"

namespace tensyl {

/// Returns whether the hub client should work offline. The variable CI_DISABLE_NETWORK_MONITOR, set to
/// exactly "1", prevents that.
bool shouldUseOfflineMode(bool isConnected = platform::isNetworkReachable());

} // namespace tensyl
