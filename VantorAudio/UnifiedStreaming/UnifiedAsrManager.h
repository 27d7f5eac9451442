#pragma once

#include "VantorAudio/Recognition/LiveRecognizer.h"
#include "VantorAudio/Recognition/TokenMerge.h"
#include "VantorAudio/UnifiedStreaming/UnifiedModels.h"
#include "VantorAudio/Vocabulary/RecognizerBoosting.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Transcribes whole recordings in windows of 15 s. As a live recogniser it only collects sound, and
/// transcribes all of it at `finish`:
///
///     UnifiedAsrManager recognizer;
///     recognizer.loadModels();
///     const std::string text = recognizer.transcribe(AudioConverter().resampleAudioFile(file));
///
/// Calls are those of StreamingAsrManager; transcriptions wait for each other.
class UnifiedAsrManager : public LiveRecognizer {
public:
    explicit UnifiedAsrManager(const UnifiedConfig& config = {},
                               UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8,
                               const std::optional<platform::MLModelConfiguration>& configuration = {});

    std::string displayName() const override;
    const UnifiedConfig& config() const { return layout_.config; }
    UnifiedEncoderPrecision encoderPrecision() const { return precision_; }

    /// Throws as UnifiedModels does. A models root in place of the toolkit's own may be given.
    void loadModels() override { loadModels(std::nullopt); }
    void loadModels(const std::optional<platform::Path>& directory,
                    const std::optional<platform::MLModelConfiguration>& configuration = {},
                    const ProgressHandler& progressHandler = {});
    void loadModelsFrom(const platform::Path& folder);
    void loadModels(UnifiedModels models);
    /// Terms of the user's own in place of what is misheard for them, from now on. Throws as
    /// VocabularyBoostingSession does.
    void configureVocabularyBoosting(const CustomVocabularyContext& vocabulary, const CtcModels& models,
                                     const std::optional<VocabularyRescorer::Config>& config = {},
                                     const VocabularyBoostingSession::Thresholds& thresholds = {});
    /// The same by any other means; an empty function ends it.
    void configureVocabularyBoosting(VocabularyBoosting boosting);

    void processBufferedAudio() override {}
    std::string finish() override;

    /// 16 kHz mono. A recording of which a part fails has no text: throws ASRError, platform::MLModelError
    /// and platform::CancellationError.
    std::string transcribe(std::span<const float> samples) { return transcribeDetailed(samples).text; }
    std::string transcribe(const platform::AVAudioPCMBuffer& buffer);
    /// With the time of each token, as it was heard, whatever the user's vocabulary made of it.
    ASRResult transcribeDetailed(std::span<const float> samples);
    struct TranscriptionWithTimings {
        std::string text;
        std::vector<TokenTiming> tokenTimings;
    };
    TranscriptionWithTimings transcribeWithTimings(std::span<const float> samples);

private:
    void requireLoaded() const override;
    std::optional<Window> nextWindow(std::int64_t, bool) override { return std::nullopt; }
    Announcement decode(const Window&, std::vector<float>) override { return {}; }
    void resetStream() override {}
    void unload() override;

    void begin(UnifiedModels models);
    ASRResult transcribeAll(std::span<const float> samples);
    HeardTokens hear(std::span<const float> samples);

    const UnifiedBatchLayout layout_;
    const UnifiedEncoderPrecision precision_;

    // Under the gate.
    platform::MLModelConfiguration configuration_;
    std::optional<UnifiedEngine> engine_;
    VocabularyBoosting boosting_;
};

} // namespace vantor
