#include "Platform/Models/Network/Simplify.h"

#include "Platform/Models/Float16.h"
#include "Platform/Models/Kernels/StoredElements.h"
#include "Platform/Models/Network/EightBitWeights.h"
#include "Platform/Models/Network/Plan.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <utility>

namespace platform::network {
namespace {

/// Knows only the constants of a function. That is enough to compute operations whose arguments are constant.
class KnownConstants : public KnownValues {
public:
    KnownConstants(const Function& function, DerivedConstants& constants)
        : KnownValues(constants), function_(function), types_(function.values.size()) {}

    const Value& value(ValueIndex index) const override { return function_.values[index]; }
    const TensorType* type(ValueIndex index) const override {
        const auto& constant = function_.values[index].constant;
        if (!constant) return nullptr;
        types_[index] = {kindOf(constant->element), constant->shape};
        return &types_[index];
    }
    std::optional<Tensor> elements(ValueIndex index) const override {
        const auto& constant = function_.values[index].constant;
        return constant ? std::optional(derivedConstants.expanded(*constant)) : std::nullopt;
    }

private:
    const Function& function_;
    mutable std::vector<TensorType> types_;
};

// Returns the constant that a cast reads, if the cast changes only the precision.
std::shared_ptr<const Constant> precisionCastSource(const Operation& operation, const Function& function) {
    if (operation.type != "cast" || operation.results.size() != 1) return nullptr;
    for (const auto& argument : operation.arguments) {
        if (argument.name != "x" || argument.values.size() != 1) continue;
        const auto& constant = function.values[argument.values[0]].constant;
        const ElementType to = function.values[operation.results[0]].type.element;
        if (kindOf(constant->element) == Kind::real && kindOf(to) == Kind::real) return constant;
    }
    return nullptr;
}

// Returns a constant with these elements. Large weights stay in half precision if the program declares them
// so, which halves the memory of a model.
std::shared_ptr<const Constant> stored(const Tensor& tensor, ElementType declared) {
    auto constant = std::make_shared<Constant>();
    constant->shape = tensor.type.shape;
    const auto count = static_cast<std::size_t>(tensor.type.count());
    constexpr std::size_t minHalfPrecisionCount = 4096; // elements
    if (declared == ElementType::fp16 && tensor.type.kind == Kind::real && count >= minHalfPrecisionCount) {
        const std::shared_ptr<Float16[]> halves(new Float16[count]);
        convert(tensor.reals(), halves.get(), count);
        constant->element = ElementType::fp16;
        constant->byteCount = count * sizeof(Float16);
        constant->data = std::make_shared<const ConstantData>(
            std::shared_ptr<const std::byte>(halves, reinterpret_cast<const std::byte*>(halves.get())));
    } else {
        constant->element = tensor.type.kind == Kind::real ? ElementType::fp32 : ElementType::int32;
        constant->byteCount = count * 4;
        constant->data =
            std::make_shared<const ConstantData>(std::static_pointer_cast<const std::byte>(tensor.memory));
    }
    return constant;
}

/// Returns a key that identifies unpacked weights. Two operations have the same key if they unpack the same
/// weights in the same way, even in different functions. `unpacked` holds the keys of arguments that were
/// unpacked themselves.
std::string unpackingKey(const Operation& operation, const Function& function,
                         const std::map<ValueIndex, std::string>& unpacked) {
    std::string key = operation.type;
    const auto add = [&](auto part) { key.append(reinterpret_cast<const char*>(&part), sizeof part); };
    add(function.values[operation.results[0]].type.element);
    for (const auto& argument : operation.arguments) {
        key += argument.name;
        for (const ValueIndex index : argument.values) {
            if (const auto known = unpacked.find(index); known != unpacked.end()) {
                key += known->second;
                continue;
            }
            const Constant& constant = *function.values[index].constant;
            add(constant.element);
            add(constant.shape.size());
            for (const std::int64_t size : constant.shape) add(size);
            // Functions share their weights, so these are identified by their number. But each function has
            // its own copy of small settings, which are compared by content.
            constexpr std::size_t longestSetting = 64;
            if (constant.byteCount > longestSetting)
                add(constant.data->number);
            else
                key.append(reinterpret_cast<const char*>(constant.data->get().get()), constant.byteCount);
            for (const std::string& text : constant.texts) key += text;
        }
    }
    return key;
}

/// Converts weights that were stored uncompressed, or returns what another function has converted already.
std::shared_ptr<const Constant> toEightBits(const EightBitWeights& weights, ValueIndex value,
                                            const std::shared_ptr<const Constant>& constant,
                                            UnpackedWeights& unpacked) {
    std::weak_ptr<const Constant>& shared = unpacked[fmt::format(
        "8 {} {} {}", weights.isTransposed(value), constant->data->number, fmt::join(constant->shape, " "))];
    auto made = shared.lock();
    if (!made)
        shared = made = weights.make(value, constant->shape,
                                     [data = constant->data->get(), element = constant->element](
                                         std::int64_t first, std::int64_t count, float* to) {
                                         readElements(data.get(), element, first, count, to);
                                     });
    return made;
}

} // namespace

void foldConstants(Function& function, DerivedConstants& constants, UnpackedWeights& unpacked) {
    const KnownConstants knownValues(function, constants);
    std::map<ValueIndex, std::string> keys;
    const EightBitWeights weights(function, constants.minQuantizedMatrixWidth);
    // Only results of the declared shape are converted. If the shape differs, the operations that read the
    // result decide whether it fits.
    const auto fitsEightBits = [&](ValueIndex value, const Shape& found) {
        return weights.contains(value) && found == function.values[value].type.shape;
    };
    // Computes the results of an operation and makes them constants. Returns false if that is impossible,
    // usually because an argument isn't constant.
    const auto fold = [&](const Operation& operation, const std::vector<ValueIndex>& reads) {
        if (!operation.blocks.empty() || isRandom(operation) ||
            !std::all_of(reads.begin(), reads.end(),
                         [&](ValueIndex index) { return function.values[index].constant; }))
            return false;
        if (auto same = precisionCastSource(operation, function)) {
            function.values[operation.results[0]].constant = std::move(same);
            return true;
        }
        // Compressed weights are shared if another function has already unpacked them in the same way.
        std::weak_ptr<const Constant>* shared = nullptr;
        if (operation.type.starts_with("constexpr_")) {
            std::string key = unpackingKey(operation, function, keys);
            if (weights.contains(operation.results[0]))
                key += weights.isTransposed(operation.results[0]) ? "in 8 bits, turned" : "in 8 bits";
            for (std::size_t i = 0; i < operation.results.size(); ++i)
                keys[operation.results[i]] = key + static_cast<char>(i);
            if (operation.results.size() == 1) shared = &unpacked[key];
            if (auto known = shared ? shared->lock() : nullptr) {
                function.values[operation.results[0]].constant = std::move(known);
                return true;
            }
        }
        std::vector<Tensor> results;
        // Converts compressed weights to 8 bits piece by piece, if possible, so that they aren't unpacked as
        // a whole.
        if (shared && weights.contains(operation.results[0])) {
            KnownCall call(operation, knownValues);
            const Kernel kernel = prepare(call, true);
            if (kernel.pieces && fitsEightBits(operation.results[0], kernel.results[0].shape)) {
                *shared = function.values[operation.results[0]].constant =
                    weights.make(operation.results[0], kernel.results[0].shape, kernel.pieces);
                return true;
            }
            results = kernel.known;
        }
        if (results.empty()) results = evaluate(operation, knownValues);
        for (std::size_t i = 0; i < operation.results.size(); ++i) {
            Value& value = function.values[operation.results[i]];
            const auto& elements = results[i];
            // Results are converted immediately. The unpacked weights of several layers together would need
            // too much memory.
            value.constant =
                fitsEightBits(operation.results[i], elements.type.shape) && elements.type.kind == Kind::real
                    ? weights.make(operation.results[i], elements.type.shape,
                                   [&](std::int64_t first, std::int64_t count, float* to) {
                                       std::copy_n(elements.reals() + first, count, to);
                                   })
                    : stored(elements, value.type.element);
            if (shared) *shared = value.constant;
        }
        return true;
    };
    // Constants that only serve to compute others are freed as soon as that is done.
    std::vector<std::size_t> readers(function.values.size(), 0);
    for (const ValueIndex result : function.body.results) ++readers[result];
    for (const Operation& operation : function.body.operations)
        for (const ValueIndex read : valuesReadBy(operation)) ++readers[read];
    const auto dropUnread = [&](ValueIndex value) {
        if (readers[value] == 0) function.values[value].constant = nullptr;
    };
    for (ValueIndex value = 0; value < readers.size(); ++value) dropUnread(value);
    std::erase_if(function.body.operations, [&](const Operation& operation) {
        const auto reads = valuesReadBy(operation);
        if (!fold(operation, reads)) return false;
        for (const ValueIndex read : reads) {
            --readers[read];
            dropUnread(read);
        }
        for (const ValueIndex result : operation.results) dropUnread(result);
        return true;
    });
    for (std::size_t i = 0; i < function.values.size(); ++i)
        if (auto& constant = function.values[i].constant;
            constant && constant->data && fitsEightBits(i, constant->shape))
            constant = toEightBits(weights, i, constant, unpacked);

    weights.adaptProducts(function);
}

void propagateConstants(Function& block, const Function& enclosing) {
    auto& parameters = block.body.parameters;
    const std::size_t own = parameters.size() - block.outside.size();
    std::vector<ValueIndex> remaining(parameters.begin(),
                                      parameters.begin() + static_cast<std::ptrdiff_t>(own));
    std::vector<ValueIndex> outside;
    for (std::size_t i = 0; i < block.outside.size(); ++i) {
        const auto& constant = enclosing.values[block.outside[i]].constant;
        if (constant) {
            block.values[parameters[own + i]].constant = constant;
            continue;
        }
        remaining.push_back(parameters[own + i]);
        outside.push_back(block.outside[i]);
    }
    parameters = std::move(remaining);
    block.outside = std::move(outside);
}

void loadConstants(const Function& function) {
    std::vector<bool> isRead(function.values.size(), false);
    for (const ValueIndex result : function.body.results) isRead[result] = true;
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        if (!isStateOperation(*operation) &&
            std::none_of(operation->results.begin(), operation->results.end(),
                         [&](ValueIndex result) { return isRead[result]; }))
            continue;
        for (const ValueIndex read : valuesReadBy(*operation)) isRead[read] = true;
        for (const auto& [name, block] : operation->blocks) loadConstants(block);
    }
    for (std::size_t i = 0; i < isRead.size(); ++i)
        if (const auto& constant = function.values[i].constant; isRead[i] && constant && constant->data)
            constant->data->keep();
}

} // namespace platform::network
