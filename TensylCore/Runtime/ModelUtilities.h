#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// Return the name of the value, such as "cpuAndGPU", and a text for the user, such as "GPU".
std::string description(platform::MLComputeUnits units);
std::string displayName(platform::MLComputeUnits units);

/// An object that holds one model.
class MLModelLoading {
public:
    virtual ~MLModelLoading() = default;
    /// Blocks. With `prewarmMode`, only prepares the model for this machine.
    virtual void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                           bool prewarmMode = false) = 0;
    virtual void unloadModel() = 0;
};

/// Finds models on the disk and array sizes in their descriptions. Never throws; thread-safe.
namespace ModelUtilities {

/// Returns "NAME.mlmodelc" in the folder, or the model file of "NAME.mlpackage" if only that exists. The path
/// may not exist. With `recursive`, also searches subfolders, but not for packages.
platform::Path detectModelURL(const platform::Path& folder, const std::string& name, bool recursive = false);
/// Returns any model in the folder, preferably a compiled one.
std::optional<platform::Path> detectModelURL(const platform::Path& folder);

/// These functions return nothing if there is no model, or if it has no such array or dimension.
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
