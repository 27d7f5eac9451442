#include "Platform/Models/Simplify.h"

#include <algorithm>
#include <utility>

namespace platform::network {
namespace {

class ConstantKnowledge : public Knowledge {
public:
    ConstantKnowledge(const Function& function, DerivedConstants& constants)
        : Knowledge(constants), function_(function), types_(function.values.size()) {}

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

// The constant behind a cast that changes no more than the precision.
std::shared_ptr<const Constant> sameNumbers(const Operation& operation, const Function& function) {
    if (operation.type != "cast" || operation.results.size() != 1) return nullptr;
    for (const auto& argument : operation.arguments) {
        if (argument.name != "x" || argument.values.size() != 1) continue;
        const auto& constant = function.values[argument.values[0]].constant;
        const ElementType to = function.values[operation.results[0]].type.element;
        if (kindOf(constant->element) == Kind::real && kindOf(to) == Kind::real) return constant;
    }
    return nullptr;
}

} // namespace

void foldConstants(Function& function, DerivedConstants& constants) {
    const ConstantKnowledge knowledge(function, constants);
    std::erase_if(function.body.operations, [&](const Operation& operation) {
        const auto reads = valuesReadBy(operation);
        if (!operation.blocks.empty() || !std::all_of(reads.begin(), reads.end(), [&](ValueIndex index) {
                return function.values[index].constant;
            }))
            return false;
        if (auto same = sameNumbers(operation, function)) {
            function.values[operation.results[0]].constant = std::move(same);
            return true;
        }
        const auto results = evaluate(operation, knowledge);
        for (std::size_t i = 0; i < operation.results.size(); ++i) {
            auto constant = std::make_shared<Constant>();
            const TensorType& type = results[i].type;
            constant->element = type.kind == Kind::real ? ElementType::fp32 : ElementType::int32;
            constant->shape = type.shape;
            constant->byteCount = static_cast<std::size_t>(type.count()) * 4;
            constant->data = std::static_pointer_cast<const std::byte>(results[i].memory);
            function.values[operation.results[i]].constant = std::move(constant);
        }
        return true;
    });
}

} // namespace platform::network
