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

// The numbers of the fields in each kind of message.
using Field = std::uint32_t;
constexpr Field descriptionInputs = 1, descriptionOutputs = 10, descriptionStates = 13;
constexpr Field descriptionFunctions = 20, descriptionDefaultFunction = 21, descriptionMetadata = 100;
constexpr Field metadataShortDescription = 1, metadataVersion = 2, metadataAuthor = 3, metadataLicense = 4,
                metadataUserDefined = 100, entryKey = 1, entryValue = 2;
constexpr Field functionName = 1, functionInputs = 2, functionOutputs = 3, functionStates = 6;
constexpr Field featureName = 1, featureShortDescription = 2, featureType = 3;
constexpr Field typeArray = 5, typeState = 8, typeIsOptional = 1000, stateArray = 1;
constexpr Field arrayShape = 1, arrayElementType = 2, arrayEnumeratedShapes = 21, arraySizeRanges = 31;
constexpr Field arrayIntegerDefault = 41, arrayFloatDefault = 51, arrayDoubleDefault = 61;
constexpr Field rangeLowerBound = 1, rangeUpperBound = 2;
constexpr Field listItems = 1; // of a message that is just a list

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
    refusePackage(fmt::format("the array type {} is unknown", type), Reason::unsupported);
}

// In metadata.json, shapes and flags are strings.

std::string flag(bool isSet) { return isSet ? "1" : "0"; }

/// Adds the shapes that an array may have: the default, and perhaps a list or a range for each dimension.
void addShapes(Json& schema, const Message& array) {
    schema.set("shape", Json(array.numbers(arrayShape)).write());
    const bool isEnumerated = array.has(arrayEnumeratedShapes);
    schema.set("hasShapeFlexibility", flag(isEnumerated || array.has(arraySizeRanges)));
    if (isEnumerated) {
        Json::Array shapes;
        for (const Message& shape : array.message(arrayEnumeratedShapes).messages(listItems))
            shapes.emplace_back(shape.numbers(listItems));
        schema.set("enumeratedShapes", Json(std::move(shapes)).write());
    } else if (array.has(arraySizeRanges)) {
        Json::Array ranges;
        constexpr std::int64_t anySize = -1; // other negative upper bounds mean the same
        for (const Message& range : array.message(arraySizeRanges).messages(listItems))
            ranges.push_back(Json::array(
                {range.number(rangeLowerBound), std::max(range.number(rangeUpperBound), anySize)}));
        schema.set("shapeRange", Json(std::move(ranges)).write());
    }
}

/// Returns the value that an optional input has if it is omitted. If a field occurs several times, the last
/// one counts.
double defaultValue(const Message& array) {
    if (array.has(arrayIntegerDefault)) return static_cast<double>(array.number(arrayIntegerDefault));
    if (const auto floats = array.floats(arrayFloatDefault); !floats.empty()) return floats.back();
    const auto doubles = array.doubles(arrayDoubleDefault);
    return doubles.empty() ? 0 : doubles.back();
}

/// Describes an input, output or state.
Json featureSchema(const Message& feature) {
    const Message type = feature.message(featureType);
    const bool isState = type.has(typeState);
    const Message array = isState ? type.message(typeState).message(stateArray) : type.message(typeArray);
    const std::string name(feature.text(featureName));
    if (!isState && !type.has(typeArray))
        refusePackage("\"" + name + "\" is not an array, and other values are not supported",
                      Reason::unsupported);
    Json schema = Json::object({{"name", name},
                                {"type", isState ? "State" : "MultiArray"},
                                {"dataType", elementName(array.number(arrayElementType))},
                                {"isOptional", flag(type.number(typeIsOptional) != 0)},
                                {"shortDescription", feature.text(featureShortDescription)}});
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
    const Message metadata = description.message(descriptionMetadata);
    std::map<std::string_view, std::string_view> entries; // if a key is repeated, the last one counts
    for (const Message& entry : metadata.messages(metadataUserDefined))
        entries[entry.text(entryKey)] = entry.text(entryValue);
    Json::Object userDefined;
    for (const auto& [key, value] : entries) userDefined.emplace_back(key, value);

    Json whole = Json::object({{"shortDescription", metadata.text(metadataShortDescription)},
                               {"version", metadata.text(metadataVersion)},
                               {"author", metadata.text(metadataAuthor)},
                               {"license", metadata.text(metadataLicense)},
                               {"userDefinedMetadata", std::move(userDefined)}});
    // If no functions are listed, there is only one, whose inputs and outputs are in the description itself.
    const std::vector<Message> functions = description.messages(descriptionFunctions);
    if (functions.empty()) {
        whole.set("inputSchema", schemas(description.messages(descriptionInputs)));
        whole.set("outputSchema", schemas(description.messages(descriptionOutputs)));
        whole.set("stateSchema", schemas(description.messages(descriptionStates)));
    } else {
        Json::Array all;
        for (const Message& function : functions)
            all.push_back(Json::object({{"name", function.text(functionName)},
                                        {"inputSchema", schemas(function.messages(functionInputs))},
                                        {"outputSchema", schemas(function.messages(functionOutputs))},
                                        {"stateSchema", schemas(function.messages(functionStates))}}));
        whole.set("functions", std::move(all));
        whole.set("defaultFunctionName", description.text(descriptionDefaultFunction));
    }
    return Json::array({std::move(whole)}).write({.pretty = true});
}

} // namespace platform::network
