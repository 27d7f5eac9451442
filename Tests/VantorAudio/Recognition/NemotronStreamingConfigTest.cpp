#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include "Platform/System/Files.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace vantor;

namespace {

NemotronStreamingConfig read(const std::string& metadata) {
    const platform::TemporaryFolder folder;
    platform::files::write(folder.path() / "metadata.json", metadata);
    return NemotronStreamingConfig::fromFile(folder.path() / "metadata.json");
}

} // namespace

TEST(NemotronStreamingConfig, ReplacesMissingAndInvalidFields) {
    // A file without lengths is for chunks of 1120 ms.
    NemotronStreamingConfig expected;
    expected.chunkMs = 1120;
    expected.chunkMelFrames = 112;
    expected.totalMelFrames = expected.preEncodeCache + 112;
    EXPECT_EQ(read("{}"), expected);
    EXPECT_EQ(read(R"({"sample_rate": "8000", "cache_time_shape": [1, 24, 1024, 8.5]})"), expected);
    EXPECT_EQ(read(R"({"chunk_mel_frames": 56, "cache_channel_shape": [1, 2]})").chunkSamples(), 56 * 160);
    EXPECT_THROW(read("[]"), ASRError);
}

TEST(NemotronStreamingConfig, RejectsUnusableSizes) {
    EXPECT_NO_THROW(NemotronStreamingConfig().validate());
    for (const char* metadata :
         {R"({"total_mel_frames": 8})", // but 9 frames are from the previous chunk
          R"({"chunk_mel_frames": 0})", R"({"chunk_mel_frames": -5})",
          R"({"chunk_mel_frames": 9223372036854775807})", R"({"cache_channel_shape": []})",
          R"({"cache_time_shape": [65536, 65536, 65536, 65536, 65536]})", R"({"decoder_layers": -1})",
          R"({"cache_time_shape": [1, -24, -1024, 8]})", R"({"mel_features": 0})"})
        EXPECT_THROW(read(metadata).validate(), ASRError) << metadata;
}

TEST(NemotronMelExtractor, ReturnsAFrameEveryTenMilliseconds) {
    NemotronMelExtractor extractor(/*melFeatures=*/128);
    using Shape = platform::MLMultiArray::Shape;
    const platform::MLMultiArray nothing = extractor.melSpectrogram({});
    EXPECT_EQ(nothing.shape(), (Shape{1, 128, 1}));
    EXPECT_EQ(nothing.toFloats(), std::vector<float>(128));

    // A low tone that begins halfway appears in the low filters of the later frames.
    std::vector<float> tone(112 * 160);
    for (std::size_t i = tone.size() / 2; i < tone.size(); ++i) tone[i] = std::sin(float(i) * 0.1f);
    const platform::MLMultiArray mel = extractor.melSpectrogram(tone);
    EXPECT_EQ(mel.shape(), (Shape{1, 128, 112 + 1}));
    const auto loudness = [&](int filter, int frame) { return mel[{0, filter, frame}]; };
    EXPECT_GT(loudness(10, 100), loudness(10, 10) + 10);
    EXPECT_GT(loudness(10, 100), loudness(120, 100) + 3);
}
