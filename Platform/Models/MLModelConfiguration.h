#pragma once

#include "Platform/Models/MLMultiArray.h"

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
};

struct MLPredictionOptions {
    /// Outputs to be written into these arrays, by their strides, instead of new ones. Shape and element type
    /// must be the output's own. An array may also be an input of the same prediction.
    std::map<std::string, MLMultiArray> outputBackings;
};

} // namespace platform
