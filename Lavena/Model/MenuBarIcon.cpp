#include "Lavena/Model/MenuBarIcon.h"

#include "LavenaCore/Settings/LavenaSettings.h"

namespace lavena::MenuBarIcon {

std::string_view rawValue(Indicator indicator) {
    switch (indicator) {
    case Indicator::tint:
        return "tint";
    case Indicator::triangle:
        return "triangle";
    case Indicator::dot:
        return "dot";
    case Indicator::shape:
        return "shape";
    }
    return "";
}

std::optional<Indicator> indicatorWithRawValue(std::string_view text) {
    for (const Indicator indicator : allIndicators)
        if (rawValue(indicator) == text) return indicator;
    return std::nullopt;
}

std::vector<Indicator> choices(std::string_view style) {
    std::vector<Indicator> result;
    const bool changesShape = LavenaSettings::shapeIcons().contains(style); // during a recording
    for (const auto& name : changesShape ? LavenaSettings::shapeIndicators() : LavenaSettings::indicators())
        if (const auto indicator = indicatorWithRawValue(name)) result.push_back(*indicator);
    return result;
}

} // namespace lavena::MenuBarIcon
