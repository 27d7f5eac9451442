#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"
#include "Platform/Tasks/Task.h"

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace vantor {
struct PreparedDiarization;
}

namespace lavena {

class SpeakerAudioSnapshot;
class SpeakerDiarizer;

/// The application's one place for telling speakers apart: whatever meeting asks, one pass runs after the
/// other, in the order of the calls. Any thread.
class DiarizationEngine {
public:
    /// What the passes over one meeting leave for each other; see SpeakerDiarizer.
    using Heard = std::shared_ptr<const vantor::PreparedDiarization>;
    using Pass = std::function<std::vector<SpeakerTurn>(std::shared_ptr<const SpeakerAudioSnapshot>, Heard&)>;

    /// With a SpeakerDiarizer of its own, which the first pass loads and the others keep.
    DiarizationEngine();
    explicit DiarizationEngine(std::shared_ptr<SpeakerDiarizer> diarizer);
    explicit DiarizationEngine(Pass pass);

    /// Waits for its turn and the pass, and throws what that throws. Cancelling the caller doesn't end a
    /// pass; cancelling the task in which the engine was made does.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio, Heard& heard);

private:
    const Pass pass_;
    const platform::Cancellation cancellation_;
    std::mutex mutex_;
    platform::Task<std::vector<SpeakerTurn>> last_;
};

} // namespace lavena
