#include "Platform/Models/Kernels/FusedArguments.h"

namespace platform::network {

FusedArguments::FusedArguments(Call& call, std::int64_t outputs, const std::string& prefix) {
    if (call.has(prefix + "bias")) {
        bias = call.input(prefix + "bias");
        if (bias->type.kind != Kind::real || bias->type.count() != outputs)
            call.refuse("its bias has the wrong size");
    }
    if (call.has(prefix + "addend")) addend = call.input(prefix + "addend");
    const std::string name = call.text(prefix + "activation", "");
    if (name == "relu")
        activation = BiasAndActivation::Activation::relu;
    else if (name == "gelu")
        activation = BiasAndActivation::Activation::gelu;
    else if (name == "silu")
        activation = BiasAndActivation::Activation::silu;
    else if (!name.empty())
        call.refuse("its activation is unknown");
}

void FusedArguments::checkAddend(const Call& call, const TensorType& result) const {
    if (addend && addend->type != result) call.refuse("the tensor added to its result has the wrong shape");
}

} // namespace platform::network
