#include "Platform/Models/Package/DescriptionWriter.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/MLModelDescription.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <string_view>
#include <vector>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

// Returns the name of an element type in metadata.json.
std::string_view elementName(std::int64_t type) {
    switch (static_cast<MLMultiArrayDataType>(type)) {
    case MLMultiArrayDataType::float16:
        return "Float16";
    case MLMultiArrayDataType::float32:
        return "Float32";
    case MLMultiArrayDataType::float64:
        return "Float64";
    case MLMultiArrayDataType::int8:
        return "Int8";
    case MLMultiArrayDataType::int32:
        return "Int32";
    }
    refusePackage(fmt::format("arrays of type {} are unknown", type), Reason::unsupported);
}

// In metadata.json, shapes and flags are strings.

std::string flag(bool isSet) { return isSet ? "1" : "0"; }

/// Adds the shapes that an array may have: the default (field 1) and perhaps a list of shapes (field 21) or a
/// range for each dimension (field 31).
void addShapes(Json& schema, const Message& array) {
    schema.set("shape", Json(array.numbers(1)).write());
    const bool isEnumerated = array.has(21);
    schema.set("hasShapeFlexibility", flag(isEnumerated || array.has(31)));
    Json::Array shapes;
    if (isEnumerated) {
        for (const Message& shape : array.message(21).messages(1)) shapes.emplace_back(shape.numbers(1));
        schema.set("enumeratedShapes", Json(std::move(shapes)).write());
    } else if (array.has(31)) {
        for (const Message& range : array.message(31).messages(1))
            shapes.push_back(Json::array({range.number(1), std::max<std::int64_t>(range.number(2), -1)}));
        schema.set("shapeRange", Json(std::move(shapes)).write());
    }
}

/// Returns the value that an optional input has if it is omitted. It is an integer (field 41), or a number in
/// single (51) or double precision (61).
double defaultValue(const Message& array) {
    if (array.has(41)) return static_cast<double>(array.number(41));
    if (const auto single = array.floats(51); !single.empty()) return single.back();
    const auto wide = array.doubles(61);
    return wide.empty() ? 0 : wide.back();
}

/// Describes an input, output or state. Its type (field 3) holds either an array (field 5) or a state (field
/// 8).
Json featureSchema(const Message& feature) {
    const Message type = feature.message(3);
    const bool isState = type.has(8);
    const Message array = isState ? type.message(8).message(1) : type.message(5);
    const std::string name(feature.text(1));
    if (!isState && !type.has(5))
        refusePackage("\"" + name + "\" is no array, and other values are not supported",
                      Reason::unsupported);
    Json schema = Json::object({{"name", name},
                                {"type", isState ? "State" : "MultiArray"},
                                {"dataType", elementName(array.number(2))},
                                {"isOptional", flag(type.number(1000) != 0)},
                                {"shortDescription", feature.text(2)}});
    addShapes(schema, array);
    if (const double value = defaultValue(array); value != 0)
        schema.set("defaultValue", fmt::format("{}", value));
    return schema;
}

Json schemas(const std::vector<Message>& features) {
    Json::Array all;
    for (const Message& feature : features) all.push_back(featureSchema(feature));
    return all;
}

} // namespace

std::string writeDescription(const Message& description) {
    const Message metadata = description.message(100);
    std::map<std::string_view, std::string_view> own; // if a key is repeated, the last one counts
    for (const Message& entry : metadata.messages(100)) own[entry.text(1)] = entry.text(2);
    Json::Object userDefined;
    for (const auto& [key, value] : own) userDefined.emplace_back(key, value);

    Json whole = Json::object({{"shortDescription", metadata.text(1)},
                               {"version", metadata.text(2)},
                               {"author", metadata.text(3)},
                               {"license", metadata.text(4)},
                               {"userDefinedMetadata", std::move(userDefined)}});
    // Field 20 lists the functions. If it is absent, there is only one, and its inputs and outputs are fields
    // of the description itself.
    const auto functions = description.messages(20);
    if (functions.empty()) {
        whole.set("inputSchema", schemas(description.messages(1)));
        whole.set("outputSchema", schemas(description.messages(10)));
        whole.set("stateSchema", schemas(description.messages(13)));
    } else {
        Json::Array all;
        for (const Message& function : functions)
            all.push_back(Json::object({{"name", function.text(1)},
                                        {"inputSchema", schemas(function.messages(2))},
                                        {"outputSchema", schemas(function.messages(3))},
                                        {"stateSchema", schemas(function.messages(6))}}));
        whole.set("functions", std::move(all));
        whole.set("defaultFunctionName", description.text(21));
    }
    return Json::array({std::move(whole)}).write({.pretty = true});
}

} // namespace platform::network
