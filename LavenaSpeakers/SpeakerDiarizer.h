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

/// Finds out who speaks when in 16 kHz mono sound, which is called diarization. The speakers get numbers, not
/// names. Call prepare() first, and run one operation at a time. Cancelling the task ends an operation early.
/// Throws platform::FileError and the exceptions of VantorAudio.
class SpeakerDiarizer {
public:
    /// Returns Lavena/models/diarization in ~/.local/share, or in $XDG_DATA_HOME if that is set.
    static platform::Path defaultModelsFolder();
    static bool isSupported(); ///< always true on Linux

    /// `speakers` is the number of people who speak. If empty, it is detected. `threshold` is how much two
    /// stretches of speech may differ and still count as the same voice. If empty, a default applies.
    explicit SpeakerDiarizer(std::optional<int> speakers = {}, std::optional<double> threshold = {},
                             platform::Path folder = defaultModelsFolder());
    ~SpeakerDiarizer();
    SpeakerDiarizer(const SpeakerDiarizer&) = delete;

    /// Loads the models, after downloading those that are missing from the folder. Does nothing if they are
    /// loaded.
    void prepare();

    /// Returns the speakers' turns, or none if there is no speech.
    std::vector<SpeakerTurn> diarize(std::vector<float> samples);
    /// Returns the speakers' turns so far in a meeting that is still being recorded. Call it again when there
    /// is more sound. With a `cache`, which carries results from call to call, only the new sound is
    /// analysed. The cache keeps the meeting's sound in memory.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio,
                                     std::shared_ptr<const vantor::PreparedDiarization>* cache = nullptr);

private:
    const platform::Path folder_;
    const std::unique_ptr<vantor::OfflineDiarizerManager> manager_;
};

} // namespace lavena
