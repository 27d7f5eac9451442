#include "Auralex/Audio/AudioFileReader.h"

#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace auralex {

using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;

namespace {

/// 0 for not-a-number too; the end of time is far behind every file's.
std::int64_t frameAt(double seconds, double sampleRate) {
    return static_cast<std::int64_t>(std::min(std::max(0.0, seconds * sampleRate), 1e15));
}

} // namespace

AudioFileReader::AudioFileReader(const platform::Path& path, AudioInputOptions::ChannelMode channelMode,
                                 double startTime, std::optional<double> endTime)
    : file_(path),
      channelMode_(std::move(channelMode)),
      framesLeft_(std::numeric_limits<std::int64_t>::max()),
      converter_(AVAudioFormat::standard(file_.processingFormat().sampleRate, 1)) {
    const double rate = file_.processingFormat().sampleRate;
    const std::int64_t start = frameAt(startTime, rate);
    file_.setFramePosition(start);
    if (endTime) framesLeft_ = std::max<std::int64_t>(frameAt(*endTime, rate) - start, 0);
}

void AudioFileReader::read(std::vector<float>& samples, std::size_t count) {
    for (const std::size_t enough = samples.size() + count; samples.size() < enough && !isAtEnd_;) {
        platform::checkCancellation();
        readPiece(samples);
    }
}

void AudioFileReader::readPiece(std::vector<float>& samples) {
    const auto length = std::min<std::int64_t>(framesLeft_, Constants::defaultAudioReadFrameSize);
    AVAudioPCMBuffer piece(file_.processingFormat(), static_cast<std::size_t>(length));
    try {
        file_.read(piece);
    } catch (const platform::AudioError& error) {
        throw WhisperError(WhisperError::Case::loadAudioFailed,
                           std::string("Failed to read audio file: ") + error.what());
    }
    framesLeft_ -= static_cast<std::int64_t>(piece.frameLength());
    isAtEnd_ = framesLeft_ == 0 || std::cmp_less(piece.frameLength(), length);
    converter_.convert(AudioProcessor::convertToMono(std::move(piece), channelMode_), samples);
    if (isAtEnd_) converter_.finish(samples);
}

std::size_t AudioFileReader::estimatedCount() const {
    const std::int64_t frames =
        std::clamp<std::int64_t>(file_.estimatedLength() - file_.framePosition(), 0, framesLeft_);
    return static_cast<std::size_t>(static_cast<double>(frames) * Constants::sampleRate /
                                    file_.processingFormat().sampleRate);
}

} // namespace auralex
