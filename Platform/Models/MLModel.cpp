#include "Platform/Models/MLModel.h"

#include "Platform/Models/ModelBody.h"
#include "Platform/Models/Network/Network.h"
#include "Platform/Models/Network/PlansByShape.h"
#include "Platform/System/Files.h"

#include <malloc.h>
#include <utility>

namespace platform {
namespace {

using Reason = MLModelError::Reason;

/// A model whose outputs are computed by a C++ function.
class FunctionBody : public MLModel::Body {
public:
    FunctionBody(MLModelDescription described, MLModel::Function function) : function_(std::move(function)) {
        description = std::move(described);
    }

    MLModel::Features predict(const MLFeatureProvider& input, const MLState* state,
                              const MLPredictionOptions& options) const override {
        const MLModel::Features output = function_(input, state, options);
        if (!output) throw MLModelError(Reason::invalidInput, "The model's function returned nothing.");
        if (options.outputBackings.empty()) return output;
        // Copies outputs to their "backings", the arrays that the caller provides for them.
        std::map<std::string, MLFeatureValue> features;
        for (const std::string& name : output->featureNames()) {
            MLFeatureValue value = *output->featureValue(name);
            const MLMultiArray* const array = value.multiArrayValue();
            const auto backing = options.outputBackings.find(name);
            if (array && backing != options.outputBackings.end()) {
                if (array->shape() != backing->second.shape() ||
                    array->dataType() != backing->second.dataType())
                    throw MLModelError(Reason::invalidInput, "The backing array of output \"" + name +
                                                                 "\" has the wrong shape or element type.");
                if (array->dataPointer() != backing->second.dataPointer()) backing->second.copyFrom(*array);
                value = backing->second;
            }
            features.emplace(name, std::move(value));
        }
        return std::make_shared<MLDictionaryFeatureProvider>(std::move(features));
    }

private:
    MLModel::Function function_;
};

} // namespace

MLState::MLState(std::map<std::string, MLMultiArray> arrays)
    : arrays_(std::make_shared<const std::map<std::string, MLMultiArray>>(std::move(arrays))) {}

const MLMultiArray& MLState::multiArray(const std::string& name) const {
    const auto found = arrays_->find(name);
    if (found == arrays_->end())
        throw MLModelError(Reason::invalidInput, "The state has no array \"" + name + "\".");
    return found->second;
}

MLModel::MLModel(const std::filesystem::path& location, const MLModelConfiguration& configuration)
    : body_(network::load(location, configuration)) {}

MLModel::MLModel(MLModelDescription description, Function function)
    : body_(std::make_shared<FunctionBody>(std::move(description), std::move(function))) {}

void MLModel::compileModel(const std::filesystem::path& package, const std::filesystem::path& folder) {
    network::compile(package, folder);
}

std::optional<std::filesystem::path> MLModel::find(const std::filesystem::path& model) {
    std::filesystem::path name = files::withoutSlash(model);
    const auto extension = name.extension();
    if (extension == ".mlmodelc" || extension == ".mlpackage") name.replace_extension();
    for (const char* ending : {".mlmodelc", ".mlpackage"}) {
        const std::filesystem::path candidate = name.string() + ending;
        if (files::exists(candidate)) return candidate;
    }
    return std::nullopt;
}

std::vector<std::string> MLModel::functionNames(const std::filesystem::path& location) {
    return network::functionNames(location);
}

const MLModelDescription& MLModel::modelDescription() const { return body_->description; }
const MLModelConfiguration& MLModel::configuration() const { return body_->configuration; }

MLModel::Features MLModel::prediction(const MLFeatureProvider& input,
                                      const MLPredictionOptions& options) const {
    return body_->predict(input, nullptr, options);
}

MLModel::Features MLModel::prediction(const MLFeatureProvider& input, const MLState& state,
                                      const MLPredictionOptions& options) const {
    return body_->predict(input, &state, options);
}

std::vector<MLModel::Features> MLModel::predictions(std::span<const Features> inputs) const {
    return body_->predictAll(inputs);
}

void MLModel::releaseIdleMemory() {
    network::PlansByShape::releaseIdleMemory();
    ::malloc_trim(0); // returns freed memory to the system
}

MLState MLModel::makeState() const {
    std::map<std::string, MLMultiArray> arrays;
    for (const auto& [name, described] : modelDescription().stateDescriptionsByName) {
        if (!described.multiArrayConstraint) continue;
        const MLMultiArrayConstraint& constraint = *described.multiArrayConstraint;
        const bool isInteger = constraint.dataType == MLMultiArrayDataType::int32 ||
                               constraint.dataType == MLMultiArrayDataType::int8;
        // Operations work directly on these arrays, and they know only two element types.
        const auto type = isInteger ? MLMultiArrayDataType::int32 : MLMultiArrayDataType::float32;
        arrays.emplace(name, MLMultiArray(constraint.shape, type));
    }
    return MLState(std::move(arrays));
}

} // namespace platform
