#include "VantorAudio/ModelHub/Repo.h"

#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <array>

namespace vantor {
namespace {

struct Row {
    Repo repo;
    std::string_view name;
    std::string_view subPath = {};
    std::string_view folderName = {}; ///< empty: the name without "-coreml"
};

constexpr std::array rows{
    Row{Repo::quorvi, "quorvi-coreml"},
    Row{Repo::vad, "silero-vad-coreml"},
    Row{Repo::localVqe, "localvqe-coreml"},
    Row{Repo::parakeetV3, "parakeet-tdt-0.6b-v3-coreml"},
    Row{Repo::parakeetV2, "parakeet-tdt-0.6b-v2-coreml"},
    Row{Repo::parakeetCtc110m, "parakeet-ctc-110m-coreml", "", "parakeet-ctc-110m-coreml"},
    Row{Repo::parakeetCtc06b, "parakeet-ctc-0.6b-coreml", "", "parakeet-ctc-0.6b-coreml"},
    Row{Repo::senseVoiceSmall, "sensevoice-small-coreml"},
    Row{Repo::nemotron35TranscribeLite, "nemotron-3.5-transcribe-lite-coreml"},
    Row{Repo::lfm3Audio, "lfm3-audio-2b-coreml"},
    Row{Repo::lfm3AudioCoreAI, "lfm3-audio-2b-coreai"},
    Row{Repo::campPlus, "campplus-coreml"},
    Row{Repo::fsmnVad, "fsmn-vad-coreml"},
    Row{Repo::paraformerLargeZh, "paraformer-large-zh-coreml"},
    Row{Repo::parakeetJa, "parakeet-0.6b-ja-coreml", "", "parakeet-ja"},
    Row{Repo::parakeetEou160, "parakeet-eou-streaming-coreml/160ms", "160ms", "parakeet-eou-streaming/160ms"},
    Row{Repo::parakeetEou320, "parakeet-eou-streaming-coreml/320ms", "320ms", "parakeet-eou-streaming/320ms"},
    Row{Repo::parakeetEou1280, "parakeet-eou-streaming-coreml/1280ms", "1280ms",
        "parakeet-eou-streaming/1280ms"},
    Row{Repo::nemotronStreaming2240, "nemotron-streaming-coreml/2240ms", "nemotron_coreml_2240ms",
        "nemotron-streaming/2240ms"},
    Row{Repo::nemotronStreaming1120, "nemotron-streaming-coreml/1120ms", "nemotron_coreml_1120ms",
        "nemotron-streaming/1120ms"},
    Row{Repo::nemotronStreaming560, "nemotron-streaming-coreml/560ms", "nemotron_coreml_560ms",
        "nemotron-streaming/560ms"},
    Row{Repo::parakeetUnified, "parakeet-unified-coreml"},
    Row{Repo::nemotronUnified, "nemotron-labs-unified-asr/coreml", "coreml",
        "nemotron-labs-unified-asr/coreml"},
    Row{Repo::nemotronMultilingual, "nemotron-multilingual-coreml", "", "nemotron-multilingual"},
    Row{Repo::diarizer, "speaker-diarization-coreml"},
    Row{Repo::kokoro, "kokoro-82m-coreml", "", "kokoro"},
    Row{Repo::kokoroAne, "kokoro-82m-coreml/ANE", "ANE", "kokoro-82m-coreml/ANE"},
    Row{Repo::kokoroAneZh, "kokoro-82m-coreml/ANE-zh", "ANE-zh", "kokoro-82m-coreml/ANE-zh"},
    Row{Repo::kokoroAneJa, "kokoro-82m-coreml/ANE-ja", "ANE-ja", "kokoro-82m-coreml/ANE-ja"},
    Row{Repo::sortformer, "sortformer-coreml", "", "sortformer"},
    Row{Repo::nemotron3Diarization, "nemotron-3-diarization-coreml"},
    Row{Repo::lseendAmi, "ls-eend-coreml/optimized/ami", "optimized/ami", "ls-eend/ami"},
    Row{Repo::lseendCallHome, "ls-eend-coreml/optimized/ch", "optimized/ch", "ls-eend/ch"},
    Row{Repo::lseendDihard2, "ls-eend-coreml/optimized/dih2", "optimized/dih2", "ls-eend/dih2"},
    Row{Repo::lseendDihard3, "ls-eend-coreml/optimized/dih3", "optimized/dih3", "ls-eend/dih3"},
    Row{Repo::pocketTts, "pocket-tts-coreml"},
    Row{Repo::multilingualG2p, "multilingual-g2p-coreml"},
    Row{Repo::parakeetTdtCtc110m, "parakeet-tdt-ctc-110m-coreml", "", "parakeet-tdt-ctc-110m"},
    Row{Repo::cohereTranscribeCoreml, "cohere-transcribe-coreml/q8", "q8", "cohere-transcribe/q8"},
    Row{Repo::canary1bV2, "canary-1b-v2-coreml"},
    Row{Repo::styletts2, "styletts2-coreml/iteration_3/compiled", "iteration_3/compiled", "styletts2"},
    Row{Repo::supertonic3, "supertonic-3-coreml", "", "supertonic-3"},
    Row{Repo::neuTts, "neutts-coreml"},
    Row{Repo::luxtts, "luxtts-coreml"},
    Row{Repo::chatterbox, "chatterbox-coreml"},
    Row{Repo::chatterboxNano, "chatterbox-nano-coreml"},
};
static_assert(rows.size() == repoCount && [] {
    for (std::size_t i = 0; i < rows.size(); ++i)
        if (rows[i].repo != Repo(i)) return false;
    return true;
}());

RepoInfo infoOf(const Row& row) {
    const std::string owner = "VantorInference/";
    RepoInfo info;
    info.name = row.name;
    info.rawValue = owner + info.name;
    info.remotePath = owner + info.name.substr(0, info.name.find('/'));
    if (!row.subPath.empty()) info.subPath = row.subPath;
    info.revision = row.repo == Repo::diarizer ? LAVENA_DIARIZER_REVISION : "main";
    info.folderName = row.folderName.empty() ? platform::text::replacing(row.name, "-coreml", "")
                                             : std::string(row.folderName);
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

std::optional<Repo> repoOfRawValue(std::string_view rawValue) {
    for (std::size_t i = 0; i < table().size(); ++i)
        if (table()[i].rawValue == rawValue) return Repo(i);
    return std::nullopt;
}

} // namespace vantor
