#include "Platform/Audio/AVAudioFormat.h"

#include <fmt/format.h>

namespace platform {

namespace {

struct Kind {
    std::size_t bytes;
    const char* name;
};

Kind kindOf(AVAudioFormat::SampleType type) {
    switch (type) {
    case AVAudioFormat::SampleType::float64:
        return {8, "Float64"};
    case AVAudioFormat::SampleType::int16:
        return {2, "Int16"};
    case AVAudioFormat::SampleType::int32:
        return {4, "Int32"};
    case AVAudioFormat::SampleType::float32:
        break;
    }
    return {4, "Float32"};
}

} // namespace

std::size_t AVAudioFormat::bytesPerSample() const { return kindOf(sampleType).bytes; }

std::string AVAudioFormat::description() const {
    return fmt::format("{} ch, {} Hz, {}, {}", channelCount, sampleRate, kindOf(sampleType).name,
                       interleaved ? "interleaved" : "deinterleaved");
}

} // namespace platform
