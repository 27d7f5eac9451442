#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Recognition/EncoderFrameView.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <cstdint>
#include <span>

namespace vantor {

/// What the joint network makes of one frame.
struct TdtJointDecision {
    int tokenId = 0;
    float probability = 0;
    int durationBin = 0;
    /// The best tokens with their scores, if asked for and the network gives them; until the next evaluation.
    std::span<const int> topKIds = {};
    std::span<const float> topKLogits = {};
};

/// Runs the two small networks of a transducer step by step for one window, on arrays that are made once.
/// Throws ASRError `processingFailed` for results that don't fit. One thread at a time.
class TdtModelInference {
public:
    /// The arrays of `state` are changed in place.
    TdtModelInference(const platform::MLModel& decoder, const platform::MLModel& joint, int encoderHiddenSize,
                      const TdtDecoderState& state);

    /// Feeds a token to the prediction network; the next joint evaluations hear what it gives.
    void runDecoder(int token);
    /// Lets them hear what it gave earlier, [1, 640, 1] or [1, 1, 640].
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
