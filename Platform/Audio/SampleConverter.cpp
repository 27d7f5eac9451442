#include "Platform/Audio/SampleConverter.h"

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/Resampler.h"

#include <algorithm>
#include <cmath>

namespace platform {

namespace {

/// How many samples to convert at a time. The library copies its input several times: small pieces save
/// memory.
constexpr std::size_t pieceLength = 1 << 14;

int validRate(double rate) {
    if (!AVAudioFormat{rate, 1}.isValid()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "Unsupported audio format: " + AVAudioFormat{rate, 1}.description());
    }
    return static_cast<int>(std::lround(rate));
}

} // namespace

void replaceInvalidSamples(std::span<float> samples) {
    // Real sound hardly exceeds 1. The limit needn't be exact.
    constexpr float maxSample = 50;
    for (float& sample : samples)
        sample = std::isfinite(sample) ? std::clamp(sample, -maxSample, maxSample) : 0;
}

SampleConverter::SampleConverter(double targetRate)
    : targetRate_(validRate(targetRate)), sourceRate_(targetRate_) {}

SampleConverter::~SampleConverter() = default;
SampleConverter::SampleConverter(SampleConverter&&) noexcept = default;
SampleConverter& SampleConverter::operator=(SampleConverter&&) noexcept = default;

double SampleConverter::pendingSamples() const {
    return static_cast<double>(inputCount_) * targetRate_ / sourceRate_ - static_cast<double>(outputCount_);
}

void SampleConverter::convert(std::span<const float> samples, double sourceRate,
                              std::vector<float>& converted) {
    if (samples.empty()) return;
    if (const int rate = validRate(sourceRate); rate != sourceRate_) changeSourceRate(rate, converted);
    while (!samples.empty()) {
        const auto piece = samples.first(std::min(samples.size(), pieceLength));
        samples = samples.subspan(piece.size());
        piece_.assign(piece.begin(), piece.end());
        replaceInvalidSamples(piece_);
        inputCount_ += std::ssize(piece);
        convertPiece(converted);
    }
}

void SampleConverter::changeSourceRate(int sourceRate, std::vector<float>& converted) {
    std::unique_ptr<Resampler> next;
    if (sourceRate != targetRate_)
        next = std::make_unique<Resampler>(Resampler::Format{AV_SAMPLE_FMT_FLT, sourceRate, 1},
                                           Resampler::Format{AV_SAMPLE_FMT_FLT, targetRate_, 1});
    finish(converted);
    resampler_ = std::move(next);
    sourceRate_ = sourceRate;
}

void SampleConverter::finish(std::vector<float>& converted) {
    if (resampler_) {
        // Silence after the end flushes the filter, even if the stream was shorter than the filter.
        const auto rest = static_cast<std::size_t>(std::nearbyint(std::max(0.0, pendingSamples())));
        const std::size_t end = converted.size() + rest;
        piece_.assign(pieceLength, 0.0f);
        while (converted.size() < end) convertPiece(converted);
        converted.resize(end);
    }
    reset();
}

void SampleConverter::reset() {
    if (resampler_) resampler_->restart();
    inputCount_ = outputCount_ = 0;
}

void SampleConverter::convertPiece(std::vector<float>& converted) {
    const std::size_t length = converted.size();
    if (!resampler_) {
        converted.insert(converted.end(), piece_.begin(), piece_.end());
    } else {
        const auto count = static_cast<int>(piece_.size());
        const int capacity = resampler_->maxOutputFrames(count);
        converted.resize(length + static_cast<std::size_t>(capacity));
        auto* output = reinterpret_cast<std::uint8_t*>(converted.data() + length);
        const auto* input = reinterpret_cast<const std::uint8_t*>(piece_.data());
        const int outputFrames = resampler_->convert(&output, capacity, &input, count);
        converted.resize(length + static_cast<std::size_t>(outputFrames));
    }
    outputCount_ += static_cast<std::int64_t>(converted.size() - length);
}

} // namespace platform
