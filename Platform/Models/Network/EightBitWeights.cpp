#include "Platform/Models/Network/EightBitWeights.h"

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Network/Evaluation.h"

#include <algorithm>

namespace platform::network {
namespace {

/// Whether an operation multiplies by this argument as a matrix, or reads single rows of it.
bool readsAsWeights(const Function& function, const Operation& operation,
                    const Operation::Argument& argument) {
    const auto shapeOf = [&](ValueIndex value) { return function.values[value].type.shape; };
    if (argument.values.size() != 1) return false;
    const Shape& shape = shapeOf(argument.values[0]);
    if (operation.type == "linear") return argument.name == "weight";
    if (operation.type == "gather") return argument.name == "x" && shape.size() == 2;
    if (operation.type != "conv" || argument.name != "weight" || shape.size() < 3) return false;
    // In one group only: then the weights have all channels of the input.
    return std::any_of(operation.arguments.begin(), operation.arguments.end(), [&](const auto& other) {
        return other.name == "x" && other.values.size() == 1 &&
               shapeOf(other.values[0]).size() == shape.size() && shapeOf(other.values[0])[1] == shape[1];
    });
}

} // namespace

EightBitWeights::EightBitWeights(const Function& function, std::int64_t narrowest)
    : isWeight_(function.values.size(), false) {
    if (narrowest <= 0) return;
    std::vector<bool> isMultiplied(function.values.size(), false),
        isReadOtherwise(function.values.size(), false);
    for (const ValueIndex result : function.body.results) isReadOtherwise[result] = true;
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        const bool isCast = operation->type == "cast" && operation->results.size() == 1;
        for (const auto& argument : operation->arguments) {
            const bool isWeight = readsAsWeights(function, *operation, argument);
            for (const ValueIndex value : argument.values) {
                if (isCast) {
                    const ValueIndex result = operation->results[0];
                    if (isMultiplied[result]) isMultiplied[value] = true;
                    if (isReadOtherwise[result]) isReadOtherwise[value] = true;
                } else if (!isWeight) {
                    isReadOtherwise[value] = true;
                } else if (operation->type != "gather") {
                    isMultiplied[value] = true;
                }
            }
        }
        if (!operation->blocks.empty())
            for (const ValueIndex value : valuesReadBy(*operation)) isReadOtherwise[value] = true;
    }
    for (std::size_t i = 0; i < isWeight_.size(); ++i) {
        const ValueType& type = function.values[i].type;
        isWeight_[i] = isMultiplied[i] && !isReadOtherwise[i] && kindOf(type.element) == Kind::real &&
                       isKnown(type.shape) && type.shape[0] >= narrowest &&
                       product(type.shape, 1) >= narrowest;
    }
}

std::shared_ptr<const Constant> EightBitWeights::make(const Shape& shape, const Kernel::Pieces& elements) {
    const std::int64_t depth = product(shape, 1);
    auto constant = std::make_shared<Constant>();
    constant->shape = shape;
    constant->eightBits = std::make_shared<const EightBitMatrix>(
        shape[0], depth, [&](std::int64_t row, float* to) { elements(row * depth, depth, to); });
    return constant;
}

} // namespace platform::network
