#pragma once

namespace platform::network {

/// The operation that converts to `Kind::half`. Only `halveRepeated` creates it.
inline constexpr const char* halfPrecision = "_half_precision";

} // namespace platform::network
