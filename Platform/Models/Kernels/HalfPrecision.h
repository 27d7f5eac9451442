#pragma once

namespace platform::network {

/// The operation that turns fractions into `Kind::half`, which only `halveRepeated` makes.
inline constexpr const char* halfPrecision = "_half_precision";

} // namespace platform::network
