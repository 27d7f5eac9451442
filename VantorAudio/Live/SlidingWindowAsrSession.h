#pragma once

#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Foundation/OperationGate.h"
#include "VantorAudio/Live/StreamingModelVariant.h"
#include "VantorAudio/SlidingWindow/SlidingWindowAsrManager.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>

namespace vantor {

/// Live recognisers for several sources: those with sliding windows share one set of models. Beside them each
/// source may have an engine, a recogniser of any other kind.
///
/// Any thread. Whatever loads or makes something waits for its turn, so nothing is loaded twice. Removing one
/// doesn't end it for those who still hold it.
class SlidingWindowAsrSession {
public:
    using Streams = std::map<AudioSource, std::shared_ptr<SlidingWindowAsrManager>>;

    SlidingWindowAsrSession();

    /// Throws as AsrModels does.
    void loadModels();
    /// These are shared from now on.
    void loadModels(AsrModels models);
    /// The source's stream, started. One that is there already stays as it is, whatever `config` says. Throws
    /// as AsrModels and SlidingWindowAsrManager do.
    std::shared_ptr<SlidingWindowAsrManager> createStream(AudioSource source,
                                                          const SlidingWindowAsrConfig& config);
    /// The source's engine, loaded. One that is there already stays, whatever its kind.
    std::shared_ptr<StreamingAsrManager> createEngine(const StreamingModelVariant& variant,
                                                      AudioSource source);

    /// Null where there is none.
    std::shared_ptr<SlidingWindowAsrManager> getStream(AudioSource source) const;
    std::shared_ptr<StreamingAsrManager> getEngine(AudioSource source) const;
    Streams activeStreams() const;
    void removeStream(AudioSource source);
    void removeEngine(AudioSource source);

    /// Cancels the streams, resets the engines, and lets go of everything. Never throws.
    void cleanup();

private:
    void ensureModels();

    const AppLogger logger_{"SlidingWindowSession"};
    OperationGate gate_;
    std::optional<AsrModels> loadedModels_; ///< under the gate

    mutable std::mutex mutex_; ///< for the two below
    Streams streams_;
    std::map<AudioSource, std::shared_ptr<StreamingAsrManager>> engines_;
};

} // namespace vantor
