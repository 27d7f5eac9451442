#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Recognition/EncoderFrameView.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <cstdint>
#include <span>

namespace vantor {

/// The joint network's result for one frame.
struct TdtJointDecision {
    int tokenId = 0;
    float probability = 0;
    int durationBin = 0;
    /// The best tokens and their scores, if requested and supported. Valid until the next evaluation.
    std::span<const int> topKIds = {};
    std::span<const float> topKLogits = {};
};

/// Runs a transducer's two small networks step by step for one window, with arrays that are allocated once.
/// Throws ASRError `processingFailed` for unexpected results. Not thread-safe.
class TdtModelInference {
public:
    /// Updates the arrays of `state` in place.
    TdtModelInference(const platform::MLModel& decoder, const platform::MLModel& joint, int encoderHiddenSize,
                      const TdtDecoderState& state);

    /// Feeds a token to the prediction network. The following joint evaluations use its output.
    void runDecoder(int token);
    /// Makes them use an earlier output instead, [1, 640, 1] or [1, 1, 640].
    void normalizeDecoderProjection(const platform::MLMultiArray& projection);
    TdtJointDecision runJoint(const EncoderFrameView& encoderFrames, std::int64_t frame, bool needsTopK);

private:
    const platform::MLModel decoder_, joint_;
    const platform::MLMultiArray token_, encoderStep_, decoderStep_;
    const platform::MLDictionaryFeatureProvider decoderInput_, jointInput_;
    const platform::MLPredictionOptions decoderOptions_, jointOptions_;
    platform::MLModel::Features decision_;
};

} // namespace vantor
