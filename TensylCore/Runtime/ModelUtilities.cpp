#include "TensylCore/Runtime/ModelUtilities.h"

#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Models/ComputeUnits.h"
#include "Platform/System/Files.h"

namespace tensyl {

using platform::MLComputeUnits;
using platform::MLModel;
using platform::Path;
namespace files = platform::files;

std::string description(MLComputeUnits units) { return std::string(platform::nameOf(units)); }

std::string displayName(MLComputeUnits units) {
    switch (units) {
    case MLComputeUnits::cpuOnly:
        return "CPU";
    case MLComputeUnits::cpuAndGPU:
        return "GPU";
    case MLComputeUnits::all:
        return "All";
    case MLComputeUnits::cpuAndNeuralEngine:
        return "Neural Engine";
    }
    return "Unknown";
}

namespace ModelUtilities {

namespace {

/// Where the model is inside an ".mlpackage" folder.
const Path modelInPackage = "Data/com.apple.CoreML/model.mlmodel";

std::optional<Shape> shapeOf(const std::map<std::string, platform::MLFeatureDescription>& features,
                             const std::string& name) {
    const auto* const constraint = platform::arrayConstraint(features, name);
    return constraint ? std::optional(constraint->shape) : std::nullopt;
}

std::optional<std::int64_t> dimension(const std::optional<Shape>& shape, int position) {
    if (!shape || position < 0 || static_cast<std::size_t>(position) >= shape->size()) return std::nullopt;
    return (*shape)[position];
}

} // namespace

// Despite their name, these functions return local paths.
Path detectModelURL(const Path& folder, const std::string& name, bool recursive) {
    const Path compiled = folder / (name + ".mlmodelc");
    // If the compiled model is missing, this finds the package of the same name.
    const auto file = MLModel::find(compiled);
    if (file == compiled) return compiled;
    if (!recursive) return file ? *file / modelInPackage : compiled;
    // A search in subfolders finds only compiled models. Packages don't count then, not even one in `folder`.
    Path found = compiled; // the result if there is none
    try {
        files::walk(folder, [&](const Path& path, const files::Info&) {
            if (path.filename() != compiled.filename()) return files::Walk::into;
            found = path;
            return files::Walk::stop;
        });
    } catch (const platform::FileError&) {
        // A folder that can't be read counts as one without models.
    }
    return found;
}

std::optional<Path> detectModelURL(const Path& folder) {
    std::vector<Path> entries;
    try {
        entries = files::list(folder);
    } catch (const platform::FileError&) {
        return std::nullopt;
    }
    for (const Path& entry : entries)
        if (entry.extension() == ".mlmodelc") return entry;
    for (const Path& entry : entries)
        if (entry.extension() == ".mlpackage") return entry / modelInPackage;
    return std::nullopt;
}

std::optional<Shape> getModelInputShape(const std::optional<MLModel>& model, const std::string& name) {
    return model ? shapeOf(model->modelDescription().inputDescriptionsByName, name) : std::nullopt;
}

std::optional<Shape> getModelOutputShape(const std::optional<MLModel>& model, const std::string& name) {
    return model ? shapeOf(model->modelDescription().outputDescriptionsByName, name) : std::nullopt;
}

std::optional<std::int64_t> getModelInputDimension(const std::optional<MLModel>& model,
                                                   const std::string& name, int position) {
    return dimension(getModelInputShape(model, name), position);
}

std::optional<std::int64_t> getModelOutputDimension(const std::optional<MLModel>& model,
                                                    const std::string& name, int position) {
    return dimension(getModelOutputShape(model, name), position);
}

} // namespace ModelUtilities

} // namespace tensyl
