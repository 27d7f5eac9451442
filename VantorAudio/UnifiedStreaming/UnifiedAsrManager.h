#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"
#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Transcribes whole recordings in windows of 15 s. As a live recogniser, it only collects sound and
/// transcribes all of it in `finish`:
///
///     UnifiedAsrManager recognizer;
///     recognizer.loadModels();
///     const std::string text = recognizer.transcribe(AudioConverter().resampleAudioFile(file));
///
/// For the other calls, see StreamingAsrManager. Transcriptions wait for each other.
class UnifiedAsrManager : public UnifiedRecognizer {
public:
    explicit UnifiedAsrManager(const UnifiedConfig& config = {},
                               UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8,
                               const std::optional<platform::MLModelConfiguration>& configuration = {});

    std::string displayName() const override;

    void processBufferedAudio() override {}
    std::string finish() override;

    /// Transcribes 16 kHz mono sound. If any part fails, there is no text: throws ASRError,
    /// platform::MLModelError and platform::CancellationError.
    std::string transcribe(std::span<const float> samples) { return transcribeDetailed(samples).text; }
    std::string transcribe(const platform::AVAudioPCMBuffer& buffer);
    /// Also returns the time of each token, as recognised before the user's vocabulary was applied.
    ASRResult transcribeDetailed(std::span<const float> samples);
    struct TranscriptionWithTimings {
        std::string text;
        std::vector<TokenTiming> tokenTimings;
    };
    TranscriptionWithTimings transcribeWithTimings(std::span<const float> samples);

private:
    std::optional<Window> nextWindow(std::int64_t, bool) override { return std::nullopt; }
    Notification decode(const Window&, std::vector<float>) override { return {}; }
    void resetStream() override {}
    void unload() override;
    void onModelsLoaded(const UnifiedEngine& engine) override;

    ASRResult transcribeAll(std::span<const float> samples);
    RecognizedTokens recognizeTokens(std::span<const float> samples);
};

} // namespace vantor
