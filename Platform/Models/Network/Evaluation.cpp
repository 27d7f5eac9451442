#include "Platform/Models/Network/Evaluation.h"

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/StoredElements.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <fmt/format.h>

namespace platform::network {
namespace {

/// Whether the shape of a result is the declared one, apart from dimensions of 1. This finds corrupt sizes
/// before memory is allocated for them.
bool agree(Shape declared, Shape found) {
    if (std::ranges::count(declared, ValueType::unknown) > 0) return true;
    std::erase(declared, 1);
    std::erase(found, 1);
    return declared == found;
}

} // namespace

Kind kindOf(ElementType type) {
    switch (type) {
    case ElementType::fp16:
    case ElementType::fp32:
    case ElementType::fp64:
    case ElementType::bf16:
        return Kind::real;
    default:
        return Kind::integer;
    }
}

Tensor expand(const Constant& constant) {
    const TensorType type{kindOf(constant.element), constant.shape};
    if (constant.element == ElementType::string)
        throw MLModelError(MLModelError::Reason::damaged, "The model uses a text where a number is needed.");
    if (constant.eightBits)
        return assembled(type.shape, [&](std::int64_t first, std::int64_t count, float* to) {
            constant.eightBits->read(first, count, to);
        });
    const std::shared_ptr<const std::byte> held = constant.data->get();
    Tensor tensor;
    tensor.type = type;
    if ((constant.element == ElementType::fp32 || constant.element == ElementType::int32) &&
        reinterpret_cast<std::uintptr_t>(held.get()) % 4 == 0) {
        tensor.memory = std::const_pointer_cast<std::byte>(held); // kernels only read it
        return tensor;
    }
    tensor = Tensor(type);
    parallelFor(type.count(), 4, [&](std::int64_t first, std::int64_t last) {
        readElements(held.get(), constant.element, first, last - first, tensor.integers() + first);
    });
    return tensor;
}

std::shared_ptr<const void> DerivedConstants::get(const Constant& constant, const std::string& form,
                                                  const Make& make) {
    const Key key{constant.eightBits.get(), constant.data ? constant.data->number : 0, constant.element,
                  constant.shape, form};
    const std::lock_guard lock(mutex_);
    std::weak_ptr<const void>& known = known_[key];
    auto derived = known.lock();
    if (!derived) known = derived = make(expand(constant));
    return derived;
}

Tensor DerivedConstants::expanded(const Constant& constant) {
    Tensor tensor;
    tensor.type = {kindOf(constant.element), constant.shape};
    const auto memory = get(constant, "", [](const Tensor& elements) { return elements.memory; });
    tensor.memory = std::const_pointer_cast<void>(memory); // kernels only read it
    return tensor;
}

const std::vector<ValueIndex>& KnownCall::argument(std::string_view name) const {
    for (const auto& argument : operation_.arguments)
        if (argument.name == name) return argument.values;
    refuse(fmt::format("\"{}\" is missing", name));
}

ValueIndex KnownCall::single(std::string_view name) const {
    const auto& values = argument(name);
    if (values.size() != 1) refuse(fmt::format("\"{}\" must be a single value", name));
    return values[0];
}

Operand KnownCall::operandFor(ValueIndex index) {
    const TensorType* type = knownValues_.type(index);
    if (!type) throw NotYetKnown();
    const auto known = std::find(operands_.begin(), operands_.end(), index);
    const auto slot = static_cast<std::size_t>(known - operands_.begin());
    if (known == operands_.end()) operands_.push_back(index);
    return {slot, *type};
}

Tensor KnownCall::elementsOf(ValueIndex index) const {
    auto elements = knownValues_.elements(index);
    if (!elements) throw NotYetKnown();
    return std::move(*elements);
}

ValueType KnownCall::declared(std::size_t result) const {
    if (result >= operation_.results.size()) refuse("it has too few results");
    return knownValues_.value(operation_.results[result]).type;
}

bool KnownCall::has(std::string_view name) const {
    return std::any_of(operation_.arguments.begin(), operation_.arguments.end(),
                       [&](const auto& argument) { return argument.name == name; });
}

Operand KnownCall::input(std::string_view name) { return operandFor(single(name)); }

std::vector<Operand> KnownCall::inputs(std::string_view name) {
    std::vector<Operand> operands;
    for (const ValueIndex index : argument(name)) operands.push_back(operandFor(index));
    return operands;
}

TensorType KnownCall::typeOf(std::string_view name) const {
    const TensorType* type = knownValues_.type(single(name));
    if (!type) throw NotYetKnown();
    return *type;
}

bool KnownCall::isKnown(std::string_view name) const {
    const ValueIndex index = single(name);
    return knownValues_.value(index).constant || knownValues_.elements(index);
}

std::shared_ptr<const void> KnownCall::derived(std::string_view name, const std::string& form,
                                               const DerivedConstants::Make& make) {
    const ValueIndex index = single(name);
    if (const auto& constant = knownValues_.value(index).constant)
        return knownValues_.derivedConstants.get(*constant, form, make);
    return make(elementsOf(index));
}

Tensor KnownCall::value(std::string_view name) { return elementsOf(single(name)); }

std::vector<Tensor> KnownCall::values(std::string_view name) {
    std::vector<Tensor> tensors;
    for (const ValueIndex index : argument(name)) tensors.push_back(elementsOf(index));
    return tensors;
}

std::shared_ptr<const Constant> KnownCall::constant(std::string_view name) const {
    return knownValues_.value(single(name)).constant;
}

Kernel prepare(Call& call, bool inPieces) {
    const Operation& operation = call.operation();
    const auto found = kernels().find(operation.type);
    if (found == kernels().end())
        throw MLModelError(MLModelError::Reason::unsupported, "The model's operation \"" + operation.name +
                                                                  "\" is of the unsupported kind \"" +
                                                                  operation.type + "\".");
    Kernel kernel = found->second(call);
    if (kernel.pieces && !inPieces) kernel.known = {assembled(kernel.results.at(0).shape, kernel.pieces)};
    if (!kernel.known.empty()) {
        kernel.results.clear();
        for (const Tensor& tensor : kernel.known) kernel.results.push_back(tensor.type);
    }
    if (kernel.results.size() < operation.results.size()) call.refuse("it has too many results");
    for (std::size_t i = 0; i < operation.results.size(); ++i)
        if (!agree(call.declared(i).shape, kernel.results[i].shape))
            call.refuse("its result has another shape than the program says");
    return kernel;
}

std::vector<Tensor> runOnce(const Kernel& kernel, const std::vector<Tensor>& operands) {
    if (!kernel.known.empty()) return kernel.known;
    std::vector<Tensor> results;
    if (!kernel.views.empty()) {
        for (std::size_t i = 0; i < kernel.views.size(); ++i) {
            const auto& memory = operands[kernel.views[i].input.slot].memory;
            Tensor view;
            view.type = kernel.results[i];
            view.memory = {memory, static_cast<std::byte*>(memory.get()) +
                                       kernel.views[i].offset * view.type.elementBytes()};
            results.push_back(std::move(view));
        }
        return results;
    }
    std::vector<const void*> inputs;
    std::vector<void*> outputs;
    for (const Tensor& operand : operands) inputs.push_back(operand.memory.get());
    for (const TensorType& type : kernel.results) {
        results.emplace_back(type);
        outputs.push_back(results.back().memory.get());
    }
    const Tensor scratch({Kind::integer, {static_cast<std::int64_t>(kernel.scratchBytes / 4 + 1)}});
    kernel.run({inputs.data(), outputs.data(), scratch.memory.get()});
    return results;
}

std::vector<Tensor> evaluate(const Operation& operation, const KnownValues& knownValues) {
    KnownCall call(operation, knownValues);
    const Kernel kernel = prepare(call);
    std::vector<Tensor> operands;
    for (const ValueIndex index : call.operands()) {
        auto elements = knownValues.elements(index);
        if (!elements) throw NotYetKnown();
        operands.push_back(std::move(*elements));
    }
    return runOnce(kernel, operands);
}

bool isRandom(const Operation& operation) { return operation.type.starts_with("random_"); }

std::vector<ValueIndex> valuesReadBy(const Operation& operation) {
    std::vector<ValueIndex> reads;
    for (const auto& argument : operation.arguments)
        reads.insert(reads.end(), argument.values.begin(), argument.values.end());
    for (const auto& [name, block] : operation.blocks)
        reads.insert(reads.end(), block.outside.begin(), block.outside.end());
    std::ranges::sort(reads);
    reads.erase(std::unique(reads.begin(), reads.end()), reads.end());
    return reads;
}

} // namespace platform::network
