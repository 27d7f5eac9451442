#include "Platform/Audio/AVAudioConverter.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/Resampler.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace platform {

namespace {

/// The library counts frames in ints.
constexpr std::size_t largestPiece = 1 << 20;
/// It copies what it is given several times over: less at once is less memory.
constexpr std::size_t inputPiece = 1 << 14;

Resampler::Layout layoutOf(const AVAudioFormat& format) {
    if (!format.isValid()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "No audio has this format: " + format.description());
    }
    AVSampleFormat type = AV_SAMPLE_FMT_FLT;
    switch (format.sampleType) {
    case AVAudioFormat::SampleType::float32:
        break;
    case AVAudioFormat::SampleType::float64:
        type = AV_SAMPLE_FMT_DBL;
        break;
    case AVAudioFormat::SampleType::int16:
        type = AV_SAMPLE_FMT_S16;
        break;
    case AVAudioFormat::SampleType::int32:
        type = AV_SAMPLE_FMT_S32;
        break;
    }
    if (!format.interleaved) type = av_get_planar_sample_fmt(type);
    return {type, static_cast<int>(std::lround(format.sampleRate)), static_cast<int>(format.channelCount)};
}

/// Where each run of a buffer stands `frame` frames after its start.
void pointTo(std::vector<std::uint8_t*>& runs, const AVAudioPCMBuffer& buffer, std::size_t frame) {
    const auto& format = buffer.format();
    runs.resize(format.interleaved ? 1 : format.channelCount);
    for (std::size_t run = 0; run < runs.size(); ++run) {
        auto* bytes = const_cast<std::byte*>(buffer.data(run)) + frame * format.bytesPerFrame();
        runs[run] = reinterpret_cast<std::uint8_t*>(bytes);
    }
}

} // namespace

struct AVAudioConverter::State {
    AVAudioFormat source, target;
    Resampler resampler;
    std::uint64_t framesIn = 0, framesOut = 0;
    bool ended = false; ///< the input, not yet the output
    std::vector<std::uint8_t*> inputRuns, outputRuns;

    State(const AVAudioFormat& from, const AVAudioFormat& to)
        : source(from), target(to), resampler(layoutOf(from), layoutOf(to)) {}

    /// What the whole stream amounts to; the library gives some frames more or fewer at its end.
    std::uint64_t framesDue() const {
        return static_cast<std::uint64_t>(
            std::nearbyint(static_cast<double>(framesIn) * target.sampleRate / source.sampleRate));
    }

    void restart() {
        resampler.restart();
        framesIn = framesOut = 0;
        ended = false;
    }

    /// Appends to the output what fits.
    std::size_t run(AVAudioPCMBuffer& output, std::size_t room, const std::uint8_t* const* input,
                    std::size_t count) {
        pointTo(outputRuns, output, output.frameLength());
        const int frames =
            resampler.convert(outputRuns.data(), static_cast<int>(std::min(room, largestPiece)), input,
                              static_cast<int>(count));
        output.setFrameLength(output.frameLength() + frames);
        framesOut += frames;
        return frames;
    }

    void take(AVAudioPCMBuffer& output, const AVAudioPCMBuffer* input) {
        if (!input || input->format() != source) {
            throw AudioError(AudioError::Case::formatUnsupported,
                             "The input has not the converter's source format.");
        }
        for (std::size_t frame = 0; frame < input->frameLength();) {
            const std::size_t count = std::min(input->frameLength() - frame, inputPiece);
            pointTo(inputRuns, *input, frame);
            run(output, output.frameCapacity() - output.frameLength(), inputRuns.data(), count);
            frame += count;
            framesIn += count;
        }
    }

    /// The library forgets a stream that is shorter than its filter: silence behind it pushes it through.
    void lengthen(AVAudioPCMBuffer& output) {
        const double ratio = std::max(1.0, source.sampleRate / target.sampleRate);
        AVAudioPCMBuffer silence(source, static_cast<std::size_t>(ratio * 2 * Resampler::filterLength));
        pointTo(inputRuns, silence, 0);
        run(output, std::min<std::size_t>(output.frameCapacity(), framesDue()), inputRuns.data(),
            silence.frameCapacity());
    }

    /// Fills the output from the stream's end. True when all is out.
    bool finish(AVAudioPCMBuffer& output) {
        while (framesOut < framesDue() && output.frameLength() < output.frameCapacity()) {
            const auto room = std::min<std::uint64_t>(framesDue() - framesOut,
                                                      output.frameCapacity() - output.frameLength());
            if (run(output, room, nullptr, 0) > 0) continue;
            const auto length = output.frameLength();
            pointTo(outputRuns, output, length);
            for (auto* bytes : outputRuns) std::fill_n(bytes, room * target.bytesPerFrame(), std::uint8_t{0});
            output.setFrameLength(length + room);
            framesOut += room;
        }
        return framesOut >= framesDue();
    }
};

AVAudioConverter::AVAudioConverter(const AVAudioFormat& source, const AVAudioFormat& target)
    : state_(std::make_unique<State>(source, target)) {}
AVAudioConverter::~AVAudioConverter() = default;
AVAudioConverter::AVAudioConverter(AVAudioConverter&&) noexcept = default;
AVAudioConverter& AVAudioConverter::operator=(AVAudioConverter&&) noexcept = default;

const AVAudioFormat& AVAudioConverter::sourceFormat() const { return state_->source; }
const AVAudioFormat& AVAudioConverter::targetFormat() const { return state_->target; }

AVAudioConverter::OutputStatus AVAudioConverter::convert(AVAudioPCMBuffer& output,
                                                         const InputCallback& nextInput) {
    auto& state = *state_;
    if (output.format() != state.target) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "The output has not the converter's target format.");
    }
    output.setFrameLength(0);
    // What had no room in an earlier output comes first.
    if (!state.ended && state.framesIn > 0) {
        state.inputRuns.assign(state.source.channelCount, nullptr);
        state.run(output, output.frameCapacity(), state.inputRuns.data(), 0);
    }
    while (!state.ended) {
        if (output.frameLength() == output.frameCapacity()) return OutputStatus::haveData;
        const Input input = nextInput();
        if (input.status == InputStatus::noDataNow) return OutputStatus::inputRanDry;
        if (input.status == InputStatus::haveData) {
            state.take(output, input.buffer);
        } else {
            state.ended = true;
            if (state.framesIn > 0 && state.framesOut == 0) state.lengthen(output);
        }
    }
    if (!state.finish(output)) return OutputStatus::haveData;
    state.restart();
    return OutputStatus::endOfStream;
}

} // namespace platform
