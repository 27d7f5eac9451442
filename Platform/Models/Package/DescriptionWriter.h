#pragma once

#include "Platform/Models/Package/Message.h"

#include <string>

namespace platform::network {

/// Converts the description of a package to the text of "metadata.json". The message is untrusted.
std::string writeDescription(const Message& description);

} // namespace platform::network
