#include "Platform/Models/Kernels/Broadcasting.h"
#include "Platform/Models/Kernels/FusedArguments.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Weights.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>
#include <string>
#include <utility>

namespace platform::network {
namespace {

std::int64_t productOf(const Shape& shape, std::size_t first, std::size_t last) {
    std::int64_t product = 1;
    for (std::size_t i = first; i < last; ++i) product *= shape[i];
    return product;
}

// Multiplies the rows of x by the weights: x · weightᵀ + bias.
Kernel prepareLinear(Call& call) {
    const Operand x = call.input("x");
    const Weights weight(call, "weight");
    const Shape& shape = x.type.shape;
    if (weight.shape().size() != 2 || shape.empty() || shape.back() != weight.shape()[1])
        call.refuse("its weight doesn't fit its input");
    const std::int64_t outputs = weight.shape()[0], depth = weight.shape()[1];
    const std::int64_t rows = productOf(shape, 0, shape.size() - 1);
    const FusedArguments fused(call, outputs);

    Kernel kernel;
    kernel.results = {{Kind::real, shape}};
    kernel.results[0].shape.back() = outputs;
    fused.checkAddend(call, kernel.results[0]);
    kernel.run = [=](const Run& run) {
        multiply(rows, outputs, depth, {run.in<float>(x), depth, false}, weight.matrix(run, 0, depth, true),
                 run.out<float>(), outputs,
                 {.columnBias = fused.biasFor(run),
                  .activation = fused.activation,
                  .addend = fused.addendFor(run)});
    };
    return kernel;
}

/// Several matrix products of the same size. `x`, `y` and `result` hold the offset of each matrix.
struct Products {
    std::int64_t rows = 0, columns = 0, depth = 0;
    std::int64_t xStep = 0, yStep = 0, resultStep = 0; ///< from row to row in memory
    bool transposesX = false, transposesY = false;
    std::vector<std::int64_t> x, y, result;

    void run(const float* xElements, const float* yElements, float* results) const {
        run({xElements, xStep, transposesX}, {yElements, yStep, transposesY}, results);
    }

    /// `xElements` and `yElements` start at the first matrix.
    void run(const Matrix& xElements, const Matrix& yElements, float* results) const {
        const auto multiplyOne = [&](std::int64_t number) {
            const auto i = static_cast<std::size_t>(number);
            multiply(rows, columns, depth, xElements.shifted(x[i]), yElements.shifted(y[i]),
                     results + result[i], resultStep);
        };
        // A single large product uses all threads; several small ones are distributed among them.
        const auto count = static_cast<std::int64_t>(x.size());
        if (count == 1) return multiplyOne(0);
        parallelFor(count, rows * columns * depth / 8, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t number = first; number < last; ++number) multiplyOne(number);
        });
    }
};

/// Multiplies integers exactly; overflows wrap around.
LAVENA_VECTORIZED void multiplyIntegers(const Products& products, const std::int32_t* x,
                                        const std::int32_t* y, std::int32_t* result) {
    const std::int64_t xRow = products.transposesX ? 1 : products.xStep,
                       xColumn = products.transposesX ? products.xStep : 1,
                       yRow = products.transposesY ? 1 : products.yStep,
                       yColumn = products.transposesY ? products.yStep : 1;
    for (std::int64_t row = 0; row < products.rows; ++row)
        for (std::int64_t column = 0; column < products.columns; ++column) {
            std::uint32_t sum = 0;
            for (std::int64_t i = 0; i < products.depth; ++i)
                sum += static_cast<std::uint32_t>(x[row * xRow + i * xColumn]) *
                       static_cast<std::uint32_t>(y[i * yRow + column * yColumn]);
            result[row * products.resultStep + column] = static_cast<std::int32_t>(sum);
        }
}

Kernel prepareMatmul(Call& call) {
    Shape xShape = call.typeOf("x").shape, yShape = call.typeOf("y").shape;
    const bool transposesX = call.boolean("transpose_x", false),
               transposesY = call.boolean("transpose_y", false);
    if (xShape.empty() || yShape.empty()) call.refuse("its operands' shapes don't fit");
    const bool xIsVector = xShape.size() == 1, yIsVector = yShape.size() == 1;
    // A vector is treated as a matrix: x with a single row, y with a single column.
    if (xIsVector) xShape.insert(xShape.begin(), 1);
    if (yIsVector) yShape.push_back(1);

    Products products;
    products.transposesX = transposesX && !xIsVector;
    products.transposesY = transposesY && !yIsVector;
    products.xStep = products.depth = xShape.back();
    products.yStep = products.columns = yShape.back();
    products.rows = xShape[xShape.size() - 2];
    std::int64_t otherDepth = yShape[yShape.size() - 2];
    if (products.transposesX) std::swap(products.rows, products.depth);
    if (products.transposesY) std::swap(products.columns, otherDepth);
    if (products.depth != otherDepth) call.refuse("its operands' shapes don't fit");
    products.resultStep = products.columns;
    xShape.resize(xShape.size() - 2);
    yShape.resize(yShape.size() - 2);
    // There is one product for each index of the leading dimensions, which may be broadcast.
    const Shape batch = broadcastShape(call, xShape, yShape);
    products.x = blockOffsets(batch, xShape, products.rows * products.depth);
    products.y = blockOffsets(batch, yShape, products.depth * products.columns);
    products.result = blockOffsets(batch, batch, products.rows * products.columns);

    Kernel kernel;
    const Kind kind = call.typeOf("x").kind;
    kernel.results = {{kind == Kind::integer ? kind : Kind::real, batch}};
    if (!xIsVector) kernel.results[0].shape.push_back(products.rows);
    if (!yIsVector) kernel.results[0].shape.push_back(products.columns);
    if (kind == Kind::integer && call.typeOf("y").kind == kind) {
        const Operand x = call.input("x"), y = call.input("y");
        kernel.run = [=](const Run& run) {
            for (std::size_t i = 0; i < products.x.size(); ++i)
                multiplyIntegers(products, run.in<std::int32_t>(x) + products.x[i],
                                 run.in<std::int32_t>(y) + products.y[i],
                                 run.out<std::int32_t>() + products.result[i]);
        };
        return kernel;
    }
    const Weights x(call, "x"), y(call, "y");
    kernel.run = [=](const Run& run) {
        products.run(x.matrix(run, 0, products.xStep, products.transposesX),
                     y.matrix(run, 0, products.yStep, products.transposesY), run.out<float>());
    };
    return kernel;
}

/// A tensor whose dimensions are named by letters, as in "bhqc".
struct LabelledTensor {
    std::string letters;
    Shape shape, steps;

    LabelledTensor(std::string names, Shape sizes)
        : letters(std::move(names)), shape(std::move(sizes)), steps(shape.size(), 1) {
        for (std::size_t i = shape.size(); i-- > 1;) steps[i - 1] = steps[i] * shape[i];
    }
    std::size_t place(char letter) const { return letters.find(letter); }
    bool has(char letter) const { return place(letter) != std::string::npos; }

    /// Returns the step with which a group of dimensions can be treated as a single one. Empty if that is
    /// impossible, and 0 if the group has only one element.
    std::optional<std::int64_t> mergedStep(const std::string& group) const {
        std::int64_t step = 0, next = 0;
        for (std::size_t i = group.size(); i-- > 0;) {
            const std::size_t at = place(group[i]);
            if (shape[at] == 1) continue;
            if (step == 0)
                step = steps[at];
            else if (steps[at] != next)
                return std::nullopt;
            next = steps[at] * shape[at];
        }
        return step;
    }
    /// Returns the offset for each index of a group of dimensions.
    std::vector<std::int64_t> offsets(const std::string& group) const {
        std::vector<std::int64_t> all{0};
        for (const char letter : group) {
            std::vector<std::int64_t> longer;
            for (const std::int64_t offset : all)
                for (std::int64_t i = 0; i < shape[place(letter)]; ++i)
                    longer.push_back(offset + i * steps[place(letter)]);
            all = std::move(longer);
        }
        return all;
    }
};

/// The equation of an `einsum` operation, a sum of products of two tensors. An example is "bhqc,bhkc->bhqk":
/// for each b and h, it multiplies the matrix x[q, c] by the matrix y[k, c], transposed.
///
/// The letters fall into four groups. `shared` letters are in both operands and the result (b, h). Those in
/// `rows` are in x and the result (q), those in `columns` in y and the result (k). Those in `depth` are in
/// both operands alone, and the products are summed over them (c).
struct Equation {
    LabelledTensor x, y, result;
    std::string shared, rows, columns, depth;

    Equation(Call& call, const std::string& text, const Shape& xShape, const Shape& yShape)
        : x("", {}), y("", {}), result("", {}) {
        const auto wrong = [&](const char* why) {
            call.refuse(fmt::format("the equation \"{}\" {}", text, why));
        };
        const std::size_t comma = text.find(','), arrow = text.find("->");
        if (comma == std::string::npos || arrow == std::string::npos || comma > arrow)
            wrong("isn't one of two tensors");
        x = {text.substr(0, comma), xShape};
        y = {text.substr(comma + 1, arrow - comma - 1), yShape};
        if (x.letters.size() != xShape.size() || y.letters.size() != yShape.size())
            wrong("doesn't fit its operands");
        const std::string letters = text.substr(arrow + 2);
        for (const std::string& each : {x.letters, y.letters, letters})
            for (const char letter : each)
                if (std::count(each.begin(), each.end(), letter) > 1) wrong("repeats a letter");
        for (const char letter : x.letters) {
            const bool isInResult = letters.find(letter) != std::string::npos;
            if (!y.has(letter) && !isInResult) wrong("sums over one operand alone");
            if (y.has(letter) && x.shape[x.place(letter)] != y.shape[y.place(letter)])
                wrong("doesn't fit its operands");
            if (!isInResult) depth += letter;
        }
        for (const char letter : y.letters)
            if (!x.has(letter) && letters.find(letter) == std::string::npos)
                wrong("sums over one operand alone");
        Shape shape;
        for (const char letter : letters) {
            if (!x.has(letter) && !y.has(letter)) wrong("has a result from nowhere");
            shape.push_back(x.has(letter) ? x.shape[x.place(letter)] : y.shape[y.place(letter)]);
            (x.has(letter) && y.has(letter) ? shared : x.has(letter) ? rows : columns) += letter;
        }
        result = {letters, std::move(shape)};
    }

    std::int64_t sizeOf(const std::string& group) const {
        std::int64_t size = 1;
        for (const char letter : group)
            size *= x.has(letter) ? x.shape[x.place(letter)] : y.shape[y.place(letter)];
        return size;
    }

    /// Returns the matrix products that solve the equation. Empty if they can't read and write all three
    /// tensors in place.
    std::optional<Products> inPlace() const {
        Products products{.rows = sizeOf(rows), .columns = sizeOf(columns), .depth = sizeOf(depth)};
        // Finds out how a matrix is stored. Either its rows or its columns must be contiguous.
        const auto matrix = [](std::optional<std::int64_t> rowStep, std::optional<std::int64_t> columnStep,
                               std::int64_t rowCount, std::int64_t columnCount, std::int64_t& step,
                               bool& isTransposed) {
            if (!rowStep || !columnStep) return false;
            isTransposed = *columnStep > 1;
            if (isTransposed && *rowStep > 1) return false;
            step = isTransposed ? std::max(*columnStep, rowCount) : std::max(*rowStep, columnCount);
            return true;
        };
        bool transposesResult = false;
        if (!matrix(x.mergedStep(rows), x.mergedStep(depth), products.rows, products.depth, products.xStep,
                    products.transposesX) ||
            !matrix(y.mergedStep(depth), y.mergedStep(columns), products.depth, products.columns,
                    products.yStep, products.transposesY) ||
            !matrix(result.mergedStep(rows), result.mergedStep(columns), products.rows, products.columns,
                    products.resultStep, transposesResult) ||
            transposesResult)
            return std::nullopt;
        products.x = x.offsets(shared);
        products.y = y.offsets(shared);
        products.result = result.offsets(shared);
        return products;
    }
};

// Copies a tensor with its dimensions in another order.
void reorder(const float* from, const LabelledTensor& source, const std::string& order, float* to) {
    if (order.empty()) {
        *to = *from;
        return;
    }
    const std::vector<std::int64_t> rows = source.offsets(order.substr(0, order.size() - 1));
    const std::size_t last = source.place(order.back());
    for (const std::int64_t row : rows)
        for (std::int64_t i = 0; i < source.shape[last]; ++i) *to++ = from[row + i * source.steps[last]];
}

Kernel prepareEinsum(Call& call) {
    const auto operands = call.inputs("values");
    std::string text = call.text("equation");
    std::erase(text, ' ');
    if (operands.size() != 2 || operands[0].type.kind != Kind::real || operands[1].type.kind != Kind::real)
        call.refuse("it needs two tensors of fractions");
    const Operand x = operands[0], y = operands[1];
    const Equation equation(call, text, x.type.shape, y.type.shape);

    Kernel kernel;
    kernel.results = {{Kind::real, equation.result.shape}};
    if (const auto products = equation.inPlace()) {
        kernel.run = [=, products = *products](const Run& run) {
            products.run(run.in<float>(x), run.in<float>(y), run.out<float>());
        };
        return kernel;
    }
    // Rows and columns of the result may be the wrong way round: try again with the operands exchanged.
    const Equation exchanged(
        call, fmt::format("{},{}->{}", equation.y.letters, equation.x.letters, equation.result.letters),
        y.type.shape, x.type.shape);
    if (const auto products = exchanged.inPlace()) {
        kernel.run = [=, products = *products](const Run& run) {
            products.run(run.in<float>(y), run.in<float>(x), run.out<float>());
        };
        return kernel;
    }
    // As a last resort, copies the operands with their dimensions in an order that suits matrix products.
    const std::string xOrder = equation.shared + equation.rows + equation.depth,
                      yOrder = equation.shared + equation.depth + equation.columns,
                      order = equation.shared + equation.rows + equation.columns;
    const auto shapeOf = [&](const std::string& letters) {
        Shape shape;
        for (const char letter : letters) shape.push_back(equation.sizeOf(std::string(1, letter)));
        return shape;
    };
    const Equation ordered(call, xOrder + "," + yOrder + "->" + order, shapeOf(xOrder), shapeOf(yOrder));
    const auto products = ordered.inPlace();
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
