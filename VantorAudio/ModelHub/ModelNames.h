#pragma once

#include "VantorAudio/ModelHub/Repo.h"

#include <array>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

enum class ParakeetEncoderPrecision { int8, int8V2, int4 };     ///< V2 is the second version of the encoder
enum class ChatterboxNanoOutputCapacity { standard, extended }; ///< how much speech fits into one call
enum class UnifiedEncoderPrecision { int8, fp16 };
inline constexpr std::array allUnifiedEncoderPrecisions{UnifiedEncoderPrecision::int8,
                                                        UnifiedEncoderPrecision::fp16};
enum class CanaryPrecision { int4, fp16, int8 };
enum class ParaformerPrecision { fp16, int8 };
enum class SenseVoiceEncoderPrecision { fp16, int8, fp32 };
enum class PocketTtsPrecision { fp16, int8 };
/// The processor for which the models are made: the graphics card or the neural engine (ANE). `aneState` is a
/// single model for the neural engine, which keeps its state between calls, instead of three separate ones.
enum class PocketTtsModelPlacement { gpu, ane, aneState };
enum class LocalVqeVariant { v13, v12 };
enum class LocalVqeChunk { realtime16ms, batch256ms };

struct SortformerConfig;

/// The file names of each family: models that are used together. Names are relative to the repository's local
/// folder; "a/b" is in a subfolder. Functions like `requiredModels` return the models that this folder must
/// contain and, for some families, also the other files that they need, such as the vocabulary.
namespace ModelNames {

using Files = std::set<std::string>;

/// Many models exist in several variants, which have names such as "int8". Without a name, and for most
/// models also with an unknown one, the functions return the default files.
using VariantName = std::optional<std::string>;
/// Returns the files that a repository's variant needs.
Files getRequiredModelNames(Repo repo, const VariantName& variant = {});

/// The model that gets a text and a list of options, and picks the option that fits the text best.
namespace Quorvi {
constexpr auto model = "quorvi_fp16_options32";
constexpr auto modelFile = "quorvi_fp16_options32.mlmodelc";
Files requiredModels();
} // namespace Quorvi

/// The model that detects speech (voice activity detection).
namespace VAD {
constexpr auto sileroVad = "silero-vad-unified-256ms-v6.2.1";
constexpr auto sileroVadFile = "silero-vad-unified-256ms-v6.2.1.mlmodelc";
Files requiredModels();
} // namespace VAD

/// The diarizer that processes sound chunk by chunk.
namespace Diarizer {
constexpr auto segmentation = "pyannote_segmentation";
constexpr auto embedding = "wespeaker_v2";
constexpr auto segmentationFile = "pyannote_segmentation.mlmodelc";
constexpr auto embeddingFile = "wespeaker_v2.mlmodelc";
Files requiredModels();
} // namespace Diarizer

/// The diarizer for whole recordings.
namespace OfflineDiarizer {
constexpr auto segmentation = "Segmentation";
constexpr auto fbank = "FBank";
constexpr auto embedding = "Embedding";
constexpr auto pldaRho = "PldaRho"; ///< see PLDATransform
constexpr auto segmentationFile = "Segmentation.mlmodelc";
constexpr auto fbankFile = "FBank.mlmodelc";
constexpr auto embeddingFile = "Embedding.mlmodelc";
constexpr auto pldaRhoFile = "PldaRho.mlmodelc";
constexpr auto pldaParameters = "plda-parameters.json";
Files requiredModels();
} // namespace OfflineDiarizer

/// The Parakeet TDT recognisers.
namespace ASR {
constexpr auto preprocessorFile = "Preprocessor.mlmodelc";
constexpr auto encoderFile = "Encoder.mlmodelc";
constexpr auto encoderV2File = "Encoder_v2.mlmodelc"; ///< for the variant "int8-v2"
constexpr auto encoderInt4File = "EncoderInt4.mlmodelc";
constexpr auto decoderFile = "Decoder.mlmodelc";
constexpr auto jointFile = "JointDecision.mlmodelc";
constexpr auto jointV3File = "JointDecisionv3.mlmodelc";
constexpr auto ctcHeadFile = "CtcHead.mlmodelc";
constexpr auto vocabularyFile = "parakeet_vocab.json";
std::string encoderFileName(ParakeetEncoderPrecision precision);
std::string rawValue(ParakeetEncoderPrecision precision); ///< "int8", "int8-v2" or "int4", the variant's name
std::optional<ParakeetEncoderPrecision> encoderPrecision(const VariantName& name);
Files requiredModels();      ///< for Repo::parakeetV2
Files requiredModelsFused(); ///< for Repo::parakeetTdtCtc110m, whose preprocessor includes the encoder
Files requiredModelsV3(ParakeetEncoderPrecision precision); ///< for Repo::parakeetV3
} // namespace ASR

/// The Parakeet CTC recognisers.
namespace CTC {
constexpr auto melSpectrogramPath = "MelSpectrogram.mlmodelc";
constexpr auto audioEncoderPath = "AudioEncoder.mlmodelc";
constexpr auto vocabularyPath = "vocab.json";
Files requiredModels();
} // namespace CTC

/// A recogniser for whole recordings.
namespace NemotronTranscribeLite {
constexpr auto encoder = "lite_encoder_w48";  ///< name of `encoderFile` without folder and extension
constexpr auto ctcHead = "lite_ctc_head_w48"; ///< name of `ctcHeadFile` without folder and extension
constexpr auto encoderFile = "coreml/lite_encoder_w48.mlmodelc";
constexpr auto ctcHeadFile = "coreml/lite_ctc_head_w48.mlmodelc";
constexpr auto vocabularyFile = "assets/vocab.json";
constexpr auto melWindowFile = "assets/mel_window.bin";
constexpr auto melFilterbankFile = "assets/mel_filterbank.bin";
Files requiredModels();
} // namespace NemotronTranscribeLite

/// A recogniser for Chinese, English, Japanese and Korean.
namespace SenseVoice {
constexpr auto preprocessorFile = "SenseVoicePreprocessor.mlmodelc";
constexpr auto encoderFile = "SenseVoiceSmall.mlmodelc";
constexpr auto encoderInt8File = "SenseVoiceSmall_int8.mlmodelc";
constexpr auto encoderFp32File = "SenseVoiceSmall_fp32.mlmodelc";
constexpr auto vocabularyFile = "vocab.json";
std::string rawValue(SenseVoiceEncoderPrecision precision); ///< "fp16", "int8" or "fp32", the variant's name
std::optional<SenseVoiceEncoderPrecision> precision(const VariantName& name);
Files requiredModels(const VariantName& precision = {}); ///< "fp16" by default
} // namespace SenseVoice

/// The models that calculate speaker embeddings, which describe voices by numbers.
namespace CampPlus {
constexpr auto preprocessorFile = "CamPlusPreprocessor_v2.mlmodelc";
constexpr auto modelFile = "CamPlusPlus_v2.mlmodelc";
Files requiredModels();
} // namespace CampPlus

/// The models that detect speech in whole recordings.
namespace FsmnVad {
constexpr auto preprocessorFile = "FsmnVadPreprocessor.mlmodelc";
constexpr auto scorerFile = "FsmnVad.mlmodelc";
Files requiredModels();
} // namespace FsmnVad

/// A recogniser for Chinese.
namespace ParaformerZh {
constexpr auto preprocessorFile = "ParaformerPreprocessor.mlmodelc";
constexpr auto encoderFile = "ParaformerEncoder.mlmodelc";
constexpr auto encoderInt8File = "ParaformerEncoder_int8.mlmodelc";
constexpr auto cifAlphasFile = "ParaformerCifAlphas.mlmodelc";
constexpr auto decoderFile = "ParaformerDecoder.mlmodelc";
constexpr auto decoderInt8File = "ParaformerDecoder_int8.mlmodelc";
constexpr auto vocabularyFile = "vocab.json";
std::string rawValue(ParaformerPrecision precision); ///< "fp16" or "int8"
std::optional<ParaformerPrecision> precision(const VariantName& name);
Files requiredModels(); ///< files of both precisions
} // namespace ParaformerZh

/// The Parakeet TDT recogniser for Japanese.
namespace TDTJa {
constexpr auto preprocessorFile = "Preprocessor.mlmodelc";
constexpr auto encoderFile = "Encoder.mlmodelc";
constexpr auto decoderFile = "Decoderv2.mlmodelc";
constexpr auto jointFile = "Jointerv2.mlmodelc";
constexpr auto vocabularyFile = "vocab.json";
Files requiredModels();
} // namespace TDTJa

/// A live recogniser that detects the end of an utterance (EOU).
namespace ParakeetEOU {
constexpr auto encoderFile = "streaming_encoder.mlmodelc";
constexpr auto decoderFile = "decoder.mlmodelc";
constexpr auto jointFile = "joint_decision.mlmodelc";
constexpr auto vocab = "vocab.json";
Files requiredModels();
} // namespace ParakeetEOU

/// A live recogniser for English.
namespace NemotronStreaming {
constexpr auto preprocessorFile = "preprocessor.mlmodelc";
constexpr auto encoderFile = "encoder.mlmodelc";
constexpr auto encoderInt8File = "encoder/encoder_int8.mlmodelc";
constexpr auto decoderFile = "decoder.mlmodelc";
constexpr auto jointFile = "joint.mlmodelc";
constexpr auto decoderJointFile = "decoder_joint.mlmodelc";
constexpr auto tokenizer = "tokenizer.json";
constexpr auto metadata = "metadata.json";
Files requiredModels();
} // namespace NemotronStreaming

/// A live recogniser for many languages.
namespace NemotronMultilingualStreaming {
constexpr auto preprocessorFile = "preprocessor.mlmodelc";
constexpr auto encoderFile = "encoder.mlmodelc";
constexpr auto decoderFile = "decoder.mlmodelc";
constexpr auto jointFile = "joint.mlmodelc";
constexpr auto preprocessorPackage = "preprocessor.mlpackage";
constexpr auto encoderPackage = "encoder.mlpackage";
constexpr auto decoderPackage = "decoder.mlpackage";
constexpr auto jointPackage = "joint.mlpackage";
constexpr auto tokenizer = "tokenizer.json";
constexpr auto metadata = "metadata.json";
Files requiredModels();
} // namespace NemotronMultilingualStreaming

/// The Parakeet recogniser for both live sound and whole recordings.
namespace ParakeetUnified {
constexpr auto decoderFile = "parakeet_unified_decoder.mlmodelc";
constexpr auto jointDecisionFile = "parakeet_unified_joint_decision_single_step.mlmodelc";
constexpr auto vocab = "vocab.json";
constexpr auto metadata = "metadata.json";
/// `contextSuffix` has the numbers of frames before, in and after a chunk, such as "70_13_13".
std::string streamingEncoderFile(UnifiedEncoderPrecision precision, const std::string& contextSuffix);
std::string offlineEncoderFile(UnifiedEncoderPrecision precision);
std::string rawValue(UnifiedEncoderPrecision precision); ///< "int8" or "fp16"
std::optional<UnifiedEncoderPrecision> precision(const VariantName& name);
/// Includes the offline encoder for variants that begin with "offline", in half precision if they end with
/// "fp16".
Files requiredModels(const VariantName& variant = {});
} // namespace ParakeetUnified

/// The Nemotron recogniser for both live sound and whole recordings.
namespace NemotronUnified {
std::string offlineEncoderFile(UnifiedEncoderPrecision precision);
Files requiredModels(const VariantName& variant = {}); ///< see ParakeetUnified::requiredModels
} // namespace NemotronUnified

/// The Nemotron diarizer.
namespace Nemotron3 {
constexpr auto silenceEmbeddingFile = "learnable_sil_emb.bin";
constexpr auto preEncodeProjectionFile = "pre_encode_proj_t.bin";
constexpr auto weightsVersion = "ga-2026-09-23";
constexpr auto weightsVersionFile = ".vantoraudio-nemotron3-weights";
Files requiredAssets();
} // namespace Nemotron3

/// The audio language model.
namespace LFM3Audio {
inline constexpr std::array backboneStages{"LFM3-A-C4160-int8b32", "LFM3-B-C4160-int8b32"};
constexpr auto head = "LFM3-Head-int8b32";
constexpr auto encoder = "AudioEncoder-fp16";
constexpr auto depthDecoder = "DepthDecoder-fp16";
constexpr auto codec = "CodecDecoder-fp16";
/// Models for Core AI, another runtime than Core ML. The toolkit can download them, but not run them.
constexpr auto coreAILanguageModel = "LFM3-Audio-u8b32-f16L20-23";
constexpr auto coreAIDepthDecoder = "DepthDecoder-fp16-gpu";
constexpr auto packConfigFile = "assets/config.json";
constexpr auto tokenizerFile = "assets/tokenizer.json";
constexpr auto embeddingFile = "assets/embed_tokens.f16.bin";
constexpr auto codebookFile = "assets/codebook_embedding.f16.bin";
constexpr auto depthTablesFile = "assets/depth_tables.f16.bin";
constexpr auto codecHeadFile = "assets/codec_head.f32.bin";
std::string compiledModelFile(const std::string& name);
std::string coreAIBundleFile(const std::string& name);
Files coreAIBundleFiles(const std::string& name);
Files languageModels();
Files sharedRecognitionModels(); ///< what recognition always needs, whether with Core ML or Core AI
Files recognitionModels();       ///< everything that recognition needs with Core ML
Files speechCodecModels();       ///< what speech output always needs, whether with Core ML or Core AI
Files speechModels();            ///< everything that speech output needs with Core ML
/// Returns the files to download from Repo::lfm3Audio. "coreai" is for Core AI instead of Core ML.
/// "recognition" and "coreai-recognition" leave out what only speech output needs.
Files requiredModels(const VariantName& variant = {});
/// Returns the files to download from Repo::lfm3AudioCoreAI, in addition to those above, if the runtime is
/// Core AI. "recognition" leaves out what only speech output needs.
Files coreAIRequiredModels(const VariantName& variant = {});
} // namespace LFM3Audio

/// Speech enhancement.
namespace LocalVQE {
inline constexpr std::array allVariants{LocalVqeVariant::v13, LocalVqeVariant::v12};
inline constexpr std::array allChunks{LocalVqeChunk::realtime16ms, LocalVqeChunk::batch256ms};
std::string rawValue(LocalVqeVariant variant); ///< "v1.3"
std::string rawValue(LocalVqeChunk chunk);     ///< "16ms"
std::optional<LocalVqeVariant> variant(const VariantName& name);
std::optional<LocalVqeChunk> chunk(const VariantName& name);
std::string modelFile(LocalVqeVariant variant, LocalVqeChunk chunk);
std::string variantKey(LocalVqeVariant variant, LocalVqeChunk chunk); ///< "v1.3-16ms"
Files requiredModels(const VariantName& variantKey = {});
} // namespace LocalVQE

/// The Sortformer diarizer.
namespace Sortformer {
enum class ModelPrecision { fp16, palettized };
enum class Variant {
    fastV2,
    fastV2_1,
    balancedV2,
    balancedV2_1,
    highContextV2,
    highContextV2_1,
    efficientV2_1
};
inline constexpr std::array allVariants{
    Variant::fastV2,        Variant::fastV2_1,        Variant::balancedV2,   Variant::balancedV2_1,
    Variant::highContextV2, Variant::highContextV2_1, Variant::efficientV2_1};
constexpr Variant defaultVariant = Variant::fastV2_1;
std::string rawValue(ModelPrecision precision); ///< "fp16" or "palettized"
std::string subdirectory(ModelPrecision precision);
std::string name(Variant variant);
/// Return the file name of a compiled model (a bundle): for live sound, and for whole recordings ("offline").
std::string bundle(Variant variant, ModelPrecision precision = ModelPrecision::fp16);
std::optional<std::string> bundle(const SortformerConfig& config); ///< nothing without a `modelVariant`
std::string offlineBundle(ModelPrecision precision);
SortformerConfig defaultConfiguration(Variant variant);
/// Returns whether the lengths in a configuration fit the variant's model.
bool isCompatible(Variant variant, const SortformerConfig& config);
Files requiredModels();
} // namespace Sortformer

/// The LS-EEND diarizer.
namespace LSEEND {
enum class Variant { ami, callhome, dihard2, dihard3 };
enum class StepSize { step100ms = 1, step200ms, step300ms, step400ms, step500ms };
inline constexpr std::array allVariants{Variant::ami, Variant::callhome, Variant::dihard2, Variant::dihard3};
constexpr Variant defaultVariant = Variant::dihard3;
constexpr StepSize defaultStep = StepSize::step100ms;
Repo repo(Variant variant);
std::string name(Variant variant);      ///< "ls_eend_ami"
std::string description(StepSize step); ///< "100ms"
std::string name(Variant variant, StepSize step);
std::string fileName(Variant variant, StepSize step); ///< "100ms/ls_eend_ami_100ms.mlmodelc"
Files requiredModels();                               ///< files of all variants and steps
} // namespace LSEEND

/// A speech synthesiser.
namespace PocketTTS {
constexpr auto condPrefillFile = "cond_prefill.mlmodelc";
constexpr auto condStepFile = "cond_step.mlmodelc";
constexpr auto flowDecoderFile = "flow_decoder.mlmodelc";
constexpr auto flowDecoderFusedFile = "flow_decoder_fused.mlmodelc";
constexpr auto flowlmStepAneFile = "flowlm_step_ane.mlmodelc";
constexpr auto condPrefillAneFile = "cond_prefill_ane.mlmodelc";
constexpr auto pocketStateFile = "pocket_state.mlmodelc";
constexpr auto mimiDecoderFile = "mimi_decoder.mlmodelc";
constexpr auto mimiEncoderFile = "mimi_encoderv2.mlmodelc";
constexpr auto mimiEncoderV3File = "mimi_encoderv3.mlmodelc";
constexpr auto constantsBinDir = "constants_bin";
constexpr auto speakerProjWeightFile = "speaker_proj_weight.bin";
constexpr auto encoderRecoverPinvFile = "encoder_recover_pinv.bin"; ///< a pseudo-inverse matrix
/// The networks in `pocketStateFile`. Core ML calls them functions.
namespace StateFunction {
constexpr auto writeState = "write_state";
constexpr auto prefill = "prefill";
constexpr auto generate = "generate";
constexpr auto decode = "decode";
constexpr auto generateDecode = "generate_decode";
} // namespace StateFunction
std::string rawValue(PocketTtsModelPlacement placement); ///< "gpu", "ane" or, for `aneState`, "ane-state"
std::optional<PocketTtsModelPlacement> placement(const VariantName& name);
std::string flowlmStepFile(PocketTtsPrecision precision);
Files requiredModels(PocketTtsPrecision precision = PocketTtsPrecision::fp16,
                     PocketTtsModelPlacement placement = PocketTtsModelPlacement::gpu);
} // namespace PocketTTS

/// A speech synthesiser.
namespace StyleTTS2 {
constexpr auto textEncoderFile = "text_encoder_fp16.mlmodelc";
constexpr auto bertFile = "bert_fp16.mlmodelc";
constexpr auto refEncoderFile = "ref_encoder_fp16.mlmodelc";
constexpr auto fusedDiffusionSamplerFile = "fused_diffusion_sampler_fp16.mlmodelc";
constexpr auto durationPredictorFile = "duration_predictor_fp16.mlmodelc";
constexpr auto fusedF0nHarSourceFile = "fused_f0n_har_source.mlmodelc"; ///< for pitch (F0) and harmonics
constexpr auto decoderPreFile = "decoder_pre_fp16.mlmodelc";
constexpr auto decoderUpsampleFile = "decoder_upsample_fp16.mlmodelc";
Files requiredModels();
Files bucketModels(int tokens); ///< for 64, 128 or 256 tokens; otherwise none
Files allModels();
} // namespace StyleTTS2

/// A speech synthesiser.
namespace Supertonic3 {
constexpr auto textEncoderFile = "TextEncoder_v2.mlmodelc";
constexpr auto durationPredictorFile = "DurationPredictor_v2.mlmodelc";
constexpr auto vocoderFile = "Vocoder.mlmodelc";
constexpr auto configFile = "tts.json";
constexpr auto unicodeIndexerFile = "unicode_indexer.json";
inline constexpr std::array aneBuckets{128, 256, 512}; ///< input lengths of the neural engine's estimators
std::string vectorEstimatorFile(const VariantName& precisionSuffix = {}, std::optional<int> bucket = {});
Files requiredModels();
/// `vectorEstimator` selects the estimator's files. For example, "dyn-q8" is a single model for inputs of any
/// length, and "ane-q8" one model for each of `aneBuckets`. What follows the "-" is the precision.
Files requiredFiles(const VariantName& vectorEstimator = {});
} // namespace Supertonic3

/// A speech synthesiser.
namespace LuxTts {
constexpr auto tokensFile = "tokens.txt";
constexpr auto configFile = "config.json";
/// The vocoder in two sizes, for shorter and for longer speech.
constexpr auto vocoder282File = "vocoder/Vocoder282.mlmodelc";
constexpr auto vocoder555File = "vocoder/Vocoder555.mlmodelc";
std::string textEncoderFile(const std::string& variant);
std::string fmDecoderFile(const std::string& variant); ///< "fm" stands for flow matching
/// Returns the environment variable VANTORAUDIO_LUXTTS_VARIANT if it is "gpu" or "ane", otherwise "gpu".
std::string defaultVariant();
Files requiredFiles(const VariantName& variant = {});
} // namespace LuxTts

/// Kokoro's pronunciation model.
namespace G2P {
constexpr auto encoderFile = "G2PEncoder.mlmodelc";
constexpr auto decoderFile = "G2PDecoder.mlmodelc";
constexpr auto vocabularyFile = "g2p_vocab.json";
Files requiredModels();
} // namespace G2P

/// A pronunciation model for several languages.
namespace MultilingualG2P {
constexpr auto encoderFile = "MultilingualG2PEncoder.mlmodelc";
constexpr auto decoderFile = "MultilingualG2PDecoder.mlmodelc";
Files requiredModels();
} // namespace MultilingualG2P

/// A speech synthesiser. It consists of seven models, of which `tail` is the last.
namespace KokoroAne {
constexpr auto albert = "KokoroAlbert.mlmodelc";
constexpr auto postAlbert = "KokoroPostAlbert.mlmodelc";
constexpr auto alignment = "KokoroAlignment.mlmodelc";
constexpr auto prosody = "KokoroProsody_v2.mlmodelc";
constexpr auto noise = "KokoroNoise_v2.mlmodelc";
constexpr auto vocoder = "KokoroVocoder.mlmodelc";
constexpr auto tail = "KokoroTail_v2.mlmodelc";
constexpr auto vocab = "vocab.json";
constexpr auto defaultVoiceFile = "af_heart.bin";
constexpr auto defaultVoiceFileZh = "voices/zf_001.bin";
constexpr auto defaultVoiceFileJa = "voices/jf_alpha.bin";
constexpr auto g2pwModelZh = "g2pw/g2pw.mlmodelc";
Files requiredCoreMLModels(); ///< only the models
Files requiredModels();       ///< also the vocabulary and a voice
Files requiredModelsZh();
Files requiredModelsJa();
} // namespace KokoroAne

/// A recogniser for whole recordings. In all decoders, the cache of earlier tokens is an input.
namespace CohereTranscribe {
constexpr auto encoderFile = "cohere_encoder.mlmodelc";
constexpr auto decoderCacheExternalFile = "cohere_decoder_cache_external.mlmodelc";
constexpr auto decoderCacheExternalV2File = "cohere_decoder_cache_external_v2.mlmodelc";
constexpr auto decoderCacheExternalV3File = "cohere_decoder_cache_external_v3.mlmodelc";
constexpr auto vocab = "vocab.json";
Files requiredModels(const VariantName& generation = {}); ///< "v1" or "v2"; by default the third
} // namespace CohereTranscribe

/// A recogniser for whole recordings.
namespace Canary {
constexpr auto preprocessorFile = "Preprocessor.mlmodelc";
constexpr auto projectionFile = "Projection.mlmodelc";
constexpr auto vocabularyFile = "vocab.json";
std::string rawValue(CanaryPrecision precision); ///< "int4", "fp16" or "int8", the variant's name
std::optional<CanaryPrecision> precision(const VariantName& name);
std::string encoderFile(CanaryPrecision precision);
std::string decoderFile(CanaryPrecision precision);
Files requiredModels(CanaryPrecision precision);
} // namespace Canary

/// A speech synthesiser.
namespace NeuTts {
constexpr auto prefillFile = "LM-Prefill-T768-M2048-fp16.mlmodelc";
constexpr auto decodeFile = "LM-Decode-M2048-fp16-stateful.mlmodelc";
constexpr auto codecFile = "NeuCodec-Decoder-fp16.mlmodelc";
constexpr auto tokenizerFile = "tokenizer.json";
Files requiredModels();
} // namespace NeuTts

/// A speech synthesiser.
namespace Chatterbox {
constexpr auto prefillFile = "T3-Prefill-T256-M1024-fp16.mlmodelc";
constexpr auto decodeFile = "T3-Decode-M1024-fp16-stateful.mlmodelc";
constexpr auto flowFile = "Flow-N500-fp16.mlmodelc";
constexpr auto vocoderFile = "HiFT-T1000-fp16.mlmodelc";
constexpr auto tablesFile = "tables/tables.safetensors";
constexpr auto defaultVoiceFile = "tables/voice-default.safetensors";
constexpr auto tokenizerFile = "tokenizer/grapheme_mtl_merged_expanded_v1.json";
inline constexpr std::array auxFiles{tablesFile, defaultVoiceFile, tokenizerFile};
Files requiredModels();
} // namespace Chatterbox

/// A speech synthesiser.
namespace ChatterboxNano {
constexpr auto prefillFile = "T3Nano-Prefill-T512-M1536-fp16.mlmodelc";
constexpr auto decodeFile = "T3Nano-Decode-M1536-fp16-stateful.mlmodelc";
constexpr auto flowFile = "FlowMean-N500-fp16.mlmodelc";
constexpr auto vocoderFile = "HiFT-T1000-fp16.mlmodelc";
constexpr auto flowFileExtended = "FlowMean-N1000-fp16.mlmodelc";
constexpr auto vocoderFileExtended = "HiFT-T2000-fp16.mlmodelc";
constexpr auto tablesFile = "tables/tables.safetensors";
constexpr auto defaultVoiceFile = "tables/voice-default.safetensors";
constexpr auto vocabFile = "tokenizer/vocab.json";
constexpr auto mergesFile = "tokenizer/merges.txt";
constexpr auto addedTokensFile = "tokenizer/added_tokens.json";
inline constexpr std::array auxFiles{tablesFile, defaultVoiceFile, vocabFile, mergesFile, addedTokensFile};
/// The sizes for which the flow and vocoder models are compiled.
constexpr int flowTokenBucket(ChatterboxNanoOutputCapacity capacity) {
    return capacity == ChatterboxNanoOutputCapacity::extended ? 1000 : 500;
}
constexpr int melFrameBucket(ChatterboxNanoOutputCapacity capacity) { return 2 * flowTokenBucket(capacity); }
Files requiredModels(ChatterboxNanoOutputCapacity capacity = ChatterboxNanoOutputCapacity::standard);
} // namespace ChatterboxNano

} // namespace ModelNames

/// Settings of the streaming Sortformer diarizer. Lengths are in encoder frames of 80 ms.
///
/// With each chunk, the model also gets older frames, so that it recognises the speakers: the latest ones in
/// a queue ("fifo"), and a selection of even older ones, the speaker cache ("spkcache").
struct SortformerConfig {
    std::optional<ModelNames::Sortformer::Variant> modelVariant;
    ModelNames::Sortformer::ModelPrecision precision = ModelNames::Sortformer::ModelPrecision::fp16;
    std::int64_t numSpeakers = 4;
    std::int64_t preEncoderDims = 512;        ///< values per encoder frame
    std::int64_t subsamplingFactor = 8;       ///< mel frames per encoder frame
    std::int64_t chunkLen = 6;                ///< frames per chunk
    std::int64_t chunkLeftContext = 1;        ///< frames before the chunk that the model also gets
    std::int64_t chunkRightContext = 7;       ///< frames after the chunk that the model also gets
    std::int64_t fifoLen = 40;                ///< frames in the queue
    std::int64_t spkcacheLen = 188;           ///< frames in the speaker cache
    std::int64_t spkcacheUpdatePeriod = 31;   ///< a full queue passes on at least this many frames at once
    std::int64_t spkcacheSilFramesPerSpk = 3; ///< silent frames per speaker in the speaker cache
    bool debugMode = false;
    std::int64_t sampleRate = 16000;
    std::int64_t melWindow = 400;   ///< samples per mel frame
    std::int64_t melStride = 160;   ///< samples from one mel frame to the next
    std::int64_t melFeatures = 128; ///< values per mel frame
    float silenceThreshold = 0.2f;  ///< a frame is silent if all speakers' probabilities add up to less
    /// The speaker cache gets the frames with the best scores. They are calculated from the probabilities
    /// that each speaker talks. Probabilities below `predScoreThreshold` are first raised to that value.
    float predScoreThreshold = 0.25f;
    float scoresBoostLatest = 0.05f; ///< added to the scores of new frames
    /// Each speaker's best frames get a bonus, so that nobody is left out. These are the numbers of frames
    /// with a large and with a small bonus, relative to the speaker's places in the cache.
    float strongBoostRate = 0.75f;
    float weakBoostRate = 1.5f;
    /// Each speaker has the same number of places in the cache. If frames in which only this speaker talks
    /// fill at least this share of the places, frames with several speakers aren't used.
    float minPosScoresRate = 0.5f;
    std::int64_t maxIndex = 99999; ///< not used
    bool operator==(const SortformerConfig&) const = default;

    /// Returns a copy with the nearest lengths that the diarizer supports.
    SortformerConfig corrected() const;
    float frameDurationSeconds() const; ///< duration of an encoder frame
    std::int64_t chunkMelFrames() const {
        return (chunkLen + chunkLeftContext + chunkRightContext) * subsamplingFactor;
    }
    /// Returns the number of mel frames in a chunk without its context.
    std::int64_t coreFrames() const { return chunkLen * subsamplingFactor; }
    /// Returns whether both configurations can use the same model.
    bool isCompatible(const SortformerConfig& other) const;
};

} // namespace vantor
