#include "Platform/Models/Network/EightBitWeights.h"

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Network/Evaluation.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace platform::network {
namespace {

/// How an operation reads an argument. If neither `byRow` nor `byColumn` is set, it reads it in another way.
struct Reading {
    bool byRow = false, byColumn = false, isProduct = false;
};

/// Whether a boolean argument is a constant and true.
bool isSet(const Function& function, const Operation& operation, std::string_view name) {
    for (const auto& argument : operation.arguments)
        if (argument.name == name && argument.values.size() == 1)
            if (const auto& constant = function.values[argument.values[0]].constant;
                constant && constant->element == ElementType::boolean)
                return expand(*constant).integers()[0] != 0;
    return false;
}

Reading reading(const Function& function, const Operation& operation, const Operation::Argument& argument) {
    const auto shapeOf = [&](ValueIndex value) { return function.values[value].type.shape; };
    if (argument.values.size() != 1) return {};
    const Shape& shape = shapeOf(argument.values[0]);
    if (operation.type == "linear") return {.byRow = argument.name == "weight", .isProduct = true};
    if (operation.type == "gather") return {.byRow = argument.name == "x" && shape.size() == 2};
    if (operation.type == "matmul" && shape.size() == 2 && (argument.name == "x" || argument.name == "y")) {
        // A product x · y reads the rows of x and the columns of y. Transposing an operand exchanges the two.
        const bool byRow = isSet(function, operation, "transpose_" + argument.name) == (argument.name == "y");
        return {.byRow = byRow, .byColumn = !byRow, .isProduct = true};
    }
    if (operation.type != "conv" || argument.name != "weight" || shape.size() < 3) return {};
    // A convolution with several groups doesn't count. With a single one, the weights cover all channels of
    // the input.
    const bool isOneGroup =
        std::any_of(operation.arguments.begin(), operation.arguments.end(), [&](const auto& other) {
            return other.name == "x" && other.values.size() == 1 &&
                   shapeOf(other.values[0]).size() == shape.size() && shapeOf(other.values[0])[1] == shape[1];
        });
    return {.byRow = isOneGroup, .isProduct = true};
}

} // namespace

EightBitWeights::EightBitWeights(const Function& function, std::int64_t minWidth)
    : use_(function.values.size(), Use::other) {
    if (minWidth <= 0) return;
    struct Readings {
        bool byRow = false, byColumn = false, otherwise = false, inProduct = false;
    };
    std::vector<Readings> readings(function.values.size());
    for (const ValueIndex result : function.body.results) readings[result].otherwise = true;
    // Backwards, because a cast reads its operand in the way in which the cast's result is read later.
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        const bool isCast = operation->type == "cast" && operation->results.size() == 1;
        const Readings ofResult = isCast ? readings[operation->results[0]] : Readings();
        // A value can't be held in 8 bits if it is cast to an integer type or to another shape.
        const auto isSame = [&](ValueIndex operand) {
            const ValueType& result = function.values[operation->results[0]].type;
            return kindOf(result.element) == Kind::real &&
                   result.shape == function.values[operand].type.shape;
        };
        for (const auto& argument : operation->arguments) {
            const Reading own = isCast ? Reading() : reading(function, *operation, argument);
            for (const ValueIndex value : argument.values) {
                Readings& all = readings[value];
                all.byRow |= own.byRow || ofResult.byRow;
                all.byColumn |= own.byColumn || ofResult.byColumn;
                all.otherwise |= isCast && isSame(value) ? ofResult.otherwise : !own.byRow && !own.byColumn;
                all.inProduct |= (own.isProduct && (own.byRow || own.byColumn)) || ofResult.inProduct;
            }
        }
        if (!operation->blocks.empty())
            for (const ValueIndex value : valuesReadBy(*operation)) readings[value].otherwise = true;
    }
    for (std::size_t i = 0; i < use_.size(); ++i) {
        const ValueType& type = function.values[i].type;
        const Readings& all = readings[i];
        // A value can't be read both by row and by column, because it is stored in one way only.
        if (all.inProduct && !all.otherwise && all.byRow != all.byColumn &&
            kindOf(type.element) == Kind::real && hasKnownSizes(type.shape) && !type.shape.empty() &&
            type.shape[0] >= minWidth && product(type.shape, 1) >= minWidth)
            use_[i] = all.byRow ? Use::rows : Use::columns;
    }
}

std::shared_ptr<const Constant> EightBitWeights::make(ValueIndex value, const Shape& shape,
                                                      const Kernel::ComputePiece& elements) const {
    auto constant = std::make_shared<Constant>();
    constant->shape = shape;
    EightBitMatrix::ReadRow readRow;
    const std::int64_t rows = shape[0], depth = product(shape, 1);
    if (isTransposed(value)) {
        std::swap(constant->shape[0], constant->shape[1]);
        readRow = [depth, rows, whole = assembled(shape, elements)](std::int64_t column, float* to) {
            for (std::int64_t row = 0; row < rows; ++row) to[row] = whole.reals()[row * depth + column];
        };
    } else {
        readRow = [&elements, depth](std::int64_t row, float* to) { elements(row * depth, depth, to); };
    }
    constant->eightBits =
        std::make_shared<const EightBitMatrix>(constant->shape[0], product(constant->shape, 1), readRow);
    return constant;
}

void EightBitWeights::adaptProducts(Function& function) const {
    // Adds a boolean constant to the function and returns its index.
    const auto literal = [&](bool isSet) {
        const auto memory = std::make_shared<std::byte>(std::byte{isSet});
        auto constant = std::make_shared<Constant>();
        constant->element = ElementType::boolean;
        constant->data = std::make_shared<const ConstantData>(std::shared_ptr<const std::byte>(memory));
        constant->byteCount = 1;
        function.values.push_back({"", {ElementType::boolean, {}, false}, std::move(constant)});
        return function.values.size() - 1;
    };
    std::vector<bool> wasTransposed(use_.size(), false);
    for (std::size_t i = 0; i < use_.size(); ++i) {
        Value& value = function.values[i];
        if (!isTransposed(i) || !value.constant || !value.constant->eightBits) continue;
        wasTransposed[i] = true;
        value.type.shape = value.constant->shape;
    }
    for (Operation& operation : function.body.operations) {
        if (operation.type != "matmul") continue;
        // Products read transposed weights row by row: y has to be transposed for that, and x must not be.
        std::vector<Operation::Argument> settings;
        for (const auto& argument : operation.arguments)
            if (argument.values.size() == 1 && wasTransposed[argument.values[0]])
                settings.push_back({"transpose_" + argument.name, {literal(argument.name == "y")}});
        for (auto& setting : settings) {
            std::erase_if(operation.arguments, [&](const auto& old) { return old.name == setting.name; });
            operation.arguments.push_back(std::move(setting));
        }
    }
}

} // namespace platform::network
