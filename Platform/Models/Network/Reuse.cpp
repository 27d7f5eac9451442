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
#include <string_view>

namespace platform::network {
namespace {

/// The inputs that a value or an operation depends on. Bit i stands for input i. The highest bit means that
/// the results can't be reused, for example because they depend on a state.
using Dependence = std::uint64_t;
constexpr Dependence notReusable = Dependence{1} << 63;

double countOf(const Function& function, ValueIndex value) {
    double elements = 1;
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
    double results = 0;
    for (const ValueIndex result : operation.results) results += countOf(function, result);
    double depth = 1;
    if (operation.type == "conv" || operation.type == "linear") {
        const Shape weight = shape("weight");
        for (std::size_t i = 1; i < weight.size(); ++i)
            depth *= static_cast<double>(std::max<std::int64_t>(weight[i], 1));
    } else if (operation.type == "matmul" && !shape("x").empty()) {
        depth = static_cast<double>(std::max<std::int64_t>(shape("x").back(), 1));
    }
    return results * depth;
}

// Adds a word to the state of a hash. The step is invertible, so arrays that differ in a single word never
// have the same hash. Other arrays hardly ever do. The factor is 2^64 divided by the golden ratio.
inline void add(std::uint64_t& state, std::uint64_t word) {
    state = (state ^ word) * 0x9E3779B97F4A7C15u;
    state ^= state >> 32;
}

// Hashes blocks of 64 bytes. The eight words of a block go to separate hashes, so that the loop is
// vectorised.
LAVENA_VECTORIZED void mix(std::array<std::uint64_t, 8>& lanes, const unsigned char* bytes,
                           std::size_t blocks) {
    std::uint64_t state[8];
    std::memcpy(state, lanes.data(), sizeof(state));
    for (std::size_t block = 0; block < blocks; ++block) {
        std::uint64_t words[8];
        std::memcpy(words, bytes + block * 64, 64);
        for (std::size_t i = 0; i < 8; ++i) add(state[i], words[i]);
    }
    std::memcpy(lanes.data(), state, sizeof(state));
}

std::uint64_t fingerprint(const unsigned char* bytes, std::size_t size) {
    std::array<std::uint64_t, 8> lanes{1, 2, 3, 4, 5, 6, 7, 8};
    mix(lanes, bytes, size / 64);
    unsigned char rest[64] = {};
    if (size % 64 != 0) std::memcpy(rest, bytes + size / 64 * 64, size % 64);
    mix(lanes, rest, 1);
    std::uint64_t result = 0;
    for (const std::uint64_t lane : lanes) add(result, lane);
    return result;
}

} // namespace

ReusableWork findReusableWork(const Function& function) {
    const auto& operations = function.body.operations;
    std::vector<Dependence> dependence(function.values.size(), 0);
    std::vector<double> inputSizes;
    for (const ValueIndex parameter : function.body.parameters) {
        const bool isState = function.values[parameter].type.isState;
        dependence[parameter] =
            isState || inputSizes.size() >= 63 ? notReusable : Dependence{1} << inputSizes.size();
        if (!isState) inputSizes.push_back(countOf(function, parameter));
    }
    std::vector<Dependence> ofOperation;
    std::map<Dependence, double> costs;
    for (const Operation& operation : operations) {
        Dependence all = isStateOperation(operation) || isRandom(operation) ? notReusable : 0;
        for (const ValueIndex read : valuesReadBy(operation)) all |= dependence[read];
        for (const ValueIndex result : operation.results) dependence[result] = all;
        ofOperation.push_back(all);
        costs[all] += costOf(function, operation);
    }

    // Tries each set of inputs on which some operation depends, except that of all inputs. The best set saves
    // the most work: that of all operations which depend on no other input.
    const Dependence everything =
        inputSizes.size() >= 63 ? notReusable : (Dependence{1} << inputSizes.size()) - 1;
    Dependence best = 0;
    double mostWork = 0;
    for (const auto& [candidate, own] : costs) {
        if (candidate == 0 || candidate == everything || candidate & notReusable) continue;
        double cost = 0, toCompare = 0;
        for (const auto& [part, partCost] : costs)
            if (part != 0 && (part & ~candidate) == 0) cost += partCost;
        for (std::size_t i = 0; i < inputSizes.size(); ++i)
            if (candidate >> i & 1) toCompare += inputSizes[i];
        // Both limits are numbers of multiplications. Fewer than 50,000 take only microseconds, and saving
        // them isn't worth the memory. Comparing inputs takes time, too, so at least 32 have to be saved for
        // each element of an input.
        constexpr double minWork = 50000, minWorkPerElement = 32;
        if (cost > minWork && cost > minWorkPerElement * toCompare && cost > mostWork) {
            best = candidate;
            mostWork = cost;
        }
    }
    ReusableWork work;
    if (best == 0) return work;
    for (std::size_t i = 0; i < inputSizes.size(); ++i)
        if (best >> i & 1) work.inputs.push_back(i);
    for (const Dependence all : ofOperation) work.operations.push_back(all != 0 && (all & ~best) == 0);
    return work;
}

bool isMultipliedByVector(const Function& function, const Operation& operation, std::string_view argument) {
    const bool isMatrix = operation.type == "matmul" ? argument == "x" || argument == "y"
                                                     : operation.type == fusedAttention &&
                                                           (argument == "key" || argument == "value");
    if (!isMatrix) return false;
    const Shape& result = function.values[operation.results[0]].type.shape;
    return result.size() > 2 && (result.back() == 1 || result[result.size() - 2] == 1);
}

void storeReusableResultsInHalfPrecision(Function& function) {
    auto& operations = function.body.operations;
    const ReusableWork reusable = findReusableWork(function);
    if (reusable.operations.empty()) return;
    // How the operations outside the reusable part read a value: not at all, only in products with vectors,
    // or also in other ways.
    enum class Readers : std::uint8_t { none, products, others };
    std::vector<Readers> readers(function.values.size(), Readers::none);
    for (std::size_t i = 0; i < operations.size(); ++i) {
        if (reusable.operations[i]) continue;
        for (const auto& argument : operations[i].arguments)
            for (const ValueIndex read : argument.values)
                readers[read] =
                    std::max(readers[read], isMultipliedByVector(function, operations[i], argument.name)
                                                ? Readers::products
                                                : Readers::others);
        for (const auto& [name, block] : operations[i].blocks)
            for (const ValueIndex read : block.outside) readers[read] = Readers::others;
    }
    for (const ValueIndex result : function.body.results) readers[result] = Readers::others;

    // Each result that is only read by such products is followed by a conversion. The products read the
    // converted value instead.
    std::map<ValueIndex, ValueIndex> halves;
    std::vector<Operation> all;
    for (std::size_t i = 0; i < operations.size(); ++i) {
        if (!reusable.operations[i])
            for (auto& argument : operations[i].arguments)
                for (ValueIndex& read : argument.values)
                    if (const auto half = halves.find(read); half != halves.end()) read = half->second;
        const std::vector<ValueIndex> results = operations[i].results;
        all.push_back(std::move(operations[i]));
        if (!reusable.operations[i]) continue;
        for (const ValueIndex result : results) {
            if (readers[result] != Readers::products ||
                kindOf(function.values[result].type.element) != Kind::real)
                continue;
            halves[result] = function.values.size();
            all.push_back({.type = halfPrecisionCast,
                           .name = function.values[result].name,
                           .arguments = {{"x", {result}}},
                           .results = {function.values.size()}});
            function.values.push_back({"", function.values[result].type, nullptr});
        }
    }
    operations = std::move(all);
}

std::uint64_t fingerprint(const MLMultiArray& array) {
    std::atomic<std::uint64_t>* const known = array.cachedFingerprint();
    if (known && *known != 0) return *known;
    const MLMultiArray dense = array.isContiguous() ? array : array.copy();
    const auto* const bytes = static_cast<const unsigned char*>(dense.dataPointer());
    const std::size_t size = static_cast<std::size_t>(array.count()) * elementSize(array.dataType());
    constexpr std::size_t chunk = 1 << 16;
    std::vector<std::uint64_t> chunks((size + chunk - 1) / chunk);
    parallelFor(static_cast<std::int64_t>(chunks.size()), chunk / 4,
                [&](std::int64_t first, std::int64_t last) {
                    for (auto i = static_cast<std::size_t>(first); i < static_cast<std::size_t>(last); ++i)
                        chunks[i] = fingerprint(bytes + i * chunk, std::min(chunk, size - i * chunk));
                });
    std::uint64_t result = static_cast<std::uint64_t>(array.dataType());
    for (const std::int64_t dimension : array.shape()) add(result, static_cast<std::uint64_t>(dimension));
    for (const std::uint64_t each : chunks) add(result, each);
    if (known) *known = result;
    return result;
}

} // namespace platform::network
