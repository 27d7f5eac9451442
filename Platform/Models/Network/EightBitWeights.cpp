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

/// How operations use a matrix.
struct Usage {
    bool readsRows = false, readsColumns = false; ///< elements are read row by row, or column by column
    bool inProduct = false;     ///< as a factor of a matrix product; one of the settings above is also true
    bool isUnsupported = false; ///< in some way that matrices with 8-bit elements don't support

    void add(const Usage& other) {
        readsRows |= other.readsRows;
        readsColumns |= other.readsColumns;
        inProduct |= other.inProduct;
        isUnsupported |= other.isUnsupported;
    }
};

/// Returns the number of columns of a tensor that is treated as a matrix. Its first dimension gives the rows,
/// and all others together give the columns.
std::int64_t columnCount(const Shape& shape) { return product(shape, 1); }

/// Whether a boolean argument is a constant and true.
bool isSet(const Function& function, const Operation& operation, std::string_view name) {
    for (const auto& argument : operation.arguments)
        if (argument.name == name && argument.values.size() == 1)
            if (const auto& constant = function.values[argument.values[0]].constant;
                constant && constant->element == ElementType::boolean)
                return toTensor(*constant).integers()[0] != 0;
    return false;
}

/// Returns how an operation uses an argument.
Usage usageOf(const Function& function, const Operation& operation, const Operation::Argument& argument) {
    constexpr Usage productByRow{.readsRows = true, .inProduct = true};
    constexpr Usage productByColumn{.readsColumns = true, .inProduct = true};
    constexpr Usage unsupported{.isUnsupported = true};
    const auto shapeOf = [&](ValueIndex value) -> const Shape& { return function.values[value].type.shape; };
    if (argument.values.size() != 1) return unsupported;
    const Shape& shape = shapeOf(argument.values[0]);
    if (operation.type == "linear" && argument.name == "weight") return productByRow;
    if (operation.type == "gather" && argument.name == "x" && shape.size() == 2) return {.readsRows = true};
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
            const bool coversAllChannels = input.size() == shape.size() && input[1] == shape[1];
            if (coversAllChannels) return productByRow;
        }
    return unsupported;
}

} // namespace

EightBitWeights::EightBitWeights(const Function& function, std::int64_t minMatrixWidth)
    : storage_(function.values.size(), Storage::unchanged) {
    if (minMatrixWidth <= 0) return; // 8 bits are disabled
    std::vector<Usage> usages(function.values.size());
    for (const ValueIndex result : function.body.results) usages[result].isUnsupported = true;
    // A cast uses its operand as later operations use the cast's result. So the last operations come first.
    const auto& operations = function.body.operations;
    for (auto operation = operations.rbegin(); operation != operations.rend(); ++operation) {
        const bool isCast = operation->type == "cast" && operation->results.size() == 1;
        const auto usageThroughCast = [&](ValueIndex operand) {
            const ValueType& result = function.values[operation->results[0]].type;
            Usage usage = usages[operation->results[0]];
            // The result of the cast becomes the same 8-bit matrix, so it must have the same shape and also
            // hold floating-point numbers.
            if (kindOf(result.element) != Kind::real || result.shape != function.values[operand].type.shape)
                usage.isUnsupported = true;
            return usage;
        };
        for (const auto& argument : operation->arguments)
            for (const ValueIndex value : argument.values)
                usages[value].add(isCast ? usageThroughCast(value) : usageOf(function, *operation, argument));
        if (!operation->blocks.empty()) // how its blocks use the values isn't examined
            for (const ValueIndex value : valuesReadBy(*operation)) usages[value].isUnsupported = true;
    }
    for (ValueIndex i = 0; i < storage_.size(); ++i) {
        const Usage& usage = usages[i];
        // Weights are stored either by row or by column, so they can't serve both kinds of products.
        if (!usage.inProduct || usage.isUnsupported || (usage.readsRows && usage.readsColumns)) continue;
        const ValueType& type = function.values[i].type;
        if (kindOf(type.element) != Kind::real || !hasKnownSizes(type.shape) || type.shape.empty()) continue;
        if (type.shape[0] >= minMatrixWidth && columnCount(type.shape) >= minMatrixWidth)
            storage_[i] = usage.readsRows ? Storage::byRow : Storage::byColumn;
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

void EightBitWeights::updateTransposeSettings(Function& function) const {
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
        // Before these weights were transposed, products read their columns: `transpose_x` was set if they
        // were x, and `transpose_y` wasn't set if they were y. Now each setting needs the opposite value.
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
