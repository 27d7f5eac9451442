#pragma once

#include "Platform/Net/Http.h"

namespace tensyl {

/// Whether the hub client should do without the network. The variable CI_DISABLE_NETWORK_MONITOR, set to
/// exactly "1", says no whatever the state of the network.
bool shouldUseOfflineMode(bool isConnected = platform::networkIsReachable());

} // namespace tensyl
