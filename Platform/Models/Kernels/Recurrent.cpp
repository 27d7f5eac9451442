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

/// The weights of a recurrent layer for one direction. A layer has up to four gates: numbers that tell how
/// much of the old state is kept, for example. Each gate has one row per element of the hidden state.
struct DirectionWeights {
    Operand input, hidden;
    std::optional<Operand> inputBias, hiddenBias; ///< a single bias belongs to the input
    std::optional<Operand> peephole;              ///< weights of the cell in the gates of an lstm
};

/// A recurrent layer, which updates a hidden state with each step of its input. The input "x" has the shape
/// steps × batch × inputs.
class Layer {
public:
    Operand x, initialHidden;
    std::vector<DirectionWeights> directions; ///< one, or forward and backward
    bool isReverse = false;
    bool returnsSequence = false;
    std::int64_t steps = 0, batch = 0, inputs = 0, hidden = 0;

    Layer(Call& call, std::int64_t gates)
        : x(realInput(call, "x")), initialHidden(realInput(call, "initial_h")) {
        const std::string direction = call.text("direction", "forward");
        const bool isBidirectional = direction == "bidirectional";
        if (!isBidirectional && direction != "forward" && direction != "reverse")
            call.refuse("its direction is unknown");
        isReverse = direction == "reverse";
        returnsSequence = call.boolean("output_sequence", false);

        const std::int64_t count = isBidirectional ? 2 : 1;
        const Shape &shape = x.type.shape, &state = initialHidden.type.shape;
        if (shape.size() != 3 || state.size() != 2 || state[0] != shape[1] || state[1] % count != 0)
            call.refuse("its state doesn't fit its input");
        steps = shape[0], batch = shape[1], inputs = shape[2], hidden = state[1] / count;
        for (std::int64_t i = 0; i < count; ++i) {
            // The names of the arguments for the backward direction end in "_back".
            const std::string suffix = i == 0 ? "" : "_back";
            const auto operand = [&](const std::string& name, const Shape& expected) {
                const Operand found = realInput(call, name + suffix);
                if (found.type.shape != expected) call.refuse(name + suffix + " doesn't fit its input");
                return found;
            };
            const auto optional = [&](const std::string& name, std::int64_t rows) {
                return call.has(name + suffix) ? std::optional(operand(name, {rows * hidden})) : std::nullopt;
            };
            DirectionWeights weights{operand("weight_ih", {gates * hidden, inputs}),
                                     operand("weight_hh", {gates * hidden, hidden}), optional("bias", gates),
                                     std::nullopt, optional("peephole", 3)};
            if (auto inputBias = optional("input_bias", gates))
                weights.hiddenBias = std::exchange(weights.inputBias, std::move(inputBias));
            directions.push_back(std::move(weights));
        }
    }

    std::int64_t width() const { return hidden * static_cast<std::int64_t>(directions.size()); }
    TensorType output() const { return {Kind::real, {returnsSequence ? steps : 1, batch, width()}}; }
    TensorType state() const { return {Kind::real, {batch, width()}}; }

    /// Some rows of the batch, processed in one direction by one thread. They have their own memory, where
    /// each array is contiguous.
    struct Walk {
        const DirectionWeights& weights;
        std::int64_t rows;
        std::int64_t stateOffset; ///< offset of their part in a state of all rows and directions
        /// The last of these is the cell of an LSTM, or the state of a GRU after its reset gate.
        float *fromHidden, *state, *cellOrReset;
    };
    std::size_t scratchBytes(std::int64_t gates) const {
        return static_cast<std::size_t>(width() * batch * ((steps + 1) * gates + 2)) * sizeof(float);
    }

    /// Runs all steps in every direction. For each `Walk`, it calls begin(walk), then step(walk, gates of the
    /// input) for each step, and finally end(walk). `step` must update the hidden state.
    template<typename Begin, typename Step, typename End>
    void walk(const Run& run, std::int64_t gates, const Begin& begin, const Step& step,
              const End& end) const {
        const std::int64_t rowSize = gates * hidden,
                           directionCount = static_cast<std::int64_t>(directions.size());
        float* const fromInput = run.scratch<float>();
        float* const fromHidden = fromInput + directionCount * steps * batch * rowSize;
        float* const states = fromHidden + directionCount * batch * rowSize;
        float* const cellsOrResets = states + directionCount * batch * hidden;
        for (std::int64_t direction = 0; direction < directionCount; ++direction) {
            const DirectionWeights& weights = directions[static_cast<std::size_t>(direction)];
            Finish finish;
            if (weights.inputBias) finish.columnBias = run.in<float>(*weights.inputBias);
            multiply(steps * batch, rowSize, inputs, {run.in<float>(x), inputs, false},
                     {run.in<float>(weights.input), inputs, true},
                     fromInput + direction * steps * batch * rowSize, rowSize, finish);
        }

        // Each step depends on the one before, but rows and directions are independent.
        const std::int64_t maxGroups = steps > 1 ? std::max<std::int64_t>(batch, 1) : 1;
        const std::int64_t groups = std::clamp<std::int64_t>(coresInUse() / directionCount, 1, maxGroups);
        const auto walkPart = [&](std::int64_t part) {
            const std::int64_t direction = part / groups, group = part % groups,
                               first = batch * group / groups;
            const Walk walk{directions[static_cast<std::size_t>(direction)],
                            batch * (group + 1) / groups - first,
                            first * width() + direction * hidden,
                            fromHidden + (direction * batch + first) * rowSize,
                            states + (direction * batch + first) * hidden,
                            cellsOrResets + (direction * batch + first) * hidden};
            copyRows(run.in<float>(initialHidden) + walk.stateOffset, width(), walk.state, hidden, walk.rows);
            begin(walk);
            for (std::int64_t i = 0; i < steps; ++i) {
                const std::int64_t at = isReverse || direction == 1 ? steps - 1 - i : i;
                step(walk, fromInput + ((direction * steps + at) * batch + first) * rowSize);
                if (returnsSequence)
                    copyRows(walk.state, hidden, run.out<float>() + at * batch * width() + walk.stateOffset,
                             width(), walk.rows);
            }
            if (!returnsSequence)
                copyRows(walk.state, hidden, run.out<float>() + walk.stateOffset, width(), walk.rows);
            copyRows(walk.state, hidden, run.out<float>(1) + walk.stateOffset, width(), walk.rows);
            end(walk);
        };
        if (directionCount * groups == 1)
            walkPart(0); // not in the pool, so its products can use all cores
        else
            runParts(directionCount * groups, CallableRef(walkPart));
    }

    /// Copies one direction's part of a state. The steps are the distances between rows.
    void copyRows(const float* from, std::int64_t fromStep, float* to, std::int64_t toStep,
                  std::int64_t rows) const {
        for (std::int64_t row = 0; row < rows; ++row)
            std::copy_n(from + row * fromStep, hidden, to + row * toStep);
    }
};

/// Runs a step of an LSTM (long short-term memory), which has a cell besides its hidden state. `fromInput`
/// and `fromHidden` are the contributions of the input and of the hidden state to the gates. The gates have
/// the order input, forget, output, cell.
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

/// Does the same as `lstmCell`, with any activations, peepholes (weights of the cell in the gates) and a
/// limit.
struct GeneralLstmCell {
    Activation gate, added, output;
    float limit; ///< for the absolute value of the cell

    void operator()(const float* fromInput, const float* fromHidden, const float* peephole, float* cell,
                    float* state, std::int64_t size) const {
        const auto fromPeephole = [&](std::int64_t number, std::int64_t i) {
            return peephole ? peephole[number * size + i] * cell[i] : 0;
        };
        for (std::int64_t i = 0; i < size; ++i) {
            const auto sum = [&](std::int64_t number) {
                return fromInput[number * size + i] + fromHidden[number * size + i];
            };
            const float forget = gate(sum(1) + fromPeephole(1, i));
            const float next = forget * cell[i] + gate(sum(0) + fromPeephole(0, i)) * added(sum(3));
            cell[i] = std::clamp(next, -limit, limit);
            state[i] = gate(sum(2) + fromPeephole(2, i)) * output(cell[i]);
        }
    }
};

Kernel lstm(Call& call) {
    constexpr std::int64_t gates = 4;
    const Layer layer(call, gates);
    const GeneralLstmCell generalCell{
        activation(call, "recurrent_activation", "sigmoid"), activation(call, "cell_activation", "tanh"),
        activation(call, "activation", "tanh"), call.real("clip", std::numeric_limits<float>::infinity())};
    if (!(generalCell.limit >= 0)) call.refuse("its limit is negative");
    // Nearly all models use the standard cell, which has a faster loop.
    const bool isStandardCell = generalCell.gate == logistic && generalCell.added == hyperbolicTangent &&
                                generalCell.output == hyperbolicTangent && std::isinf(generalCell.limit) &&
                                !call.has("peephole") && !call.has("peephole_back");
    const Operand initialCell = realInput(call, "initial_c");
    if (initialCell.type != layer.initialHidden.type) call.refuse("its state doesn't fit its input");
    const std::int64_t size = layer.hidden;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes(gates);
    kernel.run = [=](const Run& run) {
        using Walk = Layer::Walk;
        layer.walk(
            run, gates,
            [&](const Walk& walk) {
                layer.copyRows(run.in<float>(initialCell) + walk.stateOffset, layer.width(), walk.cellOrReset,
                               size, walk.rows);
            },
            [&](const Walk& walk, const float* input) {
                multiply(walk.rows, gates * size, size, {walk.state, size, false},
                         {run.in<float>(walk.weights.hidden), size, true}, walk.fromHidden, gates * size);
                const auto& peephole = walk.weights.peephole;
                for (std::int64_t row = 0; row < walk.rows; ++row) {
                    const float *const x = input + row * gates * size, *const h = walk.fromHidden +
                                                                                  row * gates * size;
                    float *const cell = walk.cellOrReset + row * size, *const state = walk.state + row * size;
                    if (isStandardCell)
                        lstmCell(x, h, cell, state, size);
                    else
                        generalCell(x, h, peephole ? run.in<float>(*peephole) : nullptr, cell, state, size);
                }
            },
            [&](const Walk& walk) {
                layer.copyRows(walk.cellOrReset, size, run.out<float>(2) + walk.stateOffset, layer.width(),
                               walk.rows);
            });
    };
    return kernel;
}

/// A layer of gated recurrent units (GRU). The gates have the order reset, output, update.
Kernel gru(Call& call) {
    constexpr std::int64_t gates = 3;
    const Layer layer(call, gates);
    // Whether the reset gate acts on the product with the hidden state, or on the state before it.
    const bool resetsAfter = call.boolean("reset_after", false);
    const Activation gateFunction = activation(call, "recurrent_activation", "sigmoid"),
                     outputFunction = activation(call, "activation", "tanh");
    const std::int64_t size = layer.hidden;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes(gates);
    kernel.run = [=](const Run& run) {
        const auto nothing = [](const Layer::Walk&) {};
        const auto step = [&](const Layer::Walk& walk, const float* input) {
            const auto& [weights, rows, stateOffset, fromHidden, hidden, reset] = walk;
            const float* const matrix = run.in<float>(weights.hidden);
            const float* const bias = weights.hiddenBias ? run.in<float>(*weights.hiddenBias) : nullptr;
            multiply(rows, gates * size, size, {hidden, size, false}, {matrix, size, true}, fromHidden,
                     gates * size, {nullptr, bias});
            // Returns an element of the reset gate (number 0) or of the update gate (number 2). Number 1 is
            // the output.
            const auto gate = [&](std::int64_t row, std::int64_t number, std::int64_t i) {
                const std::int64_t at = (row * gates + number) * size + i;
                return gateFunction(input[at] + walk.fromHidden[at]);
            };
            // The reset gate acts on the state, so the product for the output has to be computed again.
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
                    // The update gate tells how much of the old state is kept.
                    const float kept = gate(row, 2, i);
                    const float output =
                        outputFunction(input[at] + (resetsAfter ? gate(row, 0, i) : 1) * fromHidden[at]);
                    float& element = hidden[row * size + i];
                    element = (1 - kept) * output + kept * element;
                }
        };
        layer.walk(run, gates, nothing, step, nothing);
    };
    return kernel;
}

/// A layer without gates. The next state is activation(input · weights + state · weights).
Kernel rnn(Call& call) {
    const Layer layer(call, 1);
    const Activation function = activation(call, "activation", "tanh");
    const std::int64_t size = layer.hidden;
    Kernel kernel;
    kernel.results = {layer.output(), layer.state()};
    kernel.scratchBytes = layer.scratchBytes(1);
    kernel.run = [=](const Run& run) {
        const auto nothing = [](const Layer::Walk&) {};
        const auto step = [&](const Layer::Walk& walk, const float* input) {
            multiply(walk.rows, size, size, {walk.state, size, false},
                     {run.in<float>(walk.weights.hidden), size, true}, walk.fromHidden, size);
            for (std::int64_t i = 0; i < walk.rows * size; ++i)
                walk.state[i] = function(input[i] + walk.fromHidden[i]);
        };
        layer.walk(run, 1, nothing, step, nothing);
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
