#pragma once

namespace platform::network {

/// The name of the operation that converts the argument "x" to `Kind::half`. Models don't contain it: only
/// `storeReusableResultsInHalfPrecision` creates it.
inline constexpr const char* halfPrecisionCast = "_half_precision";

} // namespace platform::network
