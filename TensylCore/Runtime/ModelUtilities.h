#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// Returns the name of the value, such as "cpuAndGPU".
std::string description(platform::MLComputeUnits units);
/// Returns a text for the user, such as "GPU".
std::string displayName(platform::MLComputeUnits units);

/// The interface of objects that load and hold one model.
class MLModelLoading {
public:
    virtual ~MLModelLoading() = default;
    /// Loads a model, and returns when it is ready. With `prewarmMode`, only prepares it for this machine.
    virtual void loadModel(const platform::Path& file, platform::MLComputeUnits computeUnits,
                           bool prewarmMode = false) = 0;
    virtual void unloadModel() = 0;
};

/// Finds model files, and reads the sizes of arrays from a model's description. Never throws; thread-safe.
namespace ModelUtilities {

/// Returns the path (not a URL) of the model NAME in a local folder. That is the compiled model
/// "NAME.mlmodelc" or, if there is only a package "NAME.mlpackage", the model file inside it. If neither
/// exists, returns the path that a compiled model would have. With `recursive`, also searches subfolders, but
/// ignores packages.
platform::Path detectModelURL(const platform::Path& folder, const std::string& name, bool recursive = false);
/// Returns any model in the folder, preferably a compiled one. Returns nothing if there is none.
std::optional<platform::Path> detectModelURL(const platform::Path& folder);

/// The next four functions return nothing if `model` is absent or has no such array or dimension. Positions
/// of dimensions count from 0.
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
