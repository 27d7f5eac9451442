#pragma once

#include "TensylCore/Runtime/Logging.h"

namespace auralex {

struct LogOrigin {
    static constexpr std::string_view subsystem = "com.tensyl.auralex", category = "Auralex";
};
/// This engine's logger. It shares its level and callback with all loggers of the speech engine.
using Logging = tensyl::LoggingOf<LogOrigin>;

} // namespace auralex
