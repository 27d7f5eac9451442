#include "Platform/Json/Json.h"

#include <cmath>

namespace platform {

namespace {

/// The location of a value in the JSON text. The path, such as "models[2].name", is only put together when
/// it's needed.
struct Location {
    const std::string& parentPath; ///< location of the enclosing object, such as "models[2]"
    std::string_view key;
    std::optional<std::size_t> index = std::nullopt;

    std::string path() const {
        std::string result = parentPath;
        if (!result.empty() && !key.empty()) result += '.';
        result += key;
        if (index) result += "[" + std::to_string(*index) + "]";
        return result;
    }
};

[[noreturn]] void fail(JsonError::Case kind, const Location& location, std::string_view what) {
    std::string path = location.path();
    std::string message = path.empty() ? "The value" : path;
    message += " ";
    message += what;
    throw JsonError(kind, std::move(path), message);
}

void read(const Json& json, const Location& location, bool& value) {
    if (!json.boolean()) fail(JsonError::Case::wrongType, location, "is not a Boolean");
    value = *json.boolean();
}

void read(const Json& json, const Location& location, std::int64_t& value) {
    const auto whole = json.wholeNumber();
    if (!whole) fail(JsonError::Case::wrongType, location, "is not an integer");
    value = *whole;
}

void read(const Json& json, const Location& location, int& value) {
    const auto whole = json.wholeNumber();
    if (!whole || !std::in_range<int>(*whole))
        fail(JsonError::Case::wrongType, location, "is not a 32-bit integer");
    value = static_cast<int>(*whole);
}

void read(const Json& json, const Location& location, double& value) {
    const auto number = json.number();
    if (!number) fail(JsonError::Case::wrongType, location, "is not a number");
    value = *number;
}

void read(const Json& json, const Location& location, float& value) {
    const auto number = json.number();
    if (!number || !std::isfinite(static_cast<float>(*number)))
        fail(JsonError::Case::wrongType, location, "is not a 32-bit floating-point number");
    value = static_cast<float>(*number);
}

void read(const Json& json, const Location& location, std::string& value) {
    if (!json.string()) fail(JsonError::Case::wrongType, location, "is not a string");
    value = *json.string();
}

void read(const Json& json, const Location&, Json& value) { value = json; }

const Json::Array& arrayAt(const Json& json, const Location& location) {
    if (!json.array()) fail(JsonError::Case::wrongType, location, "is not an array");
    return *json.array();
}

template<class T>
T valueOf(const Json& json, const Location& location) {
    if (!std::same_as<T, Json> && json.isNull()) fail(JsonError::Case::nullValue, location, "is null");
    T value;
    read(json, location, value);
    return value;
}

template<class T>
void read(const Json& json, const Location& location, std::vector<T>& values) {
    const Json::Array& elements = arrayAt(json, location);
    values.reserve(elements.size());
    for (const Json& element : elements)
        values.push_back(valueOf<T>(element, {location.parentPath, location.key, values.size()}));
}

const Json& memberAt(const Json& object, const Location& location) {
    const Json* member = object.find(location.key);
    if (!member) fail(JsonError::Case::missingKey, location, "is missing");
    if (member->isNull()) fail(JsonError::Case::nullValue, location, "is null");
    return *member;
}

} // namespace

JsonRecord::JsonRecord(const Json& object, std::string path) : object_(&object), path_(std::move(path)) {
    if (!object.object()) fail(JsonError::Case::wrongType, {path_, ""}, "is not an object");
}

bool JsonRecord::has(std::string_view key) const { return object_->find(key) != nullptr; }

template<class T>
T JsonRecord::required(std::string_view key) const {
    const Location location{path_, key};
    return valueOf<T>(memberAt(*object_, location), location);
}

template<class T>
std::optional<T> JsonRecord::optional(std::string_view key) const {
    const Json* member = object_->find(key);
    if (!member || member->isNull()) return std::nullopt;
    return valueOf<T>(*member, {path_, key});
}

JsonRecord JsonRecord::record(std::string_view key) const {
    const Location location{path_, key};
    return JsonRecord(memberAt(*object_, location), location.path());
}

std::vector<JsonRecord> JsonRecord::records(std::string_view key) const {
    const Location location{path_, key};
    std::vector<JsonRecord> result;
    for (const Json& element : arrayAt(memberAt(*object_, location), location))
        result.emplace_back(element, Location{path_, key, result.size()}.path());
    return result;
}

#define LAVENA_JSON_TYPE(T)                                                                                  \
    template T JsonRecord::required<T>(std::string_view) const;                                              \
    template std::optional<T> JsonRecord::optional<T>(std::string_view) const;                               \
    template std::vector<T> JsonRecord::required<std::vector<T>>(std::string_view) const;                    \
    template std::optional<std::vector<T>> JsonRecord::optional<std::vector<T>>(std::string_view) const;
LAVENA_JSON_TYPE(bool)
LAVENA_JSON_TYPE(int)
LAVENA_JSON_TYPE(std::int64_t)
LAVENA_JSON_TYPE(double)
LAVENA_JSON_TYPE(float)
LAVENA_JSON_TYPE(std::string)
LAVENA_JSON_TYPE(Json)
#undef LAVENA_JSON_TYPE

} // namespace platform
