#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <compare>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform::network {

/// Returns the kind of elements that kernels use for this type of stored elements.
Kind kindOf(ElementType type);

/// Returns the elements of a constant in the form that kernels read. Constants that are already stored in
/// this form, in single precision or as 32-bit integers, aren't copied.
Tensor toTensor(const Constant& constant);

/// Caches data that kernels derive from the constants of a model folder, such as weights packed for faster
/// products. All functions of the model share the cache, and so do their plans (see `Plan`). Derived data is
/// freed when none of them needs it any more. Thread-safe.
class DerivedConstants {
public:
    explicit DerivedConstants(std::int64_t minWidth = 0) : minQuantizedMatrixWidth(minWidth) {}
    /// How wide matrices must be for arithmetic with small integers, see `MLModelConfiguration`. Kernels get
    /// this setting from here, like the constants.
    const std::int64_t minQuantizedMatrixWidth;

    using Make = std::function<std::shared_ptr<const void>(const Tensor&)>;
    /// Returns the data that `make` derives from a constant, and calls `make` only if the data isn't cached
    /// yet. `derivedName` names the result, such as "winograd", because kernels may derive different data
    /// from the same constant.
    std::shared_ptr<const void> get(const Constant& constant, const std::string& derivedName,
                                    const Make& make);
    /// Returns the elements in the form that kernels read. They aren't converted again while they are in use.
    Tensor cachedTensor(const Constant& constant);

private:
    struct Key {
        const void* eightBits; ///< address of `Constant::eightBits`; null unless the constant is in 8 bits
        std::uint64_t dataId;  ///< `ConstantData::uniqueId`; 0 for constants in 8 bits
        ElementType element;
        Shape shape;
        std::string derivedName; ///< see `get`
        auto operator<=>(const Key&) const = default;
    };
    std::mutex mutex_;
    std::map<Key, std::weak_ptr<const void>> cache_;
};

/// What is known about the values of a function. While the function is planned, some of their types and
/// elements are still unknown. While it runs, all are known.
class KnownValues {
public:
    explicit KnownValues(DerivedConstants& constants) : derivedConstants(constants) {}
    virtual ~KnownValues() = default;
    DerivedConstants& derivedConstants;

    virtual const Value& value(ValueIndex index) const = 0;
    /// Null if the type isn't known yet.
    virtual const TensorType* type(ValueIndex index) const = 0;
    /// Empty if the elements aren't known yet.
    virtual std::optional<Tensor> elements(ValueIndex index) const = 0;
};

/// Thrown if a `Prepare` function asks for something that is known only during a prediction.
struct NotYetKnown {};

/// The `Call` that a `Prepare` function receives: an operation, and what is known about its arguments. Throws
/// `NotYetKnown` if asked for anything else.
class OperationCall : public Call {
public:
    OperationCall(const Operation& operation, const KnownValues& knownValues)
        : operation_(operation), knownValues_(knownValues) {}

    std::int64_t minQuantizedMatrixWidth() const override {
        return knownValues_.derivedConstants.minQuantizedMatrixWidth;
    }
    const Operation& operation() const override { return operation_; }
    ValueType declared(std::size_t result) const override;
    bool has(std::string_view argument) const override;
    Operand input(std::string_view argument) override;
    std::vector<Operand> inputs(std::string_view argument) override;
    TensorType typeOf(std::string_view argument) const override;
    bool isKnown(std::string_view argument) const override;
    std::shared_ptr<const void> derived(std::string_view argument, const std::string& derivedName,
                                        const DerivedConstants::Make& make) override;
    Tensor value(std::string_view argument) override;
    std::vector<Tensor> values(std::string_view argument) override;
    std::shared_ptr<const PlannedBlock> block(const std::string& argument,
                                              const std::vector<TensorType>& parameters,
                                              bool resultsOverwriteParameters) override;
    std::shared_ptr<const Constant> constant(std::string_view argument) const override;
    std::vector<Tensor> runBlock(const std::string& argument, const std::vector<Tensor>& parameters) override;

    /// The values that the kernel reads. `Operand::slot` is an index into this list.
    const std::vector<ValueIndex>& operands() const { return operands_; }

private:
    const std::vector<ValueIndex>& argument(std::string_view name) const;
    ValueIndex onlyValue(std::string_view name) const;
    Operand operandFor(ValueIndex index);
    Tensor elementsOf(ValueIndex index) const;

    const Operation& operation_;
    const KnownValues& knownValues_;
    std::vector<ValueIndex> operands_;
    /// The last plan that `runBlock` made for each block, with the types of its parameters.
    std::map<std::string, std::pair<std::vector<TensorType>, std::shared_ptr<const PlannedBlock>>> lastPlans_;
};

/// Prepares an operation. Throws an `MLModelError` with `unsupported` if there is no kernel for it. If the
/// operation unpacks compressed weights, that is done immediately. But if `keepsCompressed` is set and the
/// kernel has `Kernel::pieces`, the caller unpacks them itself, a piece at a time.
Kernel prepare(Call& call, bool keepsCompressed = false);

/// Allocates memory for a run. Throws an `MLModelError` if a damaged model needs an impossible amount.
std::shared_ptr<void> allocateForRun(std::size_t bytes);

/// Runs a kernel once, in newly allocated memory. Views still share the memory of their operand.
std::vector<Tensor> runOnce(const Kernel& kernel, const std::vector<Tensor>& operands);

/// Prepares and runs an operation whose arguments are all known.
std::vector<Tensor> evaluate(const Operation& operation, const KnownValues& knownValues);

/// Whether an operation's results are random.
bool isRandom(const Operation& operation);

/// Returns every value that an operation reads, including those that its blocks capture.
std::vector<ValueIndex> valuesReadBy(const Operation& operation);

} // namespace platform::network
