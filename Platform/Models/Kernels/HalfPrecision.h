#pragma once

namespace platform::network {

/// The operation that converts to `Kind::half`. Only `storeReusedInHalfPrecision` creates it.
inline constexpr const char* halfPrecisionCast = "_half_precision";

} // namespace platform::network
