#pragma once

#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"

#include <optional>
#include <string>

namespace platform::network {

/// What is done to the result of a product before it is stored: a bias is added, an activation such as `gelu`
/// is applied, and another tensor is added. Each is optional. The arguments are called "bias", "activation"
/// and "addend".
struct FusedArguments {
    std::optional<Operand> bias, addend;
    BiasAndActivation::Activation activation = BiasAndActivation::Activation::none;

    /// Reads the arguments, whose names begin with `prefix`. The bias must have `outputs` elements.
    FusedArguments(Call& call, std::int64_t outputs, const std::string& prefix = "");
    /// Throws an `MLModelError` if the addend doesn't have the type of the result.
    void checkAddend(const Call& call, const TensorType& result) const;

    /// These return the elements of an argument from `first` on, or null if it is missing.
    const float* biasFor(const Run& run, std::int64_t first = 0) const {
        return bias ? run.in<float>(*bias) + first : nullptr;
    }
    const float* addendFor(const Run& run, std::int64_t first = 0) const {
        return addend ? run.in<float>(*addend) + first : nullptr;
    }
    /// Returns the bias, the activation and the addend for a part of the result. `firstBias` is the index of
    /// the first row's bias. `resultOffset` is the index of the part's first element in the whole result, and
    /// also in the addend, which has the same shape.
    BiasAndActivation forRows(const Run& run, std::int64_t firstBias = 0,
                              std::int64_t resultOffset = 0) const {
        return {.rowBias = biasFor(run, firstBias),
                .activation = activation,
                .addend = addendFor(run, resultOffset)};
    }
};

} // namespace platform::network
