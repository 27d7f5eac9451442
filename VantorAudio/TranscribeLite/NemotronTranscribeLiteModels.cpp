#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteModels.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/TranscribeLite/NemotronTranscribeLiteResult.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::NemotronTranscribeLite;
namespace config = NemotronTranscribeLiteConfig;
using platform::Path;

namespace {

platform::MLModel loadModel(const Path& folder, const char* name,
                            const platform::MLModelConfiguration& configuration) {
    if (const auto file = platform::MLModel::find(folder / name))
        return platform::MLModel(*file, configuration);
    throw ASRError::processingFailed(std::string("Nemotron 3.5 Transcribe Lite model not found: ") + name);
}

std::vector<std::string> loadVocabulary(const Path& file) {
    const platform::Json json = platform::Json::parse(files::read(file));
    const auto fail = [&] {
        return ASRError::processingFailed("Failed to parse " + file.filename().string() +
                                          " (expected a JSON array)");
    };
    if (!json.array()) throw fail();
    std::vector<std::string> pieces;
    for (const platform::Json& piece : *json.array()) {
        if (!piece.string()) throw fail();
        pieces.push_back(*piece.string());
    }
    return pieces;
}

std::vector<float> loadFloats(const Path& file) {
    static_assert(std::endian::native == std::endian::little);
    const std::string bytes = files::read(file);
    if (bytes.size() % sizeof(float) != 0)
        throw ASRError::processingFailed(file.filename().string() + " is not a float32 table");
    std::vector<float> values(bytes.size() / sizeof(float));
    if (!values.empty()) std::memcpy(values.data(), bytes.data(), bytes.size());
    return values;
}

} // namespace

NemotronTranscribeLiteModels NemotronTranscribeLiteModels::load(const Path& folder,
                                                                platform::MLComputeUnits computeUnits) {
    platform::MLModelConfiguration configuration;
    configuration.computeUnits = computeUnits;
    NemotronTranscribeLiteModels models{
        loadModel(folder, names::encoderFile, configuration),
        loadModel(folder, names::ctcHeadFile, configuration), loadVocabulary(folder / names::vocabularyFile),
        loadFloats(folder / names::melWindowFile), loadFloats(folder / names::melFilterbankFile)};
    if (models.melWindow.size() != config::winLength ||
        models.melFilterbank.size() != config::nMels * (config::nFFT / 2 + 1))
        throw ASRError::processingFailed(fmt::format("Unexpected mel table sizes: window {}, filterbank {}",
                                                     models.melWindow.size(), models.melFilterbank.size()));
    if (models.vocabulary.size() != config::vocabularySize)
        throw ASRError::processingFailed(fmt::format("Unexpected vocabulary size {}, expected {}",
                                                     models.vocabulary.size(), config::vocabularySize));
    AppLogger("NemotronTranscribeLiteModels")
        .info(fmt::format("Loaded Nemotron 3.5 Transcribe Lite (vocab {})", models.vocabulary.size()));
    return models;
}

NemotronTranscribeLiteModels
NemotronTranscribeLiteModels::downloadAndLoad(platform::MLComputeUnits computeUnits,
                                              const ProgressHandler& progressHandler) {
    return ModelHub::loadWithRecovery(
        {.repo = Repo::nemotron35TranscribeLite, .progressHandler = progressHandler}, names::requiredModels(),
        [&](const Path& folder) { return load(folder, computeUnits); });
}

} // namespace vantor
