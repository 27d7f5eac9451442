#include "VantorAudio/Paraformer/ParaformerModels.h"

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Recognition/ModelFamily.h"
#include "VantorAudio/Recognition/SpeechFrames.h"

#include <fmt/format.h>

namespace vantor {

namespace names = ModelNames::ParaformerZh;
using platform::MLComputeUnits;

namespace {

std::string encoderFile(ParaformerPrecision precision) {
    return precision == ParaformerPrecision::int8 ? names::encoderInt8File : names::encoderFile;
}
std::string decoderFile(ParaformerPrecision precision) {
    return precision == ParaformerPrecision::int8 ? names::decoderInt8File : names::decoderFile;
}

ModelFamily modelFamily(ParaformerPrecision precision) {
    return {.name = "Paraformer",
            .loggerCategory = "ParaformerModels",
            .repo = Repo::paraformerLargeZh,
            .requiredFiles = {names::preprocessorFile, encoderFile(precision), names::cifAlphasFile,
                              decoderFile(precision), names::vocabularyFile}};
}

} // namespace

std::int64_t ParaformerConfig::pickEncoderBucket(std::int64_t frames) {
    return SpeechFrames::inputLengthFor(encoderBuckets, frames);
}

platform::Path ParaformerModels::download(ParaformerPrecision precision, bool force,
                                          const ProgressHandler& progressHandler) {
    return modelFamily(precision).download(force, progressHandler);
}

bool ParaformerModels::modelsExist(const platform::Path& folder, ParaformerPrecision precision) {
    return modelFamily(precision).modelsExist(folder);
}

ParaformerModels ParaformerModels::load(const platform::Path& folder, ParaformerPrecision precision) {
    const ModelFamily family = modelFamily(precision);
    const auto open = [&](const std::string& name) {
        return family.loadModel(folder, name, MLComputeUnits::cpuAndNeuralEngine);
    };
    ParaformerModels models{family.loadModel(folder, names::preprocessorFile, MLComputeUnits::cpuOnly),
                            open(encoderFile(precision)), open(names::cifAlphasFile),
                            open(decoderFile(precision)), ModelFamily::loadVocabulary(folder)};
    AppLogger(family.loggerCategory)
        .info(fmt::format("Loaded Paraformer (encoder/decoder: {}, vocab: {})", names::rawValue(precision),
                          models.vocabulary.size()));
    return models;
}

ParaformerModels ParaformerModels::downloadAndLoad(ParaformerPrecision precision,
                                                   const ProgressHandler& progressHandler) {
    return modelFamily(precision).loadWithRecovery(
        progressHandler, [&](const platform::Path& folder) { return load(folder, precision); });
}

} // namespace vantor
