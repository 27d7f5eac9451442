#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace platform::network {

Kind kindOf(ElementType type);

/// Returns the elements of a constant in the form that kernels read. Single precision and 32-bit integers
/// aren't copied.
Tensor expand(const Constant& constant);

/// What kernels derived from the constants of a folder, shared by its functions and their plans as long as
/// one of them needs it. Thread-safe.
class DerivedConstants {
public:
    explicit DerivedConstants(std::int64_t width = 0) : minEightBitWidth(width) {}
    const std::int64_t minEightBitWidth; ///< that of `MLModelConfiguration`

    using Make = std::function<std::shared_ptr<const void>(const Tensor&)>;
    std::shared_ptr<const void> get(const Constant& constant, const std::string& form, const Make& make);
    /// The elements in the form that kernels read, converted only once.
    Tensor expanded(const Constant& constant);

private:
    using Key = std::tuple<const void*, std::uint64_t, ElementType, Shape, std::string>;
    std::mutex mutex_;
    std::map<Key, std::weak_ptr<const void>> known_;
};

/// What is known about the values of a function: much while it is planned, everything while it runs.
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

/// Thrown out of a `Prepare` that asks for something known only during a prediction.
struct NotYetKnown {};

/// The call that a `Prepare` receives. It answers from what is known so far.
class KnownCall : public Call {
public:
    KnownCall(const Operation& operation, const KnownValues& knownValues)
        : operation_(operation), knownValues_(knownValues) {}

    std::int64_t minEightBitWidth() const override { return knownValues_.derivedConstants.minEightBitWidth; }
    const Operation& operation() const override { return operation_; }
    ValueType declared(std::size_t result) const override;
    bool has(std::string_view argument) const override;
    Operand input(std::string_view argument) override;
    std::vector<Operand> inputs(std::string_view argument) override;
    TensorType typeOf(std::string_view argument) const override;
    bool isKnown(std::string_view argument) const override;
    std::shared_ptr<const void> derived(std::string_view argument, const std::string& form,
                                        const DerivedConstants::Make& make) override;
    Tensor value(std::string_view argument) override;
    std::vector<Tensor> values(std::string_view argument) override;
    std::shared_ptr<const PlannedBlock> block(const std::string& argument,
                                              const std::vector<TensorType>& parameters,
                                              bool replacesParameters) override;
    std::shared_ptr<const Constant> constant(std::string_view argument) const override;
    std::vector<Tensor> runBlock(const std::string& argument, const std::vector<Tensor>& parameters) override;

    /// The values of the operands; `Operand::slot` is an index into them.
    const std::vector<ValueIndex>& operands() const { return operands_; }

private:
    const std::vector<ValueIndex>& argument(std::string_view name) const;
    ValueIndex single(std::string_view name) const;
    Operand operandFor(ValueIndex index);
    Tensor elementsOf(ValueIndex index) const;

    const Operation& operation_;
    const KnownValues& knownValues_;
    std::vector<ValueIndex> operands_;
    /// The last plan that `runBlock` made for each argument, with its parameter types.
    std::map<std::string, std::pair<std::vector<TensorType>, std::shared_ptr<const PlannedBlock>>> lastRun_;
};

/// Prepares an operation; throws `unsupported` if there is no kernel for it. With `inPieces`, a constant that
/// can be computed piece by piece is left uncomputed.
Kernel prepare(Call& call, bool inPieces = false);

/// Runs a kernel once, in newly allocated memory.
std::vector<Tensor> runOnce(const Kernel& kernel, const std::vector<Tensor>& operands);

/// Prepares and runs an operation whose arguments are all known.
std::vector<Tensor> evaluate(const Operation& operation, const KnownValues& knownValues);

/// Whether an operation's results are random.
bool isRandom(const Operation& operation);

/// Returns every value that an operation reads, including those that its blocks take from outside.
std::vector<ValueIndex> valuesReadBy(const Operation& operation);

} // namespace platform::network
