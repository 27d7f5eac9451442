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

/// The elements of a constant as kernels read them. Single precision and 32-bit integers stay where they lie.
Tensor expand(const Constant& constant);

/// What kernels worked out from the constants of a folder, shared by its functions and their plans for as
/// long as one of them needs it. Safe to use from any thread.
class DerivedConstants {
public:
    explicit DerivedConstants(std::int64_t width = 0) : eightBitWidth(width) {}
    const std::int64_t eightBitWidth; ///< that of `MLModelConfiguration`

    using Make = std::function<std::shared_ptr<const void>(const Tensor&)>;
    std::shared_ptr<const void> get(const Constant& constant, const std::string& form, const Make& make);
    /// The elements as kernels read them, converted once.
    Tensor expanded(const Constant& constant);

private:
    using Key = std::tuple<const void*, std::uint64_t, ElementType, Shape, std::string>;
    std::mutex mutex_;
    std::map<Key, std::weak_ptr<const void>> known_;
};

/// What is known of a function's values at some moment: much while it is planned, all while it runs.
class Knowledge {
public:
    explicit Knowledge(DerivedConstants& constants) : derivedConstants(constants) {}
    virtual ~Knowledge() = default;
    DerivedConstants& derivedConstants;

    virtual const Value& value(ValueIndex index) const = 0;
    /// Null while the type isn't known.
    virtual const TensorType* type(ValueIndex index) const = 0;
    /// Nothing while the elements aren't known.
    virtual std::optional<Tensor> elements(ValueIndex index) const = 0;
};

/// Thrown through a `Prepare` by a question that only a prediction can answer.
struct NotYetKnown {};

/// An operation as its `Prepare` sees it, on the ground of what is known.
class KnownCall : public Call {
public:
    KnownCall(const Operation& operation, const Knowledge& knowledge)
        : operation_(operation), knowledge_(knowledge) {}

    std::int64_t eightBitWidth() const override { return knowledge_.derivedConstants.eightBitWidth; }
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

    /// The values that `Operand::slot` counts.
    const std::vector<ValueIndex>& operands() const { return operands_; }

private:
    const std::vector<ValueIndex>& argument(std::string_view name) const;
    ValueIndex single(std::string_view name) const;
    Operand operandFor(ValueIndex index);
    Tensor elementsOf(ValueIndex index) const;

    const Operation& operation_;
    const Knowledge& knowledge_;
    std::vector<ValueIndex> operands_;
    /// The blocks that `runBlock` ran last, by argument, with the types that they are planned for.
    std::map<std::string, std::pair<std::vector<TensorType>, std::shared_ptr<const PlannedBlock>>> lastRun_;
};

/// Prepares an operation; throws `unsupported` for one that the table lacks. A constant that can be worked
/// out in pieces is left at that if the caller wants it so.
Kernel prepare(Call& call, bool inPieces = false);

/// Runs a kernel once, in memory of its own.
std::vector<Tensor> runOnce(const Kernel& kernel, const std::vector<Tensor>& operands);

/// Prepares and runs an operation whose arguments are all known.
std::vector<Tensor> evaluate(const Operation& operation, const Knowledge& knowledge);

/// Whether an operation gives something else each time, whatever it reads.
bool isRandom(const Operation& operation);

/// Every value that an operation reads, those that its blocks take from outside included.
std::vector<ValueIndex> valuesReadBy(const Operation& operation);

} // namespace platform::network
