#include "VantorAudio/Diarization/Offline/OfflineDiarizerModels.h"

#include "Platform/Json/Json.h"
#include "Platform/Models/ComputeUnits.h"
#include "Platform/System/Date.h"
#include "Platform/System/Encoding.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>

#include <bit>
#include <cstring>

namespace vantor {
namespace {

using platform::MLComputeUnits;
using platform::Path;
using Case = OfflineDiarizationError::Case;

const AppLogger& logger() {
    static const AppLogger instance("OfflineDiarizerModels");
    return instance;
}

std::vector<double> loadPLDAPsi(const Path& parametersFile) {
    const platform::Json parameters = platform::Json::parse(platform::files::read(parametersFile));
    const platform::Json* value = &parameters;
    for (const char* key : {"tensors", "psi", "data_base64"})
        if (value) value = value->find(key);
    std::optional<std::string> bytes;
    if (value && value->string()) {
        std::string text = *value->string();
        std::erase_if(text, [](unsigned char c) { return !std::isalnum(c) && !std::strchr("+/=", c); });
        bytes = platform::fromBase64(text);
    }
    if (!bytes) throw OfflineDiarizationError(Case::processingFailed, "Failed to decode PLDA psi parameters");

    static_assert(std::endian::native == std::endian::little);
    std::vector<float> psi(bytes->size() / sizeof(float));
    if (psi.empty()) throw OfflineDiarizationError(Case::processingFailed, "PLDA psi tensor is empty");
    std::memcpy(psi.data(), bytes->data(), psi.size() * sizeof(float));
    return {psi.begin(), psi.end()};
}

} // namespace

Path OfflineDiarizerModels::defaultModelsDirectory() {
    return MLModelConfigurationUtils::defaultModelsDirectory();
}

OfflineDiarizerModels OfflineDiarizerModels::load(const Path& root,
                                                  const platform::MLModelConfiguration& configuration,
                                                  const ProgressHandler& progressHandler,
                                                  bool forceDownload) {
    namespace names = ModelNames::OfflineDiarizer;
    logger().info("Loading offline diarization models from " + root.string());
    const double start = platform::clocks::steadySeconds();
    const MLComputeUnits units = configuration.computeUnits;
    const ModelHub::Request request{.repo = Repo::diarizer,
                                    .directory = root,
                                    .variant = "offline",
                                    .progressHandler = progressHandler,
                                    .forceDownload = forceDownload};
    const auto open = [&](const Path& folder) {
        const auto opened =
            ModelHub::openModels(folder, {names::segmentationFile, names::embeddingFile, names::pldaRhoFile},
                                 units, progressHandler);
        const auto fbank =
            ModelHub::openModels(folder, {names::fbankFile}, MLComputeUnits::cpuOnly, progressHandler);
        // A file in the root folder takes precedence over the downloaded one.
        const Path customFile = root / names::pldaParameters;
        const bool hasCustomFile = platform::files::exists(customFile);
        return OfflineDiarizerModels{
            opened.at(names::segmentationFile), fbank.at(names::fbankFile), opened.at(names::embeddingFile),
            opened.at(names::pldaRhoFile),
            loadPLDAPsi(hasCustomFile ? customFile : folder / names::pldaParameters)};
    };
    auto models = ModelHub::loadWithRecovery(request, {}, open);
    models.compilationDuration = platform::clocks::steadySeconds() - start;
    logger().info(fmt::format("Offline diarization models ready (compile: {:.2f}s, "
                              "computeUnits: segmentation/embedding/plda={}, fbank=.cpuOnly)",
                              models.compilationDuration, "." + std::string(platform::nameOf(units))));
    return models;
}

} // namespace vantor
