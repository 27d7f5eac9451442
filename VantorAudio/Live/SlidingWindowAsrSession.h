#pragma once

#include "Platform/Tasks/OperationGate.h"
#include "Platform/Tasks/RunningOperations.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Live/StreamingModelVariant.h"
#include "VantorAudio/SlidingWindow/SlidingWindowAsrManager.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace vantor {

/// Live recognisers for several sources: those with sliding windows share one set of models. Beside them each
/// source may have an engine, a recogniser of any other kind.
///
/// Any thread. Those who want the same source's or the shared models wait for each other, so nothing is
/// loaded twice; nobody else waits. Removing one doesn't end it for those who still hold it.
class SlidingWindowAsrSession {
public:
    using Streams = std::map<AudioSource, std::shared_ptr<SlidingWindowAsrManager>>;

    SlidingWindowAsrSession();

    /// Throws as AsrModels does.
    void loadModels();
    /// These are shared from now on, also if others are on their way.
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

    /// Cancels the streams, resets the engines, and lets go of everything. What is still being made or loaded
    /// ends: its caller gets CancellationError. Never throws.
    void cleanup();

private:
    template<class Recognizer>
    using BySource = std::map<AudioSource, std::shared_ptr<Recognizer>>;
    using Gates = std::map<AudioSource, platform::OperationGate>;

    std::optional<AsrModels> loadedModels() const;
    AsrModels ensureModels();
    template<class Recognizer, class Make>
    std::shared_ptr<Recognizer> findOrMake(BySource<Recognizer>& recognizers, Gates& gates,
                                           AudioSource source, const std::string& kind, const Make& make);

    const AppLogger logger_{"SlidingWindowSession"};
    platform::RunningOperations making_;
    platform::OperationGate modelsGate_; ///< for those who load them

    mutable std::mutex mutex_; ///< for all below
    std::optional<AsrModels> loadedModels_;
    Streams streams_;
    BySource<StreamingAsrManager> engines_;
    Gates streamGates_, engineGates_; ///< for those who make one; they stay
};

} // namespace vantor
