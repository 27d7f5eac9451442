#include "Platform/Models/Kernels/Broadcasting.h"
#include "Platform/Models/Kernels/FusedArguments.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/Weights.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>
#include <string>
#include <utility>

namespace platform::network {
namespace {

// Multiplies the rows of x by the weights: x · weightᵀ + bias.
Kernel prepareLinear(Call& call) {
    const Operand x = call.input("x");
    const Weights weight(call, "weight");
    const Shape& shape = x.type.shape;
    if (weight.shape().size() != 2 || shape.empty() || shape.back() != weight.shape()[1])
        call.refuse("its weight and its input have incompatible shapes");
    const std::int64_t outputs = weight.shape()[0], depth = weight.shape()[1];
    const std::int64_t rows = product(shape, 0, shape.size() - 1);
    const FusedArguments fused(call, outputs);

    Kernel kernel;
    kernel.results = {{Kind::real, shape}};
    kernel.results[0].shape.back() = outputs;
    fused.checkAddend(call, kernel.results[0]);
    kernel.run = [=](const Run& run) {
        multiply(rows, outputs, depth, {.elements = run.in<float>(x), .rowStep = depth},
                 weight.matrix(run, 0, depth).transposed(), run.out<float>(), outputs,
                 {.columnBias = fused.biasFor(run),
                  .activation = fused.activation,
                  .addend = fused.addendFor(run)});
    };
    return kernel;
}

/// Several matrix products x · y of the same size.
struct Products {
    std::int64_t rows = 0, columns = 0, depth = 0;
    std::int64_t xStep = 0, yStep = 0, resultStep = 0; ///< from row to row in memory
    bool transposesX = false, transposesY = false;
    struct Offsets {
        std::vector<std::int64_t> x, y, result;
    };
    Offsets offsets; ///< where the matrices of each product start in the three tensors

    void run(const float* x, const float* y, float* results) const {
        run({.elements = x, .rowStep = xStep, .isTransposed = transposesX},
            {.elements = y, .rowStep = yStep, .isTransposed = transposesY}, results);
    }

    /// `firstX` and `firstY` are at the beginning of their tensors; all others are found by their offsets.
    void run(const Matrix& firstX, const Matrix& firstY, float* results) const {
        const auto multiplyOne = [&](std::int64_t number) {
            const auto i = static_cast<std::size_t>(number);
            multiply(rows, columns, depth, firstX.shifted(offsets.x[i]), firstY.shifted(offsets.y[i]),
                     results + offsets.result[i], resultStep);
        };
        // A single large product uses all threads; several small ones are distributed among them.
        const auto count = static_cast<std::int64_t>(offsets.x.size());
        if (count == 1) return multiplyOne(0);
        // The processor does about 8 multiplications at a time.
        const Cost productCost = rows * columns * depth / 8;
        parallelFor(count, productCost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t number = first; number < last; ++number) multiplyOne(number);
        });
    }
};

/// Multiplies matrices of integers. Sums that overflow wrap around.
LAVENA_VECTORIZED void multiplyIntegers(const Products& layout, const std::int32_t* x, const std::int32_t* y,
                                        std::int32_t* result) {
    const std::int64_t xRowStep = layout.transposesX ? 1 : layout.xStep,
                       xColumnStep = layout.transposesX ? layout.xStep : 1,
                       yRowStep = layout.transposesY ? 1 : layout.yStep,
                       yColumnStep = layout.transposesY ? layout.yStep : 1;
    for (std::int64_t row = 0; row < layout.rows; ++row)
        for (std::int64_t column = 0; column < layout.columns; ++column) {
            std::uint32_t sum = 0;
            for (std::int64_t i = 0; i < layout.depth; ++i)
                sum += static_cast<std::uint32_t>(x[row * xRowStep + i * xColumnStep]) *
                       static_cast<std::uint32_t>(y[i * yRowStep + column * yColumnStep]);
            result[row * layout.resultStep + column] = static_cast<std::int32_t>(sum);
        }
}

Kernel prepareMatmul(Call& call) {
    Shape xShape = call.typeOf("x").shape, yShape = call.typeOf("y").shape;
    const bool transposesX = call.boolean("transpose_x", false),
               transposesY = call.boolean("transpose_y", false);
    if (xShape.empty() || yShape.empty()) call.refuse("its operands have incompatible shapes");
    const bool xIsVector = xShape.size() == 1, yIsVector = yShape.size() == 1;
    // A vector is treated as a matrix: x with a single row, y with a single column.
    if (xIsVector) xShape.insert(xShape.begin(), 1);
    if (yIsVector) yShape.push_back(1);

    Products products;
    products.transposesX = transposesX && !xIsVector;
    products.transposesY = transposesY && !yIsVector;
    const std::int64_t xRows = xShape[xShape.size() - 2], xColumns = xShape.back();
    const std::int64_t yRows = yShape[yShape.size() - 2], yColumns = yShape.back();
    products.xStep = xColumns;
    products.yStep = yColumns;
    products.rows = products.transposesX ? xColumns : xRows;
    products.depth = products.transposesX ? xRows : xColumns;
    products.columns = products.transposesY ? yRows : yColumns;
    if (products.depth != (products.transposesY ? yColumns : yRows))
        call.refuse("its operands have incompatible shapes");
    products.resultStep = products.columns;
    xShape.resize(xShape.size() - 2);
    yShape.resize(yShape.size() - 2);
    // There is one product for each index of the leading dimensions, which may be broadcast.
    const Shape batch = broadcastShape(call, xShape, yShape);
    products.offsets.x = blockOffsets(batch, xShape, products.rows * products.depth);
    products.offsets.y = blockOffsets(batch, yShape, products.depth * products.columns);
    products.offsets.result = blockOffsets(batch, batch, products.rows * products.columns);

    Kernel kernel;
    const bool areIntegers = call.typeOf("x").kind == Kind::integer && call.typeOf("y").kind == Kind::integer;
    kernel.results = {{areIntegers ? Kind::integer : Kind::real, batch}};
    if (!xIsVector) kernel.results[0].shape.push_back(products.rows);
    if (!yIsVector) kernel.results[0].shape.push_back(products.columns);
    if (areIntegers) {
        const Operand x = call.input("x"), y = call.input("y");
        kernel.run = [=](const Run& run) {
            for (std::size_t i = 0; i < products.offsets.x.size(); ++i)
                multiplyIntegers(products, run.in<std::int32_t>(x) + products.offsets.x[i],
                                 run.in<std::int32_t>(y) + products.offsets.y[i],
                                 run.out<std::int32_t>() + products.offsets.result[i]);
        };
        return kernel;
    }
    // Either operand may be weights in half precision or in 8 bits. `Weights` reads them as they are stored,
    // and refuses the call if an operand holds integers.
    const Weights x(call, "x"), y(call, "y");
    kernel.run = [=](const Run& run) {
        products.run(x.matrix(run, /*first*/ 0, products.xStep, products.transposesX),
                     y.matrix(run, /*first*/ 0, products.yStep, products.transposesY), run.out<float>());
    };
    return kernel;
}

/// A tensor whose dimensions are named by letters, as in "bhqc".
struct LabelledTensor {
    std::string letters;
    Shape shape, steps;

    LabelledTensor(std::string names, Shape sizes)
        : letters(std::move(names)), shape(std::move(sizes)), steps(rowMajorSteps(shape)) {}
    /// Returns the index of the dimension with this letter.
    std::size_t axisOf(char letter) const { return letters.find(letter); }
    bool has(char letter) const { return axisOf(letter) != std::string::npos; }

    /// Returns the step with which a group of dimensions can be treated as a single one. Empty if that is
    /// impossible, and 0 if all of them have the size 1.
    std::optional<std::int64_t> mergedStep(const std::string& group) const {
        std::int64_t step = 0, expectedStep = 0;
        for (std::size_t i = group.size(); i-- > 0;) {
            const std::size_t axis = axisOf(group[i]);
            if (shape[axis] == 1) continue;
            if (step == 0)
                step = steps[axis];
            else if (steps[axis] != expectedStep)
                return std::nullopt;
            expectedStep = steps[axis] * shape[axis];
        }
        return step;
    }
    /// Returns the offset for each index of a group of dimensions.
    std::vector<std::int64_t> offsets(const std::string& group) const {
        std::vector<std::int64_t> all{0};
        for (const char letter : group) {
            std::vector<std::int64_t> longer;
            for (const std::int64_t offset : all)
                for (std::int64_t i = 0; i < shape[axisOf(letter)]; ++i)
                    longer.push_back(offset + i * steps[axisOf(letter)]);
            all = std::move(longer);
        }
        return all;
    }
};

/// The equation of an `einsum` operation, which defines a result as a sum of products of two tensors. An
/// example is "bhqc,bhkc->bhqk": for each b and h, the matrix x[q, c] is multiplied by the matrix y[k, c],
/// transposed.
///
/// Each letter belongs to one of four groups, depending on the tensors that have it.
struct Equation {
    LabelledTensor x, y, result;
    std::string sharedLetters; ///< x, y and the result have these: b and h in the example
    std::string rowLetters;    ///< only x and the result have these: q
    std::string columnLetters; ///< only y and the result have these: k
    std::string summedLetters; ///< only x and y have these, and the products are summed over them: c

    Equation(Call& call, const std::string& text, const Shape& xShape, const Shape& yShape)
        : x("", {}), y("", {}), result("", {}) {
        const auto wrong = [&](const char* why) {
            call.refuse(fmt::format("the equation \"{}\" {}", text, why));
        };
        const std::size_t comma = text.find(','), arrow = text.find("->");
        if (comma == std::string::npos || arrow == std::string::npos || comma > arrow)
            wrong("must have two operands and a result");
        x = {text.substr(0, comma), xShape};
        y = {text.substr(comma + 1, arrow - comma - 1), yShape};
        if (x.letters.size() != xShape.size() || y.letters.size() != yShape.size())
            wrong("doesn't match its operands");
        const std::string resultLetters = text.substr(arrow + 2);
        for (const std::string& each : {x.letters, y.letters, resultLetters})
            for (const char letter : each)
                if (std::count(each.begin(), each.end(), letter) > 1) wrong("repeats a letter");
        for (const char letter : x.letters) {
            const bool isInResult = resultLetters.find(letter) != std::string::npos;
            if (!y.has(letter) && !isInResult) wrong("sums over a letter that only one operand has");
            if (y.has(letter) && x.shape[x.axisOf(letter)] != y.shape[y.axisOf(letter)])
                wrong("doesn't match its operands");
            if (!isInResult) summedLetters += letter;
        }
        for (const char letter : y.letters)
            if (!x.has(letter) && resultLetters.find(letter) == std::string::npos)
                wrong("sums over a letter that only one operand has");
        Shape shape;
        for (const char letter : resultLetters) {
            if (!x.has(letter) && !y.has(letter)) wrong("has a letter in its result that no operand has");
            if (!y.has(letter))
                rowLetters += letter;
            else if (!x.has(letter))
                columnLetters += letter;
            else
                sharedLetters += letter;
            shape.push_back(sizeOf(letter));
        }
        result = {resultLetters, std::move(shape)};
    }

    /// Returns the size of a dimension.
    std::int64_t sizeOf(char letter) const {
        return x.has(letter) ? x.shape[x.axisOf(letter)] : y.shape[y.axisOf(letter)];
    }
    /// Returns the product of the sizes of a group of dimensions.
    std::int64_t sizeOf(const std::string& group) const {
        std::int64_t size = 1;
        for (const char letter : group) size *= sizeOf(letter);
        return size;
    }

    /// Returns the matrix products that give the result. Empty if a tensor would have to be rearranged first.
    std::optional<Products> matrixProducts() const {
        // A matrix within a tensor. Either its rows or its columns are contiguous.
        struct Layout {
            std::int64_t step; ///< from row to row or, if transposed, from column to column
            bool isTransposed;
        };
        const auto layoutOf = [this](const LabelledTensor& tensor, const std::string& rowGroup,
                                     const std::string& columnGroup) -> std::optional<Layout> {
            // Several dimensions can form the rows, or the columns, if a single step covers them.
            const auto rowStep = tensor.mergedStep(rowGroup), columnStep = tensor.mergedStep(columnGroup);
            if (!rowStep || !columnStep) return std::nullopt;
            // With a step above 1 between columns, the elements of a row aren't adjacent.
            const bool isTransposed = *columnStep > 1;
            if (isTransposed && *rowStep > 1) return std::nullopt;
            // A single row has the step 0, but a `Matrix` needs at least the length of a row.
            return Layout{isTransposed ? std::max(*columnStep, sizeOf(rowGroup))
                                       : std::max(*rowStep, sizeOf(columnGroup)),
                          isTransposed};
        };
        const auto xLayout = layoutOf(x, rowLetters, summedLetters),
                   yLayout = layoutOf(y, summedLetters, columnLetters),
                   resultLayout = layoutOf(result, rowLetters, columnLetters);
        if (!xLayout || !yLayout || !resultLayout || resultLayout->isTransposed) return std::nullopt;
        return Products{.rows = sizeOf(rowLetters),
                        .columns = sizeOf(columnLetters),
                        .depth = sizeOf(summedLetters),
                        .xStep = xLayout->step,
                        .yStep = yLayout->step,
                        .resultStep = resultLayout->step,
                        .transposesX = xLayout->isTransposed,
                        .transposesY = yLayout->isTransposed,
                        .offsets = {.x = x.offsets(sharedLetters),
                                    .y = y.offsets(sharedLetters),
                                    .result = result.offsets(sharedLetters)}};
    }
};

// Copies a tensor with its dimensions in another order, which is given by their letters.
void reorder(const float* from, const LabelledTensor& source, const std::string& order, float* to) {
    if (order.empty()) { // a single number
        *to = *from;
        return;
    }
    const std::vector<std::int64_t> rowStarts = source.offsets(order.substr(0, order.size() - 1));
    const std::size_t last = source.axisOf(order.back());
    for (const std::int64_t start : rowStarts)
        for (std::int64_t i = 0; i < source.shape[last]; ++i) *to++ = from[start + i * source.steps[last]];
}

Kernel prepareEinsum(Call& call) {
    const auto operands = call.inputs("values");
    std::string text = call.text("equation");
    std::erase(text, ' ');
    if (operands.size() != 2 || operands[0].type.kind != Kind::real || operands[1].type.kind != Kind::real)
        call.refuse("it needs two tensors of floating-point numbers");
    const Operand x = operands[0], y = operands[1];
    const Equation equation(call, text, x.type.shape, y.type.shape);

    Kernel kernel;
    kernel.results = {{Kind::real, equation.result.shape}};
    if (const auto products = equation.matrixProducts()) {
        kernel.run = [=, products = *products](const Run& run) {
            products.run(run.in<float>(x), run.in<float>(y), run.out<float>());
        };
        return kernel;
    }
    // If the result has its rows and columns the wrong way round, exchanging x and y helps.
    const Equation exchanged(
        call, fmt::format("{},{}->{}", equation.y.letters, equation.x.letters, equation.result.letters),
        y.type.shape, x.type.shape);
    if (const auto products = exchanged.matrixProducts()) {
        kernel.run = [=, products = *products](const Run& run) {
            products.run(run.in<float>(y), run.in<float>(x), run.out<float>());
        };
        return kernel;
    }
    // Otherwise, copies x and y with their dimensions in an order that suits matrix products.
    const std::string xOrder = equation.sharedLetters + equation.rowLetters + equation.summedLetters,
                      yOrder = equation.sharedLetters + equation.summedLetters + equation.columnLetters,
                      order = equation.sharedLetters + equation.rowLetters + equation.columnLetters;
    const auto shapeOf = [&](const std::string& letters) {
        Shape shape;
        for (const char letter : letters) shape.push_back(equation.sizeOf(letter));
        return shape;
    };
    const Equation ordered(call, xOrder + "," + yOrder + "->" + order, shapeOf(xOrder), shapeOf(yOrder));
    const auto products = ordered.matrixProducts();
    const std::int64_t xCount = x.type.count(), yCount = y.type.count();
    kernel.scratchBytes =
        static_cast<std::size_t>(xCount + yCount + kernel.results[0].count()) * sizeof(float);
    kernel.run = [=](const Run& run) {
        float* const xOrdered = run.scratch<float>();
        float* const yOrdered = xOrdered + xCount;
        float* const product = yOrdered + yCount;
        reorder(run.in<float>(x), equation.x, xOrder, xOrdered);
        reorder(run.in<float>(y), equation.y, yOrder, yOrdered);
        products->run(xOrdered, yOrdered, product);
        reorder(product, ordered.result, equation.result.letters, run.out<float>());
    };
    return kernel;
}

} // namespace

void addLinearAlgebra(KernelTable& table) {
    table["linear"] = prepareLinear;
    table["matmul"] = prepareMatmul;
    table["einsum"] = prepareEinsum;
}

} // namespace platform::network
