#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

/// What Lavena's icon in the system tray can show ("menu bar" is another word for the tray). The icon's usual
/// shape is called its style. The names of the styles, such as "bubble", are in LavenaSettings.
namespace lavena::MenuBarIcon {

/// What the icon says about recordings. `busy` means that one is starting or still being transcribed.
enum class Badge { none, busy, recording };

/// How the icon shows that a recording is running.
enum class Indicator {
    tint,     ///< the icon in red
    triangle, ///< a triangle in the icon's corner
    dot,      ///< a red dot in the icon's corner
    shape,    ///< another shape; for styles that have one
};
inline constexpr std::array allIndicators{Indicator::tint, Indicator::triangle, Indicator::dot,
                                          Indicator::shape};

/// Returns the name under which the settings store the indicator: "tint", "triangle", "dot" or "shape".
std::string_view rawValue(Indicator indicator);
std::optional<Indicator> indicatorWithRawValue(std::string_view text);
/// Returns the indicators that the user can choose for an icon of this style, in the order of the setup page.
std::vector<Indicator> choices(std::string_view style);

} // namespace lavena::MenuBarIcon
