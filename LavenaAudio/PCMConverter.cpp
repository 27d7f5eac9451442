#include "LavenaAudio/PCMConverter.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"

#include <cstddef>

namespace lavena {

using platform::AVAudioConverter;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;

namespace {

const AVAudioFormat targetFormat = AVAudioFormat::standard(16'000, 1);

std::vector<float> samplesOf(const AVAudioPCMBuffer& mono) {
    const float* data = mono.floatChannelData(0);
    return {data, data + mono.frameLength()};
}

} // namespace

std::vector<float> PCMConverter::convert(const AVAudioPCMBuffer& buffer) {
    const AVAudioFormat& format = buffer.format();
    if (format.sampleRate == targetFormat.sampleRate && format.channelCount == 1 &&
        buffer.floatChannelData(0))
        return samplesOf(buffer);
    if (!converter_ || converter_->sourceFormat() != format) converter_.emplace(format, targetFormat);

    const double length = targetFormat.sampleRate / format.sampleRate * double(buffer.frameLength());
    AVAudioPCMBuffer output(targetFormat, std::size_t(length) + 32);
    bool isTaken = false;
    converter_->convert(output, [&]() -> AVAudioConverter::Input {
        if (isTaken) return {AVAudioConverter::InputStatus::noDataNow};
        isTaken = true;
        return {AVAudioConverter::InputStatus::haveData, &buffer};
    });
    return samplesOf(output);
}

std::vector<float> PCMConverter::flush() {
    if (!converter_) return {};
    AVAudioPCMBuffer output(targetFormat, 8192);
    converter_->convert(output, [] { return AVAudioConverter::Input(); });
    return samplesOf(output);
}

} // namespace lavena
