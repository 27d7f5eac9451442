#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/Support/WaveFile.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/LSEEND/LSEENDDiarizer.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int sampleRate = 8000;
constexpr std::int64_t frames = 10, delay = 5, slots = 4, bands = 23;

const std::string config = R"({"chunk_size": 10, "frame_duration_seconds": 0.1, "max_speakers": 4,
    "sampleRate": 8000, "max_nspks": 4, "hop_length": 80, "win_length": 200, "n_mels": 23,
    "context_size": 7, "subsampling": 10, "conv_delay": 5, "n_units": 8, "n_heads": 2, "enc_n_layers": 2,
    "dec_n_layers": 1, "conv_kernel_size": 3})";

/// Reports a low voice in slot 0 and a high one in slot 1, five frames after hearing them. Its state holds
/// what the next chunk has yet to report.
struct ScriptedNetwork {
    std::shared_ptr<int> failsAfter = std::make_shared<int>(INT_MAX); ///< this many predictions

    std::shared_ptr<const LSEENDModel> model() const {
        const Ports states{{"enc_kv", {{2, 1, 2, 4, 4}}},      {"enc_scale", {{2, 1}}},
                           {"enc_conv_cache", {{2, 1, 3, 8}}}, {"cnn_window", {{1, 8, 10}}},
                           {"dec_kv", {{1, 4, 2, 4, 4}}},      {"dec_scale", {{1, 1}}}};
        Ports inputs = states, outputs{{"probs", {{1, frames, slots}}}};
        inputs.insert({{"features", {{1, 105, bands}}}, {"valid_mask", {{frames}}}});
        for (const auto& [name, port] : states) outputs[name + "_new"] = port;
        platform::MLModelDescription description = scripted::description(inputs, outputs);
        description.creatorDefinedMetadata["config"] = config;
        return std::make_shared<LSEENDModel>(
            platform::MLModel(description, [=, left = failsAfter](const platform::MLFeatureProvider& input,
                                                                  const auto*, const auto&) {
                if ((*left)-- <= 0) throw platform::MLModelError(platform::MLModelError::Reason::damaged, "");
                for (const auto& [name, port] : inputs)
                    EXPECT_EQ(input.multiArray(name)->shape(), port.shape);
                Outputs output{{"probs", predict(input)}};
                for (const auto& [name, port] : states)
                    output.emplace(name + "_new", input.multiArray(name)->copy());
                output.insert_or_assign("cnn_window_new", remember(input));
                return scripted::features(output);
            }));
    }

private:
    /// Returns 0 for silence, otherwise the slot + 1.
    static int heardAt(const platform::MLFeatureProvider& input, std::int64_t frame) {
        const std::vector<float> features = input.multiArray("features")->toFloats();
        const auto row = features.begin() + (7 + frame * 10) * bands;
        const auto loudest = std::max_element(row, row + bands);
        return *loudest < 1 ? 0 : loudest - row < bands / 2 ? 1 : 2;
    }
    static MLMultiArray predict(const platform::MLFeatureProvider& input) {
        const MLMultiArray probs = zeros({1, frames, slots}), before = *input.multiArray("cnn_window");
        for (std::int64_t i = 0; i < frames; ++i)
            if (const int heard = i < delay ? int(before[i]) : heardAt(input, i - delay); heard > 0)
                probs.set({0, i, heard - 1}, 0.9);
        return probs;
    }
    static MLMultiArray remember(const platform::MLFeatureProvider& input) {
        const MLMultiArray window = zeros({1, 8, 10});
        for (std::int64_t i = 0; i < delay; ++i) window.set(i, heardAt(input, frames - delay + i));
        return window;
    }
};

/// Tones in an otherwise silent recording.
struct Tone {
    double start, end, hertz;
};
std::vector<float> sound(double seconds, const std::vector<Tone>& tones, int rate = sampleRate) {
    std::vector<float> samples(std::size_t(seconds * rate));
    for (const auto& [start, end, hertz] : tones)
        for (auto i = std::size_t(start * rate); i < std::size_t(end * rate); ++i)
            samples[i] = 0.5f * float(std::sin(2 * M_PI * hertz * double(i) / rate));
    return samples;
}
constexpr double low = 500, high = 3000;

std::map<std::int64_t, std::vector<std::pair<std::int64_t, std::int64_t>>>
spans(const DiarizerTimeline& timeline) {
    std::map<std::int64_t, std::vector<std::pair<std::int64_t, std::int64_t>>> result;
    for (const auto& [slot, speaker] : timeline.speakers())
        for (const auto& segment : speaker->finalizedSegments())
            result[slot].emplace_back(segment.startFrame, segment.endFrame);
    return result;
}

} // namespace

TEST(LSEENDDiarizer, LiveResultsMatchThoseOfAWholeRecording) {
    const auto recording = sound(6, {{1.05, 2.05, low}, {2.55, 4.05, high}});
    const decltype(spans(*LSEENDDiarizer().timeline())) expected{{0, {{11, 21}}}, {1, {{26, 41}}}};
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    EXPECT_EQ(diarizer.numSpeakers(), slots);
    EXPECT_DOUBLE_EQ(*diarizer.modelFrameHz(), 1 / double(0.1f));
    for (std::size_t start = 0; start < recording.size(); start += 1234)
        diarizer.process(
            std::span(recording).subspan(start, std::min<std::size_t>(1234, recording.size() - start)));
    diarizer.finalizeSession();
    EXPECT_EQ(spans(*diarizer.timeline()), expected);

    std::vector<std::vector<std::int64_t>> progress;
    const Diarizer::CompleteOptions options{.progressCallback = [&](auto samples, auto total, auto chunks) {
        progress.push_back({samples, total, chunks});
    }};
    EXPECT_EQ(spans(*diarizer.processComplete(recording, {}, options)), expected);
    EXPECT_EQ(progress.size(), 7u);
    EXPECT_THAT(progress[1], ElementsAre(16000, 56000, 2));
    const auto faster = sound(6, {{1.05, 2.05, low}, {2.55, 4.05, high}}, 48000);
    EXPECT_EQ(spans(*diarizer.processComplete(faster, 48000, {})), expected);
}

TEST(LSEENDFeatureProvider, AcceptsAFile) {
    const platform::TemporaryFolder folder;
    test::writeWave(folder / "a.wav", sound(3, {{1, 2, low}}, 48000), 48000);
    LSEENDFeatureProvider provider(ScriptedNetwork().model()->metadata());
    EXPECT_EQ(provider.enqueueAudioFile(folder / "a.wav"), 3u * sampleRate);
    EXPECT_EQ(provider.readyChunks(), 2u);
}

/// Small pieces at another sample rate, as from a microphone, are one signal that doesn't drift.
TEST(LSEENDDiarizer, DoesNotDriftWithAMicrophone) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    auto recording = sound(60, {{55.05, 56.05, low}}, 44100);
    recording[1000] = NAN;
    for (std::size_t start = 0; start < recording.size(); start += 100)
        diarizer.addAudio(std::span(recording).subspan(start, 100), 44100);
    diarizer.finalizeSession();
    EXPECT_THAT(spans(*diarizer.timeline())[0], ElementsAre(std::pair(551, 561)));
}

TEST(LSEENDDiarizer, FinalizesTheWholeStream) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    EXPECT_FALSE(diarizer.process(std::vector<float>(4000)));
    diarizer.process(std::vector<float>(12000));
    diarizer.finalizeSession();
    EXPECT_EQ(diarizer.numFramesProcessed(), 25);
    EXPECT_FALSE(diarizer.finalizeSession());
    EXPECT_EQ(diarizer.numFramesProcessed(), 25);
    // Sound after the end starts another stream, whose end counts as well.
    diarizer.process(sound(1.1, {{0.5, 1.1, low}}));
    diarizer.finalizeSession();
    EXPECT_EQ(spans(*diarizer.timeline()).at(0).size(), 1u);
    diarizer.reset();
    diarizer.finalizeSession();
    EXPECT_EQ(diarizer.numFramesProcessed(), 5);
}

TEST(LSEENDDiarizer, ContinuesAfterAFailure) {
    ScriptedNetwork network;
    LSEENDDiarizer diarizer(network.model());
    const auto recording = sound(10, {{1.05, 2.05, low}, {2.55, 4.05, high}, {7.05, 8.05, low}});
    const auto retryUntilDone = [&](const auto& work) {
        for (;;) try {
                *network.failsAfter = 2;
                return work();
            } catch (const platform::MLModelError&) {
            }
    };
    for (const auto& half : {std::span(recording).first(40'000), std::span(recording).subspan(40'000)}) {
        diarizer.addAudio(half);
        retryUntilDone([&] { return diarizer.process(); });
    }
    for (int i = 0; i < 3; ++i) {
        *network.failsAfter = 0;
        EXPECT_THROW(diarizer.finalizeSession(), platform::MLModelError);
    }
    retryUntilDone([&] { return diarizer.finalizeSession(); });
    const decltype(spans(*diarizer.timeline())) expected{{0, {{11, 21}, {71, 81}}}, {1, {{26, 41}}}};
    EXPECT_EQ(spans(*diarizer.timeline()), expected);
    EXPECT_EQ(diarizer.numFramesProcessed(), 105);
}

TEST(LSEENDDiarizer, EnrollsSpeakers) {
    ScriptedNetwork network;
    LSEENDDiarizer diarizer(network.model());
    const auto clip = sound(2, {{0.5, 1.5, high}});
    const auto anna = diarizer.enrollSpeaker(clip, {}, "Anna", false);
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->index(), 1);
    EXPECT_FALSE(diarizer.timeline()->hasSegments());
    EXPECT_EQ(diarizer.numFramesProcessed(), 0);
    diarizer.process(sound(3.05, {{0.55, 1.05, low}, {2.05, 3.05, high}}));

    // Neither an unusable clip nor a failure leaves a trace.
    const auto frameCount = diarizer.numFramesProcessed();
    EXPECT_FALSE(diarizer.enrollSpeaker(clip, {}, "Ben", false));
    EXPECT_FALSE(diarizer.enrollSpeaker(sound(2, {}), {}, "Ben", true));
    for (const int predictions : {0, 2, 3}) {
        *network.failsAfter = predictions;
        EXPECT_THROW(diarizer.enrollSpeaker(clip, {}, "Ben", true), platform::MLModelError);
    }
    *network.failsAfter = INT_MAX;
    EXPECT_EQ(diarizer.numFramesProcessed(), frameCount);
    diarizer.finalizeSession();
    const auto found = spans(*diarizer.timeline());
    EXPECT_THAT(found.at(0), ElementsAre(std::pair(6, 11)));
    EXPECT_THAT(found.at(1), ElementsAre(std::pair(21, 31)));
    EXPECT_EQ(anna->name(), "Anna");
    EXPECT_EQ(anna->segmentCount(), 1u);
    EXPECT_EQ(diarizer.enrollSpeaker(clip, {}, "Hanna", true), anna);
    EXPECT_EQ(anna->name(), "Hanna");
}

TEST(LSEENDDiarizer, NeedsAModel) {
    LSEENDDiarizer diarizer;
    EXPECT_NO_THROW(diarizer.addAudio({}));
    EXPECT_THROW(diarizer.process(std::vector<float>(1)), LSEENDError);
    EXPECT_THROW(diarizer.finalizeSession(), LSEENDError);
    EXPECT_THROW(diarizer.processComplete({}, {}, {}), LSEENDError);
    diarizer.initialize(ScriptedNetwork().model());
    diarizer.processComplete(sound(3, {{1.05, 2.05, low}}), {}, {});
    diarizer.cleanup();
    EXPECT_FALSE(diarizer.isAvailable());
    EXPECT_TRUE(diarizer.timeline()->hasSegments());
}

TEST(LSEENDModel, RejectsInvalidModels) {
    const platform::Json good = platform::Json::parse(config);
    EXPECT_EQ(LSEENDMetadata::fromJson(good).melFrames(), 105);
    EXPECT_EQ(LSEENDMetadata::fromJson(LSEENDMetadata::fromJson(good).toJson()).melFrames(), 105);
    for (const auto& [key, value] : *good.object()) {
        platform::Json bad = good;
        std::erase_if(*bad.object(), [&](const auto& member) { return member.first == key; });
        EXPECT_THROW(LSEENDMetadata::fromJson(bad), platform::JsonError) << key;
        bad.set(key, -1);
        EXPECT_THROW(LSEENDMetadata::fromJson(bad), LSEENDError) << key;
    }

    // Found in the cache, without the hub, but it is a model of another kind.
    const platform::TemporaryFolder root;
    const platform::Path place = root.path() / "ls-eend/ami/optimized/ami/200ms";
    platform::files::createFolder(place);
    platform::files::copy(test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc",
                          place / "ls_eend_ami_200ms.mlmodelc");
    ModelHub::setOfflineMode(true);
    using namespace ModelNames::LSEEND;
    EXPECT_THROW(LSEENDModel::load(Variant::ami, StepSize::step200ms, root.path()), LSEENDError);
    ModelHub::setOfflineMode(false);
}

TEST(LSEENDInput, DropsTheWarmUpFrames) {
    const auto metadata = LSEENDMetadata::fromJson(platform::Json::parse(config));
    LSEENDInput input(metadata);
    const std::vector<float> features(105 * 23), mask{0, 0, 0, 1, 1, 1, 1, 1, 1, 1};
    input.loadInputs(features, mask);
    EXPECT_EQ(input.warmupFrames, 3);
    const auto model = ScriptedNetwork().model();
    EXPECT_EQ(model->predict(input).size(), 28u);
    input.warmupFrames = 12;
    EXPECT_THAT(model->predict(input), IsEmpty());
    EXPECT_THROW(input.loadInputs(mask, mask), LSEENDError);
}
