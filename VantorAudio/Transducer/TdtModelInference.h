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
    int durationBin = 0; ///< an index into TdtConfig::durationBins
    /// The best tokens and their scores, if requested and supported. Valid until the next call of `runJoint`.
    std::span<const int> topKIds = {};
    std::span<const float> topKLogits = {};
};

/// Runs the two small networks of a transducer for one window. The prediction network (`decoder`) gets each
/// token that was found. The joint network combines its output with a frame of sound and predicts the next
/// token.
///
/// The arrays are allocated once, for speed. Throws ASRError `processingFailed` for unexpected results. Not
/// thread-safe.
class TdtModelInference {
public:
    /// Continues from `state` and shares its arrays: `runDecoder` overwrites them, although `state` is const.
    TdtModelInference(const platform::MLModel& decoder, const platform::MLModel& joint, int encoderHiddenSize,
                      const TdtDecoderState& state);

    /// Feeds a token to the prediction network. The next calls of `runJoint` use its output.
    void runDecoder(int token);
    /// Passes an output of the prediction network to the next calls of `runJoint`. Despite the name, scales
    /// no values, but only copies them from [1, 640, 1] or [1, 1, 640] into the joint network's layout.
    void normalizeDecoderProjection(const platform::MLMultiArray& projection);
    /// Returns what the joint network predicts for a frame. `needsTopK` requests the best tokens, too.
    TdtJointDecision runJoint(const EncoderFrameView& encoderFrames, std::int64_t frame, bool needsTopK);

private:
    const platform::MLModel decoder_, joint_;
    const platform::MLMultiArray token_, encoderStep_, decoderStep_;
    const platform::MLDictionaryFeatureProvider decoderInput_, jointInput_;
    const platform::MLPredictionOptions decoderOptions_, jointOptions_;
    platform::MLModel::Features jointOutput_; ///< has the arrays to which the last decision refers
};

} // namespace vantor
