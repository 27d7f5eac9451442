#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <map>
#include <string>

namespace platform {

/// Where callers would like a model to run. The runtime only stores the choice: everything runs on the
/// processor.
enum class MLComputeUnits : int { cpuOnly = 0, cpuAndGPU = 1, all = 2, cpuAndNeuralEngine = 3 };

struct MLModelConfiguration {
    MLComputeUnits computeUnits = MLComputeUnits::all;
    bool allowLowPrecisionAccumulationOnGPU = false; ///< stored, but has no effect
    std::string functionName; ///< selects one of the model's functions; its default if empty
    /// Products may run in 8 bits if their constant weights have at least this many rows and columns; 0
    /// disables that. It is several times as fast if the processor has instructions for it, takes half the
    /// memory of half precision, and is off by about 1 %.
    std::int64_t minEightBitWidth = 0;
    static constexpr std::int64_t recommendedEightBitWidth = 256; ///< below this, little is gained
};

struct MLPredictionOptions {
    /// Arrays to write outputs to instead of new ones, by output name. Each must have the output's shape and
    /// element type, with any strides, and may also be an input of the same prediction.
    std::map<std::string, MLMultiArray> outputBackings;
};

} // namespace platform
