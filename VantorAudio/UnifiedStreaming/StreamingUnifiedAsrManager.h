#pragma once

#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// A live recogniser whose encoder gets a few seconds of context around the sound to decode. Text is final,
/// except that the user's vocabulary may still change the last part.
///
/// For the calls, see StreamingAsrManager. After `finish`, sound is ignored until `reset` is called. The
/// `consume…` functions return what is new since their last call, without waiting.
class StreamingUnifiedAsrManager : public UnifiedRecognizer {
public:
    explicit StreamingUnifiedAsrManager(
        const UnifiedConfig& config = {}, UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8,
        const std::optional<platform::MLModelConfiguration>& configuration = {});

    std::string displayName() const override;

    std::vector<TokenTiming> consumeTokenTimings(); ///< seconds since the last reset
    std::vector<WordTiming> consumeWordTimings();   ///< of the same tokens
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
    std::size_t segmentLength(bool isFinal, std::int64_t soundLength) const;
    void settleSegment(std::size_t length, std::int64_t soundEnd);
    std::string text() const;

    // Guarded by the gate.
    std::optional<RnntDecoder::State> decoderState_;
    UnifiedStreamingWindower windower_, previousWindower_;
    UnifiedStreamingWindower::Plan plan_;

    /// The user's vocabulary is applied to finished segments, which are settled text. Of the open segment,
    /// these are the tokens and the start of its sound.
    std::string settledText_;
    std::vector<TokenTiming> segment_;
    std::int64_t segmentStart_ = 0;

    mutable std::mutex resultsMutex_; ///< guards the two below
    std::vector<TokenTiming> pendingTokenTimings_;
    std::vector<RescoringResult> pendingReplacements_;
};

} // namespace vantor
