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
    std::int64_t overlapOutputFrames = 100; ///< by which one window tells the next who is who

    // What the model was made for; output frames take 80 ms, mel frames 10.
    static constexpr std::int64_t windowOutputFrames = 384, subsamplingFactor = 8, numSpeakers = 4,
                                  melFeatures = 128, sampleRate = 16000, melWindow = 400, melStride = 160;
    static constexpr float frameDurationSeconds = 0.08f;
    static constexpr std::int64_t windowMelFrames = windowOutputFrames * subsamplingFactor;
};

/// The network that hears half a minute at once, with the arrays that it reads. Copies share them: one window
/// at a time.
class OfflineSortformerModels {
public:
    explicit OfflineSortformerModels(platform::MLModel mainModel, double compilationDuration = 0);
    /// A compiled model or a package. Throws platform::MLModelError.
    static OfflineSortformerModels
    load(const platform::Path& modelPath,
         platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all);
    /// Fetches it if need be; throws as ModelHub does. `cacheDirectory` is the models root.
    static OfflineSortformerModels
    loadFromHuggingFace(const OfflineSortformerConfig& config,
                        const std::optional<platform::Path>& cacheDirectory = {},
                        platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all,
                        const ProgressHandler& progressHandler = {});

    const platform::MLModel& mainModel() const { return mainModel_; }
    double compilationDuration() const { return compilationDuration_; } ///< seconds
    /// One probability a slot for each output frame. At most a window of mel frames is heard. Throws
    /// platform::MLModelError, and SortformerError when the model gives too little.
    std::vector<float> runOffline(std::span<const float> melTimeMajor, std::int64_t validMelFrames) const;

private:
    platform::MLModel mainModel_;
    double compilationDuration_;
    platform::MLMultiArray melArray_, melLengthArray_;
};

/// Tells who speaks when in a whole recording, window by window, without a memory: for up to four speakers.
///
///     OfflineSortformerDiarizer diarizer;
///     diarizer.initializeFromHuggingFace();
///     const auto timeline = diarizer.processComplete("meeting.flac");
///
/// Any thread; one recording at a time. Two diarizers need models of their own. Throws SortformerError, and
/// what model and converter throw.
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

    /// Without a rate it is the model's.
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
