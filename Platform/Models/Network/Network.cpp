#include "Platform/Models/Network/Network.h"

#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Network/LoadedFolder.h"
#include "Platform/Models/Network/PlansByShape.h"
#include "Platform/Models/Package/Package.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <new>
#include <optional>
#include <utility>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

/// Runs an action, and reports a lack of memory as an `MLModelError`.
template<typename Action>
auto translateBadAlloc(const Action& action) {
    try {
        return action();
    } catch (const std::bad_alloc&) {
        throw MLModelError(Reason::unsupported, "There is not enough memory for the model.");
    }
}

/// A model that runs one function of a program. It keeps the plans for the most recently used input shapes.
class NetworkBody : public MLModel::Body {
public:
    NetworkBody(std::shared_ptr<LoadedFolder> folder, const MLModelConfiguration& configured)
        : loadedFolder_(std::move(folder)) {
        configuration = configured;
        const std::string name = configured.functionName.empty() ? loadedFolder_->program().defaultFunction
                                                                 : configured.functionName;
        function_ = &loadedFolder_->function(name);
        description = loadedFolder_->program().descriptions.at(name);

        for (const ValueIndex index : function_->body.parameters) {
            const Value& value = function_->values[index];
            if (value.type.isState) {
                states_.push_back(portOf(description.stateDescriptionsByName, value.name));
            } else {
                inputs_.push_back(portOf(description.inputDescriptionsByName, value.name));
            }
        }
        for (const ValueIndex index : function_->body.results)
            outputs_.push_back(portOf(description.outputDescriptionsByName, function_->values[index].name));
        plans_.emplace(*function_, loadedFolder_->constants());
        checkFunction();
    }

    MLModel::Features predict(const MLFeatureProvider& given, const MLState* state,
                              const MLPredictionOptions& options) const override {
        return translateBadAlloc([&] { return run(given, state, options); });
    }

    std::vector<MLModel::Features> predictAll(std::span<const MLModel::Features> inputs) const override {
        return translateBadAlloc([&] { return runAll(inputs); });
    }

private:
    /// Makes a plan when the model is loaded, to report faulty operations before the first prediction.
    ///
    /// The default size of a flexible input is often its minimum, which is too short for many convolutions.
    /// So longer sizes are tried as well, each four times as long as the last. If several inputs are
    /// flexible, only the caller knows which sizes go together. So fewer sizes are tried then, and the model
    /// is accepted even if all of them fail.
    void checkFunction() {
        std::vector<Shape> shapes;
        for (const Port& input : inputs_) shapes.push_back(input.feature->multiArrayConstraint->shape);
        const std::size_t flexibleInputs = function_->flexibleInputs.size();
        std::int64_t maxLength = 0; // if no input is flexible, there are no other sizes to try
        if (flexibleInputs == 1) maxLength = 65536;
        if (flexibleInputs > 1) maxLength = 4096;
        std::optional<MLModelError> firstFault;
        for (std::int64_t nextLength = 4;; nextLength *= 4) {
            try {
                plans_->get(shapes);
                return;
            } catch (const MLModelError& error) {
                if (!firstFault) firstFault = error;
            }
            if (nextLength > maxLength) break;
            for (std::size_t i = 0; i < shapes.size(); ++i) {
                const auto& ranges = inputs_[i].feature->multiArrayConstraint->sizeRanges;
                for (std::size_t j = 0; j < ranges.size(); ++j) {
                    const bool isUnlimited = ranges[j].upperBound < 0;
                    const std::int64_t size =
                        isUnlimited ? nextLength : std::min(ranges[j].upperBound, nextLength);
                    shapes[i][j] = std::max(ranges[j].lowerBound, size);
                }
            }
        }
        if (flexibleInputs <= 1) throw *firstFault;
    }

    /// Runs one prediction on each core. If cores shared a prediction, they would wait for each other after
    /// every operation. Only the last few predictions may be shared.
    std::vector<MLModel::Features> runAll(std::span<const MLModel::Features> inputs) const {
        // Predictions that can reuse the results of the one before form a group. A group stays on one core.
        std::vector<std::size_t> starts; // index of each group's first prediction
        for (std::size_t i = 0; i < inputs.size(); ++i)
            if (i == 0 || !canReuseResults(*inputs[i - 1], *inputs[i])) starts.push_back(i);
        const std::size_t groupCount = starts.size();
        starts.push_back(inputs.size()); // the end of the last group
        // The groups that remain for the last round may be too few to keep half of the cores busy. All cores
        // then work together on each of them.
        const auto cores = static_cast<std::size_t>(coresInUse());
        const std::size_t lastGroupCount = groupCount % cores;
        const bool sharesLastGroups = 2 * lastGroupCount < cores;
        const std::size_t singleCoreGroupCount = sharesLastGroups ? groupCount - lastGroupCount : groupCount;

        std::vector<MLModel::Features> results(inputs.size());
        const auto predictGroup = [&](std::size_t group) {
            for (std::size_t i = starts[group]; i < starts[group + 1]; ++i)
                results[i] = run(*inputs[i], /*state=*/nullptr, {});
        };
        // These groups run at the same time, one on each core. The remaining ones follow one after the other.
        runParts(static_cast<std::int64_t>(singleCoreGroupCount),
                 CallableRef([&](std::int64_t group) { predictGroup(static_cast<std::size_t>(group)); }));
        for (std::size_t group = singleCoreGroupCount; group < groupCount; ++group) predictGroup(group);
        return results;
    }

    /// Whether the second prediction can reuse results of the first.
    bool canReuseResults(const MLFeatureProvider& first, const MLFeatureProvider& second) const {
        const std::shared_ptr<PreparedPlan> prepared = planFor(inputsFrom(first));
        const auto& relevantInputs = prepared->plan().inputsOfCachedResults();
        return !relevantInputs.empty() && std::ranges::all_of(relevantInputs, [&](std::size_t input) {
            const auto a = first.multiArray(inputs_[input].name), b = second.multiArray(inputs_[input].name);
            return a && b && a->dataPointer() == b->dataPointer();
        });
    }

    MLModel::Features run(const MLFeatureProvider& given, const MLState* state,
                          const MLPredictionOptions& options) const {
        Inputs inputs = inputsFrom(given);
        std::vector<void*> callerMemory = statesFrom(state); // the loop below adds the inputs read in place
        const std::shared_ptr<PreparedPlan> prepared = planFor(inputs);
        const Plan& plan = prepared->plan();
        const PreparedPlan::Loan loan(*prepared);
        Plan::Workspace& workspace = *loan.workspace;

        std::vector<std::uint64_t> fingerprints;
        for (const std::size_t input : plan.inputsOfCachedResults())
            fingerprints.push_back(inputs.arrays[input] ? fingerprint(*inputs.arrays[input]) : 0);
        const PreparedPlan::CachedResults cached = prepared->cachedResultsFor(fingerprints);
        for (std::size_t i = 0; i < inputs_.size(); ++i) {
            // The plan reads inputs of `Kind::half` in the caller's array, which is copied only if it isn't
            // in half precision or has gaps. Other inputs are copied to the workspace, unless they are only
            // needed for cached results that exist already.
            if (workspace.input(i).type.kind == Kind::half) {
                inputs.arrays[i] =
                    inHalfPrecision(inputs.arrays[i], inputs.shapes[i], inputs_[i].feature->defaultValue);
                callerMemory.push_back(inputs.arrays[i]->dataPointer());
                continue;
            }
            if (cached.isFilled && !plan.isAlwaysRead(i)) continue;
            const MLMultiArray place = arrayOver(workspace.input(i));
            if (inputs.arrays[i])
                copyInParallel(*inputs.arrays[i], place);
            else
                place.fill(inputs_[i].feature->defaultValue);
        }
        plan.run(workspace, callerMemory, cached.memory.get(), cached.isFilled);
        // Outputs and new states may be in the memory of the cached results. `cached` keeps that memory until
        // this function ends, even if another thread's prediction replaces the results in `prepared`.
        if (!cached.isFilled) prepared->keep(cached);

        auto outputs = writeOutputs(workspace, options);
        plan.updateStates(workspace);
        return outputs;
    }

    /// Returns the array in half precision and contiguous: the given one itself if possible.
    static MLMultiArray inHalfPrecision(const std::optional<MLMultiArray>& given, const Shape& shape,
                                        double defaultValue) {
        if (given && given->isContiguous() && given->dataType() == MLMultiArrayDataType::float16)
            return *given;
        const MLMultiArray halves(shape, MLMultiArrayDataType::float16);
        if (given)
            copyInParallel(*given, halves);
        else
            halves.fill(defaultValue);
        return halves;
    }

    /// An input, output or state, with the description of its array.
    struct Port {
        std::string name;
        const MLFeatureDescription* feature;
    };
    static Port portOf(const std::map<std::string, MLFeatureDescription>& described,
                       const std::string& name) {
        const MLFeatureDescription& feature = described.at(name);
        if (!feature.multiArrayConstraint)
            throw MLModelError(Reason::unsupported, "The model's \"" + name + "\" isn't an array.");
        return {name, &feature};
    }

    struct Inputs {
        std::vector<std::optional<MLMultiArray>> arrays; ///< empty for an optional input that was omitted
        std::vector<Shape> shapes;
    };

    Inputs inputsFrom(const MLFeatureProvider& given) const {
        Inputs inputs;
        for (const Port& port : inputs_) {
            const MLMultiArrayConstraint& constraint = *port.feature->multiArrayConstraint;
            auto array = given.multiArray(port.name);
            if (!array && !port.feature->isOptional)
                throw MLModelError(Reason::invalidInput,
                                   "The model's input \"" + port.name + "\" is missing.");
            if (array && !allows(constraint, array->shape()))
                throw MLModelError(Reason::invalidInput,
                                   "The model's input \"" + port.name + "\" has the wrong shape: " +
                                       text(array->shape()) + " instead of " + text(constraint.shape) + ".");
            inputs.shapes.push_back(array ? array->shape() : constraint.shape);
            inputs.arrays.push_back(std::move(array));
        }
        return inputs;
    }

    std::shared_ptr<PreparedPlan> planFor(const Inputs& inputs) const {
        try {
            return plans_->get(inputs.shapes);
        } catch (const MLModelError& error) {
            // `checkFunction` has accepted the model, so these shapes are probably at fault, not the files.
            throw MLModelError(error.reason == Reason::damaged ? Reason::invalidInput : error.reason,
                               error.what());
        }
    }

    std::vector<void*> statesFrom(const MLState* state) const {
        std::vector<void*> states;
        for (const Port& port : states_) {
            if (!state) throw MLModelError(Reason::invalidInput, "The model can't predict without a state.");
            const MLMultiArray& array = state->multiArray(port.name);
            if (array.shape() != port.feature->multiArrayConstraint->shape)
                throw MLModelError(Reason::invalidInput, "The state belongs to another model.");
            states.push_back(array.dataPointer());
        }
        return states;
    }

    /// Copies the outputs to new arrays, or to the arrays that the caller provides, the "backings". Checks
    /// all backings before it writes to the first: one may also be an input, which a failure must not change.
    MLModel::Features writeOutputs(const Plan::Workspace& workspace,
                                   const MLPredictionOptions& options) const {
        std::vector<MLMultiArray> results;
        for (std::size_t i = 0; i < outputs_.size(); ++i) {
            const Shape& shape = workspace.output(i).type.shape;
            const MLMultiArrayDataType type = outputs_[i].feature->multiArrayConstraint->dataType;
            const auto backing = options.outputBackings.find(outputs_[i].name);
            results.push_back(backing == options.outputBackings.end() ? MLMultiArray(shape, type)
                                                                      : backing->second);
            if (results.back().shape() != shape || results.back().dataType() != type)
                throw MLModelError(Reason::invalidInput, "The backing array of output \"" + outputs_[i].name +
                                                             "\" needs the shape " + text(shape) +
                                                             " and the output's element type.");
        }
        std::map<std::string, MLFeatureValue> features;
        for (std::size_t i = 0; i < outputs_.size(); ++i) {
            results[i].copyFrom(arrayOver(workspace.output(i)));
            features.emplace(outputs_[i].name, results[i]);
        }
        return std::make_shared<MLDictionaryFeatureProvider>(std::move(features));
    }

    /// Returns an array that refers to the tensor's elements, without a copy.
    static MLMultiArray arrayOver(const Tensor& tensor) {
        const bool isReal = tensor.type.kind == Kind::real;
        return {tensor.memory, tensor.type.shape,
                isReal ? MLMultiArrayDataType::float32 : MLMultiArrayDataType::int32,
                rowMajorSteps(tensor.type.shape)};
    }

    /// Copies an array, on several threads if it is large. The threads are then already awake when the first
    /// operation needs them. `to` must be contiguous and not overlap `from`.
    static void copyInParallel(const MLMultiArray& from, const MLMultiArray& to) {
        if (!from.isContiguous()) return to.copyFrom(from);
        const auto part = [](const MLMultiArray& array, std::int64_t first, std::int64_t last) {
            auto* const start = static_cast<std::byte*>(array.dataPointer()) +
                                static_cast<std::size_t>(first) * elementSize(array.dataType());
            return MLMultiArray({array.memory(), start}, {last - first}, array.dataType(), {1});
        };
        constexpr std::int64_t costPerElement = 1; // in simple operations
        parallelFor(to.count(), costPerElement, [&](std::int64_t first, std::int64_t last) {
            part(to, first, last).copyFrom(part(from, first, last));
        });
    }

    static std::string text(const Shape& shape) {
        std::string text = "[";
        for (const std::int64_t size : shape) text += (text.size() > 1 ? ", " : "") + std::to_string(size);
        return text + "]";
    }

    std::shared_ptr<LoadedFolder> loadedFolder_;
    const Function* function_ = nullptr;
    std::vector<Port> inputs_;
    std::vector<Port> states_;
    std::vector<Port> outputs_;
    mutable std::optional<PlansByShape> plans_;
};

} // namespace

std::shared_ptr<const MLModel::Body> load(const std::filesystem::path& location,
                                          const MLModelConfiguration& configuration) {
    return translateBadAlloc([&] {
        return std::make_shared<NetworkBody>(
            LoadedFolder::open(location, configuration.minQuantizedMatrixWidth), configuration);
    });
}

void compile(const std::filesystem::path& package, const std::filesystem::path& folder) {
    translateBadAlloc([&] { compileToFolder(package, folder); });
}

std::vector<std::string> functionNames(const std::filesystem::path& location) {
    return translateBadAlloc([&] { return LoadedFolder::open(location)->functionNames(); });
}

} // namespace platform::network
