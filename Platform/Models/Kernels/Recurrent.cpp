#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

/// What a recurrent layer reads in one direction. Each gate has as many rows as the hidden state has
/// elements.
struct Weights {
    Operand input, hidden;
    std::optional<Operand> inputBias, hiddenBias; ///< a single bias belongs to the input
};

/// Shapes and operands of a recurrent layer: x is steps × batch × inputs.
class Layer {
public:
    Operand x, initialHidden;
    std::vector<Weights> directions; ///< one, or forward and backward
    bool startsReverse = false;
    bool givesSequence = false;
    std::int64_t steps = 0, batch = 0, inputs = 0, hidden = 0;

    Layer(Call& call, std::int64_t gates)
        : x(realInput(call, "x")), initialHidden(realInput(call, "initial_h")) {
        const std::string direction = call.text("direction", "forward");
        const bool isBidirectional = direction == "bidirectional";
        if (!isBidirectional && direction != "forward" && direction != "reverse")
            call.refuse("its direction is unknown");
        const auto needs = [&](const char* argument, const char* value) {
            if (call.text(argument, value) != value)
                throw MLModelError(MLModelError::Reason::unsupported, "A recurrent layer with another " +
                                                                          std::string(argument) + " than " +
                                                                          value + " is not supported.");
        };
        needs("recurrent_activation", "sigmoid");
        needs("activation", "tanh");
        needs("cell_activation", "tanh");
        if (call.has("peephole") || call.has("clip"))
            throw MLModelError(MLModelError::Reason::unsupported,
                               "A recurrent layer with peepholes or clipping is not supported.");
        startsReverse = direction == "reverse";
        givesSequence = call.boolean("output_sequence", false);

        const std::int64_t count = isBidirectional ? 2 : 1;
        const Shape &shape = x.type.shape, &state = initialHidden.type.shape;
        if (shape.size() != 3 || state.size() != 2 || state[0] != shape[1] || state[1] % count != 0)
            call.refuse("its state doesn't fit its input");
        steps = shape[0], batch = shape[1], inputs = shape[2], hidden = state[1] / count;
        for (std::int64_t i = 0; i < count; ++i) {
            const std::string suffix = i == 0 ? "" : "_back";
            const auto operand = [&](const std::string& name, const Shape& expected) {
                const Operand found = realInput(call, name + suffix);
                if (found.type.shape != expected) call.refuse(name + suffix + " doesn't fit its input");
                return found;
            };
            const auto optional = [&](const std::string& name) {
                return call.has(name + suffix) ? std::optional(operand(name, {gates * hidden}))
                                               : std::nullopt;
            };
            Weights weights{operand("weight_ih", {gates * hidden, inputs}),
                            operand("weight_hh", {gates * hidden, hidden}), optional("bias"), std::nullopt};
            if (auto inputBias = optional("input_bias"))
                weights.hiddenBias = std::exchange(weights.inputBias, std::move(inputBias));
            directions.push_back(std::move(weights));
        }
    }

    std::int64_t width() const { return hidden * static_cast<std::int64_t>(directions.size()); }
    TensorType output() const { return {Kind::real, {givesSequence ? steps : 1, batch, width()}}; }
    TensorType state() const { return {Kind::real, {batch, width()}}; }

    /// Goes through the steps of every direction. `step(weights, gates of the input, hidden state,
    /// direction)` updates the hidden state, a batch of rows without gaps.
    template<typename Step>
    void walk(const Run& run, std::int64_t gates, float* fromInput, float* state, const Step& step) const {
        const std::int64_t rowSize = gates * hidden;
        for (std::size_t i = 0; i < directions.size(); ++i) {
            const Weights& weights = directions[i];
            const std::int64_t column = static_cast<std::int64_t>(i) * hidden;
            Finish finish;
            if (weights.inputBias) finish.columnBias = run.in<float>(*weights.inputBias);
            multiply(steps * batch, rowSize, inputs, {run.in<float>(x), inputs, false},
                     {run.in<float>(weights.input), inputs, true}, fromInput, rowSize, finish);
            copyRows(run.in<float>(initialHidden) + column, width(), state, hidden);
            for (std::int64_t j = 0; j < steps; ++j) {
                const std::int64_t at = startsReverse || i == 1 ? steps - 1 - j : j;
                step(weights, fromInput + at * batch * rowSize, state, column);
                if (givesSequence)
                    copyRows(state, hidden, run.out<float>() + at * batch * width() + column, width());
            }
            if (!givesSequence) copyRows(state, hidden, run.out<float>() + column, width());
            copyRows(state, hidden, run.out<float>(1) + column, width());
        }
    }

    /// One direction's part of a state, whose rows lie so far apart.
    void copyRows(const float* from, std::int64_t fromStep, float* to, std::int64_t toStep) const {
        for (std::int64_t row = 0; row < batch; ++row)
            std::copy_n(from + row * fromStep, hidden, to + row * toStep);
    }
};

/// Both parts hold the input, forget, output and cell gates in this order.
LAVENA_VECTORIZED void lstmCell(const float* fromInput, const float* fromHidden, float* cell, float* state,
                                std::int64_t size) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < size; ++i) {
        const float input = logistic(fromInput[i] + fromHidden[i]);
        const float forget = logistic(fromInput[size + i] + fromHidden[size + i]);
        const float output = logistic(fromInput[2 * size + i] + fromHidden[2 * size + i]);
        const float added = hyperbolicTangent(fromInput[3 * size + i] + fromHidden[3 * size + i]);
        cell[i] = forget * cell[i] + input * added;
        state[i] = output * hyperbolicTangent(cell[i]);
    }
}

Kernel lstm(Call& call) {
    constexpr std::int64_t gates = 4;
    const Layer layer(call, gates);
    const Operand initialCell = realInput(call, "initial_c");
    if (initialCell.type != layer.initialHidden.type) call.refuse("its state doesn't fit its input");
    const std::int64_t size = layer.hidden, rows = layer.batch;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state(), layer.state()};
    kernel.scratchBytes =
        static_cast<std::size_t>((layer.steps + 1) * rows * gates * size + 2 * rows * size) * sizeof(float);
    kernel.run = [=](const Run& run) {
        float* const fromInput = run.scratch<float>();
        float* const fromHidden = fromInput + layer.steps * rows * gates * size;
        float* const state = fromHidden + rows * gates * size;
        float* const cell = state + rows * size;
        // The cell's state lives in its result, which one direction after the other fills.
        std::copy_n(run.in<float>(initialCell), rows * layer.width(), run.out<float>(2));
        layer.walk(run, gates, fromInput, state,
                   [&](const Weights& weights, const float* input, float* hidden, std::int64_t column) {
                       multiply(rows, gates * size, size, {hidden, size, false},
                                {run.in<float>(weights.hidden), size, true}, fromHidden, gates * size);
                       layer.copyRows(run.out<float>(2) + column, layer.width(), cell, size);
                       for (std::int64_t row = 0; row < rows; ++row)
                           lstmCell(input + row * gates * size, fromHidden + row * gates * size,
                                    cell + row * size, hidden + row * size, size);
                       layer.copyRows(cell, size, run.out<float>(2) + column, layer.width());
                   });
    };
    return kernel;
}

/// The gates stand in the order reset, output, update.
Kernel gru(Call& call) {
    constexpr std::int64_t gates = 3;
    const Layer layer(call, gates);
    // Whether the reset gate acts on the product with the hidden state, or on the state before it.
    const bool resetsAfter = call.boolean("reset_after", false);
    const std::int64_t size = layer.hidden, rows = layer.batch;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state()};
    kernel.scratchBytes =
        static_cast<std::size_t>((layer.steps + 1) * rows * gates * size + 2 * rows * size) * sizeof(float);
    kernel.run = [=](const Run& run) {
        float* const fromInput = run.scratch<float>();
        float* const fromHidden = fromInput + layer.steps * rows * gates * size;
        float* const state = fromHidden + rows * gates * size;
        float* const reset = state + rows * size;
        layer.walk(
            run, gates, fromInput, state,
            [&](const Weights& weights, const float* input, float* hidden, std::int64_t) {
                const float* const matrix = run.in<float>(weights.hidden);
                const float* const bias = weights.hiddenBias ? run.in<float>(*weights.hiddenBias) : nullptr;
                multiply(rows, gates * size, size, {hidden, size, false}, {matrix, size, true}, fromHidden,
                         gates * size, {nullptr, bias});
                const auto gate = [&](std::int64_t row, std::int64_t number, std::int64_t i) {
                    const std::int64_t at = (row * gates + number) * size + i;
                    return logistic(input[at] + fromHidden[at]);
                };
                if (!resetsAfter) {
                    for (std::int64_t row = 0; row < rows; ++row)
                        for (std::int64_t i = 0; i < size; ++i)
                            reset[row * size + i] = gate(row, 0, i) * hidden[row * size + i];
                    multiply(rows, size, size, {reset, size, false}, {matrix + size * size, size, true},
                             fromHidden + size, gates * size, {nullptr, bias ? bias + size : nullptr});
                }
                for (std::int64_t row = 0; row < rows; ++row)
                    for (std::int64_t i = 0; i < size; ++i) {
                        const std::int64_t at = (row * gates + 1) * size + i;
                        const float kept = gate(row, 2, i);
                        const float output = hyperbolicTangent(
                            input[at] + (resetsAfter ? gate(row, 0, i) : 1) * fromHidden[at]);
                        float& element = hidden[row * size + i];
                        element = (1 - kept) * output + kept * element;
                    }
            });
    };
    return kernel;
}

} // namespace

void addRecurrent(KernelTable& table) {
    table["gru"] = gru;
    table["lstm"] = lstm;
}

} // namespace platform::network
