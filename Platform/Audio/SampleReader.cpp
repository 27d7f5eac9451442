#include "Platform/Audio/SampleReader.h"

#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace platform {

namespace {

constexpr double pieceSeconds = 30;
/// The maximum length of a piece, for all channels together. Saves memory if a file has, or claims to have,
/// many channels and a high sample rate.
constexpr std::size_t maxPieceSamples = 1 << 24;

/// Returns the number of the frame at this time, or 0 if the time is negative or NaN. The limit of 1e15 keeps
/// the result within the range of the integer. It's far beyond the end of any file.
std::int64_t frameAt(double seconds, double sampleRate) {
    return static_cast<std::int64_t>(std::min(std::max(0.0, seconds * sampleRate), 1e15));
}

} // namespace

SampleReader::SampleReader(const Path& path, double sampleRate, Mix mix, double startSeconds,
                           std::optional<double> endSeconds)
    : file_(path),
      mix_(std::move(mix)),
      converter_(sampleRate),
      framesToSkip_(frameAt(startSeconds, file_.processingFormat().sampleRate)),
      framesToRead_(std::numeric_limits<std::int64_t>::max()) {
    if (endSeconds) {
        const std::int64_t end = frameAt(*endSeconds, file_.processingFormat().sampleRate);
        framesToRead_ = std::max<std::int64_t>(end - framesToSkip_, 0);
    }
}

void SampleReader::read(std::vector<float>& samples) {
    if (isAtEnd_) return;
    checkCancellation();
    file_.skip(std::exchange(framesToSkip_, 0));
    const AVAudioFormat& format = file_.processingFormat();
    const auto maxFrames = std::min(static_cast<std::size_t>(pieceSeconds * format.sampleRate),
                                    maxPieceSamples / format.channelCount);
    const auto frames = std::min(static_cast<std::int64_t>(maxFrames), framesToRead_);
    AVAudioPCMBuffer piece(format, static_cast<std::size_t>(frames));
    file_.read(piece);
    framesToRead_ -= static_cast<std::int64_t>(piece.frameLength());
    isAtEnd_ = framesToRead_ == 0 || piece.frameLength() == 0;
    if (piece.frameLength() > 0) converter_.convert(mix_(piece), format.sampleRate, samples);
    if (isAtEnd_) converter_.finish(samples);
}

std::vector<float> SampleReader::readAll() {
    std::vector<float> samples;
    try {
        // Reserves the memory at once. A growing vector would be copied, and a long recording would need
        // twice its size.
        const std::int64_t frames =
            std::clamp<std::int64_t>(file_.estimatedLength() - framesToSkip_, 0, framesToRead_);
        const double seconds = static_cast<double>(frames) / file_.processingFormat().sampleRate + 1;
        samples.reserve(static_cast<std::size_t>(seconds * converter_.targetRate()));
    } catch (const std::exception&) {
        // The header promises more than the machine can hold. The audio may be shorter.
    }
    while (!isAtEnd_) read(samples);
    return samples;
}

} // namespace platform
