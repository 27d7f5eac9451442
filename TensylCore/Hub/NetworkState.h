#pragma once

#include "Platform/Net/Http.h"

namespace tensyl {

/// Returns whether the hub client should work offline, which is the case without a network. Always returns
/// false if the environment variable CI_DISABLE_NETWORK_MONITOR is "1".
bool shouldUseOfflineMode(bool isConnected = platform::isNetworkReachable());

} // namespace tensyl
