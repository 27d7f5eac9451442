#include "VantorAudio/ModelHub/ModelNames.h"

#include "Platform/System/Environment.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor::ModelNames {
namespace {

Files operator+(Files a, const Files& b) {
    a.insert(b.begin(), b.end());
    return a;
}

/// Returns the decoder and its files, and the offline encoder if the variant needs it.
Files unifiedModels(const std::string& prefix, const VariantName& variant,
                    std::string (*offlineEncoderFile)(UnifiedEncoderPrecision)) {
    Files files{prefix + "_decoder.mlmodelc", prefix + "_joint_decision_single_step.mlmodelc", "vocab.json",
                "metadata.json"};
    if (variant && variant->starts_with("offline"))
        files.insert(offlineEncoderFile(variant->ends_with("fp16") ? UnifiedEncoderPrecision::fp16
                                                                   : UnifiedEncoderPrecision::int8));
    return files;
}

constexpr std::array parakeetPrecisions{"int8", "int8-v2", "int4"};
constexpr std::array canaryPrecisions{"int4", "fp16", "int8"};
constexpr std::array senseVoicePrecisions{"fp16", "int8", "fp32"};
constexpr std::array paraformerPrecisions{"fp16", "int8"};
constexpr std::array unifiedPrecisions{"int8", "fp16"};
constexpr std::array localVqeVariants{"v1.3", "v1.2"};
constexpr std::array localVqeChunks{"16ms", "256ms"};
constexpr std::array pocketTtsPlacements{"gpu", "ane", "ane-state"};

/// Convert an enumerator to its name and back. `names` must be in the order of the enumerators.
std::string nameOf(auto enumerator, const auto& names) { return names.at(std::size_t(enumerator)); }
template<class Enum>
std::optional<Enum> parseEnum(const VariantName& name, const auto& names) {
    const auto found = std::find(names.begin(), names.end(), name);
    return found == names.end() ? std::nullopt : std::optional(Enum(found - names.begin()));
}

/// Returns the file of a model with this precision. Only names of 8-bit models have a suffix.
std::string withPrecision(const std::string& name, UnifiedEncoderPrecision precision) {
    return name + (precision == UnifiedEncoderPrecision::int8 ? "_int8.mlmodelc" : ".mlmodelc");
}

} // namespace

Files Quorvi::requiredModels() { return {modelFile}; }
Files VAD::requiredModels() { return {sileroVadFile}; }
Files Diarizer::requiredModels() { return {segmentationFile, embeddingFile}; }
Files OfflineDiarizer::requiredModels() {
    return {segmentationFile, fbankFile, embeddingFile, pldaRhoFile, pldaParameters};
}

std::string ASR::encoderFileName(ParakeetEncoderPrecision precision) {
    switch (precision) {
    case ParakeetEncoderPrecision::int8V2:
        return encoderV2File;
    case ParakeetEncoderPrecision::int4:
        return encoderInt4File;
    case ParakeetEncoderPrecision::int8:
        break;
    }
    return encoderFile;
}
std::string ASR::rawValue(ParakeetEncoderPrecision precision) {
    return nameOf(precision, parakeetPrecisions);
}
std::optional<ParakeetEncoderPrecision> ASR::encoderPrecision(const VariantName& name) {
    return parseEnum<ParakeetEncoderPrecision>(name, parakeetPrecisions);
}
Files ASR::requiredModels() { return {preprocessorFile, encoderFile, decoderFile, jointFile}; }
Files ASR::requiredModelsFused() {
    return {preprocessorFile, decoderFile, jointFile}; // the preprocessor includes the encoder
}
Files ASR::requiredModelsV3(ParakeetEncoderPrecision precision) {
    return {preprocessorFile, encoderFileName(precision), decoderFile, jointV3File};
}

Files CTC::requiredModels() { return {melSpectrogramPath, audioEncoderPath}; }
Files NemotronTranscribeLite::requiredModels() {
    return {encoderFile, ctcHeadFile, vocabularyFile, melWindowFile, melFilterbankFile};
}
std::string SenseVoice::rawValue(SenseVoiceEncoderPrecision precision) {
    return nameOf(precision, senseVoicePrecisions);
}
std::optional<SenseVoiceEncoderPrecision> SenseVoice::precision(const VariantName& name) {
    return parseEnum<SenseVoiceEncoderPrecision>(name, senseVoicePrecisions);
}
Files SenseVoice::requiredModels(const VariantName& precision) {
    return {preprocessorFile, precision == "int8"   ? encoderInt8File
                              : precision == "fp32" ? encoderFp32File
                                                    : encoderFile};
}
Files CampPlus::requiredModels() { return {preprocessorFile, modelFile}; }
Files FsmnVad::requiredModels() { return {preprocessorFile, scorerFile}; }
std::string ParaformerZh::rawValue(ParaformerPrecision precision) {
    return nameOf(precision, paraformerPrecisions);
}
std::optional<ParaformerPrecision> ParaformerZh::precision(const VariantName& name) {
    return parseEnum<ParaformerPrecision>(name, paraformerPrecisions);
}
Files ParaformerZh::requiredModels() {
    return {preprocessorFile, encoderFile, encoderInt8File, cifAlphasFile, decoderFile, decoderInt8File};
}
Files TDTJa::requiredModels() { return {preprocessorFile, encoderFile, decoderFile, jointFile}; }
Files ParakeetEOU::requiredModels() { return {encoderFile, decoderFile, jointFile, vocab}; }
Files NemotronStreaming::requiredModels() {
    return {preprocessorFile, encoderInt8File, decoderFile, jointFile, decoderJointFile, tokenizer, metadata};
}
Files NemotronMultilingualStreaming::requiredModels() {
    return {preprocessorFile, encoderFile, decoderFile, jointFile, "decoder_joint.mlmodelc",
            // These two don't project the encoder's output.
            "decoder_joint_noencproj.mlmodelc", "joint_noencproj_batched.mlmodelc"};
}

std::string ParakeetUnified::streamingEncoderFile(UnifiedEncoderPrecision precision,
                                                  const std::string& contextSuffix) {
    return withPrecision("parakeet_unified_encoder_streaming_" + contextSuffix, precision);
}
std::string ParakeetUnified::offlineEncoderFile(UnifiedEncoderPrecision precision) {
    return withPrecision("parakeet_unified_encoder", precision);
}
std::string ParakeetUnified::rawValue(UnifiedEncoderPrecision precision) {
    return nameOf(precision, unifiedPrecisions);
}
std::optional<UnifiedEncoderPrecision> ParakeetUnified::precision(const VariantName& name) {
    return parseEnum<UnifiedEncoderPrecision>(name, unifiedPrecisions);
}
Files ParakeetUnified::requiredModels(const VariantName& variant) {
    return unifiedModels("parakeet_unified", variant, offlineEncoderFile);
}
std::string NemotronUnified::offlineEncoderFile(UnifiedEncoderPrecision precision) {
    return withPrecision("nemotron_unified_encoder", precision);
}
Files NemotronUnified::requiredModels(const VariantName& variant) {
    return unifiedModels("nemotron_unified", variant, offlineEncoderFile);
}

Files Nemotron3::requiredAssets() { return {silenceEmbeddingFile, preEncodeProjectionFile}; }

std::string LFM3Audio::compiledModelFile(const std::string& name) { return "coreml/" + name + ".mlmodelc"; }
std::string LFM3Audio::coreAIBundleFile(const std::string& name) { return "coreai/" + name + ".aimodel"; }
Files LFM3Audio::coreAIBundleFiles(const std::string& name) {
    const std::string bundle = coreAIBundleFile(name);
    return {bundle + "/main.mlirb", bundle + "/main.hash", bundle + "/metadata.json"};
}
Files LFM3Audio::languageModels() {
    return {compiledModelFile(backboneStages[0]), compiledModelFile(backboneStages[1]),
            compiledModelFile(head)};
}
/// These files are needed with both runtimes, Core ML and Core AI.
Files LFM3Audio::sharedRecognitionModels() {
    return {compiledModelFile(encoder), packConfigFile, tokenizerFile, embeddingFile};
}
Files LFM3Audio::recognitionModels() { return languageModels() + sharedRecognitionModels(); }
Files LFM3Audio::speechCodecModels() { return {compiledModelFile(codec), codebookFile, codecHeadFile}; }
Files LFM3Audio::speechModels() {
    return speechCodecModels() + Files{compiledModelFile(depthDecoder), depthTablesFile};
}
Files LFM3Audio::requiredModels(const VariantName& variant) {
    if (variant == "recognition") return recognitionModels();
    if (variant == "coreai") return sharedRecognitionModels() + speechCodecModels();
    if (variant == "coreai-recognition") return sharedRecognitionModels();
    return recognitionModels() + speechModels();
}
Files LFM3Audio::coreAIRequiredModels(const VariantName& variant) {
    const Files languageModel = coreAIBundleFiles(coreAILanguageModel);
    if (variant == "recognition") return languageModel;
    return languageModel + coreAIBundleFiles(coreAIDepthDecoder); // the decoder is for speech output
}

std::string LocalVQE::rawValue(LocalVqeVariant variant) { return nameOf(variant, localVqeVariants); }
std::string LocalVQE::rawValue(LocalVqeChunk chunk) { return nameOf(chunk, localVqeChunks); }
std::optional<LocalVqeVariant> LocalVQE::variant(const VariantName& name) {
    return parseEnum<LocalVqeVariant>(name, localVqeVariants);
}
std::optional<LocalVqeChunk> LocalVQE::chunk(const VariantName& name) {
    return parseEnum<LocalVqeChunk>(name, localVqeChunks);
}
std::string LocalVQE::modelFile(LocalVqeVariant variant, LocalVqeChunk chunk) {
    const char* const modelSize = variant == LocalVqeVariant::v13 ? "4.8M" : "1.3M";
    return fmt::format("localvqe-{}-{}-{}.mlmodelc", rawValue(variant), modelSize, rawValue(chunk));
}
std::string LocalVQE::variantKey(LocalVqeVariant variant, LocalVqeChunk chunk) {
    return rawValue(variant) + "-" + rawValue(chunk);
}
Files LocalVQE::requiredModels(const VariantName& key) {
    Files all;
    for (const LocalVqeVariant variant : allVariants)
        for (const LocalVqeChunk chunk : allChunks) {
            if (key == variantKey(variant, chunk)) return {modelFile(variant, chunk)};
            all.insert(modelFile(variant, chunk));
        }
    return all;
}

std::string Sortformer::rawValue(ModelPrecision precision) {
    return precision == ModelPrecision::fp16 ? "fp16" : "palettized";
}
std::string Sortformer::subdirectory(ModelPrecision precision) { return "v3/" + rawValue(precision); }
std::string Sortformer::name(Variant variant) {
    static constexpr std::array names{"Sortformer_v2",           "Sortformer_v2.1",
                                      "SortformerNvidiaLow_v2",  "SortformerNvidiaLow_v2.1",
                                      "SortformerNvidiaHigh_v2", "SortformerNvidiaHigh_v2.1",
                                      "SortformerEfficient_v2.1"};
    return names.at(std::size_t(variant));
}
std::string Sortformer::bundle(Variant variant, ModelPrecision precision) {
    return subdirectory(precision) + "/" + name(variant) + ".mlmodelc";
}
std::optional<std::string> Sortformer::bundle(const SortformerConfig& config) {
    if (!config.modelVariant) return std::nullopt;
    return bundle(*config.modelVariant, config.precision);
}
std::string Sortformer::offlineBundle(ModelPrecision precision) {
    return subdirectory(precision) + "/SortformerOffline_v2.1.mlmodelc";
}
/// Each model is compiled for certain lengths. These are the ones that differ from the defaults of
/// SortformerConfig.
SortformerConfig Sortformer::defaultConfiguration(Variant variant) {
    SortformerConfig config;
    config.modelVariant = variant;
    switch (variant) {
    case Variant::fastV2:
    case Variant::fastV2_1:
        break;
    case Variant::balancedV2:
    case Variant::balancedV2_1:
        config.fifoLen = 188;
        config.spkcacheUpdatePeriod = 144;
        break;
    case Variant::highContextV2:
    case Variant::highContextV2_1:
        config.chunkLen = config.spkcacheUpdatePeriod = 340;
        config.chunkRightContext = 40;
        break;
    case Variant::efficientV2_1:
        config.chunkLen = 25;
        break;
    }
    return config;
}
bool Sortformer::isCompatible(Variant variant, const SortformerConfig& config) {
    return config.isCompatible(defaultConfiguration(variant));
}
Files Sortformer::requiredModels() {
    Files files;
    for (const Variant variant : allVariants) files.insert(bundle(variant));
    return files;
}

Repo LSEEND::repo(Variant variant) { return Repo(int(Repo::lseendAmi) + int(variant)); }
std::string LSEEND::name(Variant variant) {
    static constexpr std::array names{"ls_eend_ami", "ls_eend_ch", "ls_eend_dih2", "ls_eend_dih3"};
    return names.at(std::size_t(variant));
}
std::string LSEEND::description(StepSize step) { return fmt::format("{}ms", int(step) * 100); }
std::string LSEEND::name(Variant variant, StepSize step) { return name(variant) + "_" + description(step); }
std::string LSEEND::fileName(Variant variant, StepSize step) {
    return description(step) + "/" + name(variant, step) + ".mlmodelc";
}
Files LSEEND::requiredModels() {
    Files files;
    for (const Variant variant : allVariants)
        for (int step = 1; step <= 5; ++step) files.insert(fileName(variant, StepSize(step)));
    return files;
}

std::string PocketTTS::rawValue(PocketTtsModelPlacement placement) {
    return nameOf(placement, pocketTtsPlacements);
}
std::optional<PocketTtsModelPlacement> PocketTTS::placement(const VariantName& name) {
    return parseEnum<PocketTtsModelPlacement>(name, pocketTtsPlacements);
}
std::string PocketTTS::flowlmStepFile(PocketTtsPrecision precision) {
    constexpr auto fp16File = "flowlm_step.mlmodelc", int8File = "flowlm_stepv2.mlmodelc";
    return precision == PocketTtsPrecision::int8 ? int8File : fp16File;
}
Files PocketTTS::requiredModels(PocketTtsPrecision precision, PocketTtsModelPlacement placement) {
    const Files always{mimiDecoderFile, constantsBinDir};
    switch (placement) {
    case PocketTtsModelPlacement::ane:
        return always + Files{condPrefillAneFile, flowlmStepAneFile, flowDecoderFusedFile};
    case PocketTtsModelPlacement::aneState:
        return always + Files{pocketStateFile};
    case PocketTtsModelPlacement::gpu:
        break;
    }
    return always + Files{condPrefillFile, flowlmStepFile(precision), flowDecoderFusedFile};
}

Files StyleTTS2::requiredModels() {
    return {textEncoderFile,       bertFile,
            refEncoderFile,        fusedDiffusionSamplerFile,
            durationPredictorFile, fusedF0nHarSourceFile,
            decoderPreFile,        decoderUpsampleFile};
}
/// A bucket is an input length for which models are compiled.
Files StyleTTS2::bucketModels(int tokens) {
    if (tokens != 64 && tokens != 128 && tokens != 256) return {};
    return {fmt::format("bert_fp16_t{}.mlmodelc", tokens),
            fmt::format("fused_diffusion_sampler_fp16_t{}.mlmodelc", tokens)};
}
Files StyleTTS2::allModels() {
    return requiredModels() + bucketModels(64) + bucketModels(128) + bucketModels(256);
}

/// `bucket` is the input length for which the model is compiled, or unset for a model that takes any length.
std::string Supertonic3::vectorEstimatorFile(const VariantName& precisionSuffix, std::optional<int> bucket) {
    std::string file = precisionSuffix || bucket ? "VectorEstimatorVariants/" : "";
    file += "VectorEstimator_v2";
    if (bucket) file += fmt::format("_L{}", *bucket);
    if (precisionSuffix) file += "_" + *precisionSuffix;
    return file + ".mlmodelc";
}
Files Supertonic3::requiredModels() {
    return {textEncoderFile, durationPredictorFile, vocoderFile, vectorEstimatorFile()};
}
Files Supertonic3::requiredFiles(const VariantName& vectorEstimator) {
    Files files{textEncoderFile, durationPredictorFile, vocoderFile, configFile, unicodeIndexerFile};
    // After "dyn-" or "ane-" comes the precision.
    if (vectorEstimator && vectorEstimator->starts_with("dyn-")) {
        files.insert(vectorEstimatorFile(vectorEstimator->substr(4)));
    } else if (vectorEstimator && vectorEstimator->starts_with("ane-")) {
        for (const int bucket : aneBuckets)
            files.insert(vectorEstimatorFile(vectorEstimator->substr(4), bucket));
    } else {
        files.insert(vectorEstimatorFile());
    }
    return files;
}

std::string LuxTts::textEncoderFile(const std::string& variant) { return variant + "/TextEncoder.mlmodelc"; }
std::string LuxTts::fmDecoderFile(const std::string& variant) { return variant + "/FmDecoder.mlmodelc"; }
std::string LuxTts::defaultVariant() {
    const std::string setting = platform::environment::get("VANTORAUDIO_LUXTTS_VARIANT").value_or("");
    const std::string variant =
        platform::text::lowercased(platform::text::trimmed(setting, platform::text::Space::blanksAndBreaks));
    return variant == "ane" ? variant : "gpu";
}
Files LuxTts::requiredFiles(const VariantName& variant) {
    const std::string folder = variant ? *variant : defaultVariant();
    return {textEncoderFile(folder),
            fmDecoderFile(folder),
            vocoder282File, // for shorter speech
            vocoder555File, // for longer speech
            tokensFile,
            configFile};
}

Files G2P::requiredModels() { return {encoderFile, decoderFile, vocabularyFile}; }
Files MultilingualG2P::requiredModels() { return {encoderFile, decoderFile}; }

Files KokoroAne::requiredCoreMLModels() {
    return {albert, postAlbert, alignment, prosody, noise, vocoder, tail};
}
Files KokoroAne::requiredModels() { return requiredCoreMLModels() + Files{vocab, defaultVoiceFile}; }
Files KokoroAne::requiredModelsZh() {
    return requiredCoreMLModels() + Files{vocab, defaultVoiceFileZh, g2pwModelZh};
}
Files KokoroAne::requiredModelsJa() { return requiredCoreMLModels() + Files{vocab, defaultVoiceFileJa}; }

Files CohereTranscribe::requiredModels(const VariantName& generation) {
    return {encoderFile, vocab,
            generation == "v1"   ? decoderCacheExternalFile
            : generation == "v2" ? decoderCacheExternalV2File
                                 : decoderCacheExternalV3File};
}

std::string Canary::rawValue(CanaryPrecision precision) { return nameOf(precision, canaryPrecisions); }
std::optional<CanaryPrecision> Canary::precision(const VariantName& name) {
    return parseEnum<CanaryPrecision>(name, canaryPrecisions);
}
/// Returns the precision as it appears in file names. Half precision, the second one, has no suffix.
static const char* canarySuffix(CanaryPrecision precision) {
    static constexpr std::array suffixes{"Int4", "", "Int8"};
    return suffixes.at(std::size_t(precision));
}
std::string Canary::encoderFile(CanaryPrecision precision) {
    return fmt::format("Encoder{}.mlmodelc", canarySuffix(precision));
}
std::string Canary::decoderFile(CanaryPrecision precision) {
    return fmt::format("Decoder{}.mlmodelc", canarySuffix(precision));
}
Files Canary::requiredModels(CanaryPrecision precision) {
    return {preprocessorFile, projectionFile, encoderFile(precision), decoderFile(precision), vocabularyFile};
}

Files NeuTts::requiredModels() { return {prefillFile, decodeFile, codecFile}; }
Files Chatterbox::requiredModels() { return {prefillFile, decodeFile, flowFile, vocoderFile}; }
Files ChatterboxNano::requiredModels(ChatterboxNanoOutputCapacity capacity) {
    const bool extended = capacity == ChatterboxNanoOutputCapacity::extended;
    return {prefillFile, decodeFile, extended ? flowFileExtended : flowFile,
            extended ? vocoderFileExtended : vocoderFile};
}

Files getRequiredModelNames(Repo repo, const VariantName& variant) {
    return repoInfo(repo).requiredModels(variant);
}

} // namespace vantor::ModelNames

namespace vantor {

SortformerConfig SortformerConfig::corrected() const {
    SortformerConfig config = *this;
    config.chunkLen = std::max<std::int64_t>(chunkLen, 1);
    // Leaves room for at least one frame of speech per speaker, in addition to the silent frames.
    config.spkcacheLen = std::max(spkcacheLen, numSpeakers * (spkcacheSilFramesPerSpk + 1));
    // When the queue is full, `spkcacheUpdatePeriod` frames leave it: at least as many as a chunk adds, and
    // at most all.
    const std::int64_t fullQueue = fifoLen + config.chunkLen;
    config.spkcacheUpdatePeriod = std::max(std::min(spkcacheUpdatePeriod, fullQueue), config.chunkLen);
    return config;
}

float SortformerConfig::frameDurationSeconds() const {
    return float(subsamplingFactor) * float(melStride) / float(sampleRate);
}

bool SortformerConfig::isCompatible(const SortformerConfig& other) const {
    return chunkMelFrames() == other.chunkMelFrames() && fifoLen == other.fifoLen &&
           spkcacheLen == other.spkcacheLen;
}

} // namespace vantor
