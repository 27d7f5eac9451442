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

/// Tells the speakers of a recording apart: 16 kHz mono in, turns of numbered speakers out, none for a
/// recording without speech. Call prepare() first. One operation at a time. Failures are those of the
/// toolkit; a cancelled task ends them early.
class SpeakerDiarizer {
public:
    /// ~/.local/share/Lavena/models/diarization, by the user's own folders.
    static platform::Path defaultModelsFolder();
    static bool isSupported();

    /// Without `speakers` their number is found; without `threshold` clusters merge at the usual distance.
    explicit SpeakerDiarizer(std::optional<int> speakers = {}, std::optional<double> threshold = {},
                             platform::Path folder = defaultModelsFolder());
    ~SpeakerDiarizer();
    SpeakerDiarizer(const SpeakerDiarizer&) = delete;

    /// Loads the models, fetching what is missing into the folder, which is made. Once they are loaded it
    /// does nothing.
    void prepare();

    std::vector<SpeakerTurn> diarize(std::vector<float> samples);
    /// `heard` is what the last pass over the same meeting left, and is left for the next one: so a pass only
    /// listens to what is new. It holds the meeting's sound.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio,
                                     std::shared_ptr<const vantor::PreparedDiarization>* heard = nullptr);

private:
    const platform::Path folder_;
    const std::unique_ptr<vantor::OfflineDiarizerManager> manager_;
};

} // namespace lavena
