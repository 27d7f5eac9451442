#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

/// What the icon in the system tray can show. Its styles are those of LavenaSettings.
namespace lavena::MenuBarIcon {

enum class Badge { none, busy, recording }; ///< busy: a recording starts or ends

/// How the icon shows a recording.
enum class Indicator {
    tint, ///< the icon in red
    triangle,
    dot,
    shape, ///< another shape; for styles that have one
};
inline constexpr std::array allIndicators{Indicator::tint, Indicator::triangle, Indicator::dot,
                                          Indicator::shape};

/// The indicator's name as written above, as the settings hold it.
std::string_view rawValue(Indicator indicator);
std::optional<Indicator> indicatorWithRawValue(std::string_view text);
/// Returns the indicators offered for a style, in order.
std::vector<Indicator> choices(std::string_view style);

} // namespace lavena::MenuBarIcon
