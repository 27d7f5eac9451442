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

/// Buffers live sound for a recogniser, as 16 kHz mono samples. Accepts buffers of any format and treats them
/// as one continuous signal. Positions count samples since the last `clear`. Thread-safe; no call takes long.
class LiveAudio {
public:
    /// Throws platform::AudioError and adds nothing if the sample rate is impossible.
    void append(const platform::AVAudioPCMBuffer& buffer);
    void appendSilence(std::int64_t count);
    /// Adds the last few samples, which `append` holds back because converting them needs those that follow.
    /// Returns `end()`.
    std::int64_t flush();

    std::int64_t begin() const; ///< position of the first sample that is still buffered
    std::int64_t end() const;
    std::vector<float> samples(std::int64_t from, std::int64_t until) const;
    void release(std::int64_t until); ///< discards the samples before that position
    void clear();

private:
    /// Returns the number of samples that aren't released. The caller has locked the mutex.
    std::int64_t bufferedCount() const { return std::ssize(samples_) - std::int64_t(released_); }

    mutable std::mutex mutex_;
    platform::SampleConverter converter_{ASRConstants::sampleRate};
    std::vector<float> samples_;
    std::size_t released_ = 0; ///< number of released samples that are still at the front of `samples_`
    std::int64_t begin_ = 0;   ///< position in the stream of the first sample that isn't released
};

} // namespace vantor
