#include "LavenaCore/Json/JSONValue.h"

#include "Platform/Json/Json.h"
#include "Platform/Text/Numbers.h"

#include <cmath>

namespace lavena {

namespace {

/// Whole numbers below this are written without a fraction or an exponent.
constexpr double wholeNumberLimit = 1e15;

JSONValue fromJson(platform::Json&& json) {
    if (json.isNull()) return nullptr;
    if (auto* boolean = json.boolean()) return *boolean;
    if (auto number = json.number()) return *number;
    if (auto* string = json.string()) return *string;
    if (auto* array = json.array()) {
        JSONValue::Array values;
        values.reserve(array->size());
        for (platform::Json& element : *array) values.push_back(fromJson(std::move(element)));
        return values;
    }
    JSONValue::Object members;
    for (auto& [key, value] : *json.object())
        members.insert_or_assign(std::move(key), fromJson(std::move(value)));
    return members;
}

platform::Json toJson(const JSONValue& value) {
    if (auto boolean = value.boolValue()) return *boolean;
    if (auto number = value.doubleValue()) {
        if (std::abs(*number) < wholeNumberLimit && *number == std::trunc(*number))
            return static_cast<std::int64_t>(*number);
        return *number;
    }
    if (auto* string = value.stringValue()) return *string;
    if (auto* array = value.arrayValue()) {
        platform::Json::Array elements;
        elements.reserve(array->size());
        for (const JSONValue& element : *array) elements.push_back(toJson(element));
        return elements;
    }
    if (auto* object = value.objectValue()) {
        platform::Json::Object members;
        members.reserve(object->size());
        for (const auto& [key, member] : *object) members.emplace_back(key, toJson(member));
        return members;
    }
    return nullptr;
}

template<class T>
std::optional<T> toOptional(const T* value) {
    return value ? std::optional(*value) : std::nullopt;
}

} // namespace

JSONValue JSONValue::object(std::initializer_list<std::pair<std::string, JSONValue>> members) {
    Object object;
    for (const auto& [key, value] : members) object.insert_or_assign(key, value);
    return object;
}

std::optional<bool> JSONValue::boolValue() const { return toOptional(std::get_if<bool>(&value_)); }
std::optional<double> JSONValue::doubleValue() const { return toOptional(std::get_if<double>(&value_)); }

std::optional<std::int64_t> JSONValue::intValue() const {
    const auto number = doubleValue();
    return number ? platform::numbers::truncated(*number) : std::nullopt;
}

const JSONValue* JSONValue::find(std::string_view key) const {
    const Object* object = objectValue();
    if (!object) return nullptr;
    const auto member = object->find(key);
    return member != object->end() ? &member->second : nullptr;
}

const std::string* JSONValue::findText(std::string_view key) const {
    const JSONValue* member = find(key);
    return member ? member->stringValue() : nullptr;
}

JSONValue JSONValue::parse(std::string_view text) {
    return fromJson(platform::Json::parse(text, platform::Json::RepeatedKeys::allowed));
}

JSONValue JSONValue::parseOrNull(std::string_view text) {
    try {
        return parse(text);
    } catch (const platform::JsonError&) {
        return nullptr;
    }
}

std::string JSONValue::serializedString() const {
    try {
        return toJson(*this).write();
    } catch (const platform::JsonError&) {
        return "null"; // infinity or NaN, which JSON doesn't have
    }
}

} // namespace lavena
