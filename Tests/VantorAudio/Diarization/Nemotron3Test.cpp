#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/Diarization/Offline/DiarizationModels.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3Diarizer.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>

using namespace vantor;
using namespace diarizationModels;
using testing::ElementsAre;

namespace {

constexpr std::int64_t dims = 512, bands = 128, slots = 8;
constexpr double hertz[] = {300, 1000, 2500, 6000}; ///< of the four voices

/// Returns the voice or -1. Each one has a quarter of the bands, and its own element of the embedding.
int voiceIn(std::span<const float> embedding) {
    const auto loudest = std::max_element(embedding.begin(), embedding.begin() + 4);
    const float quietest = *std::min_element(embedding.begin(), embedding.begin() + 4);
    return *loudest - quietest > 1 ? int(loudest - embedding.begin()) : -1;
}

std::vector<float> projection() {
    std::vector<float> weights(1024 * dims);
    for (std::size_t i = 0; i < 1024; ++i) weights[i * dims + i % bands / 32] = 1.0f / 256;
    return weights;
}

std::vector<float> rows(const platform::MLFeatureProvider& input, const std::string& name) {
    std::vector<float> values = input.multiArray(name)->toFloats();
    const auto used = values.begin() + input.multiArray(name + "_lengths")->toInts()[0] * dims;
    EXPECT_EQ(std::count(used, values.end(), 0.0f), values.end() - used) << name;
    values.erase(used, values.end());
    return values;
}

/// Knows voices only from the embeddings that are passed back to it: slots follow the order in which the
/// voices first appear in cache, queue and chunk.
Nemotron3Models scriptedNetwork(const Nemotron3Config& config) {
    const std::int64_t packed = config.packedFrames(), chunkFrames = config.chunkEncFrames();
    Ports inputs{{"packed", {{1, packed, dims}}},
                 {"attn_bias", {{1, 1, 1, packed}}},
                 {"output_mask", {{1, packed, 1}}}};
    Ports outputs{{"speaker_preds", {{1, packed, slots}}}, {"speaker_preds_10ms", {{1, packed * 8, slots}}}};
    if (!config.splitGraph) {
        inputs = {{"chunk", {{1, chunkFrames * 8, bands}}},      {"chunk_lengths", {{1}}},
                  {"spkcache", {{1, config.spkcacheLen, dims}}}, {"spkcache_lengths", {{1}}},
                  {"fifo", {{1, config.fifoLen, dims}}},         {"fifo_lengths", {{1}}}};
        outputs["chunk_pre_encode_embs"] = {{1, chunkFrames, dims}};
    }
    const auto network = [=](const platform::MLFeatureProvider& input) -> Outputs {
        Outputs output;
        std::vector<float> embeddings;
        if (config.splitGraph) {
            embeddings = input.multiArray("packed")->toFloats();
            const auto mask = input.multiArray("output_mask")->toFloats(),
                       bias = input.multiArray("attn_bias")->toFloats();
            const auto used = std::count(mask.begin(), mask.end(), 1.0f);
            EXPECT_EQ(std::count(bias.begin(), bias.begin() + used, 0.0f), used);
            EXPECT_EQ(std::count(bias.begin(), bias.end(), -30000.0f), packed - used);
            embeddings.resize(std::size_t(used * dims));
        } else {
            embeddings = rows(input, "spkcache");
            for (const float value : rows(input, "fifo")) embeddings.push_back(value);
            const auto features = input.multiArray("chunk")->toFloats();
            const auto used = std::size_t(input.multiArray("chunk_lengths")->toInts()[0]) * bands;
            const MLMultiArray own = zeros({1, chunkFrames, dims});
            for (std::size_t i = 0; i < used; ++i)
                own.data<float>()[i / 1024 * dims + i % bands / 32] += features[i] / 256;
            embeddings.insert(embeddings.end(), own.data<float>(),
                              own.data<float>() + (used + 1023) / 1024 * dims);
            output.emplace("chunk_pre_encode_embs", own);
        }
        const MLMultiArray predictions = zeros({1, packed, slots}), fine = zeros({1, packed * 8, slots});
        std::vector<int> known;
        for (std::size_t frame = 0; frame < embeddings.size() / dims; ++frame) {
            const int voice = voiceIn(std::span(embeddings).subspan(frame * dims, dims));
            if (voice < 0) continue;
            auto place = std::find(known.begin(), known.end(), voice);
            if (place == known.end()) place = known.insert(known.end(), voice);
            const std::size_t slot = std::size_t(place - known.begin());
            predictions.data<float>()[frame * slots + slot] = 0.9f;
            for (std::size_t i = 0; i < 8; ++i) fine.data<float>()[(frame * 8 + i) * slots + slot] = 0.9f;
        }
        output.emplace("speaker_preds", predictions);
        output.emplace("speaker_preds_10ms", fine);
        return output;
    };
    return {config, makeModel(inputs, outputs, network), std::vector<float>(dims),
            config.splitGraph ? projection() : std::vector<float>()};
}

Nemotron3Diarizer makeDiarizer(const std::string& preset) {
    const Nemotron3Config config = *Nemotron3Config::preset(preset);
    return {config, scriptedNetwork(config)};
}

struct Turn {
    double start, end;
    int voice;
};
std::vector<float> sound(double seconds, const std::vector<Turn>& turns) {
    std::vector<float> samples(std::size_t(seconds * 16000));
    for (const auto& [start, end, voice] : turns)
        for (auto i = std::size_t(start * 16000); i < std::size_t(end * 16000); ++i)
            samples[i] = 0.5f * float(std::sin(2 * M_PI * hertz[voice] * double(i) / 16000));
    return samples;
}

} // namespace

TEST(Nemotron3Diarizer, RemembersFourVoicesForAnHour) {
    for (const std::string preset : {"efficient", "offline", "fast128"}) {
        SCOPED_TRACE(preset);
        Nemotron3Diarizer diarizer = makeDiarizer(preset);
        const Nemotron3Config& config = diarizer.config();

        // The fourth voice starts after ten minutes, and the second is silent for half an hour.
        constexpr std::size_t minute = 750, hour = 60 * minute;
        std::vector<int> voices;
        for (unsigned random = 1; voices.size() < hour;) {
            random = random * 1664525 + 1013904223;
            const int voice =
                voices.size() < 3 * minute ? int(voices.size() / minute) : int(random >> 29) - 2;
            const bool isThere = voice == 3   ? voices.size() > 10 * minute
                                 : voice == 1 ? voices.size() < 15 * minute || voices.size() > 45 * minute
                                              : voice < 4;
            voices.insert(voices.end(), 10 + (random >> 8) % 60, isThere ? std::max(voice, -1) : -1);
        }
        voices.resize(hour);

        std::size_t wrong = 0, speech = 0;
        for (std::size_t start = 0; start < hour; start += std::size_t(config.chunkLen)) {
            const std::size_t end = std::min(hour, start + std::size_t(config.chunkLen)),
                              last = std::min(hour, end + std::size_t(config.chunkRightContext));
            std::vector<float> features((last - start) * 1024);
            for (std::size_t i = 0; i < features.size(); ++i)
                features[i] = int(i % bands / 32) == voices[start + i / 1024] ? 5 : 0;
            const auto result =
                diarizer.step({features, std::int64_t(last - start) * 8, 0, std::int64_t(last - end) * 8});
            ASSERT_EQ(result.frameCount, std::int64_t(end - start) * 8);
            for (std::size_t i = 0; i < result.probabilities.size(); ++i) {
                const bool speaks = voices[start + i / slots / 8] == int(i % slots);
                wrong += speaks != (result.probabilities[i] > 0.5f);
                speech += speaks;
            }
        }
        EXPECT_EQ(wrong, 0u);
        EXPECT_GT(speech, hour);
        EXPECT_EQ(diarizer.state().spkcacheLength, 264);
    }
}

TEST(Nemotron3Diarizer, LiveResultsMatchThoseOfAWholeRecording) {
    const std::vector<float> samples =
        sound(60, {{1, 5, 2}, {6, 20, 0}, {20, 31, 3}, {40, 45, 2}, {46, 60, 0}});
    for (const std::string preset : {"low", "offline", "fast32-split"}) {
        SCOPED_TRACE(preset);
        Nemotron3Diarizer diarizer = makeDiarizer(preset);
        const auto whole = diarizer.processComplete(samples);
        EXPECT_EQ(whole.frameCount, 6001);
        std::vector<std::int64_t> order;
        for (const auto& turn :
             Nemotron3Diarizer::segments(whole.probabilities, whole.frameCount, slots, 0.5f, 0.01f, 0.5f))
            order.push_back(turn.speakerIndex);
        EXPECT_THAT(order, ElementsAre(0, 1, 2, 0, 1));

        diarizer.reset();
        std::vector<float> live;
        const auto take = [&](const std::vector<Nemotron3ChunkResult>& results) {
            for (const auto& result : results)
                live.insert(live.end(), result.probabilities.begin(), result.probabilities.end());
        };
        for (std::size_t start = 0; start < samples.size(); start += 7001) {
            diarizer.appendAudio(
                std::span(samples).subspan(start, std::min<std::size_t>(7001, samples.size() - start)));
            take(diarizer.processBufferedAudio());
        }
        take(diarizer.finishStream());
        EXPECT_TRUE(diarizer.finishStream().empty());
        EXPECT_EQ(live, whole.probabilities);
        EXPECT_EQ(diarizer.streamedFrameCount(), 6001);
        EXPECT_THROW(diarizer.appendAudio(samples), Nemotron3Error);
    }
}

TEST(Nemotron3Diarizer, WaitsForAWholeChunk) {
    Nemotron3Diarizer diarizer = makeDiarizer("low");
    diarizer.appendAudio(std::vector<float>(16735));
    EXPECT_TRUE(diarizer.processBufferedAudio().empty());
    diarizer.appendAudio(std::vector<float>(1));
    const auto results = diarizer.processBufferedAudio();
    ASSERT_EQ(results.size(), 1u);
    EXPECT_EQ(results[0].frameCount, 72);
    EXPECT_EQ(diarizer.processComplete({}).frameCount, 0);
}

TEST(Nemotron3Diarizer, SkipsSilentChunks) {
    Nemotron3Diarizer diarizer = makeDiarizer("offline");
    const std::vector<float> samples = sound(60, {{1, 59, 2}});
    for (const std::size_t heardFrames : {0, 2720}) {
        const auto result = diarizer.processComplete(samples, std::vector<bool>(heardFrames, true));
        EXPECT_EQ(result.frameCount, 6001);
        EXPECT_EQ(diarizer.lastProfile().skippedChunks, heardFrames == 0 ? 3 : 2);
        EXPECT_EQ(diarizer.lastProfile().chunkCount, heardFrames == 0 ? 0 : 1);
        const auto turns =
            Nemotron3Diarizer::segments(result.probabilities, result.frameCount, slots, 0.5f, 0.01f, 0);
        ASSERT_EQ(turns.size(), heardFrames == 0 ? 0u : 1u);
        for (const auto& turn : turns) EXPECT_FLOAT_EQ(turn.endSeconds, 27.2f);
    }
}

TEST(Nemotron3Diarizer, ConvertsProbabilitiesToTurns) {
    const std::vector<float> probabilities{0.5f, 0.9f, 0.6f, 0.9f, 0.6f, 0.1f, 0.1f, 0.1f, 0.9f, 0.1f};
    EXPECT_THAT(Nemotron3Diarizer::segments(probabilities, 5, 2, 0.5f, 1, 0),
                ElementsAre(Nemotron3Segment{1, 0, 2}, Nemotron3Segment{0, 1, 3}, Nemotron3Segment{0, 4, 5}));
    EXPECT_EQ(Nemotron3Diarizer::segments(probabilities, 5, 2, 0.5f, 1, 2).size(), 2u);
}

TEST(Nemotron3Config, HasPresets) {
    const auto fileOf = [](const std::string& name) {
        const auto config = Nemotron3Config::preset(name);
        return config ? config->hubSubdirectory() + "/" + config->modelFileName : "";
    };
    EXPECT_EQ(fileOf("offline"), "monolithic/v2/Nemotron3Diarizer_offline.mlmodelc");
    EXPECT_EQ(fileOf("c128-split-w8a8-int8"), "split/Nemotron3Diarizer_c128_split_w8a8_int8.mlmodelc");
    for (const char* name : {"Offline", "-int8", "none-int8", ""}) EXPECT_EQ(fileOf(name), "") << name;
    EXPECT_EQ(Nemotron3Config().packedFrames(), 684);
    EXPECT_DOUBLE_EQ(Nemotron3Config().latencySeconds(), 30.4);
}

class Nemotron3ModelsTest : public HubTest {};

TEST_F(Nemotron3ModelsTest, KeepsOldWeightsUntilTheNewOnesAreComplete) {
    namespace files = platform::files;
    const auto config = *Nemotron3Config::preset("low");
    const std::string model = "monolithic/v2/" + config.modelFileName;
    // A network of another kind takes its place: everything works until it is asked for its inputs.
    std::map<std::string, std::string> published{{"learnable_sil_emb.bin", std::string(4 * dims, '\0')}};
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
    const auto load = [&] { Nemotron3Models::loadFromHuggingFace(config, root.path()); };
    EXPECT_THROW(load(), Nemotron3Error) << "no hub";
    EXPECT_TRUE(
        logged("Cached Nemotron 3 models are from an earlier release; replacing with ga-2026-09-23."));
    EXPECT_EQ(test::contentsOf(older), before);

    server.add(repo.remotePath, published);
    EXPECT_THROW(load(), Nemotron3Error);
    EXPECT_EQ(transfers(), 1u) << "the model is the same";
    EXPECT_EQ(test::contentsOf(older), before);
    const platform::Path folder = root / (".releases/0001-" + std::string(40, 'a')) / repo.folderName;
    EXPECT_EQ(files::read(folder / ".vantoraudio-nemotron3-weights"), "ga-2026-09-23\n");
    EXPECT_EQ(files::read(folder / "learnable_sil_emb.bin"), published.at("learnable_sil_emb.bin"));

    // The marker alone doesn't prove a model: missing files are fetched again.
    std::filesystem::remove(folder / "learnable_sil_emb.bin");
    const std::size_t transferred = transfers();
    EXPECT_THROW(Nemotron3Models::loadFromHuggingFace(config, root.path()), Nemotron3Error);
    EXPECT_EQ(transfers(), transferred + 1);
}
