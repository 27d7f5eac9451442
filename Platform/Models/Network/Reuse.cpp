#include "Platform/Models/Network/Reuse.h"

#include "Platform/Models/Kernels/Attention.h"
#include "Platform/Models/Kernels/HalfPrecision.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Plan.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <set>
#include <string_view>

namespace platform::network {
namespace {

/// The set of inputs that a value or an operation depends on. Bit i stands for input i. The highest bit means
/// that the results can't be cached, for example because they depend on a state.
using InputSet = std::uint64_t;
constexpr std::size_t maxInputs = 63;
constexpr InputSet notCacheableBit = InputSet{1} << maxInputs;

/// Returns the set that contains only this input. There is no bit for an input after the first 63, so what
/// depends on it can't be cached.
InputSet setOf(std::size_t input) { return input < maxInputs ? InputSet{1} << input : notCacheableBit; }
bool contains(InputSet inputs, std::size_t input) { return (inputs >> input & 1) != 0; }
bool isSubset(InputSet part, InputSet whole) { return (part & ~whole) == 0; }

/// Returns the approximate number of elements, in which unknown sizes count as 1.
double countOf(const Function& function, ValueIndex value) {
    double elements = 1; // can't overflow, unlike an integer
    for (const std::int64_t size : function.values[value].type.shape)
        if (size != ValueType::unknown) elements *= static_cast<double>(size);
    return elements;
}

/// The approximate number of multiplications in an operation.
double costOf(const Function& function, const Operation& operation) {
    const auto shape = [&](std::string_view name) -> Shape {
        for (const auto& argument : operation.arguments)
            if (argument.name == name && argument.values.size() == 1)
                return function.values[argument.values[0]].type.shape;
        return {};
    };
    double elements = 0;
    for (const ValueIndex result : operation.results) elements += countOf(function, result);
    double costPerElement = 1;
    if (operation.type == "conv" || operation.type == "linear") {
        const Shape weight = shape("weight");
        for (std::size_t i = 1; i < weight.size(); ++i)
            costPerElement *= static_cast<double>(std::max<std::int64_t>(weight[i], 1));
    } else if (operation.type == "matmul" && !shape("x").empty()) {
        costPerElement = static_cast<double>(std::max<std::int64_t>(shape("x").back(), 1));
    }
    return elements * costPerElement;
}

// Adds a word to a hash. The step is invertible, so arrays that differ in a single word never have the same
// hash. Arrays that differ in several words hardly ever do. The factor is 2^64 divided by the golden ratio.
inline void addToHash(std::uint64_t& hash, std::uint64_t word) {
    hash = (hash ^ word) * 0x9E3779B97F4A7C15u;
    hash ^= hash >> 32;
}

// Hashes blocks of 64 bytes. The eight words of a block go to separate hashes, to vectorise the loop.
LAVENA_VECTORIZED void addBlocks(std::array<std::uint64_t, 8>& hashes, const unsigned char* bytes,
                                 std::size_t blocks) {
    std::uint64_t local[8]; // can stay in registers, because `bytes` can't point to it
    std::memcpy(local, hashes.data(), sizeof(local));
    for (std::size_t block = 0; block < blocks; ++block) {
        std::uint64_t words[8];
        std::memcpy(words, bytes + block * 64, 64);
        for (std::size_t i = 0; i < 8; ++i) addToHash(local[i], words[i]);
    }
    std::memcpy(hashes.data(), local, sizeof(local));
}

std::uint64_t fingerprint(const unsigned char* bytes, std::size_t size) {
    std::array<std::uint64_t, 8> hashes{1, 2, 3, 4, 5, 6, 7, 8};
    addBlocks(hashes, bytes, size / 64);
    unsigned char rest[64] = {};
    if (size % 64 != 0) std::memcpy(rest, bytes + size / 64 * 64, size % 64);
    addBlocks(hashes, rest, 1);
    std::uint64_t result = 0;
    for (const std::uint64_t hash : hashes) addToHash(result, hash);
    return result;
}

} // namespace

SkippableWork findSkippableWork(const Function& function) {
    const auto& operations = function.body.operations;
    std::vector<InputSet> inputsOfValue(function.values.size(), 0);
    std::vector<double> inputSizes;
    for (const ValueIndex parameter : function.body.parameters) {
        if (function.values[parameter].type.isState) {
            inputsOfValue[parameter] = notCacheableBit;
        } else {
            inputsOfValue[parameter] = setOf(inputSizes.size());
            inputSizes.push_back(countOf(function, parameter));
        }
    }
    std::vector<InputSet> inputsOfOperation;
    std::map<InputSet, double> costs; // of all operations that depend on exactly these inputs
    for (const Operation& operation : operations) {
        InputSet inputs = isStateOperation(operation) || isRandom(operation) ? notCacheableBit : 0;
        for (const ValueIndex read : valuesReadBy(operation)) inputs |= inputsOfValue[read];
        for (const ValueIndex result : operation.results) inputsOfValue[result] = inputs;
        inputsOfOperation.push_back(inputs);
        costs[inputs] += costOf(function, operation);
    }

    // Tries each set of inputs on which some operation depends. If these inputs are the same as before, all
    // operations that depend on no other input can be skipped. The best set saves the most work. The set of
    // all inputs is left out, because callers hardly ever repeat a whole prediction.
    const std::size_t inputCount = inputSizes.size();
    // `setOf(n) - 1` has the bits of the first n inputs. With `maxInputs` inputs or more, `allInputs` is 0,
    // which stands for no set, so none is left out.
    const InputSet allInputs = inputCount < maxInputs ? setOf(inputCount) - 1 : 0;
    InputSet best = 0;
    double mostSavedWork = 0;
    for (const auto& [candidate, ownCost] : costs) {
        if (candidate == 0 || candidate == allInputs || candidate & notCacheableBit) continue;
        double savedWork = 0, elementsToCompare = 0;
        for (const auto& [part, partCost] : costs)
            if (part != 0 && isSubset(part, candidate)) savedWork += partCost;
        for (std::size_t i = 0; i < inputSizes.size(); ++i)
            if (contains(candidate, i)) elementsToCompare += inputSizes[i];
        // Both limits are numbers of multiplications. Fewer than 50,000 take only microseconds, and saving
        // them isn't worth the memory. Comparing inputs takes time, too: 32 must be saved for each element.
        constexpr double minWork = 50000, minWorkPerElement = 32;
        if (savedWork > minWork && savedWork > minWorkPerElement * elementsToCompare &&
            savedWork > mostSavedWork) {
            best = candidate;
            mostSavedWork = savedWork;
        }
    }
    SkippableWork work;
    if (best == 0) return work;
    for (std::size_t i = 0; i < inputSizes.size(); ++i)
        if (contains(best, i)) work.inputs.push_back(i);
    for (const InputSet inputs : inputsOfOperation)
        work.operations.push_back(inputs != 0 && isSubset(inputs, best));
    return work;
}

bool isMultipliedByVector(const Function& function, const Operation& operation, std::string_view argument) {
    const bool isFactor = operation.type == "matmul" && (argument == "x" || argument == "y");
    const bool isKeyOrValue = operation.type == fusedAttention && (argument == "key" || argument == "value");
    if (!isFactor && !isKeyOrValue) return false;
    // The result is a stack of matrices, one for each attention head. Such a matrix has a single row or
    // column if one of its two factors is a vector.
    const Shape& result = function.values[operation.results[0]].type.shape;
    return result.size() > 2 && (result.back() == 1 || result[result.size() - 2] == 1);
}

void storeReusableResultsInHalfPrecision(Function& function) {
    auto& operations = function.body.operations;
    // The results of skippable operations are cached.
    const std::vector<bool> isSkippable = findSkippableWork(function).operations;
    if (isSkippable.empty()) return;
    // The values that are multiplied by vectors in every run, and those that are read in another way.
    std::set<ValueIndex> multipliedByVectors;
    std::set<ValueIndex> readOtherwise(function.body.results.begin(), function.body.results.end());
    for (std::size_t i = 0; i < operations.size(); ++i) {
        if (isSkippable[i]) continue;
        for (const auto& [name, values] : operations[i].arguments) {
            const bool isProduct = isMultipliedByVector(function, operations[i], name);
            std::set<ValueIndex>& group = isProduct ? multipliedByVectors : readOtherwise;
            group.insert(values.begin(), values.end());
        }
        for (const auto& [name, block] : operations[i].blocks)
            readOtherwise.insert(block.capturedValues.begin(), block.capturedValues.end());
    }

    // If a cached result is only multiplied by vectors, adds a conversion to half precision after it, and
    // lets the products read the converted result.
    std::map<ValueIndex, ValueIndex> convertedValues;
    std::vector<Operation> withConversions;
    for (std::size_t i = 0; i < operations.size(); ++i) {
        if (!isSkippable[i])
            for (auto& argument : operations[i].arguments)
                for (ValueIndex& read : argument.values)
                    if (const auto converted = convertedValues.find(read); converted != convertedValues.end())
                        read = converted->second;
        const std::vector<ValueIndex> results = operations[i].results;
        withConversions.push_back(std::move(operations[i]));
        if (!isSkippable[i]) continue;
        for (const ValueIndex result : results) {
            if (!multipliedByVectors.contains(result) || readOtherwise.contains(result) ||
                kindOf(function.values[result].type.element) != Kind::real)
                continue;
            const ValueIndex converted = function.values.size();
            // The declared type stays the same, but the kernel returns elements of `Kind::half`.
            function.values.push_back({.type = function.values[result].type});
            convertedValues[result] = converted;
            withConversions.push_back({.type = halfPrecisionCast,
                                       .name = function.values[result].name,
                                       .arguments = {{"x", {result}}},
                                       .results = {converted}});
        }
    }
    operations = std::move(withConversions);
}

std::uint64_t fingerprint(const MLMultiArray& array) {
    std::atomic<std::uint64_t>* const cached = array.cachedFingerprint();
    if (cached && *cached != 0) return *cached;
    const MLMultiArray dense = array.isContiguous() ? array : array.copy();
    const auto* const bytes = static_cast<const unsigned char*>(dense.dataPointer());
    const std::size_t size = static_cast<std::size_t>(array.count()) * elementSize(array.dataType());
    // Threads hash separate chunks. About one operation is needed for four bytes.
    constexpr std::size_t chunkBytes = 1 << 16;
    constexpr std::int64_t costPerChunk = chunkBytes / 4;
    std::vector<std::uint64_t> hashes((size + chunkBytes - 1) / chunkBytes);
    parallelFor(std::ssize(hashes), costPerChunk, [&](std::int64_t first, std::int64_t last) {
        for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(last); ++i)
            hashes[i] = fingerprint(bytes + i * chunkBytes, std::min(chunkBytes, size - i * chunkBytes));
    });
    std::uint64_t result = static_cast<std::uint64_t>(array.dataType());
    for (const std::int64_t dimension : array.shape())
        addToHash(result, static_cast<std::uint64_t>(dimension));
    for (const std::uint64_t hash : hashes) addToHash(result, hash);
    if (cached) *cached = result;
    return result;
}

} // namespace platform::network
