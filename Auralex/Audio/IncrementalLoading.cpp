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

/// The end of a file is left out if the chunker's last cut leaves at most 1 s.
constexpr std::int64_t maxIgnoredSamples = Constants::sampleRate;

/// Reads a file in a background task, and passes its chunks to the caller through a stream.
struct IncrementalLoader {
    Path path;
    AudioInputOptions::ChannelMode channelMode;
    std::size_t readAhead; ///< samples to read at a time
    std::int64_t maxChunkLength;
    VADAudioChunker chunker;
    platform::Stream<IncrementalFileChunk> stream;

    /// How many chunks can still be delivered without waiting for the caller.
    int chunksWithoutWait;
    /// Gets an entry whenever the caller has finished with a chunk. Allows one more chunk to be delivered.
    platform::Stream<std::monostate> finishedChunks;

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
        std::vector<float> pending; // samples that have been read, but not delivered
        std::int64_t offset = 0;    // how many samples of the file come before `pending`
        while (!reader.isAtEnd()) {
            // At least one sample more than a chunk, because the chunker doesn't cut shorter audio.
            const std::size_t targetSize =
                std::max(pending.size() + readAhead, std::size_t(maxChunkLength) + 1);
            while (pending.size() < targetSize && !reader.isAtEnd()) reader.read(pending);
            if (pending.empty()) break;
            std::int64_t deliveredCount = 0; // samples of `pending`
            for (const AudioChunk& chunk : chunker.chunkAll(pending, maxChunkLength, std::nullopt)) {
                // This chunk may get longer when more of the file has been read, so it isn't delivered yet.
                if (!reader.isAtEnd() && chunk.seekOffsetIndex + maxChunkLength > std::ssize(pending)) break;
                deliver({offset + chunk.seekOffsetIndex,
                         std::vector(chunk.audioSamples.begin(), chunk.audioSamples.end())});
                deliveredCount = chunk.seekOffsetIndex + std::ssize(chunk.audioSamples);
            }
            pending.erase(pending.begin(), pending.begin() + deliveredCount);
            offset += deliveredCount;
        }
        // The file is shorter than its header says.
        if (reader.isTruncated()) Logging::error(path.string(), "is truncated; its end is missing");
    }

    void deliver(AudioChunk chunk) {
        if (chunksWithoutWait > 0) {
            --chunksWithoutWait;
        } else {
            finishedChunks.next(); // waits until the caller has finished with an earlier chunk
        }
        const auto wasCalled = std::make_shared<std::atomic_flag>();
        const auto completionSignal = [finishedChunks = finishedChunks, wasCalled]() mutable {
            if (!wasCalled->test_and_set()) finishedChunks.push({}); // only the first call counts
        };
        stream.push({std::move(chunk), completionSignal});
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
    // The chunker would leave out shorter chunks, as if they were only the end of the file.
    if (maxChunkLength <= maxIgnoredSamples)
        throwLoadError("Incremental chunk length must be greater than 1 second");
    if (!platform::files::exists(fromPath))
        throwLoadError("Audio file not found at path: " + fromPath.string());

    // Reads between 0.1 s and one hour at a time.
    const double readAhead = std::clamp(chunkDurationSeconds, 0.1, 3600.0) * Constants::sampleRate;
    IncrementalLoader loader{.path = fromPath,
                             .channelMode = channelMode,
                             .readAhead = static_cast<std::size_t>(readAhead),
                             .maxChunkLength = maxChunkLength,
                             .chunker = VADAudioChunker(maxIgnoredSamples, std::move(vad)),
                             .chunksWithoutWait = maxBufferedChunks};
    const auto stream = loader.stream;
    const platform::Task<> loading(std::move(loader)); // runs in the background from now on
    const auto onTermination = [loading] { loading.cancel(); };
    return {stream, onTermination};
}

} // namespace auralex
