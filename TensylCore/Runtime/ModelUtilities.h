#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// "cpuAndGPU", and as people read it "GPU".
std::string description(platform::MLComputeUnits units);
std::string displayName(platform::MLComputeUnits units);

/// Whoever holds one model.
class MLModelLoading {
public:
    virtual ~MLModelLoading() = default;
    /// Blocks. With `prewarmMode` the model is only made ready for this machine.
    virtual void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                           bool prewarmMode = false) = 0;
    virtual void unloadModel() = 0;
};

/// Finds models on the disk and sizes in their descriptions. Never throws; any thread.
namespace ModelUtilities {

/// "NAME.mlmodelc" in the folder, or the model file of "NAME.mlpackage" when only that exists. The answer may
/// not exist. `recursive` looks for the former below the folder too, and not for packages.
platform::Path detectModelURL(const platform::Path& folder, const std::string& name, bool recursive = false);
/// Any model in the folder, compiled ones first.
std::optional<platform::Path> detectModelURL(const platform::Path& folder);

/// Nothing without a model, or when it has no array of that name.
using Shape = platform::MLMultiArray::Shape;
std::optional<Shape> getModelInputShape(const std::optional<platform::MLModel>& model,
                                        const std::string& name);
std::optional<Shape> getModelOutputShape(const std::optional<platform::MLModel>& model,
                                         const std::string& name);
std::optional<std::int64_t> getModelInputDimension(const std::optional<platform::MLModel>& model,
                                                   const std::string& name, int position);
std::optional<std::int64_t> getModelOutputDimension(const std::optional<platform::MLModel>& model,
                                                    const std::string& name, int position);

} // namespace ModelUtilities

} // namespace tensyl
