#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"
#include "Platform/System/Path.h"

#include <memory>
#include <optional>
#include <vector>

namespace vantor {
class OfflineDiarizerManager;
struct PreparedDiarization;
} // namespace vantor

namespace lavena {

class SpeakerAudioSnapshot;

/// Tells the speakers of a 16 kHz mono recording apart: returns the turns of numbered speakers, none if there
/// is no speech. Call prepare() first. One operation at a time. Throws what the toolkit throws; cancelling
/// the task ends an operation early.
class SpeakerDiarizer {
public:
    /// Lavena/models/diarization in ~/.local/share, or in $XDG_DATA_HOME if that is set.
    static platform::Path defaultModelsFolder();
    static bool isSupported();

    /// Without `speakers`, detects their number; without `threshold`, clusters merge at the usual distance.
    explicit SpeakerDiarizer(std::optional<int> speakers = {}, std::optional<double> threshold = {},
                             platform::Path folder = defaultModelsFolder());
    ~SpeakerDiarizer();
    SpeakerDiarizer(const SpeakerDiarizer&) = delete;

    /// Loads the models. Creates the folder if needed and downloads missing models into it. A no-op once they
    /// are loaded.
    void prepare();

    std::vector<SpeakerTurn> diarize(std::vector<float> samples);
    /// `cache` carries results from one pass over a meeting to the next, so that each analyses only the new
    /// sound. It keeps the meeting's sound in memory.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio,
                                     std::shared_ptr<const vantor::PreparedDiarization>* cache = nullptr);

private:
    const platform::Path folder_;
    const std::unique_ptr<vantor::OfflineDiarizerManager> manager_;
};

} // namespace lavena
