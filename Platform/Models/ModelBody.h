#pragma once

#include "Platform/Models/MLModel.h"

namespace platform {

/// What stands behind an `MLModel`: a compiled network or a C++ function. Safe to use from any thread.
class MLModel::Body {
public:
    virtual ~Body() = default;
    virtual Features predict(const MLFeatureProvider& input, const MLState* state,
                             const MLPredictionOptions& options) const = 0;
    /// One after the other, unless the body knows better.
    virtual std::vector<Features> predictAll(std::span<const Features> inputs) const {
        std::vector<Features> results;
        for (const Features& input : inputs) results.push_back(predict(*input, nullptr, {}));
        return results;
    }

    MLModelDescription description;
    MLModelConfiguration configuration;
};

} // namespace platform
