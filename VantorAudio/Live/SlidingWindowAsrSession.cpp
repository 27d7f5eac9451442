#include "VantorAudio/Live/SlidingWindowAsrSession.h"

#include <fmt/format.h>

#include <exception>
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
    const OperationGate::Turn turn(gate_);
    if (loadedModels_)
        logger_.info("Models already loaded, skipping initialization");
    else
        ensureModels();
}

void SlidingWindowAsrSession::loadModels(AsrModels models) {
    const OperationGate::Turn turn(gate_);
    loadedModels_ = std::move(models);
}

void SlidingWindowAsrSession::ensureModels() {
    if (loadedModels_) return;
    logger_.info("Loading ASR models for session...");
    loadedModels_ = AsrModels::downloadAndLoad({});
    logger_.info("ASR models loaded successfully");
}

std::shared_ptr<SlidingWindowAsrManager>
SlidingWindowAsrSession::createStream(AudioSource source, const SlidingWindowAsrConfig& config) {
    const OperationGate::Turn turn(gate_);
    if (auto stream = getStream(source)) {
        logger_.warning(fmt::format("Stream already exists for source: {}. Returning existing stream.",
                                    description(source)));
        return stream;
    }
    ensureModels();
    logger_.info(fmt::format("Creating new stream for source: {}", description(source)));
    auto stream = std::make_shared<SlidingWindowAsrManager>(config);
    stream->loadModels(*loadedModels_);
    stream->startStreaming(source);
    std::lock_guard lock(mutex_);
    return streams_[source] = std::move(stream);
}

std::shared_ptr<StreamingAsrManager>
SlidingWindowAsrSession::createEngine(const StreamingModelVariant& variant, AudioSource source) {
    const OperationGate::Turn turn(gate_);
    if (auto engine = getEngine(source)) {
        logger_.warning(fmt::format("Engine already exists for source: {}. Returning existing engine.",
                                    description(source)));
        return engine;
    }
    logger_.info(fmt::format("Creating {} engine for source: {}", variant.displayName, description(source)));
    std::shared_ptr<StreamingAsrManager> engine = variant.createManager();
    engine->loadModels();
    std::lock_guard lock(mutex_);
    return engines_[source] = std::move(engine);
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

// The last owner of a recogniser may wait for it to end, so it goes after the lock.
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
    const OperationGate::UninterruptedTurn turn(gate_);
    logger_.info("Cleaning up SlidingWindowAsrSession...");
    const auto [streams, engines] = [&] {
        std::lock_guard lock(mutex_);
        return std::pair(std::exchange(streams_, {}), std::exchange(engines_, {}));
    }();
    for (const auto& [source, stream] : streams) {
        stream->cancel();
        logger_.info(fmt::format("Cancelled stream for source: {}", description(source)));
    }
    for (const auto& [source, engine] : engines) {
        try {
            engine->reset();
        } catch (const std::exception&) {
            // It is let go anyway.
        }
        logger_.info(fmt::format("Reset engine for source: {}", description(source)));
    }
    loadedModels_.reset();
    logger_.info("SlidingWindowAsrSession cleanup complete");
}

} // namespace vantor
