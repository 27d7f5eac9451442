#include "TensylCore/Models/ModelUtilities.h"

#include "Platform/Models/MLModel.h"

namespace tensyl::ModelUtilities {

namespace {

namespace fs = std::filesystem;

fs::path modelFileOfPackage(const fs::path& package) {
    return package / "Data" / "com.apple.CoreML" / "model.mlmodel";
}

bool isThere(const fs::path& path) {
    std::error_code ignored; // what can't be looked at isn't there
    return fs::exists(path, ignored);
}

using Descriptions = std::map<std::string, platform::MLFeatureDescription>;

std::optional<std::vector<std::int64_t>> shape(const Descriptions& descriptions, const std::string& name) {
    const auto found = descriptions.find(name);
    if (found == descriptions.end() || found->second.type != platform::MLFeatureType::multiArray ||
        !found->second.multiArrayConstraint)
        return std::nullopt;
    return found->second.multiArrayConstraint->shape;
}

std::optional<std::int64_t> dimension(const std::optional<std::vector<std::int64_t>>& shape, int position) {
    if (!shape || position < 0 || static_cast<std::size_t>(position) >= shape->size()) return std::nullopt;
    return (*shape)[position];
}

} // namespace

platform::Path detectModelURL(const platform::Path& folder, const std::string& name) {
    const fs::path compiled = folder / (name + ".mlmodelc");
    const fs::path package = modelFileOfPackage(folder / (name + ".mlpackage"));
    return isThere(package) && !isThere(compiled) ? package : compiled;
}

platform::Path detectModelURLRecursively(const platform::Path& folder, const std::string& name) {
    const fs::path compiled = folder / (name + ".mlmodelc");
    if (isThere(compiled)) return compiled;
    std::error_code error;
    for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().filename() == compiled.filename()) return entry->path();
    return compiled;
}

std::optional<platform::Path> detectModelURL(const platform::Path& folder) {
    std::optional<platform::Path> package;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        if (entry->path().extension() == ".mlmodelc") return entry->path();
        if (!package && entry->path().extension() == ".mlpackage")
            package = modelFileOfPackage(entry->path());
    }
    return package;
}

std::optional<std::vector<std::int64_t>> getModelInputShape(const platform::MLModel* model,
                                                            const std::string& name) {
    if (!model) return std::nullopt;
    return shape(model->modelDescription().inputDescriptionsByName, name);
}

std::optional<std::vector<std::int64_t>> getModelOutputShape(const platform::MLModel* model,
                                                             const std::string& name) {
    if (!model) return std::nullopt;
    return shape(model->modelDescription().outputDescriptionsByName, name);
}

std::optional<std::int64_t> getModelInputDimension(const platform::MLModel* model, const std::string& name,
                                                   int position) {
    return dimension(getModelInputShape(model, name), position);
}

std::optional<std::int64_t> getModelOutputDimension(const platform::MLModel* model, const std::string& name,
                                                    int position) {
    return dimension(getModelOutputShape(model, name), position);
}

} // namespace tensyl::ModelUtilities
