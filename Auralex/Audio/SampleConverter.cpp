#include "Auralex/Audio/SampleConverter.h"

#include "Auralex/Models/Constants.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"

#include <utility>

namespace auralex {

using platform::AVAudioConverter;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;

namespace {

const AVAudioFormat samplesFormat = AVAudioFormat::standard(Constants::sampleRate, 1);

} // namespace

SampleConverter::SampleConverter(const AVAudioFormat& source) : converter_(source, samplesFormat) {}

void SampleConverter::convert(const AVAudioPCMBuffer& buffer, std::vector<float>& samples) {
    run(&buffer, samples);
}

void SampleConverter::finish(std::vector<float>& samples) { run(nullptr, samples); }

void SampleConverter::run(const AVAudioPCMBuffer* buffer, std::vector<float>& samples) {
    using Status = AVAudioConverter::InputStatus;
    const Status afterwards = buffer ? Status::noDataNow : Status::endOfStream;
    const double frames = buffer ? static_cast<double>(buffer->frameLength()) : 0;
    // With room for what was held back before, or the converter would keep the rest of the input in memory.
    const double room = frames * Constants::sampleRate / converter_.sourceFormat().sampleRate + 1'000;
    AVAudioPCMBuffer converted(samplesFormat, static_cast<std::size_t>(room));
    AVAudioConverter::OutputStatus status;
    do {
        status = converter_.convert(converted, [&]() -> AVAudioConverter::Input {
            const auto* input = std::exchange(buffer, nullptr); // once, or it would be heard again
            return {input ? Status::haveData : afterwards, input};
        });
        const float* sound = converted.floatChannelData(0);
        samples.insert(samples.end(), sound, sound + converted.frameLength());
    } while (status == AVAudioConverter::OutputStatus::haveData);
}

} // namespace auralex
