#include "Platform/Json/Json.h"

#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <cmath>

namespace platform {

// Goes by way of the shortest text: a plain conversion would turn 0.1f into 0.10000000149011612.
Json::Json(float value)
    : value_(std::isfinite(value) ? *numbers::parseDecimal(numbers::toText(value)) : double{value}) {}

std::optional<double> Json::number() const {
    if (auto* value = integer()) return static_cast<double>(*value);
    if (auto* value = fraction()) return *value;
    return std::nullopt;
}

std::optional<std::int64_t> Json::wholeNumber() const {
    if (auto* value = integer()) return *value;
    if (auto* value = fraction()) return numbers::equalInteger(*value);
    return std::nullopt;
}

const Json* Json::find(std::string_view key) const {
    if (auto* members = object())
        for (const auto& [name, value] : *members)
            if (name == key) return &value;
    return nullptr;
}

void Json::set(std::string key, Json value) {
    if (isNull()) value_ = Object();
    if (auto* member = const_cast<Json*>(find(key)))
        *member = std::move(value);
    else
        std::get<Object>(value_).emplace_back(std::move(key), std::move(value));
}

bool Json::operator==(const Json& other) const {
    const Object *members = object(), *others = other.object();
    if (!members || !others) return value_ == other.value_;
    if (members->size() != others->size()) return false;
    for (std::size_t i = 0; i < members->size(); ++i) {
        const auto& [key, value] = (*members)[i];
        // The keys are usually in the same order, so look at the same place first.
        const Json* counterpart = (*others)[i].first == key ? &(*others)[i].second : other.find(key);
        if (!counterpart || value != *counterpart) return false;
    }
    return true;
}

} // namespace platform
