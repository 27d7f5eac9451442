#include "Platform/Compute/Matrix.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3Diarizer.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>
#include <random>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

/// The network's encoder turns eight mel frames of 10 ms ("subsampling") into a frame of 80 ms. This encoder
/// frame is an embedding with 512 values ("dims").
constexpr std::int64_t subsampling = 8, bands = 128, featuresPerFrame = subsampling * bands, dims = 512;
constexpr std::int64_t slots = 8; ///< columns of the network's output, one for each speaker
/// The diarizer's output has a frame every 10 ms, the first at 0.
constexpr std::int64_t framesInAMinute = 60 * 100 + 1;

/// The voices are four tones, numbered from 0. Each is loud in a quarter of the bands. The mean of these
/// bands becomes the voice's element of the embedding.
constexpr double hertz[] = {300, 1000, 2500, 6000};
constexpr std::int64_t voiceCount = std::ssize(hertz), bandsPerVoice = bands / voiceCount,
                       featuresPerVoice = subsampling * bandsPerVoice;
constexpr int nobody = -1;

int voiceOfFeature(std::size_t index) { return int(index % bands / bandsPerVoice); }

/// Returns the mel features of encoder frames in which these voices speak, one voice per frame.
std::vector<float> featuresOf(std::span<const int> voices) {
    std::vector<float> features(voices.size() * featuresPerFrame);
    for (std::size_t i = 0; i < features.size(); ++i)
        if (voiceOfFeature(i) == voices[i / featuresPerFrame]) features[i] = 5; // loud
    return features;
}

/// Returns who speaks in each of the first `count` encoder frames.
std::vector<int> voicesIn(const MLMultiArray& encoderFrames, std::int64_t count) {
    std::vector<int> voices;
    const std::vector<float> values = encoderFrames.toFloats();
    for (std::int64_t frame = 0; frame < count; ++frame) {
        const auto levels = std::span(values).subspan(std::size_t(frame * dims), std::size_t(voiceCount));
        const auto [quietest, loudest] = std::minmax_element(levels.begin(), levels.end());
        voices.push_back(*loudest - *quietest > 1 ? int(loudest - levels.begin()) : nobody);
    }
    return voices;
}

/// Returns the network's output, in which the first voice has slot 0, the next one slot 1, and so on.
/// `voices` begins with the frames that the diarizer remembers (in a cache and a queue), and ends with the
/// new chunk. So if the diarizer forgets a voice, the slots change.
Outputs predictions(const std::vector<int>& voices, const Nemotron3Config& config) {
    const MLMultiArray every80ms = zeros({1, config.packedFrames(), slots}),
                       every10ms = zeros({1, config.packedFrames() * subsampling, slots});
    std::vector<int> voiceOfSlot;
    for (std::int64_t frame = 0; frame < std::ssize(voices); ++frame) {
        const int voice = voices[std::size_t(frame)];
        if (voice == nobody) continue;
        if (std::ranges::count(voiceOfSlot, voice) == 0) voiceOfSlot.push_back(voice);
        const std::int64_t slot = std::ranges::find(voiceOfSlot, voice) - voiceOfSlot.begin();
        every80ms.set({0, frame, slot}, 0.9);
        for (std::int64_t i = 0; i < subsampling; ++i) every10ms.set({0, frame * subsampling + i, slot}, 0.9);
    }
    return {{"speaker_preds", every80ms}, {"speaker_preds_10ms", every10ms}};
}

/// Turns mel features into encoder frames. The mean of a voice's features becomes the voice's element.
MLMultiArray encoded(const std::vector<float>& features, std::int64_t frames) {
    platform::Matrix<float> result(std::size_t(frames), dims);
    for (std::size_t i = 0; i < features.size(); ++i)
        result(i / featuresPerFrame, std::size_t(voiceOfFeature(i))) += features[i] / featuresPerVoice;
    return MLMultiArray::ofFloats({1, frames, dims}, {result.values().begin(), result.values().end()});
}

/// Returns a network that gets the diarizer's cache ("spkcache") and queue ("fifo") as encoder frames, and
/// the chunk as mel frames.
platform::MLModel wholeNetwork(const Nemotron3Config& config) {
    const Ports inputs{{"spkcache", {}}, {"spkcache_lengths", {}}, {"fifo", {}}, {"fifo_lengths", {}},
                       {"chunk", {}},    {"chunk_lengths", {}}};
    const Ports outputs{{"speaker_preds", {}}, {"speaker_preds_10ms", {}}, {"chunk_pre_encode_embs", {}}};
    return makeModel(inputs, outputs, [=](const platform::MLFeatureProvider& input) -> Outputs {
        std::vector<int> voices;
        for (const std::string name : {"spkcache", "fifo"}) {
            const MLMultiArray memory = *input.multiArray(name);
            const std::int64_t used = input.multiArray(name + "_lengths")->toInts()[0];
            for (const int voice : voicesIn(memory, used)) voices.push_back(voice);
            const std::vector<float> values = memory.toFloats();
            EXPECT_EQ(std::count(values.begin() + used * dims, values.end(), 0.0f),
                      memory.count() - used * dims)
                << "the unused rest must be zero: " << name;
        }
        const MLMultiArray chunk = encoded(input.multiArray("chunk")->toFloats(), config.chunkEncFrames());
        const std::int64_t melFrames = input.multiArray("chunk_lengths")->toInts()[0];
        const std::int64_t used = (melFrames + subsampling - 1) / subsampling; // rounded up
        for (const int voice : voicesIn(chunk, used)) voices.push_back(voice);

        Outputs answer = predictions(voices, config);
        answer.emplace("chunk_pre_encode_embs", chunk);
        return answer;
    });
}

/// Returns a network without an encoder. The diarizer itself encodes the chunk, and passes all encoder frames
/// in one array: those that it remembers (cache and queue), then the chunk. The other two inputs tell which
/// frames are in use.
platform::MLModel splitNetwork(const Nemotron3Config& config) {
    const Ports inputs{{"packed", {}}, {"attn_bias", {}}, {"output_mask", {}}};
    const Ports outputs{{"speaker_preds", {}}, {"speaker_preds_10ms", {}}};
    return makeModel(inputs, outputs, [=](const platform::MLFeatureProvider& input) -> Outputs {
        const std::vector<float> mask = input.multiArray("output_mask")->toFloats(),
                                 bias = input.multiArray("attn_bias")->toFloats();
        const auto used = std::count(mask.begin(), mask.end(), 1.0f);
        constexpr float ignored = -30000; // makes a real network ignore the frame
        EXPECT_EQ(std::count(bias.begin(), bias.begin() + used, 0.0f), used);
        EXPECT_EQ(std::count(bias.begin(), bias.end(), ignored), config.packedFrames() - used);
        return predictions(voicesIn(*input.multiArray("packed"), used), config);
    });
}

Nemotron3Diarizer makeDiarizer(const std::string& preset) {
    const Nemotron3Config config = *Nemotron3Config::preset(preset);
    const std::vector<float> silence(dims);
    if (!config.splitGraph) return {config, {config, wholeNetwork(config), silence}};
    platform::Matrix<float> encoder(featuresPerFrame, dims); // does the same as `encoded`
    for (std::size_t i = 0; i < featuresPerFrame; ++i)
        encoder(i, std::size_t(voiceOfFeature(i))) = 1.0f / featuresPerVoice;
    return {config,
            {config, splitNetwork(config), silence, {encoder.values().begin(), encoder.values().end()}}};
}

struct Turn {
    double start, end; ///< seconds
    int voice;
};
std::vector<float> sound(double seconds, const std::vector<Turn>& turns) {
    std::vector<float> samples(std::size_t(seconds * 16000));
    for (const auto& [start, end, voice] : turns)
        for (auto i = std::size_t(start * 16000); i < std::size_t(end * 16000); ++i)
            samples[i] = 0.5f * float(std::sin(2 * M_PI * hertz[voice] * double(i) / 16000));
    return samples;
}

std::vector<Nemotron3Segment> turns(const Nemotron3ChunkResult& result, float minSeconds) {
    return Nemotron3Diarizer::segments(result.probabilities, result.frameCount, slots, /*threshold=*/0.5f,
                                       Nemotron3Config::outputFrameSeconds, minSeconds);
}

} // namespace

TEST(Nemotron3Diarizer, RemembersFourVoicesForAnHour) {
    for (const std::string preset : {"efficient", "offline", "fast128"}) {
        SCOPED_TRACE(preset);
        Nemotron3Diarizer diarizer = makeDiarizer(preset);
        const Nemotron3Config& config = diarizer.config();

        // Voices 0 to 2 speak for a minute each. From then on, it is random who speaks, if anybody. But voice
        // 3 isn't heard in the first ten minutes, and voice 1 is silent for half an hour.
        constexpr std::size_t minute = 60'000 / 80, hour = 60 * minute; // in encoder frames of 80 ms
        std::vector<int> voices;                                        // in each frame
        for (std::minstd_rand random; voices.size() < hour;) {
            const std::size_t now = voices.size(), length = 10 + random() % 60;
            int voice = now < 3 * minute ? int(now / minute) : int(random() % 5) - 1;
            if (voice == 3 && now <= 10 * minute) voice = nobody;
            if (voice == 1 && now >= 15 * minute && now <= 45 * minute) voice = nobody;
            voices.insert(voices.end(), length, voice);
        }
        voices.resize(hour);

        constexpr std::size_t outputFrames = hour * subsampling; // of 10 ms
        std::size_t wrong = 0, speech = 0;                       // numbers of output frames
        for (std::size_t start = 0; start < hour; start += std::size_t(config.chunkLen)) {
            const std::size_t end = std::min(hour, start + std::size_t(config.chunkLen));
            const std::size_t contextEnd = std::min(hour, end + std::size_t(config.chunkRightContext));
            const auto chunk = std::span(voices).subspan(start, contextEnd - start);
            const std::vector<float> features = featuresOf(chunk);
            const auto result = diarizer.step({.features = features,
                                               .length = std::ssize(chunk) * subsampling,
                                               .rightContext = std::int64_t(contextEnd - end) * subsampling});
            ASSERT_EQ(result.frameCount, std::int64_t(end - start) * subsampling);
            // The voices have appeared in the order of their numbers, so each has the slot with its number.
            for (std::size_t i = 0; i < result.probabilities.size(); ++i) {
                const std::size_t slot = i % slots, frame = start + i / slots / subsampling;
                const bool speaks = voices[frame] == int(slot);
                wrong += speaks != (result.probabilities[i] > 0.5f);
                speech += speaks;
            }
        }
        EXPECT_EQ(wrong, 0u);
        EXPECT_GT(speech, outputFrames / 8) << "somebody speaks for at least an eighth of the time";
        EXPECT_EQ(diarizer.state().spkcacheLength, /*spkcacheLen=*/264) << "the cache is full";
    }
}

TEST(Nemotron3Diarizer, LiveResultsMatchThoseOfAWholeRecording) {
    const std::vector<Turn> spoken{{1, 5, 2}, {6, 20, 0}, {20, 31, 3}, {40, 45, 2}, {46, 60, 0}};
    const std::vector<float> samples = sound(60, spoken);
    for (const std::string preset : {"low", "offline", "fast32-split"}) {
        SCOPED_TRACE(preset);
        Nemotron3Diarizer diarizer = makeDiarizer(preset);
        const auto whole = diarizer.processComplete(samples);
        EXPECT_EQ(whole.frameCount, framesInAMinute);
        std::vector<std::int64_t> speakers; // numbered as they appear
        for (const auto& turn : turns(whole, /*minSeconds=*/0.5f)) speakers.push_back(turn.speakerIndex);
        EXPECT_THAT(speakers, ElementsAre(0, 1, 2, 0, 1));

        diarizer.reset();
        std::vector<float> live;
        const auto collect = [&](const std::vector<Nemotron3ChunkResult>& results) {
            for (const auto& result : results)
                live.insert(live.end(), result.probabilities.begin(), result.probabilities.end());
        };
        constexpr std::size_t pieceLength = 7001;
        for (std::size_t start = 0; start < samples.size(); start += pieceLength) {
            diarizer.appendAudio(
                std::span(samples).subspan(start, std::min(pieceLength, samples.size() - start)));
            collect(diarizer.processBufferedAudio());
        }
        collect(diarizer.finishStream());
        EXPECT_TRUE(diarizer.finishStream().empty());
        EXPECT_EQ(live, whole.probabilities);
        EXPECT_EQ(diarizer.streamedFrameCount(), framesInAMinute);
        EXPECT_THROW(diarizer.appendAudio(samples), Nemotron3Error) << "the stream has ended";
    }
}

TEST(Nemotron3Diarizer, WaitsForAWholeChunk) {
    Nemotron3Diarizer diarizer = makeDiarizer("low");
    constexpr std::size_t chunk = 9 * subsampling, rightContext = 4 * subsampling; // in mel frames
    // There is a mel frame every 160 samples. It needs 256 samples after its middle.
    constexpr std::size_t samples = (chunk + rightContext - 1) * 160 + 256;
    diarizer.appendAudio(std::vector<float>(samples - 1));
    EXPECT_TRUE(diarizer.processBufferedAudio().empty());
    diarizer.appendAudio(std::vector<float>(1));
    const auto results = diarizer.processBufferedAudio();
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].frameCount, chunk);
    EXPECT_EQ(diarizer.processComplete({}).frameCount, 0);
}

TEST(Nemotron3Diarizer, SkipsSilentChunks) {
    Nemotron3Diarizer diarizer = makeDiarizer("offline");
    constexpr std::int64_t chunk = 340 * subsampling; // frames of 10 ms
    const std::vector<float> samples = sound(60, {{.start = 1, .end = 59, .voice = 2}});
    for (const int speechChunks : {0, 1}) { // of the recording's three
        const std::vector<bool> speechMask(std::size_t(speechChunks * chunk), true); // silent after its end
        const auto result = diarizer.processComplete(samples, speechMask);
        EXPECT_EQ(result.frameCount, framesInAMinute);
        EXPECT_EQ(diarizer.lastProfile().skippedChunks, 3 - speechChunks);
        EXPECT_EQ(diarizer.lastProfile().chunkCount, speechChunks);
        const auto found = turns(result, /*minSeconds=*/0);
        ASSERT_EQ(std::ssize(found), speechChunks);
        for (const auto& turn : found) EXPECT_FLOAT_EQ(turn.endSeconds, float(chunk) * 0.01f);
    }
}

TEST(Nemotron3Diarizer, ConvertsProbabilitiesToTurns) {
    // In each frame, the probabilities of two speakers.
    const platform::Matrix<float> frames{
        {0.5f, 0.9f}, {0.6f, 0.9f}, {0.6f, 0.1f}, {0.1f, 0.1f}, {0.9f, 0.1f}};
    const auto turns = [&](float minSeconds) {
        return Nemotron3Diarizer::segments(frames.values(), /*frameCount=*/5, /*numSpeakers=*/2,
                                           /*threshold=*/0.5f, /*frameSeconds=*/1, minSeconds);
    };
    // Speaker, start and end.
    EXPECT_THAT(turns(/*minSeconds=*/0),
                ElementsAre(Nemotron3Segment{1, 0, 2}, Nemotron3Segment{0, 1, 3}, Nemotron3Segment{0, 4, 5}));
    EXPECT_EQ(turns(/*minSeconds=*/2).size(), 2u);
}

TEST(Nemotron3Config, HasPresets) {
    const auto fileOf = [](const std::string& name) {
        const auto config = Nemotron3Config::preset(name);
        return config ? config->hubSubdirectory() + "/" + config->modelFileName : "";
    };
    EXPECT_EQ(fileOf("offline"), "monolithic/v2/Nemotron3Diarizer_offline.mlmodelc");
    EXPECT_EQ(fileOf("c128-split-w8a8-int8"), "split/Nemotron3Diarizer_c128_split_w8a8_int8.mlmodelc");
    for (const char* unknown : {"Offline", "-int8", "none-int8", ""})
        EXPECT_EQ(fileOf(unknown), "") << unknown;
    constexpr int cache = 264, queue = 40, chunk = 340, rightContext = 40;
    EXPECT_EQ(Nemotron3Config().packedFrames(), cache + queue + chunk + rightContext);
    EXPECT_DOUBLE_EQ(Nemotron3Config().latencySeconds(), (chunk + rightContext) * 0.08);
}

class Nemotron3ModelsTest : public HubTest {};

TEST_F(Nemotron3ModelsTest, KeepsOldWeightsUntilTheNewOnesAreComplete) {
    namespace files = platform::files;
    const auto config = *Nemotron3Config::preset("low");
    const std::string model = "monolithic/v2/" + config.modelFileName, newestRelease = "ga-2026-09-23";
    // A small network of another kind stands in. So loading fetches the files, but then fails.
    const auto load = [&] {
        EXPECT_THROW(Nemotron3Models::loadFromHuggingFace(config, root.path()), Nemotron3Error);
    };
    std::map<std::string, std::string> published{
        {"learnable_sil_emb.bin", std::string(sizeof(float) * dims, '\0')}};
    const platform::Path standIn = test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc";
    published.merge(test::contentsOf(standIn, model + "/"));
    const RepoInfo& repo = repoInfo(Repo::nemotron3Diarization);

    const platform::Path older = root.path() / repo.folderName;
    for (const auto& [name, content] : published) {
        files::createFolder((older / name).parent_path());
        files::write(older / name, content);
    }
    files::write(older / "learnable_sil_emb.bin", "old");
    const auto before = test::contentsOf(older);
    load(); // while the hub has no such model
    EXPECT_TRUE(logged("Cached Nemotron 3 models are from an earlier release; replacing with " +
                       newestRelease + "."));
    EXPECT_EQ(test::contentsOf(older), before);

    server.add(repo.remotePath, published);
    load();
    EXPECT_EQ(transfers(), 1u) << "only learnable_sil_emb.bin has changed";
    EXPECT_EQ(test::contentsOf(older), before);
    const std::string commit(40, 'a'); // the hub's only commit
    const platform::Path newer = root / (".releases/0001-" + commit) / repo.folderName;
    EXPECT_EQ(files::read(newer / ".vantoraudio-nemotron3-weights"), newestRelease + "\n");
    EXPECT_EQ(files::read(newer / "learnable_sil_emb.bin"), published.at("learnable_sil_emb.bin"));

    // Although the folder is marked as the newest release, missing files are fetched again.
    std::filesystem::remove(newer / "learnable_sil_emb.bin");
    const std::size_t transfersBefore = transfers();
    load();
    EXPECT_EQ(transfers(), transfersBefore + 1);
}
