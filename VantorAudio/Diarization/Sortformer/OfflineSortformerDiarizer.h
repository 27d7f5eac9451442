#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimeline.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

struct OfflineSortformerConfig {
    ModelNames::Sortformer::ModelPrecision precision = ModelNames::Sortformer::ModelPrecision::fp16;
    std::int64_t overlapOutputFrames = 100; ///< frames that two windows share, to match their speakers

    // These values are fixed by the model. A window is the audio that the model takes at once. There is an
    // output frame every 80 ms and a mel frame every 10 ms. A mel frame covers `melWindow` samples, and the
    // next one begins `melStride` samples later.
    static constexpr std::int64_t windowOutputFrames = 384, subsamplingFactor = 8, numSpeakers = 4,
                                  melFeatures = 128, sampleRate = 16000, melWindow = 400, melStride = 160;
    static constexpr float frameDurationSeconds = 0.08f;
    static constexpr std::int64_t windowMelFrames = windowOutputFrames * subsamplingFactor;
};

/// The offline Sortformer network, which takes half a minute of audio at once, and its input arrays. Copies
/// share the arrays, so only one of them may run at a time.
class OfflineSortformerModels {
public:
    explicit OfflineSortformerModels(platform::MLModel mainModel, double compilationDuration = 0);
    /// Loads a compiled model or a package. Throws platform::MLModelError.
    static OfflineSortformerModels
    load(const platform::Path& modelPath,
         platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Downloads the model if necessary. `cacheDirectory` is the folder of all models, by default
    /// VantorAudio's own. Throws what ModelHub throws.
    static OfflineSortformerModels
    loadFromHuggingFace(const OfflineSortformerConfig& config,
                        const std::optional<platform::Path>& cacheDirectory = {},
                        platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                        const ProgressHandler& progressHandler = {});

    const platform::MLModel& mainModel() const { return mainModel_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds
    /// Runs the network on the first half minute of a recording's mel frames, and ignores the rest. Returns
    /// one probability per speaker for each output frame; values for padding may follow. Throws
    /// platform::MLModelError, and SortformerError if the model returns too little.
    std::vector<float> runOffline(std::span<const float> melTimeMajor, std::int64_t validMelFrames) const;

private:
    platform::MLModel mainModel_;
    double compilationDuration_;
    platform::MLMultiArray melArray_, melLengthArray_;
};

/// Determines who speaks when in a whole recording with up to four speakers. Processes it in overlapping
/// windows, and matches the speakers of each window with those before.
///
///     OfflineSortformerDiarizer diarizer;
///     diarizer.initializeFromHuggingFace();
///     const auto timeline = diarizer.processComplete("meeting.flac");
///
/// Thread-safe; processes one recording at a time. Two diarizers need separate models. Throws
/// SortformerError, and the errors of model and audio converter.
class OfflineSortformerDiarizer {
public:
    explicit OfflineSortformerDiarizer(
        const OfflineSortformerConfig& config = {},
        const DiarizerTimelineConfig& timelineConfig = DiarizerTimelineConfig::sortformerDefault())
        : config_(config), timelineConfig_(timelineConfig) {}

    const OfflineSortformerConfig& config() const { return config_; }
    bool isAvailable() const;
    void initialize(OfflineSortformerModels models);
    void initialize(const platform::Path& modelPath,
                    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all) {
        initialize(OfflineSortformerModels::load(modelPath, computeUnits));
    }
    void initializeFromHuggingFace(platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                                   const ProgressHandler& progressHandler = {}) {
        initialize(OfflineSortformerModels::loadFromHuggingFace(config_, {}, computeUnits, progressHandler));
    }

    /// Processes a whole recording. Its sample rate is 16 kHz unless another one is given.
    std::shared_ptr<DiarizerTimeline> processComplete(std::span<const float> samples,
                                                      std::optional<double> sourceSampleRate = {});
    std::shared_ptr<DiarizerTimeline> processComplete(const platform::Path& audioFile);

private:
    const OfflineSortformerConfig config_;
    const DiarizerTimelineConfig timelineConfig_;
    mutable std::mutex mutex_;
    std::optional<OfflineSortformerModels> models_;
};

} // namespace vantor
