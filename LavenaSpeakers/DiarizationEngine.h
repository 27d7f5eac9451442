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

/// Tells speakers apart for the whole application: runs the passes of all meetings one at a time, in the
/// order of the calls. Thread-safe.
class DiarizationEngine {
public:
    /// What a pass over a meeting leaves for the next one; see SpeakerDiarizer.
    using Cache = std::shared_ptr<const vantor::PreparedDiarization>;
    using Pass = std::function<std::vector<SpeakerTurn>(std::shared_ptr<const SpeakerAudioSnapshot>, Cache&)>;

    /// Uses a SpeakerDiarizer of its own. The first pass loads its models, later ones reuse them.
    DiarizationEngine();
    explicit DiarizationEngine(std::shared_ptr<SpeakerDiarizer> diarizer);
    explicit DiarizationEngine(Pass pass);

    /// Blocks until earlier passes and this one have ended, and rethrows what the pass throws. Cancelling the
    /// caller doesn't end a pass; cancelling the task that created the engine does.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio, Cache& cache);

private:
    const Pass pass_;
    const platform::Cancellation cancellation_;
    std::mutex mutex_;
    platform::Task<std::vector<SpeakerTurn>> last_;
};

} // namespace lavena
