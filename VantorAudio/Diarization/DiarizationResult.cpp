#include "VantorAudio/Diarization/DiarizationResult.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Random.h"

#include <utility>

namespace vantor {
namespace {

struct Stage {
    const char* name;
    double PipelineTimings::*seconds;
};
constexpr Stage stages[] = {
    {"Model Compilation", &PipelineTimings::modelCompilationSeconds},
    {"Audio Loading", &PipelineTimings::audioLoadingSeconds},
    {"Segmentation", &PipelineTimings::segmentationSeconds},
    {"Embedding Extraction", &PipelineTimings::embeddingExtractionSeconds},
    {"Speaker Clustering", &PipelineTimings::speakerClusteringSeconds},
    {"Post Processing", &PipelineTimings::postProcessingSeconds},
};

template<class T>
platform::Json jsonArray(const std::vector<T>& values) {
    return platform::Json::Array(values.begin(), values.end());
}

} // namespace

TimedSpeakerSegment::TimedSpeakerSegment(std::string speaker, std::vector<float> voice, float start,
                                         float end, float quality)
    : id(platform::uuid()),
      speakerId(std::move(speaker)),
      embedding(std::move(voice)),
      startTimeSeconds(start),
      endTimeSeconds(end),
      qualityScore(quality) {}

ChunkEmbedding ChunkEmbedding::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    return {
        record.required<std::string>("speakerId"),     record.required<std::int64_t>("chunkIndex"),
        record.required<std::int64_t>("speakerIndex"), record.required<double>("startTimeSeconds"),
        record.required<double>("endTimeSeconds"),     record.required<std::vector<float>>("embedding256"),
        record.required<std::vector<double>>("rho128")}; // PLDA features
}

platform::Json ChunkEmbedding::toJson() const {
    return platform::Json::object({{"speakerId", speakerId},
                                   {"chunkIndex", chunkIndex},
                                   {"speakerIndex", speakerIndex},
                                   {"startTimeSeconds", startTimeSeconds},
                                   {"endTimeSeconds", endTimeSeconds},
                                   {"embedding256", jsonArray(embedding256)},
                                   {"rho128", jsonArray(rho128)}});
}

PipelineTimings::PipelineTimings(double modelCompilation, double audioLoading, double segmentation,
                                 double embeddingExtraction, double speakerClustering, double postProcessing)
    : modelCompilationSeconds(modelCompilation),
      audioLoadingSeconds(audioLoading),
      segmentationSeconds(segmentation),
      embeddingExtractionSeconds(embeddingExtraction),
      speakerClusteringSeconds(speakerClustering),
      postProcessingSeconds(postProcessing),
      totalInferenceSeconds(segmentation + embeddingExtraction + speakerClustering),
      totalProcessingSeconds(modelCompilation + audioLoading + segmentation + embeddingExtraction +
                             speakerClustering + postProcessing) {}

std::map<std::string, double> PipelineTimings::stagePercentages() const {
    std::map<std::string, double> percentages;
    if (totalProcessingSeconds > 0)
        for (const auto& [name, seconds] : stages)
            percentages[name] = this->*seconds / totalProcessingSeconds * 100;
    return percentages;
}

std::string PipelineTimings::bottleneckStage() const {
    Stage slowest = stages[0];
    for (const Stage& stage : stages)
        if (this->*stage.seconds > this->*slowest.seconds) slowest = stage;
    return slowest.name;
}

PipelineTimings PipelineTimings::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    PipelineTimings timings(
        record.required<double>("modelCompilationSeconds"), record.required<double>("audioLoadingSeconds"),
        record.required<double>("segmentationSeconds"), record.required<double>("embeddingExtractionSeconds"),
        record.required<double>("speakerClusteringSeconds"),
        record.required<double>("postProcessingSeconds"));
    timings.totalInferenceSeconds = record.required<double>("totalInferenceSeconds");
    timings.totalProcessingSeconds = record.required<double>("totalProcessingSeconds");
    return timings;
}

platform::Json PipelineTimings::toJson() const {
    return platform::Json::object({{"modelCompilationSeconds", modelCompilationSeconds},
                                   {"audioLoadingSeconds", audioLoadingSeconds},
                                   {"segmentationSeconds", segmentationSeconds},
                                   {"embeddingExtractionSeconds", embeddingExtractionSeconds},
                                   {"speakerClusteringSeconds", speakerClusteringSeconds},
                                   {"postProcessingSeconds", postProcessingSeconds},
                                   {"totalInferenceSeconds", totalInferenceSeconds},
                                   {"totalProcessingSeconds", totalProcessingSeconds}});
}

} // namespace vantor
