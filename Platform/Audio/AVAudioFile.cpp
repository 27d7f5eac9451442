#include "Platform/Audio/AVAudioFile.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/FileInput.h"
#include "Platform/Audio/Resampler.h"
#include "Platform/Audio/SampleConverter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/channel_layout.h>
#include <libavutil/parseutils.h>
}

namespace platform {

namespace {

/// Lets std::unique_ptr free an object of the decoding library by its function `release`.
template<class T, void (*release)(T**)>
struct Release {
    void operator()(T* object) const { release(&object); }
};

/// Returns whether a file is MP4, M4A or MOV, for which the library has one reader, "mov,mp4,m4a,...".
bool isMp4(const AVInputFormat& kind) { return std::string_view(kind.name).starts_with("mov"); }

} // namespace

class AVAudioFile::Decoder {
    static constexpr std::array<float, 4096> silence{};

public:
    explicit Decoder(const Path& path) : path_(path), input_(path) {
        // The library reports errors by return codes; its messages would only end up in the terminal.
        av_log_set_level(AV_LOG_QUIET);
        open();
        if (!decodeBlock()) atEnd_ = true;
        const auto* parameters = format_->streams[stream_]->codecpar;
        // Takes the rate from the first decoded block, as some codecs double the rate stated in the header.
        const int rate = atEnd_ ? parameters->sample_rate : block_->sample_rate;
        const int channels = atEnd_ ? parameters->ch_layout.nb_channels : block_->ch_layout.nb_channels;
        processingFormat_ = AVAudioFormat::standard(rate, std::max(channels, 0));
        if (!processingFormat_.isValid())
            throw unsupported("unsupported format: " + processingFormat_.description());
        // An MP4 file may have its index at the end. A pipe can't be rewound, so the audio is gone when the
        // index arrives. The file then promises sound, but none can be decoded.
        const bool isPipe = format_->pb->seekable == 0;
        const bool isSoundMissing = atEnd_ && isTruncated();
        if (isPipe && isMp4(*format_->iformat) && isSoundMissing)
            throw unsupported("this file format can't be read from a pipe");
        samples_.resize(processingFormat_.channelCount);
        if (!atEnd_) convertBlock();
    }

    const AVAudioFormat& processingFormat() const { return processingFormat_; }

    std::int64_t estimatedLength() const {
        if (format_->duration <= 0) return 0; // the header doesn't say
        return av_rescale(format_->duration, std::lround(processingFormat_.sampleRate), AV_TIME_BASE);
    }

    std::size_t trackCount() const {
        const std::span streams(format_->streams, format_->nb_streams);
        return static_cast<std::size_t>(std::ranges::count_if(
            streams, [](const auto* each) { return each->codecpar->codec_type == AVMEDIA_TYPE_AUDIO; }));
    }

    /// Returns how many frames can be copied now: the rest of the inserted silence or, after it, of the
    /// decoded block. If none are left, decodes the next block first. Returns 0 at the end of the audio.
    std::size_t fetchFrames() {
        while (silentFrames_ == 0 && consumed_ == length_ && !atEnd_) {
            if (decodeBlock()) {
                convertBlock();
            } else {
                atEnd_ = true;
            }
        }
        return silentFrames_ > 0 ? std::min(silentFrames_, silence.size()) : length_ - consumed_;
    }

    bool isTruncated() const {
        if (!atEnd_) return false;
        if (input_.isTruncated()) return true;
        const auto* stream = format_->streams[stream_];
        // The duration may be no more than the library's guess, which proves nothing.
        if (format_->duration_estimation_method != AVFMT_DURATION_FROM_STREAM) return false;
        // In Windows Media files, the header states the duration of the video for the audio, too.
        if (format_->nb_streams > 1 && std::string_view(format_->iformat->name) == "asf") return false;
        double promisedSeconds = 0;
        if (stream->duration != AV_NOPTS_VALUE)
            promisedSeconds = static_cast<double>(stream->duration) * av_q2d(stream->time_base);
        else if (format_->nb_streams == 1)
            promisedSeconds = static_cast<double>(format_->duration) / AV_TIME_BASE;
        // In a film, `promisedSeconds` may now be the length of the video. The audio's own length is in a
        // tag, but an excerpt of the film inherits the tag of the whole film. So the shorter of the two
        // lengths counts.
        const auto* tag = av_dict_get(stream->metadata, "DURATION", nullptr, 0);
        if (std::int64_t tagDuration = 0; tag && av_parse_time(&tagDuration, tag->value, 1) >= 0) {
            const double seconds = static_cast<double>(tagDuration) / AV_TIME_BASE;
            promisedSeconds = promisedSeconds > 0 ? std::min(promisedSeconds, seconds) : seconds;
        }
        // Some recorders leave out silence. The timestamps of the packets include it, the number of decoded
        // frames doesn't.
        const double reachedSeconds =
            std::max(packetEnd_, static_cast<double>(decoded_) / processingFormat_.sampleRate);
        // Headers aren't exact, so up to a second may be missing.
        return reachedSeconds + 1 < promisedSeconds;
    }

    /// Skips frames that have been copied. `count` must not exceed what fetchFrames() returned.
    void consume(std::size_t count) {
        if (silentFrames_ > 0)
            silentFrames_ -= count;
        else
            consumed_ += count;
    }
    const float* channel(std::size_t index) const {
        return silentFrames_ > 0 ? silence.data() : samples_[index].data() + consumed_;
    }

private:
    AudioError unsupported(const std::string& cause) const {
        return {AudioError::Case::fileUnsupported,
                path_.string() + " cannot be read as audio: " + cause + "."};
    }

    void open() {
        const AVInputFormat* kind = nullptr;
        av_probe_input_buffer(input_.context(), &kind, path_.c_str(), nullptr, 0, 0);
        input_.rethrowFailure(); // if a pipe has no writer, the next step would wait for one once more
        AVFormatContext* format = avformat_alloc_context();
        format->pb = input_.context();
        // A playlist in a file may refer to other files, but not to the network.
        AVDictionary* options = nullptr;
        av_dict_set(&options, "protocol_whitelist", "file", 0);
        int status = avformat_open_input(&format, path_.c_str(), kind, &options);
        av_dict_free(&options);
        format_.reset(format); // after a failure, the library has freed it and set it to null
        if (status >= 0) status = avformat_find_stream_info(format, nullptr);
        input_.rethrowFailure();
        if (status < 0) {
            const bool lacksIndex = kind && isMp4(*kind); // which is often at the end of an MP4 file
            throw unsupported(lacksIndex ? "it is truncated, and the index at its end is missing"
                                         : "unknown file format");
        }

        const AVCodec* codec = nullptr;
        stream_ = av_find_best_stream(format, AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
        if (stream_ == AVERROR_DECODER_NOT_FOUND) throw unsupported("its audio codec is not supported");
        if (stream_ < 0) throw unsupported("it contains no audio");
        for (unsigned index = 0; index < format->nb_streams; ++index) {
            if (static_cast<int>(index) != stream_) format->streams[index]->discard = AVDISCARD_ALL;
        }

        codec_.reset(avcodec_alloc_context3(codec));
        status = avcodec_parameters_to_context(codec_.get(), format->streams[stream_]->codecpar);
        if (status >= 0) {
            codec_->pkt_timebase = format->streams[stream_]->time_base;
            status = avcodec_open2(codec_.get(), codec, nullptr);
        }
        if (status < 0) throw unsupported("its audio is corrupt");
        packet_.reset(av_packet_alloc());
        block_.reset(av_frame_alloc());
    }

    /// Decodes the next frames into block_. Returns false at the end of the audio. Skips damaged parts. If
    /// the end of the file is damaged, the audio ends before it.
    bool decodeBlock() {
        for (;;) {
            const int status = avcodec_receive_frame(codec_.get(), block_.get());
            if (status >= 0) return true;
            if (status == AVERROR_EOF) return false;
            sendPacket();
        }
    }

    /// Passes the next packet of the audio track to the decoder. At the end of the file, passes a null packet
    /// instead, which tells the decoder to deliver the frames that it still holds.
    void sendPacket() {
        int status;
        do {
            av_packet_unref(packet_.get());
            status = av_read_frame(format_.get(), packet_.get());
        } while (status >= 0 && packet_->stream_index != stream_);
        input_.rethrowFailure();
        if (status < 0) {
            avcodec_send_packet(codec_.get(), nullptr);
            return;
        }
        ++packets_;
        if (packet_->pts != AV_NOPTS_VALUE)
            packetEnd_ = static_cast<double>(packet_->pts + packet_->duration) *
                         av_q2d(format_->streams[stream_]->time_base);
        avcodec_send_packet(codec_.get(), packet_.get());
    }

    /// Converts block_ to the processing format and stores the result in samples_. Also determines how much
    /// silence to insert before it.
    void convertBlock() {
        const Resampler::Format blockFormat{static_cast<AVSampleFormat>(block_->format), block_->sample_rate,
                                            block_->ch_layout.nb_channels};
        consumed_ = length_ = 0;
        if (!AVAudioFormat::standard(blockFormat.rate, static_cast<std::size_t>(blockFormat.channels))
                 .isValid())
            return; // a damaged block
        if (!resampler_ || blockFormat != resamplerInput_) {
            const Resampler::Format target{AV_SAMPLE_FMT_FLTP, static_cast<int>(processingFormat_.sampleRate),
                                           static_cast<int>(processingFormat_.channelCount)};
            resampler_.emplace(blockFormat, target);
            resamplerInput_ = blockFormat;
        }
        const double maxFrames =
            std::ceil(static_cast<double>(blockFrames()) * processingFormat_.sampleRate / blockFormat.rate);
        const auto capacity = static_cast<std::size_t>(maxFrames) + 1;
        std::vector<std::uint8_t*> pointers;
        for (auto& channel : samples_) {
            if (channel.size() < capacity) channel.resize(capacity);
            pointers.push_back(reinterpret_cast<std::uint8_t*>(channel.data()));
        }
        length_ = resampler_->convert(pointers.data(), static_cast<int>(capacity), block_->extended_data,
                                      blockFrames());
        for (auto& channel : samples_) replaceInvalidSamples({channel.data(), length_});
        decoded_ += length_;
        silentFrames_ = silenceBeforeBlock();
    }

    /// Returns how many frames of silence to insert before block_. Browsers, for example, record nothing
    /// while the microphone is off, which shows only as a gap between two timestamps. Returns 0 for kinds of
    /// files whose timestamps have gaps for other reasons.
    std::size_t silenceBeforeBlock() {
        const std::string_view kind = format_->iformat->name;
        // In voice memos from phones, it's the decoder that leaves out the pauses, even short ones.
        const bool isMemo = codec_->codec_id == AV_CODEC_ID_AMR_NB || codec_->codec_id == AV_CODEC_ID_AMR_WB;
        if (block_->pts == AV_NOPTS_VALUE ||
            !(isMemo || kind.starts_with("matroska") || kind.starts_with("mov")))
            return 0;
        const double time = static_cast<double>(block_->pts) * av_q2d(format_->streams[stream_]->time_base);
        const double duration = static_cast<double>(block_->nb_samples) / block_->sample_rate;
        // The first block has no predecessor, so it's compared with the start of the file. In a film, the
        // audio may begin after the video.
        const double start = format_->start_time == AV_NOPTS_VALUE
                                 ? time
                                 : static_cast<double>(format_->start_time) / AV_TIME_BASE;
        const double gap = time - blockEnd_.value_or(start);
        blockEnd_ = time + duration;
        // Some recorders receive several blocks at once and give them nearly the same timestamp. This results
        // in gaps and overlaps, which cancel each other out in this sum. So a pause is at most as long as the
        // sum.
        missingSeconds_ += gap;
        const double pause = std::min(gap, missingSeconds_);
        const double minPause = isMemo ? 0.015 : 0.2; // a shorter gap only means that timestamps are inexact
        if (pause < minPause || pause > silenceBudgetSeconds_) return 0;
        missingSeconds_ -= pause;
        silenceBudgetSeconds_ -= pause;
        return static_cast<std::size_t>(std::lround(pause * processingFormat_.sampleRate));
    }

    /// Returns the number of frames in block_, without the padding that the encoder added at the end of an
    /// MP4 file. The duration of the last packet excludes the padding, but the decoder ignores that.
    int blockFrames() const {
        const auto* stream = format_->streams[stream_];
        const bool isLast = packets_ == stream->nb_frames;
        if (!isLast || packet_->duration <= 0 || !isMp4(*format_->iformat)) return block_->nb_samples;
        const auto duration = av_rescale_q(packet_->duration, stream->time_base, {1, block_->sample_rate});
        return static_cast<int>(std::min<std::int64_t>(block_->nb_samples, duration));
    }

    Path path_;
    FileInput input_;
    std::unique_ptr<AVFormatContext, Release<AVFormatContext, avformat_close_input>> format_;
    std::unique_ptr<AVCodecContext, Release<AVCodecContext, avcodec_free_context>> codec_;
    std::unique_ptr<AVPacket, Release<AVPacket, av_packet_free>> packet_;
    /// A block of decoded frames. The library calls it a frame, but here, a frame is one sample per channel.
    std::unique_ptr<AVFrame, Release<AVFrame, av_frame_free>> block_;
    int stream_ = -1;
    AVAudioFormat processingFormat_;

    std::optional<Resampler> resampler_;
    Resampler::Format resamplerInput_;
    std::vector<std::vector<float>> samples_;
    std::size_t length_ = 0, consumed_ = 0; ///< frames in samples_, and how many of them are consumed
    std::size_t decoded_ = 0;               ///< frames decoded in total
    std::int64_t packets_ = 0;              ///< packets sent to the decoder
    double packetEnd_ = 0;                  ///< end of the last packet sent to the decoder, in seconds
    std::optional<double> blockEnd_;        ///< end of the last decoded block, in seconds
    double missingSeconds_ = 0;             ///< seconds by which the timestamps are ahead of the audio
    /// The seconds of silence that may still be inserted, three hours in total. This protects the memory, as
    /// even a tiny file can claim a pause of any length.
    double silenceBudgetSeconds_ = 3 * 3600;
    /// Frames of silence to deliver before those in samples_, because the recorder left out a pause.
    std::size_t silentFrames_ = 0;
    bool atEnd_ = false;
};

AVAudioFile::AVAudioFile(const Path& path) : decoder_(std::make_unique<Decoder>(path)) {}
AVAudioFile::~AVAudioFile() = default;
AVAudioFile::AVAudioFile(AVAudioFile&&) noexcept = default;
AVAudioFile& AVAudioFile::operator=(AVAudioFile&&) noexcept = default;

const AVAudioFormat& AVAudioFile::processingFormat() const { return decoder_->processingFormat(); }
std::int64_t AVAudioFile::estimatedLength() const { return decoder_->estimatedLength(); }
std::size_t AVAudioFile::trackCount() const { return decoder_->trackCount(); }
bool AVAudioFile::isTruncated() const { return decoder_->isTruncated(); }

void AVAudioFile::read(AVAudioPCMBuffer& buffer, std::size_t frameCount) {
    if (buffer.format() != processingFormat()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "The buffer's format differs from the file's processing format.");
    }
    const std::size_t wanted = std::min(frameCount, buffer.frameCapacity());
    std::size_t filled = 0;
    try {
        while (filled < wanted) {
            const std::size_t count = std::min(decoder_->fetchFrames(), wanted - filled);
            if (count == 0) break;
            for (std::size_t channel = 0; channel < buffer.format().channelCount; ++channel) {
                std::copy_n(decoder_->channel(channel), count, buffer.floatChannelData(channel) + filled);
            }
            decoder_->consume(count);
            filled += count;
        }
    } catch (const AudioError&) {
        // Returns the frames before the failure first. The next call then has none and throws.
        if (filled == 0) throw;
    }
    buffer.setFrameLength(filled);
}

void AVAudioFile::skip(std::int64_t frameCount) {
    // Seeking would be faster, but in most codecs it lands a few frames off.
    while (frameCount > 0) {
        const auto count = std::min(static_cast<std::int64_t>(decoder_->fetchFrames()), frameCount);
        if (count == 0) return;
        decoder_->consume(static_cast<std::size_t>(count));
        frameCount -= count;
    }
}

} // namespace platform
