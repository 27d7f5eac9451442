#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/VADAudioChunker.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <variant>

namespace auralex {

using platform::Path;

namespace {

/// If at most this many samples (1 s) of a file remain after a cut, they are left out.
constexpr std::int64_t windowPadding = Constants::sampleRate;

/// Reads a file in a background task, and passes its chunks to the caller through a stream.
struct IncrementalLoader {
    Path path;
    AudioInputOptions::ChannelMode channelMode;
    std::size_t readAhead; ///< samples to read at a time
    int maxBufferedChunks;
    std::int64_t maxChunkLength;
    VADAudioChunker chunker;
    platform::Stream<IncrementalFileChunk> stream;

    /// Counts the first `maxBufferedChunks` chunks, which are delivered at once. Each later chunk waits for
    /// an entry in `consumed`, which means that the caller has finished with an earlier chunk.
    int bufferedChunks = 0;
    platform::Stream<std::monostate> consumed;

    void operator()() {
        try {
            load();
            stream.finish();
        } catch (const platform::CancellationError&) {
            stream.finish();
        } catch (const std::exception& failure) {
            Logging::error(std::string("Error loading audio file incrementally: ") + failure.what());
            stream.finish(std::current_exception());
        }
    }

    void load() {
        platform::SampleReader reader(path, Constants::sampleRate, [this](const auto& piece) {
            return AudioProcessor::convertToMono(piece, channelMode);
        });
        std::vector<float> pending;
        std::int64_t offset = 0; // position of `pending` in the file, in samples
        while (!reader.isAtEnd()) {
            // More than one chunk, because the chunker cuts only what is longer than that.
            const std::size_t targetSize =
                std::max(pending.size() + readAhead, std::size_t(maxChunkLength) + 1);
            while (pending.size() < targetSize && !reader.isAtEnd()) reader.read(pending);
            if (pending.empty()) break;
            std::int64_t done = 0; // samples of `pending` that have been delivered
            for (const AudioChunk& chunk : chunker.chunkAll(pending, maxChunkLength, std::nullopt)) {
                // This chunk may get longer when more of the file has been read, so it has to wait.
                if (!reader.isAtEnd() && chunk.seekOffsetIndex + maxChunkLength > std::ssize(pending)) break;
                deliver({offset + chunk.seekOffsetIndex,
                         std::vector(chunk.audioSamples.begin(), chunk.audioSamples.end())});
                done = chunk.seekOffsetIndex + std::ssize(chunk.audioSamples);
            }
            pending.erase(pending.begin(), pending.begin() + done);
            offset += done;
        }
        if (reader.isTruncated()) Logging::error(path.string(), "breaks off: it promises more sound");
    }

    void deliver(AudioChunk chunk) {
        if (bufferedChunks < maxBufferedChunks) {
            ++bufferedChunks;
        } else {
            consumed.next(); // waits until the caller has finished with one
        }
        const auto signalled = std::make_shared<std::atomic_flag>();
        stream.push({std::move(chunk), [consumed = consumed, signalled]() mutable {
                         if (!signalled->test_and_set()) consumed.push({});
                     }});
    }
};

[[noreturn]] void throwLoadError(const std::string& message) {
    throw WhisperError(WhisperError::Case::loadAudioFailed, message);
}

} // namespace

StreamReader<IncrementalFileChunk> AudioProcessor::loadFileIncrementally(
    const Path& fromPath, const ChannelMode& channelMode, double chunkDurationSeconds, int maxBufferedChunks,
    std::int64_t maxChunkLength, std::shared_ptr<const VoiceActivityDetector> vad) {
    if (!std::isfinite(chunkDurationSeconds) || chunkDurationSeconds <= 0)
        throwLoadError("Incremental chunk duration must be greater than 0");
    if (maxBufferedChunks < 1) throwLoadError("Incremental chunk buffer size must be greater than 0");
    // The chunker leaves out a remainder of up to `windowPadding` samples, which mustn't be a whole chunk.
    if (maxChunkLength <= windowPadding)
        throwLoadError("Incremental chunk length must be greater than 1 second");
    if (!platform::files::exists(fromPath))
        throwLoadError("Audio file not found at path: " + fromPath.string());

    // Reads between 0.1 s and one hour at a time.
    const double readAhead = std::clamp(chunkDurationSeconds, 0.1, 3600.0) * Constants::sampleRate;
    IncrementalLoader loader{.path = fromPath,
                             .channelMode = channelMode,
                             .readAhead = static_cast<std::size_t>(readAhead),
                             .maxBufferedChunks = maxBufferedChunks,
                             .maxChunkLength = maxChunkLength,
                             .chunker = VADAudioChunker(windowPadding, std::move(vad))};
    const auto stream = loader.stream;
    return {stream, [task = platform::Task<>(std::move(loader))] { task.cancel(); }};
}

} // namespace auralex
