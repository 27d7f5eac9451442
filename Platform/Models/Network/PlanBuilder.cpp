#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Network/Plan.h"

#include <algorithm>
#include <limits>
#include <optional>

namespace platform::network {
namespace {

// Special numbers of the step that reads a value last. Real steps are numbered from 1.
constexpr std::size_t never = 0;
constexpr std::size_t forever = std::numeric_limits<std::size_t>::max();

ValueIndex argument(const Operation& operation, std::string_view name, std::string_view otherName) {
    for (const auto& candidate : operation.arguments)
        if ((candidate.name == name || candidate.name == otherName) && candidate.values.size() == 1)
            return candidate.values[0];
    throw MLModelError(MLModelError::Reason::damaged,
                       "Operation \"" + operation.name + "\" lacks \"" + std::string(name) + "\".");
}
ValueIndex stateOf(const Operation& operation) { return argument(operation, "input", "state"); }
ValueIndex writtenBy(const Operation& operation) { return argument(operation, "data", "value"); }

} // namespace

bool isStateOperation(const Operation& operation) {
    return operation.type == "read_state" || operation.type == "write_state" ||
           operation.type == "coreml_update_state";
}

/// Makes a plan, one operation after the other. Operations of the reusable part come first. They are numbered
/// from 1; step 0 is the time before the run, when the inputs are written.
class Plan::Builder : public KnownValues {
public:
    /// Thrown if the reusable part has an operation that must be prepared in every run. The function is then
    /// planned again without a reusable part.
    struct NothingToReuse {};

    explicit Builder(Plan& plan)
        : KnownValues(plan.constants_),
          plan_(plan),
          function_(plan.function_),
          known_(function_.values.size()) {}

    void buildFunction(const std::vector<TensorType>& inputs, const ReusableWork& reusable) {
        order(reusable);
        findLifetimes();
        placeParameters(inputs);
        addAll();
        layOut();
        plan_.reusedInputs_ = reusable.inputs;
        for (const ValueIndex input : plan_.inputs_)
            plan_.isAlwaysRead_.push_back(buffers_[known_[input].buffer].lastStep > lastReusable_);
    }

    void buildBlock(const BlockParameters& given) {
        order({});
        findLifetimes();
        const auto& parameters = function_.body.parameters;
        for (std::size_t i = 0; i < parameters.size(); ++i) {
            // A parameter with known elements becomes a constant. Its place in the list of parameters stays
            // unused.
            if (given.elements[i]) {
                setKnown(parameters[i], *given.elements[i]);
                ++plan_.outsideCount_;
                continue;
            }
            placeOutside(parameters[i], given.types[i]);
            buffers_.back().isWritable = i < given.replaced;
        }
        addAll();
        const auto& results = function_.body.results;
        for (std::size_t i = 0; i < std::min(given.replaced, results.size()); ++i)
            if (type(results[i]) && *type(results[i]) == given.types[i])
                plan_.stateUpdates_.push_back({i, results[i]});
        layOut();
    }

    const Value& value(ValueIndex index) const override { return function_.values[index]; }

    const TensorType* type(ValueIndex index) const override {
        const Known& known = known_[index];
        if (!known.type && function_.values[index].constant) {
            const Constant& constant = *function_.values[index].constant;
            known.type = TensorType{kindOf(constant.element), constant.shape};
        }
        return known.type ? &*known.type : nullptr;
    }

    std::optional<Tensor> elements(ValueIndex index) const override {
        if (known_[index].elements) return known_[index].elements;
        if (const auto& constant = function_.values[index].constant)
            return derivedConstants.expanded(*constant);
        return std::nullopt;
    }

private:
    static constexpr std::size_t noBuffer = std::numeric_limits<std::size_t>::max();

    /// Memory that holds one or several values. It is in use from `firstStep` to `lastStep`.
    struct Buffer {
        std::int64_t bytes = 0;
        std::size_t firstStep = 0;
        std::size_t lastStep = 0; ///< the last step that reads one of its values
        Place start;              ///< set by `layOut` for buffers in the arena
        bool isWritable = true;
    };
    /// What is known about a value so far. `elements` is set if it doesn't depend on the run.
    struct Known {
        mutable std::optional<TensorType> type;
        std::optional<Tensor> elements;
        std::size_t buffer = noBuffer;
        std::int64_t offset = 0; ///< in bytes, from the start of the buffer
    };

    void addAll() {
        for (std::size_t i = 0; i < order_.size(); ++i) {
            if (isNeeded_[i]) add(*order_[i], i + 1);
            if (i + 1 == lastReusable_) plan_.reusableSteps_ = plan_.steps_.size();
        }
        for (const ValueIndex output : function_.body.results) makeReadable(output);
        for (const StateUpdate& update : plan_.stateUpdates_) makeReadable(update.value);
    }

    void order(const ReusableWork& reusable) {
        const auto& operations = function_.body.operations;
        for (const bool isReusable : {true, false}) {
            for (std::size_t i = 0; i < operations.size(); ++i)
                if ((!reusable.operations.empty() && reusable.operations[i]) == isReusable)
                    order_.push_back(&operations[i]);
            if (isReusable) lastReusable_ = order_.size();
        }
    }

    /// Finds the last step that reads each value. Goes backwards, because an operation is needed only if a
    /// later one reads its results.
    void findLifetimes() {
        lastRead_.assign(function_.values.size(), never);
        isNeeded_.assign(order_.size(), false);
        for (const ValueIndex output : function_.body.results) lastRead_[output] = forever;
        std::vector<bool> isWritten(function_.values.size(), false);
        for (std::size_t i = order_.size(); i-- > 0;) {
            const Operation& operation = *order_[i];
            const bool writes = operation.type == "write_state" || operation.type == "coreml_update_state";
            isNeeded_[i] =
                writes || std::any_of(operation.results.begin(), operation.results.end(),
                                      [&](ValueIndex result) { return lastRead_[result] != never; });
            if (!isNeeded_[i]) continue;
            if (writes) {
                // The written value becomes the state's only when the run ends, so it is needed until then.
                lastRead_[writtenBy(operation)] = forever;
                isWritten[stateOf(operation)] = true;
                continue;
            }
            for (const ValueIndex read : valuesReadBy(operation))
                lastRead_[read] = std::max(lastRead_[read], i + 1);
        }
        for (const ValueIndex parameter : function_.body.parameters)
            if (function_.values[parameter].type.isState && !isWritten[parameter])
                lastRead_[parameter] = forever;
    }

    void placeParameters(const std::vector<TensorType>& inputs) {
        for (const ValueIndex parameter : function_.body.parameters) {
            const ValueType& declared = function_.values[parameter].type;
            if (declared.isState)
                placeOutside(parameter, {kindOf(declared.element), declared.shape});
            else
                plan_.inputs_.push_back(parameter);
        }
        for (std::size_t i = 0; i < plan_.inputs_.size(); ++i) {
            if (inputs.at(i).kind != Kind::half) {
                placeInNewBuffer(plan_.inputs_[i], inputs[i], 0);
                continue;
            }
            placeOutside(plan_.inputs_[i], inputs[i]);
            buffers_.back().isWritable = false;
        }
    }

    // Places a parameter in memory that is passed to each run.
    void placeOutside(ValueIndex parameter, const TensorType& type) {
        placeInNewBuffer(parameter, type, 0);
        buffers_.back().start = {firstOutsideRegion + plan_.outsideCount_++, 0};
    }

    // Places a value in memory of its own, which is in use from `step` on.
    void placeInNewBuffer(ValueIndex value, const TensorType& type, std::size_t step) {
        known_[value].type = type;
        known_[value].buffer = buffers_.size();
        known_[value].offset = 0;
        buffers_.push_back({type.bytes(), step, std::max(lastRead_[value], step), {arenaRegion, 0}, true});
    }

    // Places a value in memory that another value already uses, for example if it is a view of that value.
    void placeInBuffer(ValueIndex value, const TensorType& type, std::size_t buffer, std::int64_t offset) {
        known_[value].type = type;
        known_[value].buffer = buffer;
        known_[value].offset = offset;
        buffers_[buffer].lastStep = std::max(buffers_[buffer].lastStep, lastRead_[value]);
    }

    // Gives a constant a buffer, so that kernels can read it.
    void makeReadable(ValueIndex value) {
        Known& known = known_[value];
        if (known.buffer != noBuffer) return;
        const auto tensor = elements(value);
        if (!tensor) return; // known only during a run
        plan_.keptAlive_.push_back(tensor->memory);
        known.type = tensor->type;
        known.buffer = buffers_.size();
        Buffer buffer;
        buffer.start = {constantRegion,
                        static_cast<std::int64_t>(reinterpret_cast<std::intptr_t>(tensor->memory.get()))};
        buffer.isWritable = false;
        buffers_.push_back(buffer);
    }

    void add(const Operation& operation, std::size_t step) {
        if (isStateOperation(operation)) return addStateOperation(operation);
        KnownCall call(operation, *this);
        std::optional<Kernel> kernel;
        try {
            kernel = prepare(call);
        } catch (const NotYetKnown&) {
            return addDynamic(operation, step);
        }
        const auto& results = operation.results;
        if (!kernel->known.empty()) {
            for (std::size_t i = 0; i < results.size(); ++i) setKnown(results[i], kernel->known[i]);
            return;
        }
        // The result is the same in every run, so it is computed now.
        if (allKnown(call.operands()) && !isRandom(operation)) {
            std::vector<Tensor> operands;
            for (const ValueIndex operand : call.operands()) operands.push_back(*elements(operand));
            const auto tensors = runOnce(*kernel, operands);
            for (std::size_t i = 0; i < results.size(); ++i) setKnown(results[i], tensors[i]);
            return;
        }
        for (const ValueIndex operand : call.operands()) makeReadable(operand);
        if (!kernel->views.empty()) {
            for (std::size_t i = 0; i < results.size(); ++i) {
                const Known& source = known_[call.operands()[kernel->views[i].input.slot]];
                placeInBuffer(results[i], kernel->results[i], source.buffer,
                              source.offset + kernel->views[i].offset * source.type->elementBytes());
            }
            return;
        }
        addStep(operation, std::move(*kernel), call.operands(), step);
    }

    void addStep(const Operation& operation, Kernel kernel, const std::vector<ValueIndex>& operands,
                 std::size_t step) {
        Draft draft;
        for (const ValueIndex operand : operands)
            draft.operands.push_back({known_[operand].buffer, known_[operand].offset});
        const Known* const overwritten =
            kernel.mayOverwriteInput ? inputToOverwrite(kernel.results[0], operands, step) : nullptr;
        for (std::size_t i = 0; i < kernel.results.size(); ++i) {
            if (i >= operation.results.size()) {
                // The program names fewer results than the kernel writes.
                draft.results.push_back({buffers_.size(), 0});
                buffers_.push_back({kernel.results[i].bytes(), step, step, {arenaRegion, 0}, true});
                continue;
            }
            const ValueIndex result = operation.results[i];
            if (i == 0 && overwritten)
                placeInBuffer(result, kernel.results[0], overwritten->buffer, overwritten->offset);
            else
                placeInNewBuffer(result, kernel.results[i], step);
            draft.results.push_back({known_[result].buffer, known_[result].offset});
        }
        if (kernel.scratchBytes > 0) {
            draft.scratch = {buffers_.size(), 0};
            buffers_.push_back(
                {static_cast<std::int64_t>(kernel.scratchBytes), step, step, {arenaRegion, 0}, true});
        }
        plan_.maxOperands_ = std::max(plan_.maxOperands_, operands.size());
        plan_.maxResults_ = std::max(plan_.maxResults_, kernel.results.size());
        plan_.steps_.push_back({std::move(kernel), {}, {}, {}, nullptr});
        drafts_.push_back(std::move(draft));
    }

    // Returns an input that the result can overwrite, or null. The input must have the result's type, and no
    // later step may read it.
    const Known* inputToOverwrite(const TensorType& result, const std::vector<ValueIndex>& operands,
                                  std::size_t step) const {
        for (const ValueIndex operand : operands) {
            const Known& known = known_[operand];
            const Buffer& buffer = buffers_[known.buffer];
            if (!buffer.isWritable || buffer.lastStep > step || *known.type != result) continue;
            // Steps of the reusable part must not overwrite the inputs of the function. Later steps must not
            // overwrite the reusable results.
            if (step <= lastReusable_ ? buffer.firstStep == 0 : isReusable(buffer)) continue;
            // This step must not read another part of the same buffer.
            if (std::all_of(operands.begin(), operands.end(), [&](ValueIndex other) {
                    return known_[other].buffer != known.buffer ||
                           (known_[other].offset == known.offset &&
                            known_[other].type->shape == result.shape);
                }))
                return &known;
        }
        return nullptr;
    }

    bool isReusable(const Buffer& buffer) const {
        return buffer.firstStep > 0 && buffer.firstStep <= lastReusable_;
    }

    // Adds an operation that every run has to prepare, because it depends on values that only a run knows.
    void addDynamic(const Operation& operation, std::size_t step) {
        if (step <= lastReusable_) throw NothingToReuse();
        for (const ValueIndex read : valuesReadBy(operation))
            if (function_.values[read].type.element != ElementType::string) makeReadable(read);
        for (const ValueIndex result : operation.results) {
            const ValueType& declared = function_.values[result].type;
            const auto& shape = declared.shape;
            if (std::find(shape.begin(), shape.end(), ValueType::unknown) == shape.end())
                placeInNewBuffer(result, {kindOf(declared.element), shape}, step);
        }
        plan_.steps_.push_back({{}, {}, {}, {}, &operation});
        drafts_.push_back({});
    }

    // Adds the reading or writing of a state, which takes no step. A value that is read is an alias of the
    // state's memory, or of the value written last. Writing is recorded and done when the run ends.
    void addStateOperation(const Operation& operation) {
        const ValueIndex state = stateOf(operation);
        const auto& parameters = function_.body.parameters;
        if (!function_.values[state].type.isState ||
            std::find(parameters.begin(), parameters.end(), state) == parameters.end())
            throw MLModelError(MLModelError::Reason::damaged,
                               "Operation \"" + operation.name + "\" needs a state.");
        const std::size_t number = buffers_[known_[state].buffer].start.region - firstOutsideRegion;
        const auto update = std::find_if(plan_.stateUpdates_.begin(), plan_.stateUpdates_.end(),
                                         [&](const auto& candidate) { return candidate.state == number; });
        if (operation.type == "read_state") {
            alias(operation.results.at(0), update == plan_.stateUpdates_.end() ? state : update->value);
            return;
        }
        const ValueIndex value = writtenBy(operation);
        makeReadable(value);
        if (!known_[value].type || known_[value].type->count() != known_[state].type->count() ||
            known_[value].type->kind != known_[state].type->kind)
            throw MLModelError(MLModelError::Reason::damaged,
                               "Operation \"" + operation.name +
                                   "\" writes something else than its state holds.");
        if (update != plan_.stateUpdates_.end())
            update->value = value;
        else
            plan_.stateUpdates_.push_back({number, value});
        for (const ValueIndex result : operation.results) alias(result, value);
    }

    void alias(ValueIndex value, ValueIndex source) {
        makeReadable(source);
        placeInBuffer(value, *known_[source].type, known_[source].buffer, known_[source].offset);
    }

    void setKnown(ValueIndex value, const Tensor& tensor) {
        known_[value].type = tensor.type;
        known_[value].elements = tensor;
    }

    bool allKnown(const std::vector<ValueIndex>& values) const {
        return std::all_of(values.begin(), values.end(), [&](ValueIndex value) {
            return known_[value].elements || function_.values[value].constant;
        });
    }

    // Gives each buffer in the arena a place there that no other buffer uses during its lifetime. The largest
    // buffers are placed first, each as low as possible. Sizes are rounded up to 64 bytes, a cache line.
    void layOut() {
        std::vector<std::size_t> order;
        for (std::size_t i = 0; i < buffers_.size(); ++i) {
            Buffer& buffer = buffers_[i];
            if (buffer.start.region != arenaRegion) continue;
            if (isReusable(buffer) && buffer.lastStep > lastReusable_) {
                buffer.start = {reusableRegion, static_cast<std::int64_t>(plan_.reusableBytes_)};
                plan_.reusableBytes_ += static_cast<std::size_t>((buffer.bytes + 63) / 64 * 64);
            } else {
                order.push_back(i);
            }
        }
        std::stable_sort(order.begin(), order.end(),
                         [&](std::size_t a, std::size_t b) { return buffers_[a].bytes > buffers_[b].bytes; });
        std::vector<std::size_t> placed; // sorted by start
        for (const std::size_t index : order) {
            Buffer& buffer = buffers_[index];
            const std::int64_t bytes = (buffer.bytes + 63) / 64 * 64;
            std::int64_t start = 0;
            for (const std::size_t other : placed) {
                const Buffer& neighbour = buffers_[other];
                if (neighbour.lastStep < buffer.firstStep || buffer.lastStep < neighbour.firstStep) continue;
                if (start + bytes <= neighbour.start.offset) break;
                start = std::max(start, neighbour.start.offset + (neighbour.bytes + 63) / 64 * 64);
            }
            buffer.start.offset = start;
            plan_.arenaBytes_ = std::max(plan_.arenaBytes_, static_cast<std::size_t>(start + bytes));
            placed.insert(std::upper_bound(placed.begin(), placed.end(), index,
                                           [&](std::size_t a, std::size_t b) {
                                               return buffers_[a].start.offset < buffers_[b].start.offset;
                                           }),
                          index);
        }
        const auto placeOf = [&](const DraftPlace& place) {
            if (place.buffer == noBuffer) return Place{arenaRegion, 0};
            const Place start = buffers_[place.buffer].start;
            return Place{start.region, start.offset + place.offset};
        };
        for (std::size_t i = 0; i < drafts_.size(); ++i) {
            for (const DraftPlace& place : drafts_[i].operands)
                plan_.steps_[i].operands.push_back(placeOf(place));
            for (const DraftPlace& place : drafts_[i].results)
                plan_.steps_[i].results.push_back(placeOf(place));
            plan_.steps_[i].scratch = placeOf(drafts_[i].scratch);
        }
        plan_.values_.resize(known_.size());
        for (std::size_t i = 0; i < known_.size(); ++i)
            if (known_[i].buffer != noBuffer)
                plan_.values_[i] = {true, *known_[i].type, placeOf({known_[i].buffer, known_[i].offset})};
        // A value that is already in its state's memory needs no update.
        std::erase_if(plan_.stateUpdates_, [&](const StateUpdate& update) {
            const PlannedValue& value = plan_.values_[update.value];
            return value.isPlanned && value.place.region == firstOutsideRegion + update.state &&
                   value.place.offset == 0;
        });
    }

    // The places of a step's operands and results. They become addresses when `layOut` has placed the
    // buffers.
    struct DraftPlace {
        std::size_t buffer = noBuffer;
        std::int64_t offset = 0;
    };
    struct Draft {
        std::vector<DraftPlace> operands;
        std::vector<DraftPlace> results;
        DraftPlace scratch;
    };

    Plan& plan_;
    const Function& function_;
    std::vector<Known> known_;
    std::vector<const Operation*> order_;
    std::size_t lastReusable_ = 0;      ///< the last step of the reusable part
    std::vector<std::size_t> lastRead_; ///< the last step that reads each value
    std::vector<bool> isNeeded_;
    std::vector<Buffer> buffers_;
    std::vector<Draft> drafts_; ///< one per step
};

Plan Plan::make(const Function& function, const std::vector<TensorType>& inputs,
                DerivedConstants& constants) {
    const auto make = [&](const ReusableWork& reusable) {
        Plan plan(function, constants);
        Builder(plan).buildFunction(inputs, reusable);
        return plan;
    };
    try {
        return make(findReusableWork(function));
    } catch (const Builder::NothingToReuse&) {
        return make({});
    }
}

Plan Plan::makeForBlock(const Function& block, const BlockParameters& parameters,
                        DerivedConstants& constants) {
    Plan plan(block, constants);
    Builder(plan).buildBlock(parameters);
    return plan;
}

} // namespace platform::network
