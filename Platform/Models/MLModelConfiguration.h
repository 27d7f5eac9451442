#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <map>
#include <string>

namespace platform {

/// Where callers would like a model to run. This is only stored: everything runs on the processor.
enum class MLComputeUnits : int { cpuOnly = 0, cpuAndGPU = 1, all = 2, cpuAndNeuralEngine = 3 };

struct MLModelConfiguration {
    MLComputeUnits computeUnits = MLComputeUnits::all;
    bool allowLowPrecisionAccumulationOnGPU = false; ///< stored, but has no effect
    std::string functionName; ///< the function of the model to run; empty for its default function
    /// Allows faster arithmetic with small integers (quantization); 0 disables it. Matrix products may run in
    /// 8 bits if their constant weights have at least this many rows and columns. Attentions, the layers that
    /// relate the positions of a sequence to each other, may run in 16 bits if they describe each position by
    /// at least this many numbers.
    ///
    /// Products in 8 bits are several times as fast if the processor has instructions for them. Their weights
    /// take half the memory of half precision. Their results are off by about 1 %.
    std::int64_t minQuantizedMatrixWidth = 0;
    static constexpr std::int64_t recommendedQuantizedMatrixWidth = 256; ///< below this, little is gained
};

struct MLPredictionOptions {
    /// Arrays that receive outputs, by output name. Outputs without one get new arrays. Each array must have
    /// the shape and element type of its output, but may have any strides. It may also be an input.
    std::map<std::string, MLMultiArray> outputBackings;
};

} // namespace platform
