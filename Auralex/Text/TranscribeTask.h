#pragma once

#include "Auralex/Audio/AudioEncoding.h"
#include "Auralex/Audio/AudioProcessing.h"
#include "Auralex/Audio/FeatureExtracting.h"
#include "Auralex/Models/TranscriptionResult.h"
#include "Auralex/Text/SegmentSeeking.h"
#include "Auralex/Text/TextDecoding.h"
#include "Platform/Tasks/Progress.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Transcribes one array of samples, window by window. Each task runs only once. Subclasses may examine each
/// window before it is encoded, and change its segments afterwards.
class TranscribeTask {
public:
    /// If `progress` or `audioProcessor` is missing, creates a new one.
    TranscribeTask(const TranscriptionTimings& currentTimings, std::optional<platform::Progress> progress,
                   std::shared_ptr<AudioProcessing> audioProcessor,
                   std::shared_ptr<AudioEncoding> audioEncoder,
                   std::shared_ptr<FeatureExtracting> featureExtractor,
                   std::shared_ptr<SegmentSeeking> segmentSeeker, std::shared_ptr<TextDecoding> textDecoder,
                   std::shared_ptr<const WhisperTokenizer> tokenizer);
    virtual ~TranscribeTask() = default;

    /// Blocks until the whole array is transcribed. Throws WhisperError, CancellationError and what the
    /// stages throw.
    virtual std::shared_ptr<TranscriptionResult> run(std::span<const float> audioArray,
                                                     const std::optional<DecodingOptions>& decodeOptions,
                                                     const TranscriptionCallback& callback = {});

    /// Called with the samples of each window before it is encoded. Does nothing by default.
    virtual void windowPreprocess(const AudioProcessorOutputType& window, std::int64_t windowStart,
                                  std::int64_t windowLength);
    /// Called with the segments of each window. Returns the segments to use, by default the same ones.
    virtual std::vector<TranscriptionSegment>
    windowPostProcess(std::int64_t windowStart, std::int64_t windowLength,
                      std::vector<TranscriptionSegment> originalSegments);
    virtual std::shared_ptr<TranscriptionResult>
    finalizeTranscriptionResult(const std::vector<int>& tokens, std::vector<TranscriptionSegment> segments,
                                const std::optional<std::string>& language,
                                const TranscriptionTimings& timings);

    const std::shared_ptr<const WhisperTokenizer>& tokenizer() const { return tokenizer_; }

    TranscriptionTimings timings;
    platform::Progress progress; ///< counts samples
    SegmentDiscoveryCallback segmentDiscoveryCallback;

private:
    struct Run;
    /// Transcribes the window that begins at sample `windowStart`. Returns where the next window begins.
    std::int64_t transcribeWindow(Run& run, std::span<const float> samples, std::int64_t windowStart);
    /// Runs the neural networks, which turn the samples of a window into text.
    DecodingResult decodeWindow(Run& run, const AudioProcessorOutputType& window);
    /// Turns an encoded window into text. Tries again at higher temperatures until the text is good enough.
    DecodingResult decodeWithFallback(Run& run, const AudioEncoderOutputType& encodedWindow,
                                      const TranscriptionCallback& callback);
    /// Adds the words, with their times, to the segments of a window.
    std::vector<TranscriptionSegment> withWordTimestamps(std::vector<TranscriptionSegment> segments,
                                                         const platform::MLMultiArray& alignmentWeights,
                                                         const DecodingOptions& options,
                                                         std::int64_t windowStart);
    std::string prompt(const DecodingInputs& inputs) const;

    std::shared_ptr<AudioProcessing> audioProcessor_;
    std::shared_ptr<AudioEncoding> audioEncoder_;
    std::shared_ptr<FeatureExtracting> featureExtractor_;
    std::shared_ptr<SegmentSeeking> segmentSeeker_;
    std::shared_ptr<TextDecoding> textDecoder_;
    std::shared_ptr<const WhisperTokenizer> tokenizer_;
};

} // namespace auralex
