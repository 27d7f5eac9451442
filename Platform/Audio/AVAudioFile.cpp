#include "Platform/Audio/AVAudioFile.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/Resampler.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <optional>
#include <string_view>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
}

namespace platform {

namespace {

template<class T, void (*release)(T**)>
struct Release {
    void operator()(T* object) const { release(&object); }
};

/// Decodes a file's sound from its start to its end, once.
class Decoder {
public:
    explicit Decoder(const Path& path) : path_(path) {
        // The library's complaints arrive as error codes; its text would land in the terminal.
        av_log_set_level(AV_LOG_QUIET);
        open();
        if (!decodeFrame()) atEnd_ = true;
        const auto* parameters = format_->streams[stream_]->codecpar;
        // The first frame knows the rate better than the header, which leaves out what the codec doubles.
        const int rate = atEnd_ ? parameters->sample_rate : frame_->sample_rate;
        const int channels = atEnd_ ? parameters->ch_layout.nb_channels : frame_->ch_layout.nb_channels;
        processingFormat_ = AVAudioFormat::standard(rate, std::max(channels, 0));
        if (!processingFormat_.isValid()) throw unsupported("its sound has no rate or no channels");
        runs_.resize(processingFormat_.channelCount);
        if (!atEnd_) convertFrame();
    }

    const AVAudioFormat& processingFormat() const { return processingFormat_; }

    std::int64_t estimatedLength() const {
        if (format_->duration <= 0) return 0; // unknown
        return av_rescale(format_->duration, std::lround(processingFormat_.sampleRate), AV_TIME_BASE);
    }

    /// Frames decoded and not yet taken; goes on decoding when there are none. 0 at the end.
    std::size_t available() {
        while (taken_ == length_ && !atEnd_) {
            if (decodeFrame()) {
                convertFrame();
            } else {
                atEnd_ = true;
            }
        }
        return length_ - taken_;
    }

    /// At most as many frames as are available.
    void take(std::size_t count) { taken_ += count; }
    const float* channel(std::size_t index) const { return runs_[index].data() + taken_; }

private:
    AudioError unsupported(const std::string& cause) const {
        return {AudioError::Case::fileUnsupported,
                path_.string() + " cannot be read as sound: " + cause + "."};
    }

    AudioError failure(AudioError::Case kind, int status) const {
        char text[AV_ERROR_MAX_STRING_SIZE] = {};
        av_strerror(status, text, sizeof text);
        return {kind, path_.string() + " cannot be read: " + text};
    }

    void open() {
        AVFormatContext* format = avformat_alloc_context();
        // A path is never an address, and a play list inside a file reaches nothing but files.
        AVDictionary* options = nullptr;
        av_dict_set(&options, "protocol_whitelist", "file", 0);
        int status = avformat_open_input(&format, ("file:" + path_.string()).c_str(), nullptr, &options);
        av_dict_free(&options);
        format_.reset(format); // freed and null after a failure
        if (status == AVERROR(ENOENT))
            throw AudioError(AudioError::Case::fileMissing, "There is no file " + path_.string() + ".");
        if (status == AVERROR_INVALIDDATA) throw unsupported("no known kind of sound file");
        if (status >= 0) status = avformat_find_stream_info(format, nullptr);
        if (status < 0) throw failure(AudioError::Case::fileUnreadable, status);

        const AVCodec* codec = nullptr;
        stream_ = av_find_best_stream(format, AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
        if (stream_ == AVERROR_DECODER_NOT_FOUND)
            throw unsupported("its sound is in a form that this machine cannot decode");
        if (stream_ < 0) throw unsupported("there is no sound in it");
        for (unsigned index = 0; index < format->nb_streams; ++index) {
            if (static_cast<int>(index) != stream_) format->streams[index]->discard = AVDISCARD_ALL;
        }

        codec_.reset(avcodec_alloc_context3(codec));
        status = avcodec_parameters_to_context(codec_.get(), format->streams[stream_]->codecpar);
        if (status >= 0) {
            codec_->pkt_timebase = format->streams[stream_]->time_base;
            status = avcodec_open2(codec_.get(), codec, nullptr);
        }
        if (status < 0) throw failure(AudioError::Case::fileUnsupported, status);
        packet_.reset(av_packet_alloc());
        frame_.reset(av_frame_alloc());
    }

    /// False at the end of the sound. A damaged stretch is skipped; a damaged end is the end.
    bool decodeFrame() {
        for (;;) {
            const int status = avcodec_receive_frame(codec_.get(), frame_.get());
            if (status >= 0) return true;
            if (status == AVERROR_EOF) return false;
            sendPacket();
        }
    }

    void sendPacket() {
        int status;
        do {
            av_packet_unref(packet_.get());
            status = av_read_frame(format_.get(), packet_.get());
        } while (status >= 0 && packet_->stream_index != stream_);
        if (status < 0) {
            if (format_->pb && format_->pb->error < 0 && format_->pb->error != AVERROR_EOF) {
                throw failure(AudioError::Case::fileUnreadable, format_->pb->error);
            }
            avcodec_send_packet(codec_.get(), nullptr);
            return;
        }
        avcodec_send_packet(codec_.get(), packet_.get());
    }

    void convertFrame() {
        const Resampler::Layout layout{static_cast<AVSampleFormat>(frame_->format), frame_->sample_rate,
                                       frame_->ch_layout.nb_channels};
        if (!resampler_ || layout != layout_) {
            const Resampler::Layout target{AV_SAMPLE_FMT_FLTP, static_cast<int>(processingFormat_.sampleRate),
                                           static_cast<int>(processingFormat_.channelCount)};
            resampler_.emplace(layout, target);
            layout_ = layout;
        }
        const auto room = static_cast<std::size_t>(std::ceil(static_cast<double>(soundFrames()) *
                                                             processingFormat_.sampleRate / layout.rate)) +
                          1;
        std::vector<std::uint8_t*> pointers;
        for (auto& run : runs_) {
            if (run.size() < room) run.resize(room);
            pointers.push_back(reinterpret_cast<std::uint8_t*>(run.data()));
        }
        taken_ = 0;
        length_ = resampler_->convert(pointers.data(), static_cast<int>(room), frame_->extended_data,
                                      soundFrames());
    }

    /// How many of the frame's samples are sound. An MP4 file tells by the duration of its last packet what
    /// the encoder added at the end; the decoder doesn't look at it.
    int soundFrames() const {
        const auto* stream = format_->streams[stream_];
        if (packet_->duration <= 0 || !std::string_view(format_->iformat->name).starts_with("mov"))
            return frame_->nb_samples;
        const auto duration = av_rescale_q(packet_->duration, stream->time_base, {1, frame_->sample_rate});
        return static_cast<int>(std::min<std::int64_t>(frame_->nb_samples, duration));
    }

    Path path_;
    std::unique_ptr<AVFormatContext, Release<AVFormatContext, avformat_close_input>> format_;
    std::unique_ptr<AVCodecContext, Release<AVCodecContext, avcodec_free_context>> codec_;
    std::unique_ptr<AVPacket, Release<AVPacket, av_packet_free>> packet_;
    std::unique_ptr<AVFrame, Release<AVFrame, av_frame_free>> frame_;
    int stream_ = -1;
    AVAudioFormat processingFormat_;

    std::optional<Resampler> resampler_;
    Resampler::Layout layout_; ///< what resampler_ takes
    std::vector<std::vector<float>> runs_;
    std::size_t length_ = 0, taken_ = 0; ///< of the frames in runs_
    bool atEnd_ = false;
};

} // namespace

struct AVAudioFile::State {
    explicit State(const Path& file) : path(file), decoder(std::make_unique<Decoder>(file)) {}

    Path path;
    std::unique_ptr<Decoder> decoder;
    std::int64_t decoded = 0;  ///< frames taken from the decoder
    std::int64_t position = 0; ///< where the next read starts
    std::optional<std::int64_t> length;

    /// Decodes up to `position`. Jumps inside the file would be quicker and land some frames off in most
    /// codecs.
    void seek() {
        if (position < decoded) {
            decoder = std::make_unique<Decoder>(path);
            decoded = 0;
        }
        while (decoded < position) {
            const auto count = std::min<std::int64_t>(decoder->available(), position - decoded);
            if (count == 0) return;
            decoder->take(count);
            decoded += count;
        }
    }
};

AVAudioFile::AVAudioFile(const Path& path) : state_(std::make_unique<State>(path)) {}
AVAudioFile::~AVAudioFile() = default;
AVAudioFile::AVAudioFile(AVAudioFile&&) noexcept = default;
AVAudioFile& AVAudioFile::operator=(AVAudioFile&&) noexcept = default;

const AVAudioFormat& AVAudioFile::processingFormat() const { return state_->decoder->processingFormat(); }

std::int64_t AVAudioFile::length() {
    // Headers estimate: only the decoder knows what a damaged or a streamed file holds.
    if (!state_->length) {
        Decoder decoder(state_->path);
        std::int64_t frames = 0;
        while (const auto count = decoder.available()) {
            decoder.take(count);
            frames += count;
        }
        state_->length = frames;
    }
    return *state_->length;
}

std::int64_t AVAudioFile::estimatedLength() const { return state_->decoder->estimatedLength(); }

std::int64_t AVAudioFile::framePosition() const { return state_->position; }
void AVAudioFile::setFramePosition(std::int64_t frame) {
    state_->position = std::max<std::int64_t>(frame, 0);
}

void AVAudioFile::read(AVAudioPCMBuffer& buffer, std::size_t frameCount) {
    auto& state = *state_;
    if (buffer.format() != processingFormat()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "The buffer has not the file's processing format.");
    }
    buffer.setFrameLength(0);
    state.seek();
    if (state.decoded < state.position) return;
    const std::size_t wanted = std::min(frameCount, buffer.frameCapacity());
    std::size_t filled = 0;
    while (filled < wanted) {
        const std::size_t count = std::min(state.decoder->available(), wanted - filled);
        if (count == 0) break;
        for (std::size_t channel = 0; channel < buffer.format().channelCount; ++channel) {
            std::copy_n(state.decoder->channel(channel), count, buffer.floatChannelData(channel) + filled);
        }
        state.decoder->take(count);
        filled += count;
    }
    buffer.setFrameLength(filled);
    state.decoded += filled;
    state.position += filled;
}

} // namespace platform
