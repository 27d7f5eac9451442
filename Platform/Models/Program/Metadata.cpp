#include "Platform/Models/Program/Metadata.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <optional>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;
using Features = std::map<std::string, MLFeatureDescription>;

[[noreturn]] void fail(const std::string& why, Reason reason = Reason::damaged) {
    throw MLModelError(reason, "metadata.json: " + why + ".");
}

/// In metadata.json, shapes and flags are strings that contain JSON, such as "[1, 80]" or "0". Returns what
/// such a string contains. Returns an empty string and any other value unchanged.
Json parsedIfString(const Json* value) {
    if (!value) return {};
    return value->string() && !value->string()->empty() ? Json::parse(*value->string()) : *value;
}

Shape shapeFrom(const Json& json) {
    Shape shape;
    if (json.isNull() || json.string()) return shape; // no shape is given, or an empty string
    if (!json.array()) fail("a shape is not an array");
    constexpr std::int64_t anySize = -1;
    for (const Json& size : *json.array()) {
        if (!size.integer() || *size.integer() < anySize) fail("a shape contains an invalid size");
        shape.push_back(*size.integer());
    }
    return shape;
}

std::vector<Shape> shapesFrom(const Json& json) {
    std::vector<Shape> shapes;
    if (const auto* list = json.array())
        for (const Json& shape : *list) shapes.push_back(shapeFrom(shape));
    return shapes;
}

MLMultiArrayDataType dataTypeFrom(const std::string& name) {
    static const std::map<std::string_view, MLMultiArrayDataType> types{
        {"Float16", MLMultiArrayDataType::float16}, {"Float32", MLMultiArrayDataType::float32},
        {"Float", MLMultiArrayDataType::float32},   {"Float64", MLMultiArrayDataType::float64},
        {"Double", MLMultiArrayDataType::float64},  {"Int32", MLMultiArrayDataType::int32},
        {"Int8", MLMultiArrayDataType::int8}};
    const auto found = types.find(name);
    if (found == types.end()) fail("the element type \"" + name + "\" is unknown", Reason::unsupported);
    return found->second;
}

MLFeatureDescription featureFrom(const JsonRecord& record, const Json& json) {
    MLFeatureDescription feature;
    const Json optional = parsedIfString(json.find("isOptional"));
    feature.isOptional = optional == Json(1) || optional == Json(true);
    feature.defaultValue = parsedIfString(json.find("defaultValue")).number().value_or(0);
    const auto type = record.valueOr<std::string>("type", "MultiArray");
    if (type == "String")
        feature.type = MLFeatureType::string;
    else if (type == "Int64")
        feature.type = MLFeatureType::int64;
    else if (type != "MultiArray" && type != "State")
        fail("unsupported values of type \"" + type + "\"", Reason::unsupported);
    if (feature.type != MLFeatureType::multiArray) return feature;

    MLMultiArrayConstraint constraint;
    constraint.shape = shapeFrom(parsedIfString(json.find("shape")));
    constraint.dataType = dataTypeFrom(record.required<std::string>("dataType"));
    constraint.enumeratedShapes = shapesFrom(parsedIfString(json.find("enumeratedShapes")));
    // The range of a dimension is a list of two sizes, so it is read like a shape.
    for (const Shape& range : shapesFrom(parsedIfString(json.find("shapeRange")))) {
        if (range.size() != 2) fail("a range must have two bounds");
        constraint.sizeRanges.push_back({range[0], range[1]});
    }
    feature.multiArrayConstraint = std::move(constraint);
    return feature;
}

Features featuresFrom(const Json& owner, std::string_view schema) {
    Features features;
    const Json* list = owner.find(schema);
    if (!list || list->isNull()) return features;
    if (!list->array()) fail(std::string(schema) + " is not an array");
    for (const Json& json : *list->array()) {
        const JsonRecord record(json, std::string(schema));
        features[record.required<std::string>("name")] = featureFrom(record, json);
    }
    return features;
}

MLMultiArrayDataType dataTypeFor(ElementType type) {
    switch (type) {
    case ElementType::fp16:
        return MLMultiArrayDataType::float16;
    case ElementType::bf16:
    case ElementType::fp32:
        return MLMultiArrayDataType::float32;
    case ElementType::fp64:
        return MLMultiArrayDataType::float64;
    case ElementType::int8:
        return MLMultiArrayDataType::int8;
    default:
        return MLMultiArrayDataType::int32;
    }
}

bool hasKnownSizes(const Shape& shape) { return std::ranges::count(shape, ValueType::unknown) == 0; }

/// Describes an input, output or state that metadata.json doesn't mention.
MLFeatureDescription describe(const ValueType& type) {
    MLFeatureDescription feature;
    feature.multiArrayConstraint.emplace();
    feature.multiArrayConstraint->dataType = dataTypeFor(type.element);
    if (hasKnownSizes(type.shape)) feature.multiArrayConstraint->shape = type.shape;
    return feature;
}

/// Whether a value of this type can have the default shape and all enumerated ones. If there are size ranges,
/// there must be one for each dimension.
bool fits(const MLMultiArrayConstraint& constraint, const ValueType& type) {
    const auto fitsOne = [&](const Shape& shape) {
        return std::ranges::equal(shape, type.shape, [](std::int64_t size, std::int64_t declared) {
            return size >= 0 && (declared == ValueType::unknown || size == declared);
        });
    };
    return fitsOne(constraint.shape) && std::ranges::all_of(constraint.enumeratedShapes, fitsOne) &&
           (constraint.sizeRanges.empty() || constraint.sizeRanges.size() == type.shape.size());
}

/// Makes `described`, from metadata.json, and the model's program agree on the shapes that an input may have.
/// The program takes precedence. If neither limits a dimension, it may have any size from 1.
void completeInput(MLMultiArrayConstraint& described, const Value& input, Function& function) {
    if (const auto flexible = function.flexibleInputs.find(input.name);
        flexible != function.flexibleInputs.end()) {
        described.shape = flexible->second.shape;
        described.enumeratedShapes = flexible->second.enumeratedShapes;
        described.sizeRanges = flexible->second.sizeRanges;
    } else if (!hasKnownSizes(input.type.shape) && described.enumeratedShapes.empty() &&
               described.sizeRanges.empty()) {
        const bool hasDefault = !described.shape.empty();
        for (const std::int64_t size : input.type.shape) {
            const bool isFree = size == ValueType::unknown;
            described.sizeRanges.push_back(isFree ? MLMultiArrayConstraint::SizeRange{.lowerBound = 1}
                                                  : MLMultiArrayConstraint::SizeRange{size, size});
            if (!hasDefault) described.shape.push_back(isFree ? 1 : size);
        }
    }
    // The default comes first among the allowed shapes.
    if (auto& shapes = described.enumeratedShapes; !shapes.empty()) {
        std::erase(shapes, described.shape);
        shapes.insert(shapes.begin(), described.shape);
    }
    if (!fits(described, input.type)) fail("the shape of \"" + input.name + "\" differs from the program's");
    if (!described.enumeratedShapes.empty() || !described.sizeRanges.empty())
        function.flexibleInputs[input.name] = described;
}

/// Adds the inputs, outputs and states that only the program declares. Checks what metadata.json says about
/// the others against the program.
void complete(MLModelDescription& description, Function& function) {
    const auto descriptionOf = [](Features& features, const Value& value) -> MLFeatureDescription& {
        return features.try_emplace(value.name, describe(value.type)).first->second;
    };
    for (const ValueIndex index : function.body.parameters) {
        const Value& value = function.values[index];
        auto& features =
            value.type.isState ? description.stateDescriptionsByName : description.inputDescriptionsByName;
        auto& described = descriptionOf(features, value);
        if (!described.multiArrayConstraint) continue;
        if (value.type.isState && described.multiArrayConstraint->shape != value.type.shape)
            fail("the shape of \"" + value.name + "\" differs from the program's");
        if (!value.type.isState) completeInput(*described.multiArrayConstraint, value, function);
    }
    for (const ValueIndex index : function.body.results) {
        const Value& value = function.values[index];
        auto& described = descriptionOf(description.outputDescriptionsByName, value);
        // Callers may provide arrays of the described shape, so it must be the one that the program computes.
        if (described.multiArrayConstraint && hasKnownSizes(value.type.shape))
            described.multiArrayConstraint->shape = value.type.shape;
    }
    // Everything that the program declares has a description now, so further descriptions are wrong. There
    // may be fewer outputs than results, because a program may return the same value twice.
    const std::size_t inputs = description.inputDescriptionsByName.size();
    const std::size_t states = description.stateDescriptionsByName.size();
    const auto declaredStates = std::ranges::count_if(
        function.body.parameters, [&](ValueIndex i) { return function.values[i].type.isState; });
    if (inputs + states != function.body.parameters.size() ||
        states != static_cast<std::size_t>(declaredStates) ||
        description.outputDescriptionsByName.size() > function.body.results.size())
        fail("\"" + function.name + "\" has different inputs or outputs in the program");
}

void read(std::string_view metadata, Program& program) {
    const auto& functions = program.functions;
    auto& descriptions = program.descriptions;
    const Json json = Json::parse(metadata);
    // Usually the file is a list with a single entry, which describes the whole model.
    const Json* const whole = json.array() && !json.array()->empty() ? &json.array()->front() : &json;
    const JsonRecord record(*whole);

    MLModelDescription common;
    common.shortDescription = record.valueOr<std::string>("shortDescription", "");
    common.author = record.valueOr<std::string>("author", "");
    common.version = record.valueOr<std::string>("version", "");
    if (const Json* entries = whole->find("userDefinedMetadata"); entries && entries->object())
        for (const auto& [key, value] : *entries->object())
            common.creatorDefinedMetadata[key] = value.string() ? *value.string() : value.write();

    const auto add = [&](const std::string& name, const Json& schemas) {
        MLModelDescription& description = descriptions[name];
        description = common;
        description.inputDescriptionsByName = featuresFrom(schemas, "inputSchema");
        description.outputDescriptionsByName = featuresFrom(schemas, "outputSchema");
        description.stateDescriptionsByName = featuresFrom(schemas, "stateSchema");
    };
    const Json* const functionSchemas = whole->find("functions");
    if (functionSchemas && functionSchemas->array() && !functionSchemas->array()->empty()) {
        for (const Json& function : *functionSchemas->array())
            add(JsonRecord(function, "functions").required<std::string>("name"), function);
    } else if (functions.size() == 1) {
        add(functions.front().name, *whole);
    } else {
        for (const Function& function : functions) descriptions[function.name] = common;
    }
    program.defaultFunction = record.valueOr<std::string>("defaultFunctionName", "");
}

} // namespace

void addMetadata(Program& program, std::string_view metadata) {
    auto& functions = program.functions;
    try {
        if (!metadata.empty()) read(metadata, program);
    } catch (const JsonError& error) {
        fail(error.what());
    }
    for (Function& function : functions) complete(program.descriptions[function.name], function);
    // Every function has a description now. If there are more, their functions are missing.
    if (program.descriptions.size() != functions.size())
        fail("it describes a function that isn't in the program");
    if (program.defaultFunction.empty())
        program.defaultFunction = program.descriptions.contains("main") ? "main" : functions.front().name;
    else if (!program.descriptions.contains(program.defaultFunction))
        fail("its default function isn't in the program");
}

} // namespace platform::network
