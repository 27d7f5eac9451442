#include "TensylCore/Hub/NetworkState.h"

#include "Platform/System/Environment.h"

namespace tensyl {

bool shouldUseOfflineMode(bool isConnected) {
    return !isConnected && platform::environment::get("CI_DISABLE_NETWORK_MONITOR") != "1";
}

} // namespace tensyl
