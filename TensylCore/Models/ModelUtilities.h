#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {
class MLModel;
}

namespace tensyl {

/// Where the files of models lie in a folder, and the shapes that a loaded model declares.
namespace ModelUtilities {

/// "<name>.mlmodelc", or the model file of "<name>.mlpackage" when only that exists. Never checks that there
/// is anything at all.
platform::Path detectModelURL(const platform::Path& folder, const std::string& name);
/// The compiled model wherever it lies below the folder; directly in the folder when there is none.
platform::Path detectModelURLRecursively(const platform::Path& folder, const std::string& name);
/// Any model that lies in the folder, a compiled one first.
std::optional<platform::Path> detectModelURL(const platform::Path& folder);

/// Nothing without a model, for an unknown name, and for what is no array. `model` may be null.
std::optional<std::vector<std::int64_t>> getModelInputShape(const platform::MLModel* model,
                                                            const std::string& name);
std::optional<std::vector<std::int64_t>> getModelOutputShape(const platform::MLModel* model,
                                                             const std::string& name);
/// One element of the shape; nothing also when it has fewer.
std::optional<std::int64_t> getModelInputDimension(const platform::MLModel* model, const std::string& name,
                                                   int position);
std::optional<std::int64_t> getModelOutputDimension(const platform::MLModel* model, const std::string& name,
                                                    int position);

} // namespace ModelUtilities

} // namespace tensyl
