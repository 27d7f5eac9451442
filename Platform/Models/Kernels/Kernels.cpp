#include "Platform/Models/Kernels/Kernels.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Memory.h"

#include <fmt/format.h>

namespace platform::network {

std::int64_t TensorType::count() const { return checkedProduct(shape); }

Tensor::Tensor(TensorType tensorType) : type(std::move(tensorType)) {
    memory = allocate(static_cast<std::size_t>(type.bytes()));
}

std::shared_ptr<const Float16> Call::halfPrecision(std::string_view argument) const {
    const auto stored = constant(argument);
    if (!stored || stored->element != ElementType::fp16 || !stored->data) return nullptr;
    const auto data = stored->data->get();
    if (reinterpret_cast<std::uintptr_t>(data.get()) % alignof(Float16) != 0) return nullptr;
    return {data, reinterpret_cast<const Float16*>(data.get())};
}

std::shared_ptr<const EightBitMatrix> Call::eightBits(std::string_view argument) const {
    const auto stored = constant(argument);
    return stored ? stored->eightBits : nullptr;
}

std::string Call::text(std::string_view argument) {
    const auto stored = constant(argument);
    if (!stored || stored->texts.size() != 1) refuse(fmt::format("\"{}\" must be a string", argument));
    return stored->texts[0];
}

std::vector<std::int64_t> Call::integers(std::string_view argument) {
    const Tensor tensor = value(argument);
    if (tensor.type.kind != Kind::integer) refuse(fmt::format("\"{}\" must hold integers", argument));
    return {tensor.integers(), tensor.integers() + tensor.type.count()};
}

std::int64_t Call::integer(std::string_view argument) {
    const auto all = integers(argument);
    if (all.size() != 1) refuse(fmt::format("\"{}\" must be a single number", argument));
    return all[0];
}

float Call::real(std::string_view argument) {
    const Tensor tensor = value(argument);
    if (tensor.type.count() != 1) refuse(fmt::format("\"{}\" must be a single number", argument));
    return tensor.type.kind == Kind::real ? tensor.reals()[0] : static_cast<float>(tensor.integers()[0]);
}

bool Call::boolean(std::string_view argument) { return integer(argument) != 0; }

std::int64_t Call::integer(std::string_view argument, std::int64_t fallback) {
    return has(argument) ? integer(argument) : fallback;
}
std::vector<std::int64_t> Call::integers(std::string_view argument, std::vector<std::int64_t> fallback) {
    return has(argument) ? integers(argument) : std::move(fallback);
}
float Call::real(std::string_view argument, float fallback) {
    return has(argument) ? real(argument) : fallback;
}
bool Call::boolean(std::string_view argument, bool fallback) {
    return has(argument) ? boolean(argument) : fallback;
}
std::string Call::text(std::string_view argument, std::string fallback) {
    return has(argument) ? text(argument) : std::move(fallback);
}

std::size_t Call::axis(std::size_t rank, std::string_view argument) {
    const auto dimensions = static_cast<std::int64_t>(rank);
    const std::int64_t axis = integer(argument);
    if (axis < -dimensions || axis >= dimensions) refuse(fmt::format("\"{}\" is out of range", argument));
    return static_cast<std::size_t>(axis < 0 ? axis + dimensions : axis);
}

void Call::refuse(const std::string& why) const {
    throw MLModelError(MLModelError::Reason::damaged,
                       "Operation \"" + operation().name + "\" (" + operation().type + "): " + why + ".");
}

Tensor assembled(const Shape& shape, const Kernel::ComputePiece& computePiece) {
    Tensor tensor({Kind::real, shape});
    constexpr Cost elementCost = 8; // an estimate: unpacking takes a few simple operations
    parallelFor(tensor.type.count(), elementCost, [&](std::int64_t first, std::int64_t last) {
        computePiece(first, last - first, tensor.reals() + first);
    });
    return tensor;
}

const KernelTable& kernels() {
    static const KernelTable table = [] {
        KernelTable all;
        for (const auto add :
             {addElementwise, addActivations, addReductions, addDataMovement, addSlices, addIndexing,
              addNormalizations, addPooling, addRecurrent, addCompressed, addControlFlow, addLinearAlgebra,
              addConvolutions, addAttention, addSumOfProducts, addFeedForward, addHalfPrecision, addResizing,
              addRandomNumbers})
            add(all);
        return all;
    }();
    return table;
}

} // namespace platform::network
