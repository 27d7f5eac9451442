#include "Tests/Support/FolderContents.h"
#include "Tests/VantorAudio/ConstantNetwork.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Multilingual/NemotronVocabularyBias.h"
#include "VantorAudio/Multilingual/SharedNemotronMultilingualModels.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/NemotronMelCache.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
namespace files = platform::files;

TEST(NemotronMultilingualStreamingConfig, ReadsPromptsAndFindsThemForAnySpelling) {
    const platform::TemporaryFolder folder;
    const auto read = [&](const char* text) {
        files::write(folder / "metadata.json", text);
        return NemotronMultilingualStreamingConfig::fromFile(folder / "metadata.json");
    };
    EXPECT_EQ(read("{}"), NemotronMultilingualStreamingConfig());
    const auto config = read(R"({"chunk_mel_frames": 56, "vocab_size": 4097, "lang_tag_token_ids": [3, 3, 4],
                                 "prompt_dictionary": {"en": 7, "pt-BR": 9}})");
    EXPECT_EQ(config.chunkMs, 56 * 10);
    EXPECT_EQ(config.totalMelFrames, 9 + 56) << "with the end of the previous chunk";
    EXPECT_EQ(config.blankIdx, 4097);
    EXPECT_EQ(config.langTagTokenIds, (std::set{3, 4}));
    constexpr int any = 101; // the default, for any language
    for (const auto& [language, id] : {std::pair("en_US", 7), {"pt_br", 9}, {"EN", 7}, {"-", any}, {"", any}})
        EXPECT_EQ(config.promptId(language), id) << language;
}

TEST(NemotronMelCache, IsPrependedToTheChunk) {
    NemotronStreamingConfig config;
    config.melFeatures = 2;
    config.totalMelFrames = 5;
    config.preEncodeCache = 2;
    using Array = platform::MLMultiArray;
    const Array chunk = Array::ofFloats({1, 2, 4}, {10, 11, 12, 13, 20, 21, 22, 23}); // four frames
    const Array oneEarlierFrame = Array::ofFloats({1, 2, 1}, {1, 2});
    EXPECT_EQ(NemotronMelCache::prepend(oneEarlierFrame, chunk, config).toFloats(),
              (std::vector<float>{1, 0, 10, 11, 12, 2, 0, 20, 21, 22}))
        << "the second earlier frame is missing, and only three more fit";
    EXPECT_EQ(NemotronMelCache::extract(chunk, config).toFloats(), (std::vector<float>{12, 13, 22, 23}));
}

TEST(NemotronMultilingualTokenizer, ReadsTheLanguageFromTags) {
    const platform::TemporaryFolder folder;
    files::write(folder / "tokenizer.json",
                 R"({"5": "<en>", "6": "<de>", "10": "▁Hello", "11": "▁", "12": "▁world"})");
    constexpr int en = 5, de = 6, tagWithoutText = 7, hello = 10, space = 11, world = 12;
    const NemotronMultilingualTokenizer tokenizer(folder / "tokenizer.json", {en, de, tagWithoutText});
    const auto decode = [&](std::vector<int> ids) { return tokenizer.decode(ids); };
    EXPECT_EQ(decode({tagWithoutText, de, hello, space, space, en, world}),
              (NemotronMultilingualDecoded{"Hello world", "de"}));
    EXPECT_EQ(decode({}), NemotronMultilingualDecoded());
    EXPECT_EQ(tokenizer.langTagTokenId("en"), en);
    EXPECT_EQ(tokenizer.langTagTokenId("EN"), std::nullopt);
}

TEST(NemotronVocabularyBias, FavoursTokensThatBeginOrContinueATerm) {
    const TokenPieces pieces{{0, "▁k"}, {1, "▁ku"},  {2, "▁Kub"}, {3, "e"},     {4, "er"},    {5, "netes"},
                             {6, "▁n"}, {7, "▁new"}, {8, "▁y"},   {9, "▁york"}, {10, "<ku>"}, {11, "▁"}};
    const std::vector terms{CustomVocabularyTerm("kubernetes"), CustomVocabularyTerm("New York", 10.f),
                            CustomVocabularyTerm("ab"), CustomVocabularyTerm("never", 0.f)};
    // The last two terms have no effect: "ab" is too short, and "never" has no boost.
    constexpr float defaultBoost = 4.5f; // also for "New York", because 10 would be too much
    auto bias = *NemotronVocabularyBias::make(terms, pieces, defaultBoost);
    const auto favoured = [&] {
        std::vector<std::string> favouredPieces;
        for (const auto& [id, boost] : bias.candidates()) {
            favouredPieces.push_back(pieces.at(id));
            EXPECT_EQ(boost, defaultBoost);
        }
        return favouredPieces;
    };
    EXPECT_THAT(favoured(), ElementsAre("▁ku", "▁Kub", "▁new")) << "a single letter doesn't begin a term";
    bias.observe(2); // "▁Kub"
    EXPECT_THAT(favoured(), ElementsAre("▁ku", "▁Kub", "e", "er", "▁new"));
    bias.observe(10); // "<ku>" isn't text
    bias.observe(4);  // "er"
    EXPECT_THAT(favoured(), ElementsAre("▁ku", "▁Kub", "netes", "▁new"));
    bias.resetMatchState();
    bias.observe(7); // "▁new"
    EXPECT_THAT(favoured(), ElementsAre("▁ku", "▁Kub", "▁new", "▁y", "▁york"));

    const auto tooShortOrNotFavoured = std::span(terms).last(2);
    EXPECT_FALSE(NemotronVocabularyBias::make(tooShortOrNotFavoured, pieces, defaultBoost));
    const std::vector shortButChinese{CustomVocabularyTerm("東京")};
    EXPECT_TRUE(NemotronVocabularyBias::make(shortButChinese, pieces, defaultBoost));
}

using MultilingualDownload = HubTest;

TEST_F(MultilingualDownload, ReplacesATokenizerThatHasTwoBlanks) {
    using Shared = SharedNemotronMultilingualModels;
    // The blank is token 13087. Ids may begin with zeros or a plus, and may be repeated.
    const std::string good = R"({"013087": "<blank>", "0": "a"})",
                      bad = R"({"13087": "<blank>", "0": "a", "0": "a", "+1024": "<blank>"})";
    const auto publish = [&](const std::string& tokenizer, char commit) {
        server.add(std::string(repoInfo(Repo::nemotronMultilingual).remotePath),
                   {{"latin/1120ms/metadata.json", "{}"},
                    {"latin/1120ms/tokenizer.json", tokenizer},
                    {"latin/1120ms/encoder.mlpackage/Manifest.json", "{}"}},
                   std::string(40, commit));
    };
    publish(bad, 'a');
    const Shared::Variant variant{.languageCode = "DE_at", .directory = root.path()};
    const platform::Path folder = Shared::downloadVariant(variant);
    EXPECT_EQ(folder, root / "nemotron-multilingual/latin/1120ms");
    EXPECT_FALSE(files::exists(folder / "encoder.mlpackage")) << "packages aren't downloaded";
    const platform::Path tokenizer = folder / "tokenizer.json", backup = folder / "tokenizer.json.corrupt";
    EXPECT_EQ(files::read(tokenizer), bad);

    publish(good, 'b');
    Shared::downloadVariant(variant);
    EXPECT_EQ(files::read(tokenizer), good);
    EXPECT_FALSE(files::exists(backup));

    publish(R"({"13087": "<blank>", "0": "b"})", 'c');
    files::write(tokenizer, bad);
    Shared::downloadVariant(variant);
    EXPECT_EQ(files::read(tokenizer), bad) << "the hub's file has other words, so it doesn't fit";
    publish(good, 'd');
    files::move(tokenizer, backup); // left like this by an older version that was killed
    Shared::downloadVariant(variant);
    EXPECT_EQ(files::read(tokenizer), good);

    files::write(tokenizer, bad);
    ModelHub::setOfflineMode(true);
    Shared::downloadVariant(variant);
    ModelHub::setOfflineMode(false);
    EXPECT_EQ(files::read(tokenizer), bad) << "better than none";
    EXPECT_FALSE(files::exists(backup));
}

TEST_F(MultilingualDownload, KeepsALanguageWhenAnotherHasANewerRelease) {
    using Shared = SharedNemotronMultilingualModels;
    const std::string repository(repoInfo(Repo::nemotronMultilingual).remotePath);
    server.add(repository,
               {{"latin/1120ms/metadata.json", "{}"}, {"latin/1120ms/encoder.mlmodelc/model.mil", "old"}});
    const platform::Path german = Shared::downloadVariant({.languageCode = "de", .directory = root.path()});
    const auto before = test::contentsOf(german);
    const std::string newCommit(40, 'b');
    server.add(repository,
               {{"latin/1120ms/metadata.json", "{}"}, {"multilingual/1120ms/metadata.json", "{}"}},
               newCommit);
    EXPECT_TRUE(files::exists(Shared::downloadVariant({.languageCode = "zh", .directory = root.path()})));
    EXPECT_EQ(Shared::downloadVariant({.languageCode = "de", .directory = root.path()}), german);
    EXPECT_EQ(test::contentsOf(german), before);
}

TEST_F(MultilingualDownload, CompletesAnInterruptedDownload) {
    using Shared = SharedNemotronMultilingualModels;
    const std::string settings =
        R"({"decoder_layers": 1, "cache_channel_shape": [2], "cache_time_shape": [2]})";
    std::map<std::string, std::string> published{{"latin/560ms/metadata.json", settings},
                                                 {"latin/560ms/tokenizer.json", "{}"}};
    const ConstantNetwork::Port prompt{.name = "prompt_id", .shape = {1}, .isInteger = true},
        token{.name = "token", .shape = {1, 1}, .isInteger = true};
    const ConstantNetwork encoder{
        .inputs = {{"mel", {1, 128, 121}}, prompt, {"cache_channel", {2}}, {"cache_time", {2}}},
        .outputs = {{"encoded", {1, 1024, 14}}}},
        decoderJoint{.inputs = {token, {"h_in", {1, 1, 640}}, {"encoder", {1, 1024, 1}}},
                     .outputs = {{"logits", {1}}}};
    published.merge(encoder.contents("latin/560ms/encoder.mlmodelc"));
    published.merge(decoderJoint.contents("latin/560ms/decoder_joint.mlmodelc"));
    server.add(std::string(repoInfo(Repo::nemotronMultilingual).remotePath), published);
    const Shared::Variant variant{.languageCode = "en", .chunkMs = 560, .directory = root.path()};
    const platform::Path folder = root / "nemotron-multilingual/latin/560ms";
    files::createFolder(folder);
    files::write(folder / "metadata.json", settings);
    EXPECT_EQ(Shared::downloadVariant(variant), folder);
    EXPECT_EQ(transfers(), 0u) << "it only looks for metadata.json, which is there";
    EXPECT_EQ(Shared::downloadAndPreloadShared(variant).networks.size(), 2u)
        << "this needs the networks, too";

    files::remove(folder / "encoder.mlmodelc");
    ModelHub::setOfflineMode(true);
    // The error tells that the encoder is missing, not that it can't be downloaded.
    EXPECT_THROW(Shared::downloadAndPreloadShared(variant), ASRError);
    ModelHub::setOfflineMode(false);
}
