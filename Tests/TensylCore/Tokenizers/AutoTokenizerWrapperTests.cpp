#include "TensylCore/Tokenizers/AutoTokenizerWrapper.h"

#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubApi.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/ModelHub.h"

#include <gtest/gtest.h>

using namespace tensyl;

TEST(AutoTokenizerWrapper, UsesTheLlamaTokenizerOnlyForModelsFromTheHub) {
    const std::map<std::string, std::string> files = {
        {"config.json", R"({"model_type": "llama"})"},
        {"tokenizer_config.json",
         R"({"add_bos_token": true, "bos_token": "<s>", "tokenizer_class": "LlamaTokenizerFast"})"},
        {"tokenizer.json", R"({"model": {"merges": [], "vocab": {"a": 1, "<s>": 2}}})"}};
    const platform::TemporaryFolder folder;
    for (const auto& [name, content] : files) platform::files::write(folder / name, content);
    test::ModelHub server;
    server.add("owner/llama", files);
    const HubApi hub(
        {.downloadBase = folder / "mirror", .endpoint = server.endpoint(), .useOfflineMode = false});

    const TokenizerWrapper fromHub = AutoTokenizerWrapper::fromPretrained("owner/llama", hub);
    EXPECT_EQ(fromHub->encode("a"), (std::vector{2, 1})) << "<s> and a";
    EXPECT_EQ(fromHub->bosTokenId(), 2);
    EXPECT_EQ(AutoTokenizerWrapper::fromModelFolder(folder.path())->encode("a"), std::vector{1});
}

TEST(AutoTokenizerWrapper, NeedsATokenizerConfiguration) {
    const platform::TemporaryFolder folder;
    platform::files::write(folder / "tokenizer.json", "{}");
    EXPECT_EQ(test::failure<TokenizerError>([&] { AutoTokenizerWrapper::fromModelFolder(folder.path()); }),
              "Tokenizer configuration is missing.");
    EXPECT_THROW(AutoTokenizerWrapper::fromModelFolder(folder / "missing"), HubClientError);
}
