#pragma once

#include "Platform/Models/MLFeatureProvider.h"
#include "Platform/Models/MLModelConfiguration.h"
#include "Platform/Models/MLModelDescription.h"
#include "Platform/Models/MLModelError.h"

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {

/// The arrays that a stateful model remembers from one prediction to the next. `MLModel::makeState()` makes a
/// new state, all zero. Copies share the same arrays. Only one prediction at a time may use them.
class MLState {
public:
    explicit MLState(std::map<std::string, MLMultiArray> arrays);

    /// Returns the array of that name. It holds float32 or int32, even if the model declares another type.
    /// Throws if there is no such array. Don't use it while a prediction uses the state.
    const MLMultiArray& multiArray(const std::string& name) const;

private:
    std::shared_ptr<const std::map<std::string, MLMultiArray>> arrays_;
};

/// A neural network, ready to run on the processor.
///
/// Copies share the same network. Any number of threads may run predictions at the same time. Functions that
/// fail throw an `MLModelError`, unless noted otherwise.
class MLModel {
public:
    using Features = std::shared_ptr<const MLFeatureProvider>;
    /// A C++ function that takes the place of a network. `state` is null in a prediction without one. The
    /// function may ignore `options`: its outputs are copied to the arrays in `options.outputBackings`
    /// afterwards.
    using Function = std::function<Features(const MLFeatureProvider& input, const MLState* state,
                                            const MLPredictionOptions& options)>;

    /// Loads a compiled folder "<name>.mlmodelc" or a package "<name>.mlpackage". `location` may also be the
    /// model file inside the package. Nothing is written to disk: a package is compiled in memory. As far as
    /// possible, faults in the model are reported here, not at the first prediction.
    explicit MLModel(const std::filesystem::path& location, const MLModelConfiguration& configuration = {});
    /// Makes a model that has this description and computes its outputs with `function`. Tests use such
    /// models instead of trained networks. `function` is called on every thread that predicts, and its
    /// exceptions reach the caller.
    MLModel(MLModelDescription description, Function function);

    /// Returns "<model>.mlmodelc" if it exists, otherwise "<model>.mlpackage". Returns nothing if there is
    /// neither. If `model` already has one of these endings, the ending is ignored.
    static std::optional<std::filesystem::path> find(const std::filesystem::path& model);

    /// Compiles a package and writes the result to `folder`, usually "<name>.mlmodelc" beside the package.
    /// Replaces whatever is there in one step; a failure changes nothing. Throws `MLModelError` if the
    /// package is invalid, and `FileError` if `folder` can't be written. In the latter case, the package
    /// itself can still be loaded.
    static void compileModel(const std::filesystem::path& package, const std::filesystem::path& folder);

    /// Returns the names of a model's functions in the order of its program.
    /// `MLModelConfiguration::functionName` selects one.
    static std::vector<std::string> functionNames(const std::filesystem::path& location);

    const MLModelDescription& modelDescription() const;
    const MLModelConfiguration& configuration() const;

    /// Runs the model and returns its outputs. Inputs may have any element type; those that the model doesn't
    /// declare are ignored. The outputs are new contiguous arrays, unless `options` provides others.
    Features prediction(const MLFeatureProvider& input, const MLPredictionOptions& options = {}) const;
    /// Runs a stateful model, which reads and updates `state`. If this throws, `state` is undefined.
    Features prediction(const MLFeatureProvider& input, const MLState& state,
                        const MLPredictionOptions& options = {}) const;
    /// Runs the model on each input and returns the results in the same order. This is usually much faster
    /// than single calls if there are more inputs than cores. Put inputs that share an array next to each
    /// other: the part of the work that depends only on this array can then be done once.
    std::vector<Features> predictions(std::span<const Features> inputs) const;
    /// Returns most unused memory to the system: what models keep for their next predictions, and what the
    /// program has freed. Call it when no prediction is expected for a while. Thread-safe.
    static void releaseIdleMemory();

    /// Returns a new state, whose arrays are all zero. It has no arrays if the model declares no state.
    MLState makeState() const;

    /// The implementation, which copies of a model share.
    class Body;

private:
    std::shared_ptr<const Body> body_;
};

} // namespace platform
