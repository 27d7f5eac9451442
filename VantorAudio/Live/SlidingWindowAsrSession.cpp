#include "VantorAudio/Live/SlidingWindowAsrSession.h"

#include "Platform/Text/Forms.h"

#include <fmt/format.h>

#include <exception>
#include <tuple>
#include <utility>

namespace vantor {

namespace {

template<class Map>
typename Map::mapped_type find(const Map& map, AudioSource source) {
    const auto found = map.find(source);
    return found == map.end() ? nullptr : found->second;
}

} // namespace

SlidingWindowAsrSession::SlidingWindowAsrSession() { logger_.info("Created new SlidingWindowAsrSession"); }

void SlidingWindowAsrSession::loadModels() {
    if (loadedModels())
        logger_.info("Models already loaded, skipping initialization");
    else
        ensureModels();
}

void SlidingWindowAsrSession::loadModels(AsrModels models) {
    std::lock_guard lock(mutex_);
    loadedModels_ = std::move(models);
}

std::optional<AsrModels> SlidingWindowAsrSession::loadedModels() const {
    std::lock_guard lock(mutex_);
    return loadedModels_;
}

AsrModels SlidingWindowAsrSession::ensureModels() {
    if (auto existing = loadedModels()) return *std::move(existing);
    const platform::RunningOperations::Scope scope(operations_);
    const platform::OperationGate::Turn turn(modelsGate_);
    // Another caller may have loaded the models during the wait.
    if (auto existing = loadedModels()) return *std::move(existing);
    logger_.info("Loading ASR models for session...");
    AsrModels models = AsrModels::downloadAndLoad({});
    std::lock_guard lock(mutex_);
    platform::checkCancellation(); // `cleanup` cancels running operations
    logger_.info("ASR models loaded successfully");
    if (!loadedModels_) loadedModels_ = std::move(models);
    return *loadedModels_;
}

/// Returns the source's recogniser, or creates it with `make`. If several callers need the same recogniser,
/// one of them creates it and the others wait. Callers that need another one don't wait.
template<class Recognizer, class Make>
std::shared_ptr<Recognizer> SlidingWindowAsrSession::findOrCreate(BySource<Recognizer>& recognizers,
                                                                  CreationGates& gates, AudioSource source,
                                                                  const std::string& kind, const Make& make) {
    const platform::RunningOperations::Scope scope(operations_);
    platform::OperationGate& gate = [&]() -> platform::OperationGate& {
        std::lock_guard lock(mutex_);
        return gates[source];
    }();
    const platform::OperationGate::Turn turn(gate);
    const auto existing = [&] {
        std::lock_guard lock(mutex_);
        return find(recognizers, source);
    }();
    if (existing) {
        logger_.warning(fmt::format("{0} already exists for source: {1}. Returning existing {2}.", kind,
                                    description(source), platform::text::lowercased(kind)));
        return existing;
    }
    std::shared_ptr<Recognizer> created = make();
    std::lock_guard lock(mutex_);
    platform::checkCancellation(); // `cleanup` cancels running operations
    return recognizers[source] = std::move(created);
}

std::shared_ptr<SlidingWindowAsrManager>
SlidingWindowAsrSession::createStream(AudioSource source, const SlidingWindowAsrConfig& config) {
    return findOrCreate(streams_, streamGates_, source, "Stream", [&] {
        const AsrModels models = ensureModels();
        logger_.info(fmt::format("Creating new stream for source: {}", description(source)));
        auto stream = std::make_shared<SlidingWindowAsrManager>(config);
        stream->loadModels(models);
        stream->startStreaming(source);
        return stream;
    });
}

std::shared_ptr<StreamingAsrManager>
SlidingWindowAsrSession::createEngine(const StreamingModelVariant& variant, AudioSource source) {
    return findOrCreate(engines_, engineGates_, source, "Engine", [&] {
        logger_.info(
            fmt::format("Creating {} engine for source: {}", variant.displayName, description(source)));
        std::shared_ptr<StreamingAsrManager> engine = variant.createManager();
        engine->loadModels();
        return engine;
    });
}

std::shared_ptr<SlidingWindowAsrManager> SlidingWindowAsrSession::getStream(AudioSource source) const {
    std::lock_guard lock(mutex_);
    return find(streams_, source);
}

std::shared_ptr<StreamingAsrManager> SlidingWindowAsrSession::getEngine(AudioSource source) const {
    std::lock_guard lock(mutex_);
    return find(engines_, source);
}

SlidingWindowAsrSession::Streams SlidingWindowAsrSession::activeStreams() const {
    std::lock_guard lock(mutex_);
    return streams_;
}

// The destructor of a recogniser may wait until its work has ended. `removed` keeps the recogniser until the
// lock is released, so that nobody else has to wait.
void SlidingWindowAsrSession::removeStream(AudioSource source) {
    const auto removed = [&] {
        std::lock_guard lock(mutex_);
        return streams_.extract(source);
    }();
    if (removed) logger_.info(fmt::format("Removed stream for source: {}", description(source)));
}

void SlidingWindowAsrSession::removeEngine(AudioSource source) {
    const auto removed = [&] {
        std::lock_guard lock(mutex_);
        return engines_.extract(source);
    }();
    if (removed) logger_.info(fmt::format("Removed engine for source: {}", description(source)));
}

void SlidingWindowAsrSession::cleanup() {
    // Everything is released even if the calling task is cancelled.
    const platform::CancellationScope uncancellable{platform::Cancellation()};
    logger_.info("Cleaning up SlidingWindowAsrSession...");
    operations_.cancelAll();
    const auto [models, streams, engines] = [&] {
        std::lock_guard lock(mutex_);
        return std::tuple(std::exchange(loadedModels_, {}), std::exchange(streams_, {}),
                          std::exchange(engines_, {}));
    }();
    for (const auto& [source, stream] : streams) {
        stream->cancel();
        logger_.info(fmt::format("Cancelled stream for source: {}", description(source)));
    }
    for (const auto& [source, engine] : engines) {
        try {
            engine->reset();
        } catch (const std::exception&) {
            // The engine is released anyway, so it doesn't matter if it can't be reset.
        }
        logger_.info(fmt::format("Reset engine for source: {}", description(source)));
    }
    logger_.info("SlidingWindowAsrSession cleanup complete");
}

} // namespace vantor
