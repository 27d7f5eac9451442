#pragma once

#include "VantorAudio/Recognition/TokenMerge.h"
#include "VantorAudio/UnifiedStreaming/UnifiedRecognizer.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Transcribes whole recordings in windows of 15 s:
///
///     UnifiedAsrManager recognizer;
///     recognizer.loadModels();
///     const std::string text = recognizer.transcribe(AudioConverter().resampleAudioFile(file));
///
/// Can also be used like any StreamingAsrManager, but then only collects sound and transcribes all of it in
/// `finish`. Transcriptions wait for each other.
class UnifiedAsrManager : public UnifiedRecognizer {
public:
    explicit UnifiedAsrManager(const UnifiedConfig& config = {},
                               UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8,
                               const std::optional<platform::MLModelConfiguration>& modelConfiguration = {});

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
    /// Returns these two results of `transcribeDetailed`.
    TranscriptionWithTimings transcribeWithTimings(std::span<const float> samples);

private:
    // Nothing is decoded before `finish`.
    std::optional<Window> nextWindow(std::int64_t, bool) override { return std::nullopt; }
    Notification decode(const Window&, std::vector<float>) override { return {}; }
    void resetStream() override {}
    void unload() override;
    void onModelsLoaded(const UnifiedEngine& engine) override;

    ASRResult transcribeAll(std::span<const float> samples);
    RecognizedTokens recognizeTokens(std::span<const float> samples);
};

} // namespace vantor
