#pragma once

#include "Platform/Models/MLModel.h"

namespace platform {

/// The implementation of an `MLModel`: a compiled network or a C++ function. Thread-safe.
class MLModel::Body {
public:
    virtual ~Body() = default;
    /// `state` is null in a prediction without one.
    virtual Features predict(const MLFeatureProvider& input, const MLState* state,
                             const MLPredictionOptions& options) const = 0;
    /// Runs the predictions one after the other. Bodies that can do better override it.
    virtual std::vector<Features> predictAll(std::span<const Features> inputs) const {
        std::vector<Features> results;
        for (const auto& input : inputs) results.push_back(predict(*input, /*state=*/nullptr, {}));
        return results;
    }

    MLModelDescription description;
    MLModelConfiguration configuration;
};

} // namespace platform
