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

/// What a stateful model remembers from one prediction to the next. Made by `MLModel::makeState()`, all zero;
/// copies are the same state. One prediction at a time may use it.
class MLState {
public:
    explicit MLState(std::map<std::string, MLMultiArray> arrays);

    /// The remembered array of that name, of the type float32 or int32 whatever the model declares; throws
    /// for an unknown name. Not while a prediction uses the state.
    const MLMultiArray& multiArray(const std::string& name) const;

private:
    std::shared_ptr<const std::map<std::string, MLMultiArray>> arrays_;
};

/// A neural network, ready to run on the processor.
///
/// It is a handle: copies are the same model. Any number of threads may predict with one model at the same
/// time. Every failure is an `MLModelError`.
class MLModel {
public:
    using Features = std::shared_ptr<const MLFeatureProvider>;
    /// The body of a model written in C++. `state` is null in a prediction without one. It may ignore
    /// `options`: the model copies its outputs into their backings afterwards.
    using Function = std::function<Features(const MLFeatureProvider& input, const MLState* state,
                                            const MLPredictionOptions& options)>;

    /// Loads a compiled folder "<name>.mlmodelc" or a package "<name>.mlpackage"; the model file inside a
    /// package may stand for it. Finds here everything that can be wrong with it. A package is compiled in
    /// memory and its weights are read where they lie: nothing is written, and nothing left behind.
    explicit MLModel(const std::filesystem::path& location, const MLModelConfiguration& configuration = {});
    /// A model that looks like `description` and computes with `function`: engines are tested with it without
    /// weights. `function` is called from every predicting thread; its exceptions reach the caller.
    MLModel(MLModelDescription description, Function function);

    /// Where the model "<folder>/<name>" lies: "<name>.mlmodelc", else "<name>.mlpackage". The name may have
    /// either ending. Nothing when neither is there.
    static std::optional<std::filesystem::path> find(const std::filesystem::path& model);

    /// Writes the compiled form of a package to `folder`, for callers that keep it: "<name>.mlmodelc" beside
    /// the package, usually. It appears whole, in one step, in the place of whatever stands there; a failure
    /// changes nothing. Throws `MLModelError` for a package that is no good and `FileError` when `folder`
    /// can't be written: the package itself can then be loaded all the same.
    static void compileModel(const std::filesystem::path& package, const std::filesystem::path& folder);

    /// The functions of a model in the order of its files, one of them for
    /// `MLModelConfiguration::functionName`.
    static std::vector<std::string> functionNames(const std::filesystem::path& location);

    const MLModelDescription& modelDescription() const;
    const MLModelConfiguration& configuration() const;

    /// Runs the model and blocks until it is done. Inputs are converted to the declared element types; those
    /// it doesn't declare are ignored. The outputs are new arrays without gaps, but for those with a backing.
    Features prediction(const MLFeatureProvider& input, const MLPredictionOptions& options = {}) const;
    /// The same for a stateful model; `state` is changed. Where this throws, what the state holds is
    /// undefined.
    Features prediction(const MLFeatureProvider& input, const MLState& state,
                        const MLPredictionOptions& options = {}) const;
    /// One result an input, in their order. Much faster than one call after the other when there are more
    /// inputs than cores. Put inputs that share an array next to each other: what depends on it alone is
    /// worked out once.
    std::vector<Features> predictions(std::span<const Features> inputs) const;
    /// Gives the system back what predictions of any model leave for the next ones, and all memory that the
    /// program has freed: for whoever knows that hours may pass until then. Predictions may run meanwhile.
    static void releaseIdle();

    /// A fresh state, all zero. Empty for a model that declares none.
    MLState makeState() const;

    /// What a model does, whichever way it was made.
    class Body;

private:
    std::shared_ptr<const Body> body_;
};

} // namespace platform
