#include "VantorAudio/Transducer/ChunkProcessor.h"

#include "VantorAudio/Recognition/ASRError.h"

namespace vantor {

ASRResult ChunkProcessor::process(const AsrManager&, double, const ProgressHandler&,
                                  std::optional<Language>) const {
    throw ASRError::processingFailed("Recordings of more than 15 s can't be transcribed yet.");
}

} // namespace vantor
