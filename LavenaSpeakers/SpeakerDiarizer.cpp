#include "LavenaSpeakers/SpeakerDiarizer.h"

#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Host.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include <utility>

namespace lavena {
namespace {

vantor::OfflineDiarizerConfig configuration(std::optional<int> speakers, std::optional<double> threshold) {
    vantor::OfflineDiarizerConfig config;
    config.clustering.numSpeakers = speakers;
    if (threshold) config.clustering.threshold = *threshold;
    return config;
}

/// Runs `diarize` and returns the speakers' turns, or none if there is no speech.
template<class Diarize>
std::vector<SpeakerTurn> turns(const Diarize& diarize) {
    std::vector<LabelledSegment> segments;
    try {
        for (const auto& segment : diarize().segments)
            segments.push_back({segment.startTimeSeconds, segment.endTimeSeconds, segment.speakerId});
    } catch (const vantor::OfflineDiarizationError& error) {
        // Silence isn't a failure: the sound lacks the user's voice, and perhaps nobody else has spoken.
        if (error.kind != vantor::OfflineDiarizationError::Case::noSpeechDetected) throw;
    }
    constexpr double mergeGap = 0.05; // seconds
    return SpeakerTurns::numbered(segments, mergeGap);
}

} // namespace

platform::Path SpeakerDiarizer::defaultModelsFolder() {
    return platform::folders::applicationSupport() / "Lavena" / "models" / "diarization";
}

// The speaker models need macOS 15. Linux always counts as that; see systemVersion().
bool SpeakerDiarizer::isSupported() { return platform::host::systemVersion().major > 14; }

SpeakerDiarizer::SpeakerDiarizer(std::optional<int> speakers, std::optional<double> threshold,
                                 platform::Path folder)
    : folder_(std::move(folder)),
      manager_(std::make_unique<vantor::OfflineDiarizerManager>(configuration(speakers, threshold))) {}

SpeakerDiarizer::~SpeakerDiarizer() = default;

void SpeakerDiarizer::prepare() {
    platform::files::createFolder(folder_);
    manager_->prepareModels(folder_);
}

std::vector<SpeakerTurn> SpeakerDiarizer::diarize(std::vector<float> samples) {
    return turns([&] { return manager_->process(std::move(samples)); });
}

std::vector<SpeakerTurn> SpeakerDiarizer::diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio,
                                                  std::shared_ptr<const vantor::PreparedDiarization>* cache) {
    return turns([&] {
        constexpr double audioLoadingSeconds = 0; // the sound is already in memory
        const vantor::PreparedDiarization* const earlier = cache ? cache->get() : nullptr;
        const auto prepared = std::make_shared<const vantor::PreparedDiarization>(
            manager_->prepare(std::move(audio), audioLoadingSeconds, nullptr, earlier));
        if (cache) *cache = prepared;
        return manager_->cluster(*prepared);
    });
}

} // namespace lavena
