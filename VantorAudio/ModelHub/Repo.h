#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace vantor {

/// The toolkit's model repositories. ModelNames says what their models do. Several entries can stand for
/// different folders of a single repository on the hub.
enum class Repo {
    quorvi,
    vad,
    localVqe,
    parakeetV3,
    parakeetV2,
    parakeetCtc110m,
    parakeetCtc06b,
    senseVoiceSmall,
    nemotron35TranscribeLite,
    lfm3Audio,
    lfm3AudioCoreAI,
    campPlus,
    fsmnVad,
    paraformerLargeZh,
    parakeetJa,
    parakeetEou160,
    parakeetEou320,
    parakeetEou1280,
    nemotronStreaming2240,
    nemotronStreaming1120,
    nemotronStreaming560,
    parakeetUnified,
    nemotronUnified,
    nemotronMultilingual,
    diarizer,
    kokoro,
    kokoroAne,
    kokoroAneZh,
    kokoroAneJa,
    sortformer,
    nemotron3Diarization,
    lseendAmi,
    lseendCallHome,
    lseendDihard2,
    lseendDihard3,
    pocketTts,
    multilingualG2p,
    parakeetTdtCtc110m,
    cohereTranscribeCoreml,
    canary1bV2,
    styletts2,
    supertonic3,
    neuTts,
    luxtts,
    chatterbox,
    chatterboxNano,
};
constexpr int repoCount = int(Repo::chatterboxNano) + 1;

struct RepoInfo {
    std::string rawValue;               ///< full name: "owner/" and `name`
    std::string name;                   ///< "repository" or, for a part of its files, "repository/part"
    std::string remotePath;             ///< the hub's id: "owner/repository"
    std::optional<std::string> subPath; ///< folder with the files in the hub's repository; unset for the root
    std::string revision;
    std::string folderName; ///< local folder in a models root; may contain a "/"
    /// Returns the files of a variant, or the default ones: models and, for some repositories, the files that
    /// accompany them.
    std::set<std::string> (*requiredModels)(const std::optional<std::string>& variant);
    bool needsCoremldataBin; ///< whether a compiled model is incomplete without its "coremldata.bin"
};
const RepoInfo& repoInfo(Repo repo);
/// Returns the repository with this `RepoInfo::rawValue`.
std::optional<Repo> repoNamed(std::string_view fullName);

} // namespace vantor
