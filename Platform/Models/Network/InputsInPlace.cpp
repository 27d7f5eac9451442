#include "Platform/Models/Network/InputsInPlace.h"

#include "Platform/Models/Network/Plan.h"
#include "Platform/Models/Network/Reuse.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace platform::network {
namespace {

/// The operations that read each value of a function.
class Readers {
public:
    explicit Readers(Function& function) : readers_(function.values.size()) {
        for (const ValueIndex result : function.body.results) readers_[result].push_back(notAnOperation);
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
                for (const ValueIndex read : block.capturedValues) readers_[read].push_back(notAnOperation);
        }
    }

    /// Returns the operation that reads a value; null if it is read more than once, or not by an operation.
    Operation* onlyReader(ValueIndex value) const {
        return readers_[value].size() == 1 ? readers_[value][0] : nullptr;
    }

private:
    /// Stands for the caller, who reads outputs, and for a block, which reads captured values.
    static constexpr Operation* notAnOperation = nullptr;
    std::vector<std::vector<Operation*>> readers_; ///< one list per value
};

/// Whether each part of a tensor that is split is contiguous in memory. This is so if all dimensions before
/// the split one have the size 1.
bool arePartsContiguous(const Shape& whole, const Shape& part) {
    const auto splitDimension = std::ranges::mismatch(whole, part).in1;
    return std::all_of(whole.begin(), splitDimension, [](std::int64_t size) { return size == 1; });
}

} // namespace

void markInputsReadInPlace(Function& function) {
    const Readers readers(function);
    const auto typeOf = [&](ValueIndex value) -> ValueType& { return function.values[value].type; };
    // Returns the only reader of a value, if it is of that type and its other arguments are constants.
    const auto onlyReaderOfType = [&](ValueIndex value, std::string_view operationType) -> Operation* {
        Operation* const reader = readers.onlyReader(value);
        if (!reader || reader->type != operationType) return nullptr;
        for (const auto& argument : reader->arguments)
            for (const ValueIndex read : argument.values)
                if (read != value && !function.values[read].constant) return nullptr;
        return reader;
    };
    const auto isOnlyMultipliedByVector = [&](ValueIndex value) {
        const Operation* const reader = readers.onlyReader(value);
        if (!reader) return false;
        for (const auto& argument : reader->arguments)
            if (std::ranges::count(argument.values, value) > 0)
                return isMultipliedByVector(function, *reader, argument.name);
        return false;
    };
    for (const ValueIndex input : function.body.parameters) {
        ValueType& type = typeOf(input);
        if (type.isState || type.element != ElementType::fp16 ||
            std::ranges::count(type.shape, ValueType::unknown) > 0)
            continue;
        // Only the pattern of a text decoder's caches is supported: the input is split, perhaps after a cast,
        // and each part is reshaped and multiplied by vectors.
        const Operation* const cast = onlyReaderOfType(input, "cast");
        const bool isCast = cast && isReal(typeOf(cast->results[0]).element);
        const ValueIndex splitValue = isCast ? cast->results[0] : input;
        Operation* const split = onlyReaderOfType(splitValue, "split");
        if (!split || !arePartsContiguous(type.shape, typeOf(split->results[0]).shape)) continue;
        type.isReadAsHalf = std::ranges::all_of(split->results, [&](ValueIndex part) {
            const Operation* const reshape = onlyReaderOfType(part, "reshape");
            return reshape && isOnlyMultipliedByVector(reshape->results[0]);
        });
        // The input is now split directly, without the cast.
        if (type.isReadAsHalf)
            for (auto& argument : split->arguments) std::ranges::replace(argument.values, splitValue, input);
    }
}

} // namespace platform::network
