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

/// What a stateful model remembers from one prediction to the next. `MLModel::makeState()` makes one, all
/// zero. Copies share the same state, which only one prediction at a time may use.
class MLState {
public:
    explicit MLState(std::map<std::string, MLMultiArray> arrays);

    /// Returns the array of that name, as float32 or int32 whatever type the model declares; throws if there
    /// is none. Don't call it while a prediction uses the state.
    const MLMultiArray& multiArray(const std::string& name) const;

private:
    std::shared_ptr<const std::map<std::string, MLMultiArray>> arrays_;
};

/// A neural network, ready to run on the processor.
///
/// A handle: copies share the same model. Any number of threads may predict with it at the same time. Every
/// failure is an `MLModelError`.
class MLModel {
public:
    using Features = std::shared_ptr<const MLFeatureProvider>;
    /// The body of a model written in C++. `state` is null in a prediction without one. The function may
    /// ignore `options`: its outputs are copied to their backings afterwards.
    using Function = std::function<Features(const MLFeatureProvider& input, const MLState* state,
                                            const MLPredictionOptions& options)>;

    /// Loads a compiled folder "<name>.mlmodelc" or a package "<name>.mlpackage"; `location` may also be the
    /// model file inside the package. As far as possible, faults in the model are reported here, not at the
    /// first prediction. A package is compiled in memory and its weights are read in place, so nothing is
    /// written to disk.
    explicit MLModel(const std::filesystem::path& location, const MLModelConfiguration& configuration = {});
    /// Makes a model that has this description and computes with `function`, to test engines without weights.
    /// `function` is called on every thread that predicts; its exceptions reach the caller.
    MLModel(MLModelDescription description, Function function);

    /// Returns the path of the model "<folder>/<name>": "<name>.mlmodelc" if it exists, otherwise
    /// "<name>.mlpackage"; empty if there is neither. The given name may have either ending.
    static std::optional<std::filesystem::path> find(const std::filesystem::path& model);

    /// Writes the compiled form of a package to `folder`, usually "<name>.mlmodelc" beside the package, for
    /// callers that keep it. Replaces whatever is there in one step; a failure changes nothing. Throws
    /// `MLModelError` if the package is invalid, and `FileError` if `folder` can't be written; the package
    /// itself can then still be loaded.
    static void compileModel(const std::filesystem::path& package, const std::filesystem::path& folder);

    /// Returns the names of a model's functions in the order of its files.
    /// `MLModelConfiguration::functionName` selects one.
    static std::vector<std::string> functionNames(const std::filesystem::path& location);

    const MLModelDescription& modelDescription() const;
    const MLModelConfiguration& configuration() const;

    /// Runs the model and blocks until it is done. Inputs are converted to the declared element types;
    /// undeclared ones are ignored. The outputs are new contiguous arrays, except those with a backing.
    Features prediction(const MLFeatureProvider& input, const MLPredictionOptions& options = {}) const;
    /// The same for a stateful model; updates `state`. If this throws, the contents of `state` are undefined.
    Features prediction(const MLFeatureProvider& input, const MLState& state,
                        const MLPredictionOptions& options = {}) const;
    /// Runs the model on each input and returns the results in the same order. Much faster than single calls
    /// if there are more inputs than cores. Put inputs that share an array next to each other: what depends
    /// on that array alone is computed only once.
    std::vector<Features> predictions(std::span<const Features> inputs) const;
    /// Returns memory to the system: what predictions of any model keep for the next ones, and everything
    /// that the program has freed. Call it when the next prediction may be hours away. Predictions may run
    /// meanwhile.
    static void releaseIdle();

    /// Returns a new state, all zero; empty if the model declares none.
    MLState makeState() const;

    /// The implementation behind the handle.
    class Body;

private:
    std::shared_ptr<const Body> body_;
};

} // namespace platform
