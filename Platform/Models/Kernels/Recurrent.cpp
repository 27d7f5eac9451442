#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

using Activation = float (*)(float);

/// Returns the activation that an argument names. Nearly all layers use `logistic` for their gates and
/// `hyperbolicTangent` for the rest.
Activation activation(Call& call, const char* argument, const char* fallback) {
    static const std::map<std::string, Activation, std::less<>> all{
        {"linear", [](float x) { return x; }},
        {"relu", [](float x) { return x < 0 ? 0 : x; }},
        {"sigmoid", logistic},
        {"sigmoid_hard", [](float x) { return std::clamp(0.2f * x + 0.5f, 0.0f, 1.0f); }},
        {"tanh", hyperbolicTangent}};
    const std::string name = call.text(argument, fallback);
    const auto found = all.find(name);
    if (found == all.end())
        throw MLModelError(MLModelError::Reason::unsupported,
                           "A recurrent layer with the activation \"" + name + "\" is not supported.");
    return found->second;
}

/// The weights of a recurrent layer for one direction. They consist of blocks, which have one row for each
/// element of the hidden state. One block is for the new content that a step adds to the state. Each of the
/// others is for a gate: numbers that tell how much of the old state is kept, for example.
struct DirectionWeights {
    Operand input, hidden;
    std::optional<Operand> inputBias, hiddenBias;
    std::optional<Operand> peephole; ///< weights of the cell in the gates of an lstm
};

/// A recurrent layer, which updates a hidden state with each step of its input. The input "x" has the shape
/// steps × batch × inputs.
class Layer {
public:
    Operand x, initialHidden;
    std::optional<Operand> initialCell;       ///< only for an LSTM
    std::vector<DirectionWeights> directions; ///< one, or forward and backward
    bool isReverse = false;
    bool returnsSequence = false;
    std::int64_t steps = 0, batch = 0, inputs = 0, hiddenSize = 0;
    std::int64_t blocks; ///< number of blocks in the weights

    Layer(Call& call, std::int64_t blockCount)
        : x(realInput(call, "x")), initialHidden(realInput(call, "initial_h")), blocks(blockCount) {
        const std::string direction = call.text("direction", "forward");
        const bool isBidirectional = direction == "bidirectional";
        if (!isBidirectional && direction != "forward" && direction != "reverse")
            call.refuse("its direction is unknown");
        isReverse = direction == "reverse";
        returnsSequence = call.boolean("output_sequence", false);

        const std::int64_t count = isBidirectional ? 2 : 1;
        const Shape &shape = x.type.shape, &state = initialHidden.type.shape;
        if (shape.size() != 3 || state.size() != 2 || state[0] != shape[1] || state[1] % count != 0)
            call.refuse("its state and its input have incompatible shapes");
        steps = shape[0];
        batch = shape[1];
        inputs = shape[2];
        hiddenSize = state[1] / count;
        for (std::int64_t i = 0; i < count; ++i) {
            // The names of the arguments for the backward direction end in "_back".
            const std::string suffix = i == 0 ? "" : "_back";
            const auto operand = [&](const std::string& name, const Shape& expected) {
                const Operand found = realInput(call, name + suffix);
                if (found.type.shape != expected) call.refuse(name + suffix + " has the wrong shape");
                return found;
            };
            const auto optional = [&](const std::string& name, std::int64_t size) {
                return call.has(name + suffix) ? std::optional(operand(name, {size})) : std::nullopt;
            };
            const std::int64_t rows = blocks * hiddenSize;
            DirectionWeights weights{.input = operand("weight_ih", {rows, inputs}),
                                     .hidden = operand("weight_hh", {rows, hiddenSize}),
                                     .inputBias = optional("bias", rows),
                                     .peephole = optional("peephole", 3 * hiddenSize)}; // an lstm has 3 gates
            // If there are two biases, "bias" belongs to the hidden state.
            if (const auto inputBias = optional("input_bias", rows)) {
                weights.hiddenBias = weights.inputBias;
                weights.inputBias = inputBias;
            }
            directions.push_back(std::move(weights));
        }
    }

    std::int64_t width() const { return hiddenSize * static_cast<std::int64_t>(directions.size()); }
    TensorType output() const { return {Kind::real, {returnsSequence ? steps : 1, batch, width()}}; }
    TensorType state() const { return {Kind::real, {batch, width()}}; }

    /// Some rows of the batch, which one thread processes in one direction. Their arrays are contiguous.
    struct Part {
        const DirectionWeights& weights;
        std::int64_t rows;
        float* fromHidden; ///< room for the products of the weights with the hidden state
        float* state;      ///< the hidden state
        float* extraState; ///< the cell of an LSTM, or the hidden state of a GRU after its reset gate
    };
    /// Multiplies the hidden state of a part by the weights.
    void multiplyHidden(const Run& run, const Part& part, const float* bias = nullptr) const {
        const Matrix weights{
            .elements = run.in<float>(part.weights.hidden), .rowStep = hiddenSize, .isTransposed = true};
        multiply(part.rows, blocks * hiddenSize, hiddenSize, {.elements = part.state, .rowStep = hiddenSize},
                 weights, part.fromHidden, blocks * hiddenSize, {.columnBias = bias});
    }
    std::size_t scratchBytes() const {
        return static_cast<std::size_t>(width() * batch * ((steps + 1) * blocks + 2)) * sizeof(float);
    }

    /// Runs all steps in every direction. `step(part, fromInput)` must update the state of a part.
    /// `fromInput` holds the products of the weights with the input of this step.
    template<typename Step>
    void forEachStep(const Run& run, const Step& step) const {
        const std::int64_t rowSize = blocks * hiddenSize, directionCount = std::ssize(directions);
        float* const fromInput = run.scratch<float>();
        float* const fromHidden = fromInput + directionCount * steps * batch * rowSize;
        float* const states = fromHidden + directionCount * batch * rowSize;
        float* const extraStates = states + directionCount * batch * hiddenSize;
        for (std::int64_t direction = 0; direction < directionCount; ++direction) {
            const DirectionWeights& weights = directions[static_cast<std::size_t>(direction)];
            BiasAndActivation finish;
            if (weights.inputBias) finish.columnBias = run.in<float>(*weights.inputBias);
            multiply(steps * batch, rowSize, inputs, {.elements = run.in<float>(x), .rowStep = inputs},
                     {.elements = run.in<float>(weights.input), .rowStep = inputs, .isTransposed = true},
                     fromInput + direction * steps * batch * rowSize, rowSize, finish);
        }

        // Each step depends on the one before, but rows and directions are independent.
        const std::int64_t maxGroups = steps > 1 ? std::max<std::int64_t>(batch, 1) : 1;
        const std::int64_t groups = std::clamp<std::int64_t>(coresInUse() / directionCount, 1, maxGroups);
        const auto runPart = [&](std::int64_t number) {
            const std::int64_t direction = number / groups, group = number % groups,
                               first = batch * group / groups;
            const Part part{.weights = directions[static_cast<std::size_t>(direction)],
                            .rows = batch * (group + 1) / groups - first,
                            .fromHidden = fromHidden + (direction * batch + first) * rowSize,
                            .state = states + (direction * batch + first) * hiddenSize,
                            .extraState = extraStates + (direction * batch + first) * hiddenSize};
            // Where the part starts in a state of the whole batch. The rows of such a state hold all
            // directions.
            const std::int64_t offset = first * width() + direction * hiddenSize;
            const auto load = [&](const Operand& initial, float* to) {
                for (std::int64_t row = 0; row < part.rows; ++row)
                    std::copy_n(run.in<float>(initial) + offset + row * width(), hiddenSize,
                                to + row * hiddenSize);
            };
            const auto store = [&](const float* from, float* result) {
                for (std::int64_t row = 0; row < part.rows; ++row)
                    std::copy_n(from + row * hiddenSize, hiddenSize, result + offset + row * width());
            };
            load(initialHidden, part.state);
            if (initialCell) load(*initialCell, part.extraState);
            for (std::int64_t i = 0; i < steps; ++i) {
                const std::int64_t position = isReverse || direction == 1 ? steps - 1 - i : i;
                step(part, fromInput + ((direction * steps + position) * batch + first) * rowSize);
                if (returnsSequence) store(part.state, run.out<float>() + position * batch * width());
            }
            if (!returnsSequence) store(part.state, run.out<float>());
            store(part.state, run.out<float>(1));
            if (initialCell) store(part.extraState, run.out<float>(2));
        };
        if (directionCount * groups == 1)
            runPart(0); // not in the pool, so its products can use all cores
        else
            runParts(directionCount * groups, CallableRef(runPart));
    }
};

/// Runs a step of an LSTM (long short-term memory), which has a cell besides its hidden state. `fromInput`
/// and `fromHidden` are the products of the weights with the input and with the hidden state. They have the
/// order input gate, forget gate, output gate, new content.
LAVENA_VECTORIZED void lstmCell(const float* fromInput, const float* fromHidden, float* cell, float* state,
                                std::int64_t size) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < size; ++i) {
        const float inputGate = logistic(fromInput[i] + fromHidden[i]);
        const float forgetGate = logistic(fromInput[size + i] + fromHidden[size + i]);
        const float outputGate = logistic(fromInput[2 * size + i] + fromHidden[2 * size + i]);
        const float content = hyperbolicTangent(fromInput[3 * size + i] + fromHidden[3 * size + i]);
        cell[i] = forgetGate * cell[i] + inputGate * content;
        state[i] = outputGate * hyperbolicTangent(cell[i]);
    }
}

/// Does the same as `lstmCell`, with any activations, peepholes (weights of the cell in the gates) and a
/// limit.
struct GeneralLstmCell {
    Activation gateFunction;
    Activation contentFunction; ///< for new content, before it is added to the cell
    Activation cellFunction;    ///< for the cell, before the output gate is applied to it
    float limit;                ///< for the absolute value of the cell

    void operator()(const float* fromInput, const float* fromHidden, const float* peephole, float* cell,
                    float* state, std::int64_t size) const {
        enum { inputGate, forgetGate, outputGate, newContent }; // the order in `fromInput` and `fromHidden`
        for (std::int64_t i = 0; i < size; ++i) {
            const auto sumFor = [&](std::int64_t block) {
                return fromInput[block * size + i] + fromHidden[block * size + i];
            };
            const auto valueOf = [&](std::int64_t gate) {
                return gateFunction(sumFor(gate) + (peephole ? peephole[gate * size + i] * cell[i] : 0));
            };
            const float next =
                valueOf(forgetGate) * cell[i] + valueOf(inputGate) * contentFunction(sumFor(newContent));
            cell[i] = std::clamp(next, -limit, limit);
            state[i] = valueOf(outputGate) * cellFunction(cell[i]);
        }
    }
};

Kernel lstm(Call& call) {
    constexpr std::int64_t blocks = 4; // three gates and the new content
    Layer layer(call, blocks);
    const GeneralLstmCell generalCell{
        activation(call, "recurrent_activation", "sigmoid"), activation(call, "cell_activation", "tanh"),
        activation(call, "activation", "tanh"), call.real("clip", std::numeric_limits<float>::infinity())};
    if (!(generalCell.limit >= 0)) call.refuse("\"clip\" is negative");
    // Nearly all models use the standard cell, which has a faster loop.
    const bool isStandardCell =
        generalCell.gateFunction == logistic && generalCell.contentFunction == hyperbolicTangent &&
        generalCell.cellFunction == hyperbolicTangent && std::isinf(generalCell.limit) &&
        !call.has("peephole") && !call.has("peephole_back");
    layer.initialCell = realInput(call, "initial_c");
    if (layer.initialCell->type != layer.initialHidden.type)
        call.refuse("\"initial_c\" and \"initial_h\" differ in shape or type");
    const std::int64_t size = layer.hiddenSize;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes();
    kernel.run = [=](const Run& run) {
        const auto step = [&](const Layer::Part& part, const float* fromInput) {
            layer.multiplyHidden(run, part);
            const auto& weights = part.weights.peephole;
            const float* const peephole = weights ? run.in<float>(*weights) : nullptr;
            for (std::int64_t row = 0; row < part.rows; ++row) {
                const std::int64_t offset = row * blocks * size;
                float *const cell = part.extraState + row * size, *const state = part.state + row * size;
                if (isStandardCell)
                    lstmCell(fromInput + offset, part.fromHidden + offset, cell, state, size);
                else
                    generalCell(fromInput + offset, part.fromHidden + offset, peephole, cell, state, size);
            }
        };
        layer.forEachStep(run, step);
    };
    return kernel;
}

/// A layer of gated recurrent units (GRU). The reset gate tells how much of the old state affects the new
/// content, and the update gate how much of the old state is kept.
Kernel gru(Call& call) {
    constexpr std::int64_t blocks = 3;
    enum { resetGate, newContent, updateGate }; // the order of the blocks
    const Layer layer(call, blocks);
    // Whether the reset gate acts on the hidden state after it has been multiplied by the weights, or before.
    const bool resetsAfterProduct = call.boolean("reset_after", false);
    const Activation gateFunction = activation(call, "recurrent_activation", "sigmoid"),
                     contentFunction = activation(call, "activation", "tanh");
    const std::int64_t size = layer.hiddenSize;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes();
    kernel.run = [=](const Run& run) {
        const auto step = [&](const Layer::Part& part, const float* fromInput) {
            const std::int64_t rows = part.rows;
            float *const fromHidden = part.fromHidden, *const hidden = part.state;
            const auto& hiddenBias = part.weights.hiddenBias;
            const float* const bias = hiddenBias ? run.in<float>(*hiddenBias) : nullptr;
            layer.multiplyHidden(run, part, bias);
            const auto valueOf = [&](std::int64_t gate, std::int64_t row, std::int64_t i) {
                const std::int64_t index = (row * blocks + gate) * size + i;
                return gateFunction(fromInput[index] + fromHidden[index]);
            };
            if (!resetsAfterProduct) {
                float* const resetHidden = part.extraState;
                for (std::int64_t row = 0; row < rows; ++row)
                    for (std::int64_t i = 0; i < size; ++i)
                        resetHidden[row * size + i] = valueOf(resetGate, row, i) * hidden[row * size + i];
                // `multiplyHidden` has multiplied all weights by the old state. But the new content depends
                // on the state after the reset gate, so its product is replaced. Each row of the weights
                // gives a column of the product.
                const std::int64_t firstRow = newContent * size; // where the block for the new content starts
                const float* const weights = run.in<float>(part.weights.hidden) + firstRow * size;
                multiply(rows, size, size, {.elements = resetHidden, .rowStep = size},
                         {.elements = weights, .rowStep = size, .isTransposed = true}, fromHidden + firstRow,
                         blocks * size, {.columnBias = bias ? bias + firstRow : nullptr});
            }
            for (std::int64_t row = 0; row < rows; ++row)
                for (std::int64_t i = 0; i < size; ++i) {
                    const std::int64_t index = (row * blocks + newContent) * size + i;
                    const float kept = valueOf(updateGate, row, i);
                    const float factor = resetsAfterProduct ? valueOf(resetGate, row, i) : 1;
                    const float content = contentFunction(fromInput[index] + factor * fromHidden[index]);
                    float& element = hidden[row * size + i];
                    element = (1 - kept) * content + kept * element;
                }
        };
        layer.forEachStep(run, step);
    };
    return kernel;
}

/// A layer without gates. The next state is activation(input · weights + state · weights).
Kernel rnn(Call& call) {
    const Layer layer(call, /*blockCount*/ 1); // there are no gates, only new content
    const Activation function = activation(call, "activation", "tanh");
    const std::int64_t size = layer.hiddenSize;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes();
    kernel.run = [=](const Run& run) {
        const auto step = [&](const Layer::Part& part, const float* fromInput) {
            layer.multiplyHidden(run, part);
            for (std::int64_t i = 0; i < part.rows * size; ++i)
                part.state[i] = function(fromInput[i] + part.fromHidden[i]);
        };
        layer.forEachStep(run, step);
    };
    return kernel;
}

} // namespace

void addRecurrent(KernelTable& table) {
    table["gru"] = gru;
    table["lstm"] = lstm;
    table["rnn"] = rnn;
}

} // namespace platform::network
