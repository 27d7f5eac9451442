#include "Platform/Models/Package/Package.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/Package/DescriptionWriter.h"
#include "Platform/Models/Package/Message.h"
#include "Platform/Models/Package/ProgramWriter.h"
#include "Platform/Models/Program/Program.h"
#include "Platform/Models/Program/WeightFiles.h"
#include "Platform/System/Files.h"

#include <cstdint>
#include <fmt/format.h>
#include <map>
#include <string_view>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

/// Returns the path of the model file, relative to the folder "Data", as the manifest gives it.
std::string modelPath(const Path& manifest) {
    constexpr std::uint64_t longest = 1 << 24; // 16 MiB; a longer file can't be a manifest
    if (const auto info = files::info(manifest); !info || info->size > longest)
        throw MLModelError(info ? Reason::damaged : Reason::missing,
                           "The package has no manifest \"" + manifest.string() + "\".");
    const Json json = Json::parse(files::read(manifest));
    const JsonRecord record(json);
    return record.record("itemInfoEntries")
        .record(record.required<std::string>("rootModelIdentifier"))
        .required<std::string>("path");
}

/// Returns the name of a kind of model that can't run here, for an error message. Each kind has its own field
/// in the model's message, for example 500 for "neuralNetwork".
std::string kindName(std::uint32_t field) {
    static const std::map<std::uint32_t, std::string_view> kinds{{200, "pipelineClassifier"},
                                                                 {201, "pipelineRegressor"},
                                                                 {202, "pipeline"},
                                                                 {300, "glmRegressor"},
                                                                 {301, "supportVectorRegressor"},
                                                                 {302, "treeEnsembleRegressor"},
                                                                 {303, "neuralNetworkRegressor"},
                                                                 {304, "bayesianProbitRegressor"},
                                                                 {400, "glmClassifier"},
                                                                 {401, "supportVectorClassifier"},
                                                                 {402, "treeEnsembleClassifier"},
                                                                 {403, "neuralNetworkClassifier"},
                                                                 {404, "kNearestNeighborsClassifier"},
                                                                 {500, "neuralNetwork"},
                                                                 {501, "itemSimilarityRecommender"},
                                                                 {555, "customModel"},
                                                                 {556, "linkedModel"},
                                                                 {600, "oneHotEncoder"},
                                                                 {601, "imputer"},
                                                                 {602, "featureVectorizer"},
                                                                 {603, "dictVectorizer"},
                                                                 {604, "scaler"},
                                                                 {606, "categoricalMapping"},
                                                                 {607, "normalizer"},
                                                                 {609, "arrayFeatureExtractor"},
                                                                 {610, "nonMaximumSuppression"},
                                                                 {900, "identity"},
                                                                 {2000, "textClassifier"},
                                                                 {2001, "wordTagger"},
                                                                 {2002, "visionFeaturePrint"},
                                                                 {2003, "soundAnalysisPreprocessing"}};
    const auto found = kinds.find(field);
    return found == kinds.end() ? fmt::format("number {}", field)
                                : fmt::format("\"{}\" ({})", found->second, field);
}

} // namespace

std::optional<Path> packagedModel(const Path& location) {
    const auto info = files::info(location);
    if (!info) return std::nullopt;
    if (info->isFile) return location; // callers may also name the model file itself
    const Path manifest = location / "Manifest.json";
    if (location.extension() != ".mlpackage" && !files::exists(manifest)) return std::nullopt;
    try {
        const auto model = files::joinedSafely(location / "Data", modelPath(manifest));
        if (!model)
            throw MLModelError(Reason::damaged,
                               "The package's manifest refers to a file outside the package.");
        return model;
    } catch (const JsonError& error) {
        throw MLModelError(Reason::damaged, "\"" + manifest.string() + "\": " + error.what());
    } catch (const FileError& error) {
        throwUnreadable(error);
    }
}

CompiledTexts compile(const Path& modelFile) {
    // Numbers of fields. From 200 on, each stands for a kind of model.
    constexpr std::uint32_t description = 2, firstKind = 200, program = 502;
    const MemoryMap file = [&] {
        try {
            return MemoryMap(modelFile);
        } catch (const FileError& error) {
            throwUnreadable(error);
        }
    }();
    const Message model(file.text());
    if (!model.has(program)) {
        for (const std::uint32_t field : model.fields())
            if (field >= firstKind)
                refusePackage("its model type " + kindName(field) + " is not supported, only programs are",
                              Reason::unsupported);
        refusePackage("it contains no program");
    }
    WrittenProgram written = writeProgram(model.message(program));
    return {std::move(written.text), writeDescription(model.message(description)),
            std::move(written.weightFileNames)};
}

void compileToFolder(const Path& package, const Path& target) {
    const Path folder = files::withoutSlash(target);
    const auto model = packagedModel(package);
    if (!model) throw MLModelError(Reason::missing, "There is no package at \"" + package.string() + "\".");
    const CompiledTexts texts = compile(*model);
    readProgram(texts.program, texts.metadata, model->parent_path()); // throws if anything is wrong with it
    // Temporary folders that an interrupted compilation left behind contain hard links to weights. They would
    // keep the disk space occupied after the package is deleted.
    files::removeStaleTemporaryFolders(folder.has_parent_path() ? folder.parent_path() : Path("."));
    const TemporaryFolder temporary = TemporaryFolder::beside(folder);
    files::write(temporary / "model.mil", texts.program);
    files::write(temporary / "metadata.json", texts.metadata);
    // Code that downloads models considers a folder without this file incomplete.
    files::write(temporary / "coremldata.bin", folder.stem().string() + "\n");
    // Weights come last. If the compilation is interrupted earlier, there are no hard links yet that could
    // keep the disk space of a deleted package occupied.
    for (const std::string& name : texts.weightFileNames) {
        const Path file = weightPath(temporary.path(), name);
        files::createFolder(file.parent_path());
        files::linkOrCopy(weightPath(model->parent_path(), name), file);
    }
    files::replace(temporary.path(), folder);
}

} // namespace platform::network
