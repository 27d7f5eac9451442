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
        return constant ? std::optional(derivedConstants.cachedTensor(*constant)) : std::nullopt;
    }

private:
    const Function& function_;
    mutable std::vector<TensorType> types_; ///< what `type` returns pointers to
};

/// Returns the constant that an operation reads, if it is a cast that changes only the precision. All
/// arguments must be constants.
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

/// Returns a constant with these elements. Large weights stay in half precision if `declared` is `fp16`,
/// which halves the memory of a model.
std::shared_ptr<const Constant> makeConstant(const Tensor& tensor, ElementType declared) {
    auto constant = std::make_shared<Constant>();
    constant->shape = tensor.type.shape;
    const auto count = static_cast<std::size_t>(tensor.type.count());
    constexpr std::size_t minHalfPrecisionCount = 4096; // fewer elements hardly take memory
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
/// weights in the same way, even in different functions. An argument may be the result of another such
/// operation; `earlierKeys` then holds its key.
std::string unpackingKey(const Operation& operation, const Function& function,
                         const std::map<ValueIndex, std::string>& earlierKeys) {
    std::string key = operation.type;
    const auto add = [&](auto part) { key.append(reinterpret_cast<const char*>(&part), sizeof part); };
    add(function.values[operation.results[0]].type.element);
    for (const auto& argument : operation.arguments) {
        key += argument.name;
        for (const ValueIndex index : argument.values) {
            if (const auto earlier = earlierKeys.find(index); earlier != earlierKeys.end()) {
                key += earlier->second;
                continue;
            }
            const Constant& constant = *function.values[index].constant;
            add(constant.element);
            add(constant.shape.size());
            for (const std::int64_t size : constant.shape) add(size);
            // Functions share the data of their weights, so its id identifies them. But each function has its
            // own copy of small settings, which are compared by content.
            constexpr std::size_t longestSetting = 64; // bytes
            if (constant.byteCount > longestSetting)
                add(constant.data->uniqueId);
            else
                key.append(reinterpret_cast<const char*>(constant.data->get().get()), constant.byteCount);
            for (const std::string& text : constant.texts) key += text;
        }
    }
    return key;
}

/// Replaces operations that have only constant arguments by their results, which are constants, too.
class ConstantFolding {
public:
    ConstantFolding(Function& function, DerivedConstants& constants, UnpackedWeights& unpackedWeights)
        : function_(function),
          knownValues_(function, constants),
          eightBitWeights_(function, constants.minQuantizedMatrixWidth),
          unpackedWeights_(unpackedWeights),
          readerCounts_(function.values.size(), 0) {}

    void run() {
        for (const ValueIndex result : function_.body.results) ++readerCounts_[result];
        for (const Operation& operation : function_.body.operations)
            for (const ValueIndex read : valuesReadBy(operation)) ++readerCounts_[read];
        for (ValueIndex value = 0; value < readerCounts_.size(); ++value) freeIfUnread(value);
        std::erase_if(function_.body.operations, [&](const Operation& operation) {
            const auto reads = valuesReadBy(operation);
            const bool readsOnlyConstants = std::ranges::all_of(
                reads, [&](ValueIndex read) { return function_.values[read].constant != nullptr; });
            if (!readsOnlyConstants || !operation.blocks.empty() || isRandom(operation)) return false;
            fold(operation);
            // Constants that only serve to compute others are freed as soon as that is done.
            for (const ValueIndex read : reads) {
                --readerCounts_[read];
                freeIfUnread(read);
            }
            for (const ValueIndex result : operation.results) freeIfUnread(result);
            return true;
        });
        for (ValueIndex value = 0; value < function_.values.size(); ++value)
            if (auto& constant = function_.values[value].constant;
                constant && constant->data && becomesEightBits(value, constant->shape))
                constant = toEightBits(value, constant);
        eightBitWeights_.updateTransposeSettings(function_);
    }

private:
    void freeIfUnread(ValueIndex value) {
        if (readerCounts_[value] == 0) function_.values[value].constant = nullptr;
    }

    /// Computes the results of an operation and makes them constants.
    void fold(const Operation& operation) {
        // A cast that changes only the precision is skipped.
        if (auto source = precisionCastSource(operation, function_))
            function_.values[operation.results[0]].constant = std::move(source);
        else if (operation.type.starts_with("constexpr_"))
            unpackWeights(operation);
        else
            storeResults(operation, evaluate(operation, knownValues_));
    }

    /// Computes the results of an operation that unpacks compressed weights. If another function of the model
    /// has already unpacked them in the same way, shares its constant.
    void unpackWeights(const Operation& operation) {
        std::string key = unpackingKey(operation, function_, unpackingKeys_);
        const ValueIndex weights = operation.results[0];
        if (eightBitWeights_.selects(weights))
            key += eightBitWeights_.isTransposed(weights) ? "in 8 bits, turned" : "in 8 bits";
        for (std::size_t i = 0; i < operation.results.size(); ++i) {
            const char resultNumber = static_cast<char>(i);
            unpackingKeys_[operation.results[i]] = key + resultNumber;
        }
        // Only operations with a single result share it.
        if (operation.results.size() != 1) return storeResults(operation, evaluate(operation, knownValues_));

        std::shared_ptr<const Constant>& constant = function_.values[weights].constant;
        std::weak_ptr<const Constant>& shared = unpackedWeights_[key];
        constant = shared.lock();
        if (constant) return;
        std::vector<Tensor> results;
        if (eightBitWeights_.selects(weights)) {
            // If possible, converts the weights to 8 bits piece by piece, without unpacking them as a whole.
            // Weights with another shape than the declared one aren't converted.
            OperationCall call(operation, knownValues_);
            const Kernel kernel = prepare(call, /*keepsCompressed=*/true);
            if (kernel.pieces && becomesEightBits(weights, kernel.results[0].shape)) {
                shared = constant = eightBitWeights_.make(weights, kernel.results[0].shape, kernel.pieces);
                return;
            }
            results = kernel.computedResults; // empty unless the kernel has already computed them
        }
        if (results.empty()) results = evaluate(operation, knownValues_);
        storeResults(operation, results);
        shared = constant;
    }

    /// Turns the results of an operation into constants. Large weights are converted to 8 bits immediately,
    /// because the unpacked weights of several layers together would need too much memory.
    void storeResults(const Operation& operation, const std::vector<Tensor>& results) {
        for (std::size_t i = 0; i < operation.results.size(); ++i) {
            const ValueIndex index = operation.results[i];
            Value& value = function_.values[index];
            const Tensor& tensor = results[i];
            const auto readPiece = [&](std::int64_t first, std::int64_t count, float* to) {
                std::copy_n(tensor.reals() + first, count, to);
            };
            if (becomesEightBits(index, tensor.type.shape) && tensor.type.kind == Kind::real)
                value.constant = eightBitWeights_.make(index, tensor.type.shape, readPiece);
            else
                value.constant = makeConstant(tensor, value.type.element);
        }
    }

    /// Whether a value is held in 8 bits. If its actual shape isn't the declared one, it isn't converted, and
    /// the operations that read it decide whether it fits.
    bool becomesEightBits(ValueIndex value, const Shape& actualShape) const {
        return eightBitWeights_.selects(value) && actualShape == function_.values[value].type.shape;
    }

    /// Converts uncompressed weights to 8 bits. If another function of the model has already converted them,
    /// shares its constant.
    std::shared_ptr<const Constant> toEightBits(ValueIndex value,
                                                const std::shared_ptr<const Constant>& constant) {
        // This key differs from every `unpackingKey`, because those begin with a letter.
        std::weak_ptr<const Constant>& shared =
            unpackedWeights_[fmt::format("8 {} {} {}", eightBitWeights_.isTransposed(value),
                                         constant->data->uniqueId, fmt::join(constant->shape, " "))];
        if (auto existing = shared.lock()) return existing;
        const std::shared_ptr<const std::byte> data = constant->data->get();
        const auto readPiece = [&](std::int64_t first, std::int64_t count, float* to) {
            readElements(data.get(), constant->element, first, count, to);
        };
        auto converted = eightBitWeights_.make(value, constant->shape, readPiece);
        shared = converted;
        return converted;
    }

    Function& function_;
    const KnownConstants knownValues_;
    const EightBitWeights eightBitWeights_;
    UnpackedWeights& unpackedWeights_;                ///< those of all functions of the model
    std::map<ValueIndex, std::string> unpackingKeys_; ///< of this function's weights, see `unpackingKey`
    std::vector<std::size_t> readerCounts_;           ///< how many operations and outputs read each value
};

} // namespace

void foldConstants(Function& function, DerivedConstants& constants, UnpackedWeights& unpackedWeights) {
    ConstantFolding(function, constants, unpackedWeights).run();
}

void propagateConstants(Function& block, const Function& enclosing) {
    // The last parameters stand for captured values, which the block uses from the enclosing function.
    auto& parameters = block.body.parameters;
    const std::size_t firstCaptured = parameters.size() - block.capturedValues.size();
    std::vector<ValueIndex> remainingParameters(
        parameters.begin(), parameters.begin() + static_cast<std::ptrdiff_t>(firstCaptured));
    std::vector<ValueIndex> remainingCapturedValues;
    for (std::size_t i = 0; i < block.capturedValues.size(); ++i) {
        const ValueIndex parameter = parameters[firstCaptured + i];
        if (const auto& constant = enclosing.values[block.capturedValues[i]].constant) {
            block.values[parameter].constant = constant;
        } else {
            remainingParameters.push_back(parameter);
            remainingCapturedValues.push_back(block.capturedValues[i]);
        }
    }
    parameters = std::move(remainingParameters);
    block.capturedValues = std::move(remainingCapturedValues);
}

void loadConstants(const Function& function) {
    std::vector<bool> isNeeded(function.values.size(), false);
    for (const ValueIndex result : function.body.results) isNeeded[result] = true;
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        if (!isStateOperation(*operation) &&
            std::ranges::none_of(operation->results, [&](ValueIndex result) { return isNeeded[result]; }))
            continue;
        for (const ValueIndex read : valuesReadBy(*operation)) isNeeded[read] = true;
        for (const auto& [name, block] : operation->blocks) loadConstants(block);
    }
    for (ValueIndex value = 0; value < isNeeded.size(); ++value)
        if (const auto& constant = function.values[value].constant;
            isNeeded[value] && constant && constant->data)
            constant->data->keep(); // reads the bytes from the file if necessary
}

} // namespace platform::network
