#include "VantorAudio/Foundation/AudioSampleSource.h"

#include "Platform/Audio/AVAudioConverter.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/System/Date.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace vantor::AudioSourceFactory {

using platform::AudioError;
using platform::AVAudioConverter;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using platform::Path;

namespace {

constexpr std::size_t blockFrames = 16384;

const AppLogger& logger() {
    static const AppLogger instance("AudioSourceFactory");
    return instance;
}

/// A file for samples that is gone when this is; a mapping of it lives on.
struct TemporaryFile {
    Path path = platform::folders::temporary() / ("vantoraudio-streaming-" + platform::uuid() + ".raw");
    ~TemporaryFile() {
        try {
            platform::files::remove(path);
        } catch (const platform::FileError& error) {
            logger().warning(error.what());
        }
    }
};

AVAudioConverter makeConverter(const AVAudioFormat& source, const AVAudioFormat& target) {
    try {
        return {source, target};
    } catch (const AudioError&) {
        throw AudioSourceError("Unsupported audio format " + source.description() +
                               "; failed to create converter");
    }
}

/// Returns the number of samples written.
std::int64_t convert(platform::AVAudioFile& audio, const AVAudioFormat& target, platform::File& output) {
    const AVAudioFormat& source = audio.processingFormat();
    AVAudioConverter converter = makeConverter(source, target);
    AVAudioPCMBuffer input(source, blockFrames);
    AVAudioPCMBuffer converted(
        target, std::max<std::size_t>(
                    1024, std::size_t(std::ceil(target.sampleRate * blockFrames / source.sampleRate))));
    const auto nextInput = [&]() -> AVAudioConverter::Input {
        platform::checkCancellation();
        try {
            audio.read(input);
        } catch (const AudioError& error) {
            throw AudioSourceError(fmt::format("Failed while reading audio: {}", error.what()));
        }
        if (input.frameLength() == 0) return {};
        return {AVAudioConverter::InputStatus::haveData, &input};
    };

    std::int64_t written = 0;
    for (auto status = AVAudioConverter::OutputStatus::haveData;
         status != AVAudioConverter::OutputStatus::endOfStream;) {
        try {
            status = converter.convert(converted, nextInput);
        } catch (const AudioError& error) {
            throw AudioSourceError(fmt::format("Audio conversion failed: {}", error.what()));
        }
        output.write(converted.floatChannelData(0), converted.frameLength() * sizeof(float));
        written += std::int64_t(converted.frameLength());
    }
    return written;
}

std::shared_ptr<const DiskBackedAudioSampleSource> convertedSource(const Path& file, int targetSampleRate) {
    platform::AVAudioFile audio(file);
    const AVAudioFormat &source = audio.processingFormat(),
                        target = AVAudioFormat::standard(targetSampleRate, 1);
    const auto rate = [](double value) {
        return platform::numbers::shortest(value, /*wholeWithPoint=*/true);
    };
    logger().debug(fmt::format("Streaming conversion {}Hz×{}ch → {}Hz×{}ch", rate(source.sampleRate),
                               source.channelCount, rate(target.sampleRate), target.channelCount));
    const TemporaryFile temporary;
    platform::File output(temporary.path, platform::File::Mode::create);
    const std::int64_t written = convert(audio, target, output);
    output.close();
    logger().debug(
        fmt::format("Streaming audio temp file size={} bytes", written * std::int64_t(sizeof(float))));
    logger().debug(fmt::format("Streaming audio total samples={}", written));
    return std::make_shared<DiskBackedAudioSampleSource>(platform::MemoryMap(temporary.path));
}

std::shared_ptr<const DiskBackedAudioSampleSource> makeSource(const Path& file, int targetSampleRate) {
    if (platform::text::lowercased(file.extension().string()) == ".wav") {
        platform::MemoryMap bytes(file);
        if (const auto layout = PcmWavLayout::parse(bytes.text(), targetSampleRate)) {
            logger().debug(fmt::format("Mapped PCM wav in place: {} samples", layout->sampleCount));
            return std::make_shared<DiskBackedAudioSampleSource>(std::move(bytes), *layout);
        }
    }
    return convertedSource(file, targetSampleRate);
}

} // namespace

Result makeDiskBackedSource(const Path& file, int targetSampleRate) {
    const double start = platform::clocks::steadySeconds();
    try {
        auto source = makeSource(file, targetSampleRate);
        return {std::move(source), platform::clocks::steadySeconds() - start};
    } catch (const AudioSourceError& error) {
        logger().error(fmt::format("Streaming conversion failed before file mapping: {}", error.what()));
        throw;
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) {
        const std::string message = fmt::format("Streaming audio source creation failed: {}", error.what());
        logger().error(message);
        throw AudioSourceError(message);
    }
}

} // namespace vantor::AudioSourceFactory
