#pragma once

#include "TensylCore/Runtime/Logging.h"

namespace auralex {

struct LogOrigin {
    static constexpr std::string_view subsystem = "com.tensyl.auralex", category = "Auralex";
};
/// The logger of this library. It shares its level and callback with TensylCore's logger.
using Logging = tensyl::LoggingOf<LogOrigin>;

} // namespace auralex
