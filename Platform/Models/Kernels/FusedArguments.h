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
    Finish::Activation activation = Finish::Activation::none;

    /// Reads the arguments, whose names begin with `prefix`. The bias must have `outputs` elements.
    FusedArguments(Call& call, std::int64_t outputs, const std::string& prefix = "");
    /// Refuses the call if the addend doesn't have the type of the result.
    void checkAddend(const Call& call, const TensorType& result) const;

    /// The elements of the bias from `first` on; null if there is no bias.
    const float* biasFor(const Run& run, std::int64_t first = 0) const {
        return bias ? run.in<float>(*bias) + first : nullptr;
    }
    const float* addendFor(const Run& run, std::int64_t first = 0) const {
        return addend ? run.in<float>(*addend) + first : nullptr;
    }
};

} // namespace platform::network
