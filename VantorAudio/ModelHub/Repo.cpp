#include "VantorAudio/ModelHub/Repo.h"

#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <algorithm>
#include <array>

namespace vantor {
namespace {

using namespace ModelNames;

/// Returns the same files for every variant.
template<Files (*files)()>
Files sameForAllVariants(const VariantName&) {
    return files();
}
/// For repositories whose variants are file names. Without a variant, returns the default files.
template<Files (*files)()>
Files variantFileOr(const VariantName& variant) {
    return variant ? Files{*variant} : files();
}
Files lseendFiles(const VariantName& variant) {
    return variant ? Files{*variant + ".mlmodelc"} : LSEEND::requiredModels();
}

/// A repository's entry in the table below. Its fields are explained in RepoInfo.
struct Row {
    Repo repo;
    std::string_view name; ///< what follows a "/" only tells entries of the same repository apart
    decltype(RepoInfo::requiredModels) files;
    std::string_view subPath = {};
    std::string_view folderName = {}; ///< if empty, this is the name without "-coreml"
    bool needsCoremldataBin = true;
};

constexpr std::array rows{
    Row{.repo = Repo::quorvi, .name = "quorvi-coreml", .files = sameForAllVariants<Quorvi::requiredModels>},
    Row{.repo = Repo::vad, .name = "silero-vad-coreml", .files = sameForAllVariants<VAD::requiredModels>},
    Row{.repo = Repo::localVqe, .name = "localvqe-coreml", .files = LocalVQE::requiredModels},
    Row{.repo = Repo::parakeetV3,
        .name = "parakeet-tdt-0.6b-v3-coreml",
        .files =
            [](const VariantName& variant) {
                return ASR::requiredModelsV3(
                    ASR::encoderPrecision(variant).value_or(ParakeetEncoderPrecision::int8));
            }},
    Row{.repo = Repo::parakeetV2,
        .name = "parakeet-tdt-0.6b-v2-coreml",
        .files = sameForAllVariants<ASR::requiredModels>},
    Row{.repo = Repo::parakeetCtc110m,
        .name = "parakeet-ctc-110m-coreml",
        .files = sameForAllVariants<CTC::requiredModels>,
        .folderName = "parakeet-ctc-110m-coreml"},
    Row{.repo = Repo::parakeetCtc06b,
        .name = "parakeet-ctc-0.6b-coreml",
        .files = sameForAllVariants<CTC::requiredModels>,
        .folderName = "parakeet-ctc-0.6b-coreml"},
    Row{.repo = Repo::senseVoiceSmall,
        .name = "sensevoice-small-coreml",
        .files = SenseVoice::requiredModels,
        .needsCoremldataBin = false},
    Row{.repo = Repo::nemotron35TranscribeLite,
        .name = "nemotron-3.5-transcribe-lite-coreml",
        .files = sameForAllVariants<NemotronTranscribeLite::requiredModels>},
    Row{.repo = Repo::lfm3Audio, .name = "lfm3-audio-2b-coreml", .files = LFM3Audio::requiredModels},
    Row{.repo = Repo::lfm3AudioCoreAI,
        .name = "lfm3-audio-2b-coreai",
        .files = LFM3Audio::coreAIRequiredModels},
    Row{.repo = Repo::campPlus,
        .name = "campplus-coreml",
        .files = sameForAllVariants<CampPlus::requiredModels>,
        .needsCoremldataBin = false},
    Row{.repo = Repo::fsmnVad,
        .name = "fsmn-vad-coreml",
        .files = sameForAllVariants<FsmnVad::requiredModels>,
        .needsCoremldataBin = false},
    Row{.repo = Repo::paraformerLargeZh,
        .name = "paraformer-large-zh-coreml",
        .files = sameForAllVariants<ParaformerZh::requiredModels>,
        .needsCoremldataBin = false},
    Row{.repo = Repo::parakeetJa,
        .name = "parakeet-0.6b-ja-coreml",
        .files = sameForAllVariants<TDTJa::requiredModels>,
        .folderName = "parakeet-ja"},
    Row{.repo = Repo::parakeetEou160,
        .name = "parakeet-eou-streaming-coreml/160ms",
        .files = sameForAllVariants<ParakeetEOU::requiredModels>,
        .subPath = "160ms",
        .folderName = "parakeet-eou-streaming/160ms"},
    Row{.repo = Repo::parakeetEou320,
        .name = "parakeet-eou-streaming-coreml/320ms",
        .files = sameForAllVariants<ParakeetEOU::requiredModels>,
        .subPath = "320ms",
        .folderName = "parakeet-eou-streaming/320ms"},
    Row{.repo = Repo::parakeetEou1280,
        .name = "parakeet-eou-streaming-coreml/1280ms",
        .files = sameForAllVariants<ParakeetEOU::requiredModels>,
        .subPath = "1280ms",
        .folderName = "parakeet-eou-streaming/1280ms"},
    Row{.repo = Repo::nemotronStreaming2240,
        .name = "nemotron-streaming-coreml/2240ms",
        .files = sameForAllVariants<NemotronStreaming::requiredModels>,
        .subPath = "nemotron_coreml_2240ms",
        .folderName = "nemotron-streaming/2240ms"},
    Row{.repo = Repo::nemotronStreaming1120,
        .name = "nemotron-streaming-coreml/1120ms",
        .files = sameForAllVariants<NemotronStreaming::requiredModels>,
        .subPath = "nemotron_coreml_1120ms",
        .folderName = "nemotron-streaming/1120ms"},
    Row{.repo = Repo::nemotronStreaming560,
        .name = "nemotron-streaming-coreml/560ms",
        .files = sameForAllVariants<NemotronStreaming::requiredModels>,
        .subPath = "nemotron_coreml_560ms",
        .folderName = "nemotron-streaming/560ms"},
    Row{.repo = Repo::parakeetUnified,
        .name = "parakeet-unified-coreml",
        .files = ParakeetUnified::requiredModels},
    Row{.repo = Repo::nemotronUnified,
        .name = "nemotron-labs-unified-asr/coreml",
        .files = NemotronUnified::requiredModels,
        .subPath = "coreml",
        .folderName = "nemotron-labs-unified-asr/coreml"},
    Row{.repo = Repo::nemotronMultilingual,
        .name = "nemotron-multilingual-coreml",
        .files = sameForAllVariants<NemotronMultilingualStreaming::requiredModels>,
        .folderName = "nemotron-multilingual"},
    Row{.repo = Repo::diarizer,
        .name = "speaker-diarization-coreml",
        .files =
            [](const VariantName& variant) {
                return variant == "offline" ? OfflineDiarizer::requiredModels() : Diarizer::requiredModels();
            }},
    Row{.repo = Repo::kokoro,
        .name = "kokoro-82m-coreml",
        .files = sameForAllVariants<G2P::requiredModels>, // the synthesisers are separate entries, see below
        .folderName = "kokoro"},
    Row{.repo = Repo::kokoroAne,
        .name = "kokoro-82m-coreml/ANE",
        .files = sameForAllVariants<KokoroAne::requiredModels>,
        .subPath = "ANE",
        .folderName = "kokoro-82m-coreml/ANE"},
    Row{.repo = Repo::kokoroAneZh,
        .name = "kokoro-82m-coreml/ANE-zh",
        .files = sameForAllVariants<KokoroAne::requiredModelsZh>,
        .subPath = "ANE-zh",
        .folderName = "kokoro-82m-coreml/ANE-zh"},
    Row{.repo = Repo::kokoroAneJa,
        .name = "kokoro-82m-coreml/ANE-ja",
        .files = sameForAllVariants<KokoroAne::requiredModelsJa>,
        .subPath = "ANE-ja",
        .folderName = "kokoro-82m-coreml/ANE-ja"},
    Row{.repo = Repo::sortformer,
        .name = "sortformer-coreml",
        .files = variantFileOr<Sortformer::requiredModels>,
        .folderName = "sortformer"},
    Row{.repo = Repo::nemotron3Diarization,
        .name = "nemotron-3-diarization-coreml",
        .files = variantFileOr<Nemotron3::requiredAssets>},
    Row{.repo = Repo::lseendAmi,
        .name = "ls-eend-coreml/optimized/ami",
        .files = lseendFiles,
        .subPath = "optimized/ami",
        .folderName = "ls-eend/ami"},
    Row{.repo = Repo::lseendCallHome,
        .name = "ls-eend-coreml/optimized/ch",
        .files = lseendFiles,
        .subPath = "optimized/ch",
        .folderName = "ls-eend/ch"},
    Row{.repo = Repo::lseendDihard2,
        .name = "ls-eend-coreml/optimized/dih2",
        .files = lseendFiles,
        .subPath = "optimized/dih2",
        .folderName = "ls-eend/dih2"},
    Row{.repo = Repo::lseendDihard3,
        .name = "ls-eend-coreml/optimized/dih3",
        .files = lseendFiles,
        .subPath = "optimized/dih3",
        .folderName = "ls-eend/dih3"},
    Row{.repo = Repo::pocketTts,
        .name = "pocket-tts-coreml",
        .files = [](const VariantName&) { return PocketTTS::requiredModels(); }},
    Row{.repo = Repo::multilingualG2p,
        .name = "multilingual-g2p-coreml",
        .files = sameForAllVariants<MultilingualG2P::requiredModels>},
    Row{.repo = Repo::parakeetTdtCtc110m,
        .name = "parakeet-tdt-ctc-110m-coreml",
        .files = sameForAllVariants<ASR::requiredModelsFused>,
        .folderName = "parakeet-tdt-ctc-110m"},
    Row{.repo = Repo::cohereTranscribeCoreml,
        .name = "cohere-transcribe-coreml/q8",
        .files = CohereTranscribe::requiredModels,
        .subPath = "q8",
        .folderName = "cohere-transcribe/q8"},
    Row{.repo = Repo::canary1bV2,
        .name = "canary-1b-v2-coreml",
        .files =
            [](const VariantName& variant) {
                return Canary::requiredModels(Canary::precision(variant).value_or(CanaryPrecision::int4));
            },
        .needsCoremldataBin = false},
    Row{.repo = Repo::styletts2,
        .name = "styletts2-coreml/iteration_3/compiled",
        .files =
            [](const VariantName& variant) {
                if (variant == "all") return StyleTTS2::allModels();
                if (variant == "t64") return StyleTTS2::bucketModels(/*tokens=*/64);
                if (variant == "t128") return StyleTTS2::bucketModels(/*tokens=*/128);
                if (variant == "t256") return StyleTTS2::bucketModels(/*tokens=*/256);
                return StyleTTS2::requiredModels();
            },
        .subPath = "iteration_3/compiled",
        .folderName = "styletts2"},
    Row{.repo = Repo::supertonic3,
        .name = "supertonic-3-coreml",
        .files = Supertonic3::requiredFiles,
        .folderName = "supertonic-3"},
    Row{.repo = Repo::neuTts, .name = "neutts-coreml", .files = sameForAllVariants<NeuTts::requiredModels>},
    Row{.repo = Repo::luxtts, .name = "luxtts-coreml", .files = LuxTts::requiredFiles},
    Row{.repo = Repo::chatterbox,
        .name = "chatterbox-coreml",
        .files = sameForAllVariants<Chatterbox::requiredModels>},
    Row{.repo = Repo::chatterboxNano,
        .name = "chatterbox-nano-coreml",
        .files =
            [](const VariantName& variant) {
                return ChatterboxNano::requiredModels(variant == "extended"
                                                          ? ChatterboxNanoOutputCapacity::extended
                                                          : ChatterboxNanoOutputCapacity::standard);
            }},
};
// Every repository needs a row, in the order of Repo. `repoCount` is calculated from the last enumerator.
static_assert(rows.size() == repoCount && [] {
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].repo != Repo(i)) return false;
    return true;
}());

RepoInfo infoOf(const Row& row) {
    const std::string owner = "VantorInference/";
    RepoInfo info;
    info.name = row.name;
    info.rawValue = owner + info.name; // such as "VantorInference/kokoro-82m-coreml/ANE"
    info.remotePath = owner + info.name.substr(0, info.name.find('/')); // without "/ANE"
    if (!row.subPath.empty()) info.subPath = row.subPath;
    info.revision = row.repo == Repo::diarizer ? LAVENA_DIARIZER_REVISION : "main";
    info.folderName = row.folderName.empty() ? platform::text::replacing(row.name, "-coreml", "")
                                             : std::string(row.folderName);
    info.requiredModels = row.files;
    info.needsCoremldataBin = row.needsCoremldataBin;
    return info;
}

const std::array<RepoInfo, repoCount>& table() {
    static const auto infos = [] {
        std::array<RepoInfo, repoCount> all;
        std::transform(rows.begin(), rows.end(), all.begin(), infoOf);
        return all;
    }();
    return infos;
}

} // namespace

const RepoInfo& repoInfo(Repo repo) { return table().at(std::size_t(repo)); }

std::optional<Repo> repoNamed(std::string_view fullName) {
    for (std::size_t i = 0; i < table().size(); ++i)
        if (table()[i].rawValue == fullName) return Repo(i);
    return std::nullopt;
}

} // namespace vantor
