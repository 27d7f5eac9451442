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

/// Finds out who speaks when in a meeting, which is called diarization. The whole application shares one
/// engine. Each pass analyses everything that one meeting has recorded so far. Passes run one at a time, in
/// the order in which they were requested. Thread-safe.
class DiarizationEngine {
public:
    /// Results of a pass that the next pass over the same meeting reuses. Null before the first pass.
    using Cache = std::shared_ptr<const vantor::PreparedDiarization>;
    /// Does one pass and updates the cache. Tests supply their own.
    using Pass = std::function<std::vector<SpeakerTurn>(std::shared_ptr<const SpeakerAudioSnapshot>, Cache&)>;

    /// Creates its own SpeakerDiarizer. The first pass loads its models, and downloads them if necessary.
    DiarizationEngine();
    explicit DiarizationEngine(std::shared_ptr<SpeakerDiarizer> diarizer);
    explicit DiarizationEngine(Pass pass);

    /// Runs a pass and returns the speakers' turns, or throws what the pass throws. Waits for earlier passes
    /// to end. If the task that calls this is cancelled, the pass continues, and this function still waits
    /// for it. Only cancelling the task that created the engine ends a pass early.
    std::vector<SpeakerTurn> diarize(std::shared_ptr<const SpeakerAudioSnapshot> audio, Cache& cache);

private:
    const Pass pass_;
    const platform::Cancellation cancellation_;
    std::mutex mutex_;
    platform::Task<std::vector<SpeakerTurn>> lastPass_;
};

} // namespace lavena
