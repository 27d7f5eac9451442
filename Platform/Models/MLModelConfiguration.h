#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <map>
#include <string>

namespace platform {

/// Where callers would like a model to run. Here everything runs on the processor; the choice is only
/// carried.
enum class MLComputeUnits : int { cpuOnly = 0, cpuAndGPU = 1, all = 2, cpuAndNeuralEngine = 3 };

struct MLModelConfiguration {
    MLComputeUnits computeUnits = MLComputeUnits::all;
    bool allowLowPrecisionAccumulationOnGPU = false; ///< carried, without effect here
    std::string functionName; ///< one of several functions of a folder; empty: its default
    /// Lets products with constant weights of at least so many rows and columns run in 8 bits: several times
    /// as quickly where the processor has instructions for it, in half the memory of half precision, and off
    /// by about 1 %. 0 lets none.
    std::int64_t eightBitWidth = 0;
    static constexpr std::int64_t worthEightBits = 256; ///< below it little is gained
};

struct MLPredictionOptions {
    /// Outputs to be written into these arrays, by their strides, instead of new ones. Shape and element type
    /// must be the output's own. An array may also be an input of the same prediction.
    std::map<std::string, MLMultiArray> outputBackings;
};

} // namespace platform
