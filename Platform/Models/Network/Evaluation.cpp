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

Tensor toTensor(const Constant& constant) {
    const TensorType type{kindOf(constant.element), constant.shape};
    if (constant.element == ElementType::string)
        throw MLModelError(MLModelError::Reason::damaged,
                           "The model uses a string where a number is needed.");
    if (constant.eightBits)
        return assembled(type.shape, [&](std::int64_t first, std::int64_t count, float* to) {
            constant.eightBits->read(first, count, to);
        });
    const std::shared_ptr<const std::byte> data = constant.data->get();
    Tensor tensor;
    tensor.type = type;
    if ((constant.element == ElementType::fp32 || constant.element == ElementType::int32) &&
        reinterpret_cast<std::uintptr_t>(data.get()) % 4 == 0) {
        tensor.memory = std::const_pointer_cast<std::byte>(data); // kernels only read it
        return tensor;
    }
    tensor = Tensor(type);
    constexpr std::int64_t costPerElement = 4; // about four operations convert an element
    parallelFor(type.count(), costPerElement, [&](std::int64_t first, std::int64_t last) {
        void* const to = tensor.integers() + first; // or reals, which have the same size
        readElements(data.get(), constant.element, first, last - first, to);
    });
    return tensor;
}

std::shared_ptr<const void> DerivedConstants::get(const Constant& constant, const std::string& derivedName,
                                                  const Make& make) {
    const std::uint64_t dataId = constant.data ? constant.data->uniqueId : 0;
    const Key key{constant.eightBits.get(), dataId, constant.element, constant.shape, derivedName};
    const std::lock_guard lock(mutex_);
    std::weak_ptr<const void>& cached = cache_[key];
    auto derived = cached.lock();
    if (!derived) cached = derived = make(toTensor(constant));
    return derived;
}

Tensor DerivedConstants::cachedTensor(const Constant& constant) {
    Tensor tensor;
    tensor.type = {kindOf(constant.element), constant.shape};
    const auto memory = get(constant, "elements", [](const Tensor& elements) { return elements.memory; });
    tensor.memory = std::const_pointer_cast<void>(memory); // kernels only read it
    return tensor;
}

const std::vector<ValueIndex>& OperationCall::argument(std::string_view name) const {
    for (const auto& argument : operation_.arguments)
        if (argument.name == name) return argument.values;
    refuse(fmt::format("\"{}\" is missing", name));
}

ValueIndex OperationCall::onlyValue(std::string_view name) const {
    const auto& values = argument(name);
    if (values.size() != 1) refuse(fmt::format("\"{}\" must be a single value", name));
    return values[0];
}

Operand OperationCall::operandFor(ValueIndex index) {
    const TensorType* type = knownValues_.type(index);
    if (!type) throw NotYetKnown();
    const auto found = std::ranges::find(operands_, index);
    const auto slot = static_cast<std::size_t>(found - operands_.begin());
    if (found == operands_.end()) operands_.push_back(index); // into this slot
    return {slot, *type};
}

Tensor OperationCall::elementsOf(ValueIndex index) const {
    auto elements = knownValues_.elements(index);
    if (!elements) throw NotYetKnown();
    return std::move(*elements);
}

ValueType OperationCall::declared(std::size_t result) const {
    if (result >= operation_.results.size()) refuse("it has too few results");
    return knownValues_.value(operation_.results[result]).type;
}

bool OperationCall::has(std::string_view name) const {
    return std::ranges::any_of(operation_.arguments,
                               [&](const auto& argument) { return argument.name == name; });
}

Operand OperationCall::input(std::string_view name) { return operandFor(onlyValue(name)); }

std::vector<Operand> OperationCall::inputs(std::string_view name) {
    std::vector<Operand> operands;
    for (const ValueIndex index : argument(name)) operands.push_back(operandFor(index));
    return operands;
}

TensorType OperationCall::typeOf(std::string_view name) const {
    const TensorType* type = knownValues_.type(onlyValue(name));
    if (!type) throw NotYetKnown();
    return *type;
}

bool OperationCall::isKnown(std::string_view name) const {
    const ValueIndex index = onlyValue(name);
    return knownValues_.value(index).constant || knownValues_.elements(index);
}

std::shared_ptr<const void> OperationCall::derived(std::string_view name, const std::string& derivedName,
                                                   const DerivedConstants::Make& make) {
    const ValueIndex index = onlyValue(name);
    if (const auto& constant = knownValues_.value(index).constant)
        return knownValues_.derivedConstants.get(*constant, derivedName, make);
    return make(elementsOf(index));
}

Tensor OperationCall::value(std::string_view name) { return elementsOf(onlyValue(name)); }

std::vector<Tensor> OperationCall::values(std::string_view name) {
    std::vector<Tensor> tensors;
    for (const ValueIndex index : argument(name)) tensors.push_back(elementsOf(index));
    return tensors;
}

std::shared_ptr<const Constant> OperationCall::constant(std::string_view name) const {
    return knownValues_.value(onlyValue(name)).constant;
}

Kernel prepare(Call& call, bool keepsCompressed) {
    const Operation& operation = call.operation();
    const auto found = kernels().find(operation.type);
    if (found == kernels().end())
        throw MLModelError(MLModelError::Reason::unsupported, "The model's operation \"" + operation.name +
                                                                  "\" has the unsupported type \"" +
                                                                  operation.type + "\".");
    Kernel kernel = found->second(call);
    // `pieces` is a function that unpacks any piece of compressed weights. Here it unpacks all of them.
    if (kernel.pieces && !keepsCompressed)
        kernel.computedResults = {assembled(kernel.results.at(0).shape, kernel.pieces)};
    if (!kernel.computedResults.empty()) { // the results are already computed
        kernel.results.clear();
        for (const Tensor& tensor : kernel.computedResults) kernel.results.push_back(tensor.type);
    }
    if (operation.results.size() > kernel.results.size()) call.refuse("it has too many results");
    for (std::size_t i = 0; i < operation.results.size(); ++i)
        if (!agree(call.declared(i).shape, kernel.results[i].shape))
            call.refuse("its result has a different shape than the model declares");
    return kernel;
}

std::shared_ptr<void> allocateForRun(std::size_t bytes) {
    // The constructor of a tensor throws the `MLModelError` if the size is impossible.
    const auto elementCount = static_cast<std::int64_t>((bytes + 3) / 4); // of four bytes each
    return Tensor({Kind::integer, {elementCount}}).memory;
}

std::vector<Tensor> runOnce(const Kernel& kernel, const std::vector<Tensor>& operands) {
    if (!kernel.computedResults.empty()) return kernel.computedResults; // the results are already computed
    std::vector<Tensor> results;
    if (!kernel.views.empty()) { // the results are parts of the operands
        for (std::size_t i = 0; i < kernel.views.size(); ++i) {
            const auto& memory = operands[kernel.views[i].input.slot].memory;
            Tensor view;
            view.type = kernel.results[i];
            const std::int64_t offset = kernel.views[i].offset * view.type.elementBytes();
            view.memory = {memory, static_cast<std::byte*>(memory.get()) + offset};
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
    const std::shared_ptr<void> scratch = allocateForRun(kernel.scratchBytes);
    kernel.run({inputs.data(), outputs.data(), scratch.get()});
    return results;
}

std::vector<Tensor> evaluate(const Operation& operation, const KnownValues& knownValues) {
    OperationCall call(operation, knownValues);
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
        reads.insert(reads.end(), block.capturedValues.begin(), block.capturedValues.end());
    std::ranges::sort(reads);
    reads.erase(std::unique(reads.begin(), reads.end()), reads.end());
    return reads;
}

} // namespace platform::network
