#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <cstdint>
#include <mutex>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

/// Live sound on its way to a recogniser, as 16 kHz mono samples. It comes in buffers of any format, which
/// are one signal. Positions count samples since the last `clear`. Any thread; nothing here takes long.
class LiveAudio {
public:
    /// Throws platform::AudioError, and adds nothing, for a rate that no sound has.
    void append(const platform::AVAudioPCMBuffer& buffer);
    void appendSilence(std::int64_t count);
    /// The last few samples no longer wait for those that follow them. Returns `end()`.
    std::int64_t finishSignal();

    std::int64_t begin() const; ///< of what is still here
    std::int64_t end() const;
    std::vector<float> samples(std::int64_t from, std::int64_t until) const;
    void release(std::int64_t until); ///< nobody needs what is before it
    void clear();

private:
    mutable std::mutex mutex_;
    platform::SampleConverter converter_{ASRConstants::sampleRate};
    std::vector<float> samples_;
    std::size_t released_ = 0; ///< of `samples_`
    std::int64_t begin_ = 0;
};

} // namespace vantor
