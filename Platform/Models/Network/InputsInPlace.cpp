#include "Platform/Models/Network/InputsInPlace.h"

#include "Platform/Models/Network/Plan.h"
#include "Platform/Models/Network/Reuse.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace platform::network {
namespace {

class Readers {
public:
    explicit Readers(Function& function) : readers_(function.values.size()) {
        for (const ValueIndex result : function.body.results) readers_[result].push_back(nullptr);
        // Operations that were fused away are still in the list, but nobody reads their results.
        for (std::size_t i = function.body.operations.size(); i-- > 0;) {
            Operation& operation = function.body.operations[i];
            if (std::ranges::all_of(operation.results,
                                    [&](auto result) { return readers_[result].empty(); }) &&
                !isStateOperation(operation))
                continue;
            for (const auto& argument : operation.arguments)
                for (const ValueIndex read : argument.values) readers_[read].push_back(&operation);
            for (const auto& [name, block] : operation.blocks)
                for (const ValueIndex read : block.outside) readers_[read].push_back(nullptr);
        }
    }

    /// Returns the operation that reads a value, if it is the only reader and reads it once; otherwise null.
    Operation* onlyReader(ValueIndex value) const {
        return readers_[value].size() == 1 ? readers_[value][0] : nullptr;
    }

private:
    std::vector<std::vector<Operation*>> readers_; ///< by value; null for a reader that isn't an operation
};

/// Whether each part of a tensor that is split is contiguous in memory. This is so if all dimensions before
/// the split one have the size 1.
bool arePartsContiguous(const Shape& whole, const Shape& part) {
    const auto axis = std::ranges::mismatch(whole, part).in1;
    return std::all_of(whole.begin(), axis, [](std::int64_t size) { return size == 1; });
}

} // namespace

void readInputsInPlace(Function& function) {
    const Readers readers(function);
    const auto typeOf = [&](ValueIndex value) -> ValueType& { return function.values[value].type; };
    // Returns the only reader of a value, if it is of that type and its other arguments are constants.
    const auto viewOf = [&](ValueIndex value, std::string_view type) -> Operation* {
        Operation* const reader = readers.onlyReader(value);
        const bool isView = reader && reader->type == type &&
                            std::ranges::all_of(reader->arguments, [&](const auto& argument) {
                                return std::ranges::all_of(argument.values, [&](ValueIndex read) {
                                    return read == value || function.values[read].constant;
                                });
                            });
        return isView ? reader : nullptr;
    };
    const auto isOnlyMultipliedByVector = [&](ValueIndex value) {
        const Operation* const reader = readers.onlyReader(value);
        return reader && std::ranges::any_of(reader->arguments, [&](const auto& argument) {
                   return std::ranges::count(argument.values, value) > 0 &&
                          isMultipliedByVector(function, *reader, argument.name);
               });
    };
    for (const ValueIndex input : function.body.parameters) {
        ValueType& type = typeOf(input);
        if (type.isState || type.element != ElementType::fp16 ||
            std::ranges::count(type.shape, ValueType::unknown) > 0)
            continue;
        // The input must be split, perhaps after a cast. Each part must be reshaped and then multiplied by
        // vectors.
        const Operation* const cast = viewOf(input, "cast");
        const ValueIndex whole = cast && isReal(typeOf(cast->results[0]).element) ? cast->results[0] : input;
        Operation* const split = viewOf(whole, "split");
        if (!split || !arePartsContiguous(type.shape, typeOf(split->results[0]).shape)) continue;
        type.isReadInPlace = std::ranges::all_of(split->results, [&](ValueIndex part) {
            const Operation* const reshape = viewOf(part, "reshape");
            return reshape && isOnlyMultipliedByVector(reshape->results[0]);
        });
        if (type.isReadInPlace)
            for (auto& argument : split->arguments) std::ranges::replace(argument.values, whole, input);
    }
}

} // namespace platform::network
