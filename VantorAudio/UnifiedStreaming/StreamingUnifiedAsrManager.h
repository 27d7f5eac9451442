#pragma once

#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// A live recogniser whose encoder also gets a few seconds of context around the sound to decode. Recognised
/// text doesn't change any more, except that the user's vocabulary may still correct the last part.
///
/// StreamingAsrManager explains what all live recognisers do. After `finish`, sound is ignored until `reset`
/// is called. The `consume…` functions never wait. They return what is new since their last call.
class StreamingUnifiedAsrManager : public UnifiedRecognizer {
public:
    explicit StreamingUnifiedAsrManager(
        const UnifiedConfig& config = {}, UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8,
        const std::optional<platform::MLModelConfiguration>& modelConfiguration = {});

    std::string displayName() const override;

    std::vector<TokenTiming> consumeTokenTimings(); ///< times in seconds since the last reset
    /// Joins the tokens that `consumeTokenTimings` would return into words, so call only one of the two
    /// functions. A word may be split between two calls.
    std::vector<WordTiming> consumeWordTimings();
    std::vector<RescoringResult> consumeVocabularyReplacements();
    using LiveRecognizer::setEncoderOutputCallback;

private:
    std::optional<Window> nextWindow(std::int64_t end, bool isFinal) override;
    Notification decode(const Window& window, std::vector<float> samples) override;
    void onWindowsDecoded(bool isFinal) override;
    void resetStream() override;
    void unload() override;
    void onModelsLoaded(const UnifiedEngine& engine) override;
    void onBoostingChanged() override;

    Notification decodePlanned(const std::vector<float>& samples);
    std::int64_t firstNeededSample() const;
    void closeSegment();
    std::size_t findSegmentEnd(bool isFinal, std::int64_t soundLength) const;
    void correctAndCloseSegment(std::size_t count, std::int64_t soundEnd);
    std::string text() const;

    // Only for calls that hold `gate_`.
    std::optional<RnntDecoder::State> decoderState_;
    UnifiedStreamingWindower windower_;
    UnifiedStreamingWindower windowerForRetry_; ///< plans the current window again if it fails
    UnifiedStreamingWindower::Plan plan_;       ///< the current window

    /// The text is divided into segments. When a segment is closed, the user's vocabulary is applied to it,
    /// and its text is final.
    ///
    /// `closedText_` is the text of all closed segments. `openSegment_` has the tokens of the segment that is
    /// still open, and `openSegmentStart_` is where its sound starts.
    std::string closedText_;
    std::vector<TokenTiming> openSegment_;
    std::int64_t openSegmentStart_ = 0;

    mutable std::mutex resultsMutex_; ///< guards the two below
    std::vector<TokenTiming> pendingTokenTimings_;
    std::vector<RescoringResult> pendingReplacements_;
};

} // namespace vantor
