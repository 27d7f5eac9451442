#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/Support/WaveFile.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "VantorAudio/Diarization/LSEEND/LSEENDDiarizer.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <cmath>
#include <tuple>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int sampleRate = 8000;
/// A chunk has ten frames of 0.1 s. In the network's output, each speaker has a column, called slot.
constexpr std::int64_t framesPerChunk = 10, slots = 4;
constexpr std::int64_t delay = 5; ///< frames by which the output lags behind the sound
/// There are ten feature frames (spectra) per frame. The network gets the one in the middle of the first
/// frame, the one in the middle of the last frame, all between them, and `contextSize` more on each side.
constexpr std::int64_t subsampling = 10, contextSize = 7, bands = 23,
                       featureFrames = (framesPerChunk - 1) * subsampling + 2 * contextSize + 1;

/// A model's description of itself: the sizes above, and those of its layers. There are two speaker counts:
/// "max_speakers" is that of the output, "max_nspks" that of the network's state.
const std::string config = R"({"chunk_size": 10, "frame_duration_seconds": 0.1, "max_speakers": 4,
    "sampleRate": 8000, "max_nspks": 4, "hop_length": 80, "win_length": 200, "n_mels": 23,
    "context_size": 7, "subsampling": 10, "conv_delay": 5, "n_units": 8, "n_heads": 2, "enc_n_layers": 2,
    "dec_n_layers": 1, "conv_kernel_size": 3})";
constexpr std::int64_t heads = 2, headSize = 4, units = heads * headSize, encoderLayers = 2,
                       decoderLayers = 1, kernelSize = 3;

/// What is heard in a frame. Each voice is reported in the slot with its number, so slot 0 stays empty.
constexpr std::int64_t silence = 0, lowVoice = 1, highVoice = 2;

/// Tells a low voice from a high one by the loudest frequency.
struct ScriptedNetwork {
    std::shared_ptr<int> callsUntilFailure = std::make_shared<int>(INT_MAX);

    std::shared_ptr<const LSEENDModel> model() const {
        // The state after one call is the input of the next. Only "cnn_window" is used here.
        const Ports states{{"enc_kv", {{encoderLayers, 1, heads, headSize, headSize}}},
                           {"enc_scale", {{encoderLayers, 1}}},
                           {"enc_conv_cache", {{encoderLayers, 1, kernelSize, units}}},
                           {"cnn_window", {{1, units, 2 * delay}}},
                           {"dec_kv", {{decoderLayers, slots, heads, headSize, headSize}}},
                           {"dec_scale", {{decoderLayers, 1}}}};
        Ports inputs = states, outputs{{"probs", {{1, framesPerChunk, slots}}}};
        inputs.insert({{"features", {{1, featureFrames, bands}}}, {"valid_mask", {{framesPerChunk}}}});
        for (const auto& [name, port] : states) outputs[name + "_new"] = port;
        platform::MLModelDescription description = scripted::description(inputs, outputs);
        description.creatorDefinedMetadata["config"] = config;
        return std::make_shared<LSEENDModel>(platform::MLModel(
            description, [=, callsLeft = callsUntilFailure](const platform::MLFeatureProvider& input,
                                                            const auto*, const auto&) {
                if ((*callsLeft)-- <= 0)
                    throw platform::MLModelError(platform::MLModelError::Reason::damaged, "");
                for (const auto& [name, port] : inputs)
                    EXPECT_EQ(input.multiArray(name)->shape(), port.shape);
                Outputs output;
                for (const auto& [name, port] : states)
                    output.emplace(name + "_new", input.multiArray(name)->copy());
                listen(input, output);
                return scripted::features(output);
            }));
    }

private:
    static std::int64_t heardIn(const std::vector<float>& features, std::int64_t frame) {
        const auto spectrum = features.begin() + (contextSize + frame * subsampling) * bands;
        const auto loudestBand = std::max_element(spectrum, spectrum + bands);
        if (*loudestBand < 1) return silence;
        return loudestBand < spectrum + bands / 2 ? lowVoice : highVoice;
    }
    /// Reports what was heard `delay` frames ago. What is heard in the last frames waits in "cnn_window".
    static void listen(const platform::MLFeatureProvider& input, Outputs& output) {
        std::vector<float> heard = input.multiArray("cnn_window")->toFloats();
        heard.resize(delay);
        const std::vector<float> features = input.multiArray("features")->toFloats();
        for (std::int64_t i = 0; i < framesPerChunk; ++i) heard.push_back(float(heardIn(features, i)));

        const MLMultiArray probabilities = zeros({1, framesPerChunk, slots});
        for (std::int64_t i = 0; i < framesPerChunk; ++i)
            if (heard[i] != silence) probabilities.set({0, i, std::int64_t(heard[i])}, 0.9);
        output.emplace("probs", probabilities);
        const MLMultiArray newWindow = *output.at("cnn_window_new").multiArrayValue();
        for (std::int64_t i = 0; i < delay; ++i) newWindow.set(i, heard[framesPerChunk + i]);
    }
};

/// The first frame in which a voice speaks, the one after the last, and the voice.
using Turn = std::tuple<std::int64_t, std::int64_t, std::int64_t>;

/// Returns a recording of these turns. The voices are tones.
std::vector<float> sound(double seconds, const std::vector<Turn>& turns, int rate = sampleRate) {
    std::vector<float> samples(std::size_t(seconds * rate));
    // The recording begins in the middle of frame 0.
    const auto firstSampleOf = [&](std::int64_t frame) {
        return std::size_t((double(frame) - 0.5) * 0.1 * rate);
    };
    for (const auto& [firstFrame, endFrame, voice] : turns) {
        const double hertz = voice == lowVoice ? 500 : 3000;
        for (std::size_t i = firstSampleOf(firstFrame); i < firstSampleOf(endFrame); ++i)
            samples[i] = 0.5f * float(std::sin(2 * M_PI * hertz * double(i) / rate));
    }
    return samples;
}

std::vector<Turn> turnsIn(const DiarizerTimeline& timeline) {
    std::vector<Turn> turns;
    for (const auto& [slot, speaker] : timeline.speakers())
        for (const auto& segment : speaker->finalizedSegments())
            turns.emplace_back(segment.startFrame, segment.endFrame, slot);
    std::sort(turns.begin(), turns.end());
    return turns;
}

const std::vector<Turn> twoTurns{{11, 21, lowVoice}, {26, 41, highVoice}};

} // namespace

TEST(LSEENDDiarizer, FindsTheTurnsInLiveSound) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    const auto recording = sound(6, twoTurns);
    constexpr std::size_t pieceLength = 1234;
    for (std::size_t start = 0; start < recording.size(); start += pieceLength)
        diarizer.process(
            std::span(recording).subspan(start, std::min(pieceLength, recording.size() - start)));
    diarizer.finalizeSession();
    EXPECT_EQ(turnsIn(*diarizer.timeline()), twoTurns);
}

TEST(LSEENDDiarizer, FindsTheTurnsInAWholeRecording) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    std::vector<std::vector<std::int64_t>> progress;
    const Diarizer::CompleteOptions options{.progressCallback = [&](auto samples, auto total, auto chunks) {
        progress.push_back({samples, total, chunks});
    }};
    EXPECT_EQ(turnsIn(*diarizer.processComplete(sound(6, twoTurns), {}, options)), twoTurns);
    EXPECT_EQ(progress.size(), 6 + 1u) << "a second of silence follows, because the output lags behind";
    EXPECT_THAT(progress[1], ElementsAre(2 * sampleRate, (6 + 1) * sampleRate, 2)) << "after two chunks";

    EXPECT_EQ(turnsIn(*diarizer.processComplete(sound(6, twoTurns, 48000), 48000, {})), twoTurns);
}

TEST(LSEENDDiarizer, KnowsTheFormOfItsOutput) {
    const LSEENDDiarizer diarizer(ScriptedNetwork().model());
    EXPECT_EQ(diarizer.numSpeakers(), slots);
    EXPECT_DOUBLE_EQ(*diarizer.modelFrameHz(), 1 / double(0.1f)); // the duration is stored as a float
}

TEST(LSEENDFeatureProvider, AcceptsAFile) {
    const platform::TemporaryFolder folder;
    test::writeWave(folder / "a.wav", sound(3, {}, 48000), 48000);
    LSEENDFeatureProvider provider(ScriptedNetwork().model()->metadata());
    EXPECT_EQ(provider.enqueueAudioFile(folder / "a.wav"), 3u * sampleRate);
    EXPECT_EQ(provider.readyChunks(), 2u) << "the third needs some of the sound after it";
}

/// A microphone delivers small pieces, often at another sample rate. Small errors in their lengths must not
/// add up.
TEST(LSEENDDiarizer, DoesNotDriftWithAMicrophone) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    const std::vector<Turn> lateTurn{{551, 561, lowVoice}};
    auto recording = sound(60, lateTurn, 44100);
    recording[1000] = NAN; // a driver's glitch, which must not spread
    for (std::size_t start = 0; start < recording.size(); start += 100)
        diarizer.addAudio(std::span(recording).subspan(start, 100), 44100);
    diarizer.finalizeSession();
    EXPECT_EQ(turnsIn(*diarizer.timeline()), lateTurn);
}

TEST(LSEENDDiarizer, EndsAStreamWithSilenceForTheLastResults) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    EXPECT_FALSE(diarizer.process(std::vector<float>(sampleRate / 2))) << "half a chunk isn't enough";
    diarizer.process(std::vector<float>(sampleRate * 3 / 2));
    diarizer.finalizeSession();
    constexpr std::int64_t soundChunks = 2, silentChunks = 1;
    EXPECT_EQ(diarizer.numFramesProcessed(), (soundChunks + silentChunks) * framesPerChunk - delay);
    EXPECT_FALSE(diarizer.finalizeSession()) << "the stream has already ended";
    EXPECT_EQ(diarizer.numFramesProcessed(), (soundChunks + silentChunks) * framesPerChunk - delay);
    diarizer.reset();
    diarizer.finalizeSession();
    EXPECT_EQ(diarizer.numFramesProcessed(), silentChunks * framesPerChunk - delay);
}

TEST(LSEENDDiarizer, SoundAfterTheEndStartsAnotherStream) {
    LSEENDDiarizer diarizer(ScriptedNetwork().model());
    diarizer.process(sound(2, {}));
    diarizer.finalizeSession();
    diarizer.process(sound(/*seconds=*/1.15, {{/*firstFrame=*/6, 12, lowVoice}})); // ends with the turn
    diarizer.finalizeSession();
    EXPECT_EQ(turnsIn(*diarizer.timeline()).size(), 1u);
}

TEST(LSEENDDiarizer, ContinuesAfterAFailure) {
    ScriptedNetwork network;
    LSEENDDiarizer diarizer(network.model());
    const std::vector<Turn> spoken{{11, 21, lowVoice}, {26, 41, highVoice}, {71, 81, lowVoice}};
    const auto recording = sound(10, spoken);
    const auto retryUntilDone = [&](const auto& work) {
        for (;;) try {
                *network.callsUntilFailure = 2; // fails if this attempt makes a third call
                return work();
            } catch (const platform::MLModelError&) {
            }
    };
    const std::size_t middle = recording.size() / 2;
    for (const auto& half : {std::span(recording).first(middle), std::span(recording).subspan(middle)}) {
        diarizer.addAudio(half);
        retryUntilDone([&] { return diarizer.process(); });
    }
    for (int i = 0; i < 3; ++i) {
        *network.callsUntilFailure = 0;
        EXPECT_THROW(diarizer.finalizeSession(), platform::MLModelError);
    }
    retryUntilDone([&] { return diarizer.finalizeSession(); });
    EXPECT_EQ(turnsIn(*diarizer.timeline()), spoken);
    // The silence at the end was added only once, although several attempts to end the stream failed.
    EXPECT_EQ(diarizer.numFramesProcessed(), (10 + 1) * framesPerChunk - delay);
}

TEST(LSEENDDiarizer, EnrollsSpeakers) {
    ScriptedNetwork network;
    LSEENDDiarizer diarizer(network.model());
    const auto enroll = [&](const std::vector<float>& clip, const char* name, bool mayRename) {
        return diarizer.enrollSpeaker(clip, {}, name, mayRename);
    };
    const auto clip = sound(2, {{5, 15, highVoice}});
    const auto anna = enroll(clip, "Anna", /*mayRename=*/false);
    ASSERT_TRUE(anna);
    EXPECT_EQ(anna->index(), highVoice);
    EXPECT_FALSE(diarizer.timeline()->hasSegments());
    EXPECT_EQ(diarizer.numFramesProcessed(), 0);
    const std::vector<Turn> spoken{{6, 11, lowVoice}, {21, 31, highVoice}};
    diarizer.process(sound(/*seconds=*/3.05, spoken)); // ends with the last turn, before frame 31

    // Neither an unusable clip nor a failure leaves a trace.
    const auto frameCount = diarizer.numFramesProcessed();
    EXPECT_FALSE(enroll(clip, "Ben", /*mayRename=*/false)) << "it is Anna's voice";
    EXPECT_FALSE(enroll(sound(2, {}), "Ben", /*mayRename=*/true)) << "nobody speaks";
    for (const int calls : {0, 2, 3}) { // fails to finish the stream (0), or while it processes the clip
        *network.callsUntilFailure = calls;
        EXPECT_THROW(enroll(clip, "Ben", /*mayRename=*/true), platform::MLModelError);
    }
    *network.callsUntilFailure = INT_MAX;
    EXPECT_EQ(diarizer.numFramesProcessed(), frameCount);
    diarizer.finalizeSession();
    EXPECT_EQ(turnsIn(*diarizer.timeline()), spoken);
    EXPECT_EQ(anna->name(), "Anna");
    EXPECT_EQ(anna->segmentCount(), 1u);
    EXPECT_EQ(enroll(clip, "Hanna", /*mayRename=*/true), anna);
    EXPECT_EQ(anna->name(), "Hanna");
}

TEST(LSEENDDiarizer, NeedsAModel) {
    LSEENDDiarizer diarizer;
    EXPECT_NO_THROW(diarizer.addAudio({}));
    EXPECT_THROW(diarizer.process(std::vector<float>(1)), LSEENDError);
    EXPECT_THROW(diarizer.finalizeSession(), LSEENDError);
    EXPECT_THROW(diarizer.processComplete({}, {}, {}), LSEENDError);
}

TEST(LSEENDDiarizer, KeepsItsResultsWithoutTheModel) {
    LSEENDDiarizer diarizer;
    diarizer.initialize(ScriptedNetwork().model());
    diarizer.processComplete(sound(3, {{11, 21, lowVoice}}), {}, {});
    diarizer.cleanup(); // releases the model
    EXPECT_FALSE(diarizer.isAvailable());
    EXPECT_TRUE(diarizer.timeline()->hasSegments());
}

TEST(LSEENDMetadata, NeedsEverySize) {
    const platform::Json good = platform::Json::parse(config);
    const LSEENDMetadata metadata = LSEENDMetadata::fromJson(good);
    EXPECT_EQ(metadata.melFrames(), featureFrames);
    EXPECT_EQ(LSEENDMetadata::fromJson(metadata.toJson()).melFrames(), featureFrames);
    for (const auto& [key, value] : *good.object()) {
        platform::Json bad = good;
        std::erase_if(*bad.object(), [&](const auto& member) { return member.first == key; });
        EXPECT_THROW(LSEENDMetadata::fromJson(bad), platform::JsonError) << key;
        bad.set(key, -1);
        EXPECT_THROW(LSEENDMetadata::fromJson(bad), LSEENDError) << key;
    }
}

TEST(LSEENDModel, RejectsAModelOfAnotherKind) {
    // The wrong model is already where LSEENDModel looks for its own, so nothing is downloaded.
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
    const std::vector<float> features(featureFrames * bands);
    const std::vector<float> mask{0, 0, 0, 1, 1, 1, 1, 1, 1, 1}; // no results for the first three frames
    input.loadInputs(features, mask);
    EXPECT_EQ(input.warmupFrames, 3);
    const auto model = ScriptedNetwork().model();
    EXPECT_EQ(std::ssize(model->predict(input)), (framesPerChunk - 3) * slots);
    input.warmupFrames = framesPerChunk + 2;
    EXPECT_THAT(model->predict(input), IsEmpty());
    EXPECT_THROW(input.loadInputs(mask, mask), LSEENDError) << "too few features";
}
