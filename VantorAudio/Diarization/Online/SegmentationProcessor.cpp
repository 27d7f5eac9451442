#include "VantorAudio/Diarization/Online/SegmentationProcessor.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Diarization/Online/DiarizerConfig.h"
#include "VantorAudio/Foundation/ANEMemory.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>

namespace vantor::SegmentationProcessor {
namespace {

/// The model's output has one class for each combination of speakers: nobody, one of the three, or two of
/// them. Each row shows who talks in that class.
constexpr std::array<std::array<float, localSpeakers>, 7> powerset{
    {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 1, 0}, {1, 0, 1}, {0, 1, 1}}};

} // namespace

Result getSegments(std::span<const float> audioChunk, const platform::MLModel& segmentationModel,
                   std::int64_t chunkSize) {
    using Case = DiarizerError::Case;
    const auto audio = ANEMemoryUtils::createAlignedArray({1, 1, chunkSize}, // initially silent
                                                          platform::MLMultiArrayDataType::float32);
    ANEMemoryUtils::optimizedCopy(audioChunk, audio);
    platform::replaceInvalidSamples(
        {audio.data<float>(), std::size_t(audio.count())}); // replaces NaN and infinity
    Result result;
    result.featureProvider = segmentationModel.prediction(ZeroCopyFeatureProvider({{"audio", audio}}));
    const auto scores = result.featureProvider->multiArray("segments");
    if (!scores)
        throw DiarizerError(Case::processingFailed, "Missing segments output from segmentation model");
    const auto& shape = scores->shape();
    if (shape.size() != 3 || shape[0] < 1 || shape[2] != std::ssize(powerset))
        throw DiarizerError(Case::processingFailed,
                            fmt::format("Unexpected shape of segments from segmentation model: {}", shape));

    const std::vector<float> values = scores->toFloats();
    platform::Matrix<float> activity(std::size_t(shape[1]), localSpeakers);
    for (std::size_t frame = 0; frame < activity.rows(); ++frame) {
        const auto classes = std::span(values).subspan(frame * powerset.size(), powerset.size());
        const auto& speakers = powerset[platform::indexOfGreatest(classes)];
        std::copy(speakers.begin(), speakers.end(), activity.row(frame).begin());
    }
    result.segments = std::move(activity);
    return result;
}

} // namespace vantor::SegmentationProcessor
