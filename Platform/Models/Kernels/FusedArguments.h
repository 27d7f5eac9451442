#pragma once

#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"

#include <optional>
#include <string>

namespace platform::network {

/// What has been fused into a product: the arguments "bias", "activation" and "addend".
struct FusedArguments {
    std::optional<Operand> bias, addend;
    Finish::Activation activation = Finish::Activation::none;

    /// `outputs` is the number of biases. The arguments' names begin with `prefix`.
    FusedArguments(Call& call, std::int64_t outputs, const std::string& prefix = "");
    void checkAddend(const Call& call, const TensorType& result) const;

    const float* biasFor(const Run& run, std::int64_t first = 0) const {
        return bias ? run.in<float>(*bias) + first : nullptr;
    }
    const float* addendFor(const Run& run, std::int64_t first = 0) const {
        return addend ? run.in<float>(*addend) + first : nullptr;
    }
};

} // namespace platform::network
