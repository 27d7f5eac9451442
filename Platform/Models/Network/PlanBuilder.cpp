#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Network/Plan.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <optional>

namespace platform::network {
namespace {

// Operations are numbered from 1 on, in the order in which they run. A value is used from the number of the
// operation that writes it to the number of the last one that reads it. There are three exceptions:
constexpr std::size_t beforeRun = 0; // instead of the writer, for parameters
constexpr std::size_t never = 0;     // instead of the last reader, for values that nobody reads
constexpr std::size_t afterRun = std::numeric_limits<std::size_t>::max(); // the same, for outputs and states

ValueIndex argument(const Operation& operation, std::string_view name, std::string_view otherName) {
    for (const auto& candidate : operation.arguments)
        if ((candidate.name == name || candidate.name == otherName) && candidate.values.size() == 1)
            return candidate.values[0];
    throw MLModelError(MLModelError::Reason::damaged,
                       "Operation \"" + operation.name + "\" lacks \"" + std::string(name) + "\".");
}
// The operations on states come in two versions, which name their arguments differently.
ValueIndex stateOf(const Operation& operation) { return argument(operation, "input", "state"); }
ValueIndex newContentsOfState(const Operation& operation) { return argument(operation, "data", "value"); }

bool writesState(const Operation& operation) {
    return operation.type == "write_state" || operation.type == "coreml_update_state";
}

std::int64_t roundedToCacheLine(std::int64_t bytes) { return (bytes + 63) / 64 * 64; }

} // namespace

bool isStateOperation(const Operation& operation) {
    return operation.type == "read_state" || writesState(operation);
}

/// Makes a plan, operation by operation. The skippable ones come first. Their results are cached, so that
/// later runs with the same inputs can skip them.
class Plan::Builder : public KnownValues {
public:
    /// Thrown if a skippable operation depends on something that only a run knows. The function is then
    /// planned again without skippable operations.
    struct CantBeSkipped {};

    explicit Builder(Plan& plan)
        : KnownValues(plan.constants_),
          plan_(plan),
          function_(plan.function_),
          details_(function_.values.size()) {
        for (std::size_t i = 0; i < details_.size(); ++i)
            if (const auto& constant = function_.values[i].constant)
                details_[i].type = TensorType{kindOf(constant->element), constant->shape};
    }

    void buildFunction(const std::vector<TensorType>& inputs, const SkippableWork& skippable) {
        orderOperations(skippable);
        findLifetimes();
        placeParameters(inputs);
        addOperations();
        placeBuffers();
        plan_.inputsOfCachedResults_ = skippable.inputs;
        // A run that skips operations reads an input only if one of the remaining operations needs it.
        for (const ValueIndex input : plan_.inputs_) {
            const Buffer& buffer = buffers_[details_[input].place.buffer];
            plan_.isAlwaysRead_.push_back(!isSkippable(buffer.usedUntil));
        }
    }

    void buildBlock(const BlockParameters& blockParameters) {
        orderOperations({});
        findLifetimes();
        const auto& parameters = function_.body.parameters;
        for (std::size_t i = 0; i < parameters.size(); ++i) {
            // Runs still get a pointer for a constant parameter, but don't use it.
            if (blockParameters.constants[i]) {
                setElements(parameters[i], *blockParameters.constants[i]);
                ++plan_.callerRegionCount_;
                continue;
            }
            const bool isWritable = i < blockParameters.overwrittenCount;
            placeInCallerMemory(parameters[i], blockParameters.types[i], isWritable);
        }
        addOperations();
        const auto& results = function_.body.results;
        // Parameter i is the i-th piece of memory that the caller passes to a run. Overwriting it with a
        // result works like updating a state.
        for (std::size_t i = 0; i < std::min(blockParameters.overwrittenCount, results.size()); ++i)
            if (type(results[i]) && *type(results[i]) == blockParameters.types[i])
                plan_.stateUpdates_.push_back({firstCallerRegion + i, results[i]});
        placeBuffers();
    }

    const Value& value(ValueIndex index) const override { return function_.values[index]; }

    const TensorType* type(ValueIndex index) const override {
        return details_[index].type ? &*details_[index].type : nullptr;
    }

    std::optional<Tensor> elements(ValueIndex index) const override {
        if (details_[index].elements) return details_[index].elements;
        if (const auto& constant = function_.values[index].constant)
            return derivedConstants.cachedTensor(*constant);
        return std::nullopt;
    }

private:
    static constexpr std::size_t noBuffer = std::numeric_limits<std::size_t>::max();

    /// Memory that holds one or several values.
    struct Buffer {
        std::int64_t bytes = 0;
        std::size_t usedFrom = 0;    ///< number of the operation that writes its first value
        std::size_t usedUntil = 0;   ///< number of the last operation that reads one of its values
        Place start{arenaRegion, 0}; ///< for a buffer in the arena, set by `placeBuffers`
        bool isWritable = true;
    };
    /// Where a value is. It becomes a `Place` when `placeBuffers` has placed the buffers.
    struct BufferPlace {
        std::size_t buffer = noBuffer;
        std::int64_t offset = 0; ///< in bytes, from the start of the buffer
    };
    /// What is known about a value so far.
    struct ValueDetails {
        std::optional<TensorType> type;
        std::optional<Tensor> elements; ///< set if they are the same in every run
        BufferPlace place;
    };
    /// Where a step of the plan finds its values.
    struct StepPlaces {
        std::vector<BufferPlace> operands, results;
        BufferPlace scratch;
    };

    /// Whether the operation with this number is one of the skippable ones, which come first.
    bool isSkippable(std::size_t operationNumber) const { return operationNumber <= skippableCount_; }

    void addOperations() {
        for (std::size_t i = 0; i < order_.size(); ++i) {
            const std::size_t operationNumber = i + 1; // 0 is `beforeRun`
            if (isNeeded_[i]) add(*order_[i], operationNumber);
            if (operationNumber == skippableCount_) plan_.skippableStepCount_ = plan_.steps_.size();
        }
        for (const ValueIndex output : function_.body.results) placeIfConstant(output);
        for (const StateUpdate& update : plan_.stateUpdates_) placeIfConstant(update.newValue);
    }

    /// Puts the skippable operations first, so that runs with cached results can begin after them.
    void orderOperations(const SkippableWork& skippable) {
        const auto& operations = function_.body.operations;
        std::vector<const Operation*> others;
        for (std::size_t i = 0; i < operations.size(); ++i) {
            const bool isSkippable = !skippable.operations.empty() && skippable.operations[i];
            if (isSkippable)
                order_.push_back(&operations[i]);
            else
                others.push_back(&operations[i]);
        }
        skippableCount_ = order_.size();
        order_.insert(order_.end(), others.begin(), others.end());
    }

    /// Finds out which operations are needed, and which one is the last to read each value. Goes backwards,
    /// because an operation is needed only if a later one reads its results.
    void findLifetimes() {
        lastRead_.assign(function_.values.size(), never);
        isNeeded_.assign(order_.size(), false);
        for (const ValueIndex output : function_.body.results) lastRead_[output] = afterRun;
        std::vector<bool> isWritten(function_.values.size(), false);
        for (std::size_t i = order_.size(); i-- > 0;) {
            const Operation& operation = *order_[i];
            if (writesState(operation)) {
                isNeeded_[i] = true;
                // States are updated after the run, so their new contents are needed until then.
                lastRead_[newContentsOfState(operation)] = afterRun;
                isWritten[stateOf(operation)] = true;
                continue;
            }
            isNeeded_[i] = std::ranges::any_of(operation.results,
                                               [&](ValueIndex result) { return lastRead_[result] != never; });
            if (!isNeeded_[i]) continue;
            const std::size_t operationNumber = i + 1; // 0 is `beforeRun`
            for (const ValueIndex read : valuesReadBy(operation))
                lastRead_[read] = std::max(lastRead_[read], operationNumber);
        }
        // A state that isn't written must outlive the run unchanged, so no result may take its memory.
        for (const ValueIndex parameter : function_.body.parameters)
            if (function_.values[parameter].type.isState && !isWritten[parameter])
                lastRead_[parameter] = afterRun;
    }

    void placeParameters(const std::vector<TensorType>& inputs) {
        for (const ValueIndex parameter : function_.body.parameters) {
            const ValueType& declared = function_.values[parameter].type;
            if (declared.isState)
                placeInCallerMemory(parameter, {kindOf(declared.element), declared.shape},
                                    /*isWritable=*/true);
            else
                plan_.inputs_.push_back(parameter);
        }
        for (std::size_t i = 0; i < plan_.inputs_.size(); ++i) {
            // Inputs in half precision are read in place, and the caller may still need them.
            if (inputs.at(i).kind == Kind::half)
                placeInCallerMemory(plan_.inputs_[i], inputs[i], /*isWritable=*/false);
            else
                placeInNewBuffer(plan_.inputs_[i], inputs[i], beforeRun);
        }
    }

    // Places a parameter in memory that the caller passes to each run.
    void placeInCallerMemory(ValueIndex parameter, const TensorType& type, bool isWritable) {
        placeInNewBuffer(parameter, type, beforeRun);
        // This buffer is the caller's memory, and not a part of the arena.
        buffers_.back().start = {firstCallerRegion + plan_.callerRegionCount_++, 0};
        buffers_.back().isWritable = isWritable;
    }

    // Gives a value a buffer of its own. `writer` is the number of the operation that writes the value.
    void placeInNewBuffer(ValueIndex value, const TensorType& type, std::size_t writer) {
        details_[value].type = type;
        details_[value].place = {buffers_.size(), 0};
        buffers_.push_back(
            {.bytes = type.bytes(), .usedFrom = writer, .usedUntil = std::max(lastRead_[value], writer)});
    }

    // Returns new memory that only this operation uses.
    BufferPlace temporaryBuffer(std::int64_t bytes, std::size_t operationNumber) {
        buffers_.push_back({.bytes = bytes, .usedFrom = operationNumber, .usedUntil = operationNumber});
        return {buffers_.size() - 1, 0};
    }

    // Places a value in memory that another value already uses, for example if it is a view of that value.
    void placeInBuffer(ValueIndex value, const TensorType& type, const BufferPlace& place) {
        details_[value].type = type;
        details_[value].place = place;
        buffers_[place.buffer].usedUntil = std::max(buffers_[place.buffer].usedUntil, lastRead_[value]);
    }

    // If a value is the same in every run, lets kernels read it where it is now.
    void placeIfConstant(ValueIndex value) {
        ValueDetails& details = details_[value];
        if (details.place.buffer != noBuffer) return;
        const auto tensor = elements(value);
        if (!tensor) return; // known only during a run
        plan_.keptAlive_.push_back(tensor->memory);
        details.type = tensor->type;
        details.place = {buffers_.size(), 0};
        // `constantRegion` is the whole address space, so an offset in it is an address.
        const auto address = reinterpret_cast<std::intptr_t>(tensor->memory.get());
        buffers_.push_back({.start = {constantRegion, address}, .isWritable = false});
    }

    void add(const Operation& operation, std::size_t operationNumber) {
        if (isStateOperation(operation)) return addStateOperation(operation);
        OperationCall call(operation, *this);
        std::optional<Kernel> kernel;
        try {
            kernel = prepare(call);
        } catch (const NotYetKnown&) {
            return addDynamic(operation, operationNumber);
        }
        const auto& results = operation.results;
        const std::vector<ValueIndex>& operands = call.operands();
        if (!kernel->computedResults.empty()) { // the results are already computed
            for (std::size_t i = 0; i < results.size(); ++i)
                setElements(results[i], kernel->computedResults[i]);
            return;
        }
        // If the results are the same in every run, they are computed now.
        if (areConstant(operands) && !isRandom(operation)) {
            std::vector<Tensor> inputs;
            for (const ValueIndex operand : operands) inputs.push_back(*elements(operand));
            const std::vector<Tensor> outputs = runOnce(*kernel, inputs);
            for (std::size_t i = 0; i < results.size(); ++i) setElements(results[i], outputs[i]);
            return;
        }
        for (const ValueIndex operand : operands) placeIfConstant(operand);
        if (!kernel->views.empty()) { // the results are parts of the operands
            for (std::size_t i = 0; i < results.size(); ++i) {
                const Kernel::View& view = kernel->views[i];
                const ValueDetails& viewed = details_[operands[view.input.slot]];
                BufferPlace place = viewed.place;
                place.offset += view.offset * viewed.type->elementBytes();
                placeInBuffer(results[i], kernel->results[i], place);
            }
            return;
        }
        addStep(operation, std::move(*kernel), operands, operationNumber);
    }

    // Adds an operation whose kernel has to run.
    void addStep(const Operation& operation, Kernel kernel, const std::vector<ValueIndex>& operands,
                 std::size_t operationNumber) {
        StepPlaces places;
        for (const ValueIndex operand : operands) places.operands.push_back(details_[operand].place);
        const ValueDetails* const overwritten =
            kernel.mayOverwriteInput ? inputToOverwrite(kernel.results[0], operands, operationNumber)
                                     : nullptr;
        for (std::size_t i = 0; i < kernel.results.size(); ++i) {
            if (i >= operation.results.size()) {
                // The program names fewer results than the kernel writes.
                places.results.push_back(temporaryBuffer(kernel.results[i].bytes(), operationNumber));
                continue;
            }
            const ValueIndex result = operation.results[i];
            if (i == 0 && overwritten)
                placeInBuffer(result, kernel.results[0], overwritten->place);
            else
                placeInNewBuffer(result, kernel.results[i], operationNumber);
            places.results.push_back(details_[result].place);
        }
        if (kernel.scratchBytes > 0)
            places.scratch = temporaryBuffer(static_cast<std::int64_t>(kernel.scratchBytes), operationNumber);
        plan_.maxOperands_ = std::max(plan_.maxOperands_, operands.size());
        plan_.maxResults_ = std::max(plan_.maxResults_, kernel.results.size());
        plan_.steps_.push_back({.kernel = std::move(kernel)});
        stepPlaces_.push_back(std::move(places));
    }

    // Returns an input that the result can overwrite, or null. The input must have the result's type, and no
    // later operation may read it.
    const ValueDetails* inputToOverwrite(const TensorType& result, const std::vector<ValueIndex>& operands,
                                         std::size_t operationNumber) const {
        for (const ValueIndex operand : operands) {
            const ValueDetails& input = details_[operand];
            const Buffer& buffer = buffers_[input.place.buffer];
            if (!buffer.isWritable || buffer.usedUntil > operationNumber || *input.type != result) continue;
            // Skippable operations write cached results, which must outlive the run, so they can't be in the
            // memory of a function's parameter. The other operations must not overwrite cached results.
            if (isSkippable(operationNumber) && buffer.usedFrom == beforeRun) continue;
            if (!isSkippable(operationNumber) && isFromSkippableOperation(buffer)) continue;
            // Another operand in this buffer may overlap with the input, so that the result would overwrite
            // it too early. Only exactly the same part is safe.
            const bool readsOtherPart = std::ranges::any_of(operands, [&](ValueIndex other) {
                const BufferPlace& place = details_[other].place;
                const bool isSamePart =
                    place.offset == input.place.offset && details_[other].type->shape == result.shape;
                return place.buffer == input.place.buffer && !isSamePart;
            });
            if (!readsOtherPart) return &input;
        }
        return nullptr;
    }

    bool isFromSkippableOperation(const Buffer& buffer) const {
        return buffer.usedFrom != beforeRun && isSkippable(buffer.usedFrom);
    }

    // Adds an operation that every run has to prepare, because it depends on values that only a run knows.
    void addDynamic(const Operation& operation, std::size_t operationNumber) {
        if (isSkippable(operationNumber)) throw CantBeSkipped();
        for (const ValueIndex operand : valuesReadBy(operation))
            if (function_.values[operand].type.element != ElementType::string) placeIfConstant(operand);
        for (const ValueIndex result : operation.results) {
            const ValueType& declared = function_.values[result].type;
            if (std::ranges::count(declared.shape, ValueType::unknown) == 0)
                placeInNewBuffer(result, {kindOf(declared.element), declared.shape}, operationNumber);
        }
        plan_.steps_.push_back({.dynamicOperation = &operation});
        stepPlaces_.push_back({});
    }

    // Adds the reading or writing of a state, for which no kernel has to run. What is read is an alias of the
    // state's memory, or of the new contents if they were written before. The state is updated after the run.
    void addStateOperation(const Operation& operation) {
        const ValueIndex state = stateOf(operation);
        const auto& parameters = function_.body.parameters;
        if (!function_.values[state].type.isState || std::ranges::find(parameters, state) == parameters.end())
            throw MLModelError(MLModelError::Reason::damaged,
                               "Operation \"" + operation.name + "\" needs a state.");
        const std::size_t region = buffers_[details_[state].place.buffer].start.region;
        const auto update = std::ranges::find_if(
            plan_.stateUpdates_, [&](const auto& candidate) { return candidate.stateRegion == region; });
        if (operation.type == "read_state") {
            alias(operation.results.at(0), update == plan_.stateUpdates_.end() ? state : update->newValue);
            return;
        }
        const ValueIndex value = newContentsOfState(operation);
        placeIfConstant(value);
        const auto &newType = details_[value].type, &stateType = details_[state].type;
        if (!newType || newType->count() != stateType->count() || newType->kind != stateType->kind)
            throw MLModelError(MLModelError::Reason::damaged,
                               "Operation \"" + operation.name +
                                   "\" writes a value of the wrong shape or type to its state.");
        if (update != plan_.stateUpdates_.end())
            update->newValue = value;
        else
            plan_.stateUpdates_.push_back({region, value});
        for (const ValueIndex result : operation.results) alias(result, value);
    }

    void alias(ValueIndex value, ValueIndex source) {
        placeIfConstant(source);
        placeInBuffer(value, *details_[source].type, details_[source].place);
    }

    void setElements(ValueIndex value, const Tensor& tensor) {
        details_[value].type = tensor.type;
        details_[value].elements = tensor;
    }

    // Whether all of these values are the same in every run.
    bool areConstant(const std::vector<ValueIndex>& values) const {
        return std::ranges::all_of(values, [&](ValueIndex value) {
            return details_[value].elements || function_.values[value].constant;
        });
    }

    // Gives each buffer in the arena a place there that no other buffer uses during its lifetime. The largest
    // buffers are placed first, each as low as possible.
    void placeBuffers() {
        std::vector<Buffer*> inArena;
        for (Buffer& buffer : buffers_) {
            if (buffer.start.region != arenaRegion) continue;
            // Cached results are written by skippable operations and read by the others.
            if (isFromSkippableOperation(buffer) && !isSkippable(buffer.usedUntil)) {
                buffer.start = {cachedResultsRegion, static_cast<std::int64_t>(plan_.cachedResultsBytes_)};
                plan_.cachedResultsBytes_ += static_cast<std::size_t>(roundedToCacheLine(buffer.bytes));
            } else {
                inArena.push_back(&buffer);
            }
        }
        std::ranges::stable_sort(inArena, std::greater(), &Buffer::bytes);
        std::vector<const Buffer*> placed; // sorted by start
        for (Buffer* const buffer : inArena) {
            const std::int64_t bytes = roundedToCacheLine(buffer->bytes);
            // Finds the first gap between the buffers that are in use at the same time.
            std::int64_t start = 0;
            for (const Buffer* const other : placed) {
                if (other->usedUntil < buffer->usedFrom || buffer->usedUntil < other->usedFrom) continue;
                if (start + bytes <= other->start.offset) break;
                start = std::max(start, other->start.offset + roundedToCacheLine(other->bytes));
            }
            buffer->start.offset = start;
            plan_.arenaBytes_ = std::max(plan_.arenaBytes_, static_cast<std::size_t>(start + bytes));
            const auto startOf = [](const Buffer* other) { return other->start.offset; };
            placed.insert(std::ranges::upper_bound(placed, start, {}, startOf), buffer);
        }
        fillInPlaces();
    }

    // Tells the steps and the plan where all values are.
    void fillInPlaces() {
        const auto finalPlaceOf = [&](const BufferPlace& place) {
            if (place.buffer == noBuffer) return Place{arenaRegion, 0}; // a step without scratch memory
            const Place start = buffers_[place.buffer].start;
            return Place{start.region, start.offset + place.offset};
        };
        for (std::size_t i = 0; i < stepPlaces_.size(); ++i) {
            for (const BufferPlace& place : stepPlaces_[i].operands)
                plan_.steps_[i].operands.push_back(finalPlaceOf(place));
            for (const BufferPlace& place : stepPlaces_[i].results)
                plan_.steps_[i].results.push_back(finalPlaceOf(place));
            plan_.steps_[i].scratch = finalPlaceOf(stepPlaces_[i].scratch);
        }
        plan_.values_.resize(details_.size());
        for (std::size_t i = 0; i < details_.size(); ++i)
            if (details_[i].place.buffer != noBuffer)
                plan_.values_[i] = {
                    .isPlanned = true, .type = *details_[i].type, .place = finalPlaceOf(details_[i].place)};
        // A value that is already in its state's memory needs no update.
        std::erase_if(plan_.stateUpdates_, [&](const StateUpdate& update) {
            const PlannedValue& value = plan_.values_[update.newValue];
            return value.isPlanned && value.place.region == update.stateRegion && value.place.offset == 0;
        });
    }

    Plan& plan_;
    const Function& function_;
    std::vector<ValueDetails> details_;   ///< one per value
    std::vector<const Operation*> order_; ///< the operations in the order in which they run
    std::size_t skippableCount_ = 0;      ///< how many operations at the start of `order_` are skippable
    std::vector<std::size_t> lastRead_;   ///< number of the last operation that reads each value
    std::vector<bool> isNeeded_;          ///< one per operation in `order_`
    std::vector<Buffer> buffers_;
    std::vector<StepPlaces> stepPlaces_; ///< one per step of the plan
};

Plan Plan::make(const Function& function, const std::vector<TensorType>& inputs,
                DerivedConstants& constants) {
    const auto make = [&](const SkippableWork& skippable) {
        Plan plan(function, constants);
        Builder(plan).buildFunction(inputs, skippable);
        return plan;
    };
    try {
        // Caches the results of some operations, which later runs with the same inputs then skip.
        return make(findSkippableWork(function));
    } catch (const Builder::CantBeSkipped&) {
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
