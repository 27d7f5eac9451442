#include "TensylCore/Hub/LanguageModelConfigurationFromHub.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubApi.h"
#include "Tests/Support/ModelHub.h"

#include <gtest/gtest.h>

using namespace tensyl;
namespace files = platform::files;

namespace {

using Files = std::map<std::string, std::string>;

platform::TemporaryFolder folderWith(const Files& contents) {
    platform::TemporaryFolder folder;
    for (const auto& [name, content] : contents) files::write(folder / name, content);
    return folder;
}

} // namespace

TEST(LanguageModelConfiguration, CompletesTheTokenizerConfiguration) {
    const std::string whisper = R"({"model_type":"whisper"})";
    const struct {
        const char* about;
        Files files;
        const char* expected; ///< null: no tokenizer configuration
    } cases[] = {
        {"class from the model type",
         {{"config.json", R"({"model_type":"GPT2 neo"})"}, {"tokenizer_config.json", "{}"}},
         R"({"tokenizer_class":"Gpt2 NeoTokenizer"})"},
        {"a class that is no text is replaced",
         {{"config.json", whisper}, {"tokenizer_config.json", R"({"tokenizer_class":5})"}},
         R"({"tokenizer_class":"WhisperTokenizer"})"},
        {"a class stays",
         {{"config.json", whisper}, {"tokenizer_config.json", R"({"tokenizer_class":"X"})"}},
         R"({"tokenizer_class":"X"})"},
        {"no model type",
         {{"tokenizer_config.json", R"({"tokenizer_class":5})"}},
         R"({"tokenizer_class":5})"},
        {"nothing to complete", {{"config.json", whisper}}, nullptr},
        {"a template alone", {{"chat_template.jinja", "text"}}, R"({"chat_template":"text"})"},
        {"a template in JSON",
         {{"chat_template.json", R"({"chat_template":"text"})"}},
         R"({"chat_template":"text"})"},
        {"of several templates, the one in chat_template.jinja is used",
         {{"chat_template.jinja", "first"},
          {"chat_template.json", R"({"chat_template":"second"})"},
          {"tokenizer_config.json", R"({"chat_template":"third"})"}},
         R"({"chat_template":"first"})"},
        {"if chat_template.jinja can't be read, no other template is used",
         {{"chat_template.jinja", "\xff"}, {"chat_template.json", R"({"chat_template":"second"})"}},
         nullptr},
        {"a template that is no text", {{"chat_template.json", R"({"chat_template":["a"]})"}}, nullptr},
        {"a broken template", {{"chat_template.json", "{"}}, nullptr},
    };
    for (const auto& [about, contents, expected] : cases) {
        SCOPED_TRACE(about);
        const auto folder = folderWith(contents);
        files::write(folder / "tokenizer.json", "{}");
        const auto config = LanguageModelConfigurationFromHub(folder.path()).tokenizerConfig();
        ASSERT_EQ(config.has_value(), expected != nullptr);
        if (config) {
            EXPECT_EQ(config->encode().write(), expected);
        }
    }
}

TEST(LanguageModelConfiguration, ReportsMissingAndInvalidFiles) {
    const std::pair<Files, std::string> cases[] = {
        {{}, "Required configuration file missing: tokenizer.json"},
        {{{"tokenizer.json", "[]"}}, "Failed to parse server response."}, // also for a local file
        {{{"tokenizer.json", "{"}},
         "JSON Serialization failed for file://FOLDER/tokenizer.json. Please verify that you "
         "have set the HF_TOKEN environment variable."},
    };
    for (const auto& [contents, expected] : cases) {
        const auto folder = folderWith(contents);
        try {
            LanguageModelConfigurationFromHub(folder.path()).tokenizerData();
            ADD_FAILURE() << expected;
        } catch (const HubClientError& error) {
            std::string text = error.what();
            if (const auto at = text.find(folder.path().string()); at != std::string::npos)
                text.replace(at, folder.path().string().size(), "FOLDER");
            EXPECT_EQ(text, expected);
        }
    }
}

TEST(LanguageModelConfiguration, KeepsByteOrderMarksInVocabularies) {
    const auto folder = folderWith({{"tokenizer.json", "{\"\uFEFFa\":\"\uFEFF\uFEFFb\"}"}});
    const Config data = LanguageModelConfigurationFromHub(folder.path()).tokenizerData();
    EXPECT_EQ(data["\uFEFFa"].string(), "\uFEFF\uFEFFb");
}

TEST(LanguageModelConfiguration, LoadsFromTheHub) {
    test::ModelHub server;
    const std::string commit(40, 'a');
    server.add(
        "o/n",
        {{"tokenizer.json", R"({"a":1})"}, {"config.json", R"({"model_type":"t5"})"}, {"big.bin", "x"}},
        commit);
    const platform::TemporaryFolder folder;
    HubSettings settings{
        .downloadBase = folder.path(), .hfToken = "", .endpoint = server.endpoint(), .useOfflineMode = false};
    const LanguageModelConfigurationFromHub loaded("o/n", "main", HubApi(settings));
    EXPECT_EQ(loaded.modelType(), "t5");
    EXPECT_EQ(loaded.tokenizerData()["a"].integer(), 1);
    EXPECT_EQ(server.content.requests().size(), 2u) << "without big.bin";

    // Now the hub hangs up instead of answering.
    server.hub.on("/o/n/resolve/" + commit + "/config.json", {.sendsNothing = true});
    const LanguageModelConfigurationFromHub failed("o/n", "main", HubApi(settings));
    try {
        failed.modelType();
        FAIL();
    } catch (const HubClientError& error) {
        EXPECT_EQ(error.network, platform::HttpError::Case::connectionLost);
    }
}
