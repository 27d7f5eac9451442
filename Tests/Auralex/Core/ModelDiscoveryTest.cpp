#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Hub/HubApi.h"
#include "Tests/Auralex/LogRecorder.h"
#include "Tests/Support/ModelHub.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace auralex;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr const char* config = R"({"name":"own","version":"1","device_support":[
    {"identifiers":[""],"models":{"default":"own_base","supported":["own_large-v3","own_base","own_tiny"]}}]})";

class ModelDiscoveryTest : public testing::Test {
protected:
    ModelRepository repository() { return {.downloadBase = folder.path(), .endpoint = server.endpoint()}; }
    std::string downloadError(const std::string& variant) {
        try {
            Auralex::download(variant, repository());
        } catch (const WhisperError& error) {
            EXPECT_EQ(error.kind, WhisperError::Case::modelsUnavailable);
            return error.what();
        }
        return "";
    }

    test::ModelHub server;
    platform::TemporaryFolder folder;
    const std::string id = ModelRepository().id;
};

} // namespace

TEST_F(ModelDiscoveryTest, ReadsTheRepositorysConfiguration) {
    // Only the configuration says which models are available, not the repository's folders.
    server.add(id, {{"config.json", config}, {"own_small/model", ""}});
    EXPECT_EQ(Auralex::recommendedRemoteModels(repository()).defaultModel, "own_base");
    EXPECT_THAT(Auralex::fetchAvailableModels(repository()),
                ElementsAre("own_tiny", "own_base", "own_large-v3"));
    EXPECT_THAT(Auralex::fetchAvailableModels(repository(), {"*base", "own*b*"}), ElementsAre("own_base"));
    EXPECT_THAT(Auralex::fetchAvailableModels(repository(), {}), ElementsAre());
}

TEST_F(ModelDiscoveryTest, FallsBackToTheBuiltInConfiguration) {
    const std::string builtIn = Constants::fallbackModelSupportConfig().repoName();
    LogRecorder log;
    EXPECT_EQ(Auralex::fetchModelSupportConfig(repository()).repoName(), builtIn) << "no such repository";
    EXPECT_THAT(log.texts().back(), HasSubstr("Fetch model support config failed with error: "));

    server.add(id, {{"a.json", "{}"}, {"b.json", config}});
    EXPECT_EQ(Auralex::fetchModelSupportConfig(repository()).repoName(), builtIn);
    EXPECT_TRUE(log.has("No config files found matching \"config.json\" in " + id + ", using fallback"));
    EXPECT_EQ(Auralex::fetchModelSupportConfig(repository(), "*.json").repoName(), builtIn)
        << "a.json isn't a configuration";
    EXPECT_TRUE(log.has(
        R"(Multiple config files found (2): ["a.json", "b.json"]. Using first matching file: a.json)"));
}

TEST_F(ModelDiscoveryTest, DownloadsTheFolderWithTheGivenEnding) {
    server.add(id, {{"openai_whisper-base/a", "1"},
                    {"openai_whisper-base.en/a", "2"},
                    {"openai_whisper-large-v3/a", "3"},
                    {"distil-whisper_distil-large-v3/a", "4"},
                    {"openai_x-small/a", "5"},
                    {"openai_y-small/a", "6"}});
    std::vector<double> fractions;
    const platform::Path base = Auralex::download("base", repository(), [&](const platform::Progress& p) {
        fractions.push_back(p.fractionCompleted());
    });
    EXPECT_EQ(base, folder.path() / "models" / id / "openai_whisper-base");
    EXPECT_EQ(platform::files::read(base / "a"), "1");
    EXPECT_FALSE(platform::files::exists(base.parent_path() / "openai_whisper-base.en"));
    ASSERT_FALSE(fractions.empty());
    EXPECT_EQ(fractions.back(), 1);

    // If several folders match, only those with "openai" in their names count.
    EXPECT_EQ(platform::files::read(Auralex::download("large-v3", repository()) / "a"), "3");
    EXPECT_EQ(downloadError("medium"), "No models found matching \"*medium/*\" in models/" + id);
    EXPECT_EQ(downloadError("small"), "Multiple models found matching \"*openai*small/*\" in models/" + id);
}

TEST_F(ModelDiscoveryTest, UsesTheLocalCopyIfTheHubIsUnreachable) {
    // Instead of answering, the server hangs up at once, or keeps the connection open.
    const test::HttpServer::Answer hangsUp{.sendsNothing = true},
        stalls{.stallAfter = 0, .sendsNothing = true};
    server.hub.setDefaultAnswer([&](auto&) { return hangsUp; });
    const platform::Path localCopy = folder.path() / "models" / id, base = localCopy / "openai_whisper-base";
    const auto addModel = [&](const std::string& name) {
        for (const char* network : {"MelSpectrogram", "AudioEncoder", "TextDecoder"})
            platform::files::createFolder(localCopy / name / (std::string(network) + ".mlmodelc"));
    };
    EXPECT_THROW(Auralex::download("base", repository()), tensyl::HubClientError);
    addModel("openai_whisper-base");
    addModel("openai_whisper-base.en");
    EXPECT_EQ(Auralex::download("base", repository()), base);
    platform::files::createFolder(localCopy / "openai_whisper-tiny/AudioEncoder.mlmodelc");
    EXPECT_THROW(Auralex::download("tiny", repository()), tensyl::HubClientError) << "incomplete";

    const std::string list = "/api/models/" + id + "/revision/main";
    server.hub.on(list, {.body = R"({"siblings":[{"rfilename":"openai_whisper-base/a"}]})"});
    EXPECT_EQ(Auralex::download("base", repository()), base) << "the hub lists the file, but doesn't send it";

    server.hub.on(list, stalls);
    const double start = platform::clocks::steadySeconds();
    EXPECT_EQ(Auralex::download("base", repository()), base);
    const double waited = platform::clocks::steadySeconds() - start;
    EXPECT_LT(waited, tensyl::HubSettings().idleTimeoutSeconds / 2) << "less than without a local copy";

    // Cancelling the download isn't the same as an unreachable hub: the local copy isn't used.
    const std::size_t earlierRequests = server.hub.requests().size();
    const platform::Task<platform::Path> task([&] { return Auralex::download("base", repository()); });
    ASSERT_TRUE(server.hub.waitForRequests(earlierRequests + 1));
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
}
