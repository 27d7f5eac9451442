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

/// Manages live recognisers for several sources, such as the microphone. Each source can have two: a stream,
/// which is a recogniser with a sliding window, and an engine, which is one of any other kind. All streams
/// share one set of models.
///
/// Thread-safe. Callers that need the same recogniser or the shared models wait for each other, so nothing is
/// loaded twice. A removed recogniser still works for callers that have a pointer to it.
class SlidingWindowAsrSession {
public:
    using Streams = std::map<AudioSource, std::shared_ptr<SlidingWindowAsrManager>>;

    SlidingWindowAsrSession();

    /// Loads the shared models, unless they are loaded. Throws like AsrModels.
    void loadModels();
    /// Shares these models from now on, even if others are still being loaded.
    void loadModels(AsrModels models);
    /// Creates and starts the source's stream. If there is one, returns it unchanged, whatever `config` says.
    /// Throws like AsrModels and SlidingWindowAsrManager.
    std::shared_ptr<SlidingWindowAsrManager> createStream(AudioSource source,
                                                          const SlidingWindowAsrConfig& config);
    /// Creates the source's engine and loads its models. If there is one, returns it, whatever its kind.
    std::shared_ptr<StreamingAsrManager> createEngine(const StreamingModelVariant& variant,
                                                      AudioSource source);

    /// Return the source's stream (SlidingWindowAsrManager) or engine (any other recogniser). Null if there
    /// is none.
    std::shared_ptr<SlidingWindowAsrManager> getStream(AudioSource source) const;
    std::shared_ptr<StreamingAsrManager> getEngine(AudioSource source) const;
    Streams activeStreams() const;
    void removeStream(AudioSource source);
    void removeEngine(AudioSource source);

    /// Cancels the streams, resets the engines and releases everything. Calls that are still creating or
    /// loading something are cancelled, and throw CancellationError.
    ///
    /// Throws only std::logic_error, and only if a stream's VocabularyBoosting function calls it: the stream
    /// would have to wait for itself.
    void cleanup();

private:
    template<class Recognizer>
    using BySource = std::map<AudioSource, std::shared_ptr<Recognizer>>;
    /// Each gate is held while the source's recogniser is created, so that other callers wait for it.
    using CreationGates = std::map<AudioSource, platform::OperationGate>;

    std::optional<AsrModels> loadedModels() const;
    AsrModels ensureModels();
    template<class Recognizer, class Make>
    std::shared_ptr<Recognizer> findOrCreate(BySource<Recognizer>& recognizers, CreationGates& gates,
                                             AudioSource source, const std::string& kind, const Make& make);

    const AppLogger logger_{"SlidingWindowSession"};
    platform::RunningOperations operations_;
    platform::OperationGate modelsGate_; ///< held while loading the shared models

    mutable std::mutex mutex_; ///< protects everything below
    std::optional<AsrModels> loadedModels_;
    Streams streams_;
    BySource<StreamingAsrManager> engines_;
    CreationGates streamGates_, engineGates_;
};

} // namespace vantor
