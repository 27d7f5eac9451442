#include "Platform/Audio/Resampler.h"

#include "Platform/Audio/AudioError.h"

#include <vector>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

namespace platform {

namespace {

/// Returns any layout with this number of channels, as the mixing matrix below ignores their positions.
AVChannelLayout layoutOf(int channels) {
    AVChannelLayout layout{};
    av_channel_layout_from_mask(&layout, (std::uint64_t{1} << channels) - 1);
    return layout;
}

/// Returns the weight of each source channel in each target channel, row-major by target. Mono is the average
/// of all channels. A single source channel goes to all target channels. Otherwise, each channel goes to the
/// one with the same number.
std::vector<double> mixingMatrix(int from, int to) {
    std::vector<double> weights(static_cast<std::size_t>(from) * to, 0.0);
    for (int target = 0; target < to; ++target) {
        for (int source = 0; source < from; ++source) {
            double& weight = weights[static_cast<std::size_t>(target) * from + source];
            if (to == 1) {
                weight = 1.0 / from;
            } else if (from == 1 || source == target) {
                weight = 1.0;
            }
        }
    }
    return weights;
}

AudioError unsupported() {
    return {AudioError::Case::formatUnsupported, "Conversion between these audio formats is not supported."};
}

} // namespace

Resampler::Resampler(const Format& source, const Format& target)
    : context_(nullptr, [](SwrContext* context) { swr_free(&context); }) {
    AVChannelLayout from = layoutOf(source.channels), to = layoutOf(target.channels);
    SwrContext* context = nullptr;
    int status = swr_alloc_set_opts2(&context, &to, target.type, target.rate, &from, source.type, source.rate,
                                     0, nullptr);
    context_.reset(context);
    if (status >= 0) {
        av_opt_set_sample_fmt(context, "internal_sample_fmt", AV_SAMPLE_FMT_FLTP, 0);
        // The length of the filter that removes frequencies above the target's range, in frames of the lower
        // rate. With 128 frames and a target rate of 16 kHz, everything up to 7.5 kHz stays, and everything
        // above 8.15 kHz is reduced by 90 dB. With the library's default of 32 frames, a whole kilohertz
        // would alias, which means that it's heard at wrong frequencies.
        av_opt_set_int(context, "filter_size", 128, 0);
        if (source.channels != target.channels) {
            status = swr_set_matrix(context, mixingMatrix(source.channels, target.channels).data(),
                                    source.channels);
        }
    }
    if (status < 0) throw unsupported();
    restart();
}

Resampler::~Resampler() = default;
Resampler::Resampler(Resampler&&) noexcept = default;
Resampler& Resampler::operator=(Resampler&&) noexcept = default;

void Resampler::restart() {
    if (swr_init(context_.get()) < 0) throw unsupported();
}

int Resampler::maxOutputFrames(int count) const { return swr_get_out_samples(context_.get(), count); }

int Resampler::convert(std::uint8_t* const* output, int capacity, const std::uint8_t* const* input,
                       int count) {
    const int frames = swr_convert(context_.get(), const_cast<std::uint8_t**>(output), capacity,
                                   const_cast<const std::uint8_t**>(input), count);
    if (frames < 0) throw AudioError(AudioError::Case::conversionFailed, "The audio conversion failed.");
    return frames;
}

} // namespace platform
