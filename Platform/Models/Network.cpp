#include "Platform/Models/Network.h"

#include "Platform/Models/Fusion.h"
#include "Platform/Models/Plan.h"
#include "Platform/Models/Simplify.h"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

/// One folder in memory, for all models of its functions.
class Folder {
public:
    explicit Folder(const std::filesystem::path& path) : program_(readProgram(path)) {
        for (Function& function : program_.functions) functions_[function.name].function = &function;
    }

    const Program& program() const { return program_; }
    DerivedConstants& constants() { return constants_; }

    /// The function of that name, ready to be planned.
    const Function& function(const std::string& name) {
        const auto found = functions_.find(name);
        if (found == functions_.end())
            throw MLModelError(Reason::missing, "The model has no function \"" + name + "\".");
        const std::lock_guard lock(mutex_);
        if (!found->second.isReady) {
            refuseUnknown(found->second.function->body);
            foldConstants(*found->second.function, constants_);
            fuseOperations(*found->second.function);
            found->second.isReady = true;
        }
        return *found->second.function;
    }

private:
    struct Entry {
        Function* function = nullptr;
        bool isReady = false;
    };

    static void refuseUnknown(const Block& block) {
        for (const Operation& operation : block.operations) {
            if (!isStateOperation(operation) && !kernels().contains(operation.type))
                throw MLModelError(Reason::unsupported,
                                   "The model uses an operation that this runtime lacks: \"" +
                                       operation.type + "\" (\"" + operation.name + "\").");
            for (const auto& [name, inner] : operation.blocks) refuseUnknown(inner);
        }
    }

    Program program_;
    DerivedConstants constants_;
    std::mutex mutex_;
    std::map<std::string, Entry> functions_;
};

/// Every file of a folder with its size and time: whatever was fetched again makes it another folder.
using Identity = std::map<std::filesystem::path, std::pair<std::uintmax_t, std::filesystem::file_time_type>>;

Identity identify(const std::filesystem::path& path) {
    Identity files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(std::filesystem::canonical(path)))
        if (entry.is_regular_file()) files[entry.path()] = {entry.file_size(), entry.last_write_time()};
    return files;
}

std::shared_ptr<Folder> openFolder(const std::filesystem::path& path) {
    static std::mutex mutex;
    static std::map<Identity, std::weak_ptr<Folder>> open;

    Identity identity;
    try {
        identity = identify(path);
    } catch (const std::filesystem::filesystem_error&) {
        return std::make_shared<Folder>(path); // which says better what is wrong
    }
    {
        const std::lock_guard lock(mutex);
        std::erase_if(open, [](const auto& entry) { return entry.second.expired(); });
        if (const auto found = open.find(identity); found != open.end())
            if (auto folder = found->second.lock()) return folder;
    }
    auto folder = std::make_shared<Folder>(path);
    const std::lock_guard lock(mutex);
    open[std::move(identity)] = folder;
    return folder;
}

/// A function with the plans for the input shapes it was last used with.
class NetworkBody : public MLModel::Body {
public:
    NetworkBody(std::shared_ptr<Folder> folder, const MLModelConfiguration& configured)
        : folder_(std::move(folder)) {
        configuration = configured;
        const Program& program = folder_->program();
        std::string name = configured.functionName;
        if (name.empty()) {
            const auto main = std::find_if(program.functions.begin(), program.functions.end(),
                                           [](const Function& function) { return function.name == "main"; });
            name = main == program.functions.end() ? program.functions.front().name : "main";
        }
        function_ = &folder_->function(name);
        description = program.descriptions.at(name);

        for (const ValueIndex index : function_->body.parameters) {
            const Value& value = function_->values[index];
            const auto& described = value.type.isState ? description.stateDescriptionsByName
                                                       : description.inputDescriptionsByName;
            const MLFeatureDescription& feature = described.at(value.name);
            if (!feature.multiArrayConstraint)
                throw MLModelError(Reason::unsupported,
                                   "The model's input \"" + value.name + "\" isn't an array.");
            (value.type.isState ? states_ : inputs_)
                .push_back({value.name, kindOf(value.type.element), &feature});
        }
        for (const ValueIndex index : function_->body.results) {
            const std::string& output = function_->values[index].name;
            outputs_.push_back({output, Kind::real, &description.outputDescriptionsByName.at(output)});
        }
        // Whatever is wrong with an operation shows now, not in the first prediction.
        std::vector<Shape> shapes;
        for (const Port& input : inputs_) shapes.push_back(input.feature->multiArrayConstraint->shape);
        planFor(shapes);
    }

    MLModel::Features predict(const MLFeatureProvider& given, const MLState* state,
                              const MLPredictionOptions& options) const override {
        std::vector<std::optional<MLMultiArray>> arrays;
        std::vector<Shape> shapes;
        for (const Port& input : inputs_) {
            arrays.push_back(given.multiArray(input.name));
            const MLMultiArrayConstraint& constraint = *input.feature->multiArrayConstraint;
            if (!arrays.back() && !input.feature->isOptional)
                throw MLModelError(Reason::invalidInput,
                                   "The model's input \"" + input.name + "\" is missing.");
            shapes.push_back(arrays.back() ? arrays.back()->shape() : constraint.shape);
            if (!allows(constraint, shapes.back()))
                throw MLModelError(Reason::invalidInput,
                                   "The model's input \"" + input.name + "\" can't have the shape " +
                                       text(shapes.back()) + ", it needs " + text(constraint.shape) + ".");
        }
        std::vector<void*> states;
        for (const Port& port : states_) {
            if (!state) throw MLModelError(Reason::invalidInput, "The model can't predict without a state.");
            const MLMultiArray& array = state->multiArray(port.name);
            if (array.shape() != port.feature->multiArrayConstraint->shape)
                throw MLModelError(Reason::invalidInput, "The state is another model's.");
            states.push_back(array.dataPointer());
        }

        const std::shared_ptr<Prepared> prepared = planFor(shapes);
        const Loan loan(*prepared);
        Plan::Workspace& workspace = *loan.workspace;
        std::vector<std::uint64_t> fingerprints;
        for (const std::size_t input : prepared->plan.reusedInputs())
            fingerprints.push_back(arrays[input] ? fingerprint(*arrays[input]) : 0);
        Reusable reusable = prepared->reusableFor(fingerprints);
        for (std::size_t i = 0; i < arrays.size(); ++i) {
            if (reusable.isFilled && !prepared->plan.isReadBesides(i)) continue;
            const MLMultiArray input = arrayOver(workspace.input(i));
            if (arrays[i])
                input.copyFrom(*arrays[i]);
            else
                input.fill(0);
        }
        prepared->plan.run(workspace, states, reusable.results, reusable.isFilled);
        if (!reusable.isFilled) prepared->keep(std::move(reusable));

        std::map<std::string, MLFeatureValue> features;
        for (std::size_t i = 0; i < outputs_.size(); ++i) {
            const Tensor& tensor = workspace.output(i);
            const MLMultiArrayDataType type = outputs_[i].feature->multiArrayConstraint->dataType;
            const auto backing = options.outputBackings.find(outputs_[i].name);
            const bool isBacked = backing != options.outputBackings.end();
            const MLMultiArray output = isBacked ? backing->second : MLMultiArray(tensor.type.shape, type);
            if (output.shape() != tensor.type.shape || output.dataType() != type)
                throw MLModelError(Reason::invalidInput, "The backing of output \"" + outputs_[i].name +
                                                             "\" doesn't have its shape " +
                                                             text(tensor.type.shape) +
                                                             " or its element type.");
            output.copyFrom(arrayOver(tensor));
            features.emplace(outputs_[i].name, output);
        }
        prepared->plan.updateStates(workspace);
        return std::make_shared<MLDictionaryFeatureProvider>(std::move(features));
    }

private:
    struct Port {
        std::string name;
        Kind kind;
        const MLFeatureDescription* feature;
    };

    /// What a plan works out from inputs with these fingerprints alone.
    struct Reusable {
        std::vector<std::uint64_t> fingerprints;
        Tensor results;
        bool isFilled = false;
    };

    /// A plan with what its predictions leave for each other.
    struct Prepared {
        Prepared(std::vector<Shape> forShapes, const Function& function,
                 const std::vector<TensorType>& inputs, DerivedConstants& constants)
            : shapes(std::move(forShapes)), plan(Plan::make(function, inputs, constants)) {}

        Reusable reusableFor(const std::vector<std::uint64_t>& fingerprints) {
            if (fingerprints.empty()) return {};
            const std::lock_guard lock(mutex);
            for (auto known = kept.begin(); known != kept.end(); ++known) {
                if (known->fingerprints != fingerprints) continue;
                kept.splice(kept.begin(), kept, known);
                return *known;
            }
            // As many as predictions ran side by side, for each may have a recording of its own.
            Reusable oldest;
            if (kept.size() >= workspaces) {
                oldest = std::move(kept.back());
                kept.pop_back();
            }
            const bool isFree = oldest.results.memory.use_count() == 1;
            return {fingerprints, isFree ? oldest.results : plan.makeReusable(), false};
        }

        void keep(Reusable reusable) {
            if (reusable.fingerprints.empty()) return;
            reusable.isFilled = true;
            const std::lock_guard lock(mutex);
            kept.push_front(std::move(reusable));
            if (kept.size() > workspaces) kept.pop_back();
        }

        void releaseIdle() {
            const std::lock_guard lock(mutex);
            workspaces -= idle.size();
            idle.clear();
            kept.clear();
        }

        const std::vector<Shape> shapes;
        const Plan plan;
        std::mutex mutex;
        std::vector<std::unique_ptr<Plan::Workspace>> idle;
        std::size_t workspaces = 0; ///< the idle ones and those at work
        std::list<Reusable> kept;   ///< the last used first
    };

    /// A workspace for the time of one prediction.
    struct Loan {
        explicit Loan(Prepared& from) : owner(from) {
            {
                const std::lock_guard lock(owner.mutex);
                if (owner.idle.empty()) {
                    ++owner.workspaces;
                } else {
                    workspace = std::move(owner.idle.back());
                    owner.idle.pop_back();
                }
            }
            if (!workspace) workspace = owner.plan.makeWorkspace();
        }
        ~Loan() {
            const std::lock_guard lock(owner.mutex);
            owner.idle.push_back(std::move(workspace));
        }
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;

        Prepared& owner;
        std::unique_ptr<Plan::Workspace> workspace;
    };

    static MLMultiArray arrayOver(const Tensor& tensor) {
        Shape strides(tensor.type.shape.size(), 1);
        for (std::size_t i = strides.size(); i-- > 1;)
            strides[i - 1] = strides[i] * std::max<std::int64_t>(tensor.type.shape[i], 1);
        return {tensor.memory, tensor.type.shape,
                tensor.type.kind == Kind::real ? MLMultiArrayDataType::float32 : MLMultiArrayDataType::int32,
                strides};
    }

    static bool allows(const MLMultiArrayConstraint& constraint, const Shape& shape) {
        if (shape == constraint.shape) return true;
        if (!constraint.enumeratedShapes.empty())
            return std::find(constraint.enumeratedShapes.begin(), constraint.enumeratedShapes.end(), shape) !=
                   constraint.enumeratedShapes.end();
        return !constraint.sizeRanges.empty() &&
               std::equal(
                   shape.begin(), shape.end(), constraint.sizeRanges.begin(), constraint.sizeRanges.end(),
                   [](std::int64_t size, const MLMultiArrayConstraint::SizeRange& range) {
                       return size >= range.lowerBound && (range.upperBound < 0 || size <= range.upperBound);
                   });
    }

    static std::string text(const Shape& shape) {
        std::string text = "[";
        for (const std::int64_t size : shape) text += (text.size() > 1 ? ", " : "") + std::to_string(size);
        return text + "]";
    }

    std::shared_ptr<Prepared> planFor(const std::vector<Shape>& shapes) const {
        if (auto known = knownPlan(shapes)) return known;
        // Others go on with the plans there are while a new one is made.
        std::vector<TensorType> types;
        for (std::size_t i = 0; i < shapes.size(); ++i) types.push_back({inputs_[i].kind, shapes[i]});
        auto made = std::make_shared<Prepared>(shapes, *function_, types, folder_->constants());
        if (auto known = knownPlan(shapes)) return known;
        const std::lock_guard lock(mutex_);
        // The memory of shapes that may not come back isn't kept beside that of the new one.
        for (const auto& other : plans_) other->releaseIdle();
        plans_.push_front(std::move(made));
        if (plans_.size() > mostPlans) plans_.pop_back();
        return plans_.front();
    }

    std::shared_ptr<Prepared> knownPlan(const std::vector<Shape>& shapes) const {
        const std::lock_guard lock(mutex_);
        const auto found = std::find_if(plans_.begin(), plans_.end(),
                                        [&](const auto& candidate) { return candidate->shapes == shapes; });
        if (found == plans_.end()) return nullptr;
        plans_.splice(plans_.begin(), plans_, found);
        return plans_.front();
    }

    static constexpr std::size_t mostPlans = 8;

    std::shared_ptr<Folder> folder_;
    const Function* function_ = nullptr;
    std::vector<Port> inputs_;
    std::vector<Port> states_;
    std::vector<Port> outputs_;
    mutable std::mutex mutex_;
    mutable std::list<std::shared_ptr<Prepared>> plans_; ///< the last used first
};

} // namespace

std::shared_ptr<const MLModel::Body> load(const std::filesystem::path& folder,
                                          const MLModelConfiguration& configuration) {
    try {
        return std::make_shared<NetworkBody>(openFolder(folder), configuration);
    } catch (const std::bad_alloc&) {
        throw MLModelError(Reason::unsupported, "The model needs more memory than there is.");
    }
}

std::vector<std::string> functionNames(const std::filesystem::path& folder) {
    std::vector<std::string> names;
    const std::shared_ptr<Folder> opened = openFolder(folder);
    for (const Function& function : opened->program().functions) names.push_back(function.name);
    return names;
}

} // namespace platform::network
