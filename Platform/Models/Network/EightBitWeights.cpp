#include "Platform/Models/Network/EightBitWeights.h"

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Network/Evaluation.h"

#include <set>
#include <string>
#include <string_view>
#include <utility>

namespace platform::network {
namespace {

/// How operations read a matrix.
struct Reading {
    bool byRow = false, byColumn = false;
    bool inProduct = false;         ///< by row or column, as a factor of a matrix product
    bool rulesOutEightBits = false; ///< in a way that 8-bit matrices don't support

    void add(const Reading& other) {
        byRow |= other.byRow;
        byColumn |= other.byColumn;
        inProduct |= other.inProduct;
        rulesOutEightBits |= other.rulesOutEightBits;
    }
};

/// Returns the number of columns if a tensor is treated as a matrix with as many rows as the first dimension.
std::int64_t columnCount(const Shape& shape) { return product(shape, 1); }

/// Whether a boolean argument is a constant and true.
bool isSet(const Function& function, const Operation& operation, std::string_view name) {
    for (const auto& argument : operation.arguments)
        if (argument.name == name && argument.values.size() == 1)
            if (const auto& constant = function.values[argument.values[0]].constant;
                constant && constant->element == ElementType::boolean)
                return expand(*constant).integers()[0] != 0;
    return false;
}

/// Returns how an operation reads an argument.
Reading readingOf(const Function& function, const Operation& operation, const Operation::Argument& argument) {
    constexpr Reading productByRow{.byRow = true, .inProduct = true};
    constexpr Reading productByColumn{.byColumn = true, .inProduct = true};
    constexpr Reading unsupported{.rulesOutEightBits = true};
    const auto shapeOf = [&](ValueIndex value) -> const Shape& { return function.values[value].type.shape; };
    if (argument.values.size() != 1) return unsupported;
    const Shape& shape = shapeOf(argument.values[0]);
    if (operation.type == "linear" && argument.name == "weight") return productByRow;
    if (operation.type == "gather" && argument.name == "x" && shape.size() == 2) return {.byRow = true};
    if (operation.type == "matmul" && shape.size() == 2) {
        // A product x · y reads the rows of x and the columns of y. Transposing a factor exchanges the two.
        if (argument.name == "x")
            return isSet(function, operation, "transpose_x") ? productByColumn : productByRow;
        if (argument.name == "y")
            return isSet(function, operation, "transpose_y") ? productByRow : productByColumn;
    }
    // Only a convolution with a single group is one matrix product. Its weights cover all input channels.
    if (operation.type == "conv" && argument.name == "weight" && shape.size() >= 3)
        for (const auto& other : operation.arguments) {
            if (other.name != "x" || other.values.size() != 1) continue;
            const Shape& input = shapeOf(other.values[0]);
            if (input.size() == shape.size() && input[1] == shape[1]) return productByRow;
        }
    return unsupported;
}

} // namespace

EightBitWeights::EightBitWeights(const Function& function, std::int64_t minMatrixWidth)
    : storage_(function.values.size(), Storage::unchanged) {
    if (minMatrixWidth <= 0) return; // 8 bits are disabled
    std::vector<Reading> readings(function.values.size());
    for (const ValueIndex result : function.body.results) readings[result].rulesOutEightBits = true;
    // Goes backwards, because a cast reads its operand in the way in which its result is read later.
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        const bool isCast = operation->type == "cast" && operation->results.size() == 1;
        const auto readingThroughCast = [&](ValueIndex operand) {
            const ValueType& result = function.values[operation->results[0]].type;
            Reading reading = readings[operation->results[0]];
            // A value can't be held in 8 bits if it is cast to an integer type or to another shape.
            if (kindOf(result.element) != Kind::real || result.shape != function.values[operand].type.shape)
                reading.rulesOutEightBits = true;
            return reading;
        };
        for (const auto& argument : operation->arguments)
            for (const ValueIndex value : argument.values)
                readings[value].add(isCast ? readingThroughCast(value)
                                           : readingOf(function, *operation, argument));
        if (!operation->blocks.empty())
            for (const ValueIndex value : valuesReadBy(*operation)) readings[value].rulesOutEightBits = true;
    }
    for (ValueIndex i = 0; i < storage_.size(); ++i) {
        const Reading& reading = readings[i];
        // Weights are stored either by row or by column, so they can't serve both kinds of products.
        if (!reading.inProduct || reading.rulesOutEightBits || (reading.byRow && reading.byColumn)) continue;
        const ValueType& type = function.values[i].type;
        if (kindOf(type.element) != Kind::real || !hasKnownSizes(type.shape) || type.shape.empty()) continue;
        if (type.shape[0] >= minMatrixWidth && columnCount(type.shape) >= minMatrixWidth)
            storage_[i] = reading.byRow ? Storage::byRow : Storage::byColumn;
    }
}

std::shared_ptr<const Constant> EightBitWeights::make(ValueIndex value, const Shape& shape,
                                                      const Kernel::ComputePiece& readElements) const {
    auto constant = std::make_shared<Constant>();
    constant->shape = shape;
    EightBitMatrix::ReadRow readRow;
    const std::int64_t rows = shape[0], columns = columnCount(shape);
    if (isTransposed(value)) {
        std::swap(constant->shape[0], constant->shape[1]);
        // Each column becomes a row.
        readRow = [columns, rows, whole = assembled(shape, readElements)](std::int64_t column, float* to) {
            for (std::int64_t row = 0; row < rows; ++row) to[row] = whole.reals()[row * columns + column];
        };
    } else {
        readRow = [&readElements, columns](std::int64_t row, float* to) {
            readElements(row * columns, columns, to);
        };
    }
    constant->eightBits =
        std::make_shared<const EightBitMatrix>(constant->shape[0], columnCount(constant->shape), readRow);
    return constant;
}

void EightBitWeights::updateProducts(Function& function) const {
    const auto addBoolean = [&](bool isSet) {
        const std::shared_ptr<const std::byte> byte = std::make_shared<std::byte>(std::byte{isSet});
        return function.addConstant({.element = ElementType::boolean,
                                     .data = std::make_shared<const ConstantData>(byte),
                                     .byteCount = 1});
    };
    std::set<ValueIndex> transposedWeights;
    for (ValueIndex i = 0; i < storage_.size(); ++i) {
        Value& value = function.values[i];
        if (!isTransposed(i) || !value.constant || !value.constant->eightBits) continue;
        transposedWeights.insert(i);
        value.type.shape = value.constant->shape;
    }
    for (Operation& operation : function.body.operations) {
        if (operation.type != "matmul") continue;
        // Transposed weights were read by column: as an x with `transpose_x` or as a y without `transpose_y`.
        // Since they are stored differently now, these settings are reversed.
        std::vector<Operation::Argument> settings;
        for (const auto& argument : operation.arguments)
            if (argument.values.size() == 1 && transposedWeights.contains(argument.values[0]))
                settings.push_back({"transpose_" + argument.name, {addBoolean(argument.name == "y")}});
        for (auto& setting : settings) {
            std::erase_if(operation.arguments, [&](const auto& old) { return old.name == setting.name; });
            operation.arguments.push_back(std::move(setting));
        }
    }
}

} // namespace platform::network
