#include "Platform/Models/Batch.h"
#include "Platform/Models/Finishing.h"
#include "Platform/Models/Gemm.h"
#include "Platform/Models/Kernels.h"
#include "Platform/Models/Parallel.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace platform::network {
namespace {

std::int64_t productOf(const Shape& shape, std::size_t first, std::size_t last) {
    std::int64_t product = 1;
    for (std::size_t i = first; i < last; ++i) product *= shape[i];
    return product;
}

// x · Wᵀ + b over the last dimension.
Kernel prepareLinear(Call& call) {
    const Operand x = call.input("x"), weight = call.input("weight");
    const Shape& shape = x.type.shape;
    if (weight.type.shape.size() != 2 || shape.empty() || shape.back() != weight.type.shape[1])
        call.refuse("its weight doesn't fit its input");
    const std::int64_t outputs = weight.type.shape[0], depth = weight.type.shape[1];
    const std::int64_t rows = productOf(shape, 0, shape.size() - 1);
    const Finishing finishing(call, outputs);

    Kernel kernel;
    kernel.results = {{Kind::real, shape}};
    kernel.results[0].shape.back() = outputs;
    finishing.checkAddend(call, kernel.results[0]);
    kernel.run = [=](const Run& run) {
        multiply(rows, outputs, depth, {run.in<float>(x), depth, false}, {run.in<float>(weight), depth, true},
                 run.out<float>(), outputs,
                 {.columnBias = finishing.biasFor(run),
                  .activation = finishing.activation,
                  .addend = finishing.addendFor(run)});
    };
    return kernel;
}

/// The matrix products of a batch, each with the places where its operands begin.
struct Batch {
    Shape shape;
    std::vector<std::int64_t> x, y;

    Batch(const Call& call, const Shape& xShape, const Shape& yShape, std::int64_t xSize, std::int64_t ySize)
        : shape(stretched(call, xShape, yShape)),
          x(blockOffsets(shape, xShape, xSize)),
          y(blockOffsets(shape, yShape, ySize)) {}
};

// One large product keeps all threads busy by itself; small ones are shared out.
void multiplyBatch(const Batch& batch, std::int64_t rows, std::int64_t columns, std::int64_t depth, Matrix x,
                   Matrix y, float* result) {
    const auto one = [&](std::int64_t number) {
        const auto i = static_cast<std::size_t>(number);
        multiply(rows, columns, depth, {x.elements + batch.x[i], x.rowStep, x.isTransposed},
                 {y.elements + batch.y[i], y.rowStep, y.isTransposed}, result + number * rows * columns,
                 columns);
    };
    const auto count = static_cast<std::int64_t>(batch.x.size());
    if (count == 1) return one(0);
    parallelFor(count, rows * columns * depth / 8, [&](std::int64_t first, std::int64_t last) {
        for (std::int64_t number = first; number < last; ++number) one(number);
    });
}

Kernel prepareMatmul(Call& call) {
    const Operand x = call.input("x"), y = call.input("y");
    const bool transposeX = call.boolean("transpose_x", false),
               transposeY = call.boolean("transpose_y", false);
    Shape xShape = x.type.shape, yShape = y.type.shape;
    if (xShape.empty() || yShape.empty() || x.type.kind != Kind::real || y.type.kind != Kind::real)
        call.refuse("it needs two tensors of fractions");
    const bool xIsVector = xShape.size() == 1, yIsVector = yShape.size() == 1;
    if (xIsVector) xShape.insert(xShape.begin(), 1);
    if (yIsVector) yShape.push_back(1);
    const std::int64_t xStep = xShape.back(), yStep = yShape.back();
    std::int64_t rows = xShape[xShape.size() - 2], depth = xStep, otherDepth = yShape[yShape.size() - 2],
                 columns = yStep;
    if (transposeX && !xIsVector) std::swap(rows, depth);
    if (transposeY && !yIsVector) std::swap(otherDepth, columns);
    if (depth != otherDepth) call.refuse("its operands' shapes don't fit");
    const Batch batch(call, {xShape.begin(), xShape.end() - 2}, {yShape.begin(), yShape.end() - 2},
                      rows * depth, depth * columns);

    Kernel kernel;
    kernel.results = {{Kind::real, batch.shape}};
    if (!xIsVector) kernel.results[0].shape.push_back(rows);
    if (!yIsVector) kernel.results[0].shape.push_back(columns);
    kernel.run = [=](const Run& run) {
        multiplyBatch(batch, rows, columns, depth, {run.in<float>(x), xStep, transposeX && !xIsVector},
                      {run.in<float>(y), yStep, transposeY && !yIsVector}, run.out<float>());
    };
    return kernel;
}

// Copies a tensor whose dimensions were reordered: result dimension i is source dimension order[i].
void permute(const float* from, const Shape& shape, const std::vector<std::size_t>& order, float* to) {
    const std::size_t rank = shape.size();
    Shape steps(rank, 1), sizes(rank), index(rank, 0);
    for (std::size_t i = rank; i-- > 1;) steps[i - 1] = steps[i] * shape[i];
    std::int64_t count = 1;
    for (std::size_t i = 0; i < rank; ++i) count *= sizes[i] = shape[order[i]];
    std::int64_t at = 0;
    for (std::int64_t number = 0; number < count; ++number) {
        to[number] = from[at];
        for (std::size_t i = rank; i-- > 0;) {
            at += steps[order[i]];
            if (++index[i] < sizes[i]) break;
            at -= steps[order[i]] * sizes[i];
            index[i] = 0;
        }
    }
}

/// A sum of products of two tensors, "abc,cd->abd", brought to a batch of matrix products.
Kernel prepareEinsum(Call& call) {
    const auto operands = call.inputs("values");
    std::string equation = call.text("equation");
    std::erase(equation, ' ');
    const std::size_t comma = equation.find(','), arrow = equation.find("->");
    if (operands.size() != 2 || comma == std::string::npos || arrow == std::string::npos || comma > arrow)
        call.refuse("the equation \"" + equation + "\" isn't one of two tensors");
    const std::string xLabels = equation.substr(0, comma),
                      yLabels = equation.substr(comma + 1, arrow - comma - 1),
                      labels = equation.substr(arrow + 2);
    const Operand x = operands[0], y = operands[1];
    if (xLabels.size() != x.type.shape.size() || yLabels.size() != y.type.shape.size())
        call.refuse("the equation \"" + equation + "\" doesn't fit its operands");

    const auto has = [](const std::string& text, char label) {
        return text.find(label) != std::string::npos;
    };
    std::string shared, rowLabels, columnLabels, depthLabels;
    for (const char label : labels) {
        const bool inX = has(xLabels, label), inY = has(yLabels, label);
        if (!inX && !inY) call.refuse("the equation \"" + equation + "\" has a result from nowhere");
        (inX && inY ? shared : inX ? rowLabels : columnLabels) += label;
    }
    for (const char label : xLabels) {
        if (has(labels, label)) continue;
        if (!has(yLabels, label))
            call.refuse("the equation \"" + equation + "\" sums over one operand alone");
        depthLabels += label;
    }
    const auto sizeOf = [&](char label) {
        const std::size_t inX = xLabels.find(label), inY = yLabels.find(label);
        const std::int64_t size = inX != std::string::npos ? x.type.shape[inX] : y.type.shape[inY];
        if (inX != std::string::npos && inY != std::string::npos && y.type.shape[inY] != size)
            call.refuse("the equation \"" + equation + "\" doesn't fit its operands");
        return size;
    };
    const auto sizesOf = [&](const std::string& some) {
        Shape sizes;
        for (const char label : some) sizes.push_back(sizeOf(label));
        return sizes;
    };
    const auto orderOf = [&](const std::string& wanted, const std::string& present) {
        std::vector<std::size_t> order;
        for (const char label : wanted) order.push_back(present.find(label));
        auto sorted = order;
        std::sort(sorted.begin(), sorted.end());
        if (wanted.size() != present.size() ||
            std::adjacent_find(sorted.begin(), sorted.end()) != sorted.end())
            call.refuse("the equation \"" + equation + "\" repeats a label");
        return order;
    };
    const Shape batchShape = sizesOf(shared), rowShape = sizesOf(rowLabels),
                columnShape = sizesOf(columnLabels), depthShape = sizesOf(depthLabels);
    const std::int64_t rows = productOf(rowShape, 0, rowShape.size()),
                       columns = productOf(columnShape, 0, columnShape.size()),
                       depth = productOf(depthShape, 0, depthShape.size());
    const auto xOrder = orderOf(shared + rowLabels + depthLabels, xLabels);
    const auto yOrder = orderOf(shared + depthLabels + columnLabels, yLabels);
    const std::string productLabels = shared + rowLabels + columnLabels;
    const auto resultOrder = orderOf(labels, productLabels);
    const Shape productShape = sizesOf(productLabels);
    const Batch batch(call, batchShape, batchShape, rows * depth, depth * columns);
    const std::int64_t xCount = x.type.count(), yCount = y.type.count();

    Kernel kernel;
    kernel.results = {{Kind::real, sizesOf(labels)}};
    kernel.scratchBytes =
        static_cast<std::size_t>(xCount + yCount + kernel.results[0].count()) * sizeof(float);
    kernel.run = [=](const Run& run) {
        float* xOrdered = run.scratch<float>();
        float* yOrdered = xOrdered + xCount;
        float* product = yOrdered + yCount;
        permute(run.in<float>(x), x.type.shape, xOrder, xOrdered);
        permute(run.in<float>(y), y.type.shape, yOrder, yOrdered);
        multiplyBatch(batch, rows, columns, depth, {xOrdered, depth, false}, {yOrdered, columns, false},
                      product);
        permute(product, productShape, resultOrder, run.out<float>());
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
