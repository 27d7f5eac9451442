#pragma once

#include "Platform/Models/Package/Message.h"

#include <string>

namespace platform::network {

/// Writes the description of a package as "metadata.json" holds it. The message is untrusted.
std::string writeDescription(const Message& description);

} // namespace platform::network
