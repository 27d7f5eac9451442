#include "VantorAudio/Transducer/TdtDecoderState.h"

#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <string>

namespace vantor {
namespace {

platform::MLMultiArray zeros(int layers) {
    return ANEMemoryUtils::createAlignedArray({layers, 1, ASRConstants::decoderHiddenSize},
                                              platform::MLMultiArrayDataType::float32);
}

} // namespace

TdtDecoderState::TdtDecoderState(int decoderLayers)
    : hiddenState(zeros(decoderLayers)), cellState(zeros(decoderLayers)) {}

TdtDecoderState TdtDecoderState::copy() const {
    TdtDecoderState other = *this;
    other.hiddenState = hiddenState.copy();
    other.cellState = cellState.copy();
    other.predictorOutput.reset(); // the decoder calculates it again
    return other;
}

void TdtDecoderState::update(const platform::MLFeatureProvider& output) {
    if (auto hidden = output.multiArray("h_out")) hiddenState = std::move(*hidden);
    if (auto cell = output.multiArray("c_out")) cellState = std::move(*cell);
}

int TdtDurationMapping::mapDurationBin(int binIndex, const std::vector<int>& durationBins) {
    if (binIndex < 0 || binIndex >= int(durationBins.size()))
        throw ASRError::processingFailed("Duration bin index out of range: " + std::to_string(binIndex));
    return durationBins[std::size_t(binIndex)];
}

} // namespace vantor
