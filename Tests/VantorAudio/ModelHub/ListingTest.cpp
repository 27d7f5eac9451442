#include "Platform/System/Date.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;

namespace {

constexpr auto rootList = "/api/models/owner/repo/tree/main"; ///< where the hub lists the repository's root

std::vector<std::string> paths(const std::vector<RemoteFile>& files) {
    std::vector<std::string> found;
    for (const RemoteFile& file : files) found.push_back(file.path);
    return found;
}

/// The hub's lists of a single file or folder.
std::string listOfFile(const std::string& path) { return R"([{"type":"file","path":")" + path + R"("}])"; }
std::string listOfFolder(const std::string& path) {
    return R"([{"type":"directory","path":")" + path + R"("}])";
}

bool everything(const std::string&, bool) { return true; }

} // namespace

class Listing : public HubTest {
protected:
    /// Lists the files without retries, which have their own tests.
    std::vector<RemoteFile> list() {
        return HFTreeLister::listTree("owner/repo", "main", /*startingAt=*/"", everything,
                                      [](const std::string& url) {
                                          return platform::HttpClient::shared().send(HFClient::request(url));
                                      });
    }

    DownloadError::Case failure() {
        try {
            list();
        } catch (const DownloadError& error) {
            return error.kind;
        }
        ADD_FAILURE() << "no error";
        return {};
    }
};

TEST_F(Listing, EntersOnlyAcceptedFolders) {
    server.add("owner/repo", {{"a.json", "1"}, {"b/c/d.bin", "22"}, {"b/e.bin", "3"}, {"x/y.bin", "4"}});
    const auto files =
        HFTreeLister::listTree("owner/repo", "main", /*startingAt=*/"", [](const std::string& path, bool) {
            return path != "x" && path != "b/e.bin";
        });
    EXPECT_THAT(paths(files), ElementsAre("a.json", "b/c/d.bin"));
    EXPECT_EQ(files[1].size, 2);
    EXPECT_EQ(files[1].contentID->kind, platform::ContentID::Kind::sha256);
    EXPECT_TRUE(server.hub.requests(std::string(rootList) + "/x").empty());
}

TEST_F(Listing, FollowsPagesAndSendsTheTokenOnlyToTheHub) {
    test::HttpServer elsewhere;
    elsewhere.on("/page3", {.headers = {{"Link", "<" + server.hub.url("/page2") + ">; rel=next"}},
                            .body = listOfFile("c")});
    server.hub.on(rootList, {.headers = {{"Link", R"(</other>; rel="prev", </page2>; rel="last Next")"}},
                             .body = listOfFile("a")});
    server.hub.on("/page2", {.headers = {{"Link", "<" + elsewhere.url("/page3") + ">; rel=\"next\""}},
                             .body = listOfFile("b")});
    // The third page points back to the second, which ends the listing.
    EXPECT_THAT(paths(list()), ElementsAre("a", "b", "c"));
    EXPECT_TRUE(logged("Pagination cursor for repo root repeats"));
    EXPECT_EQ(server.hub.requests("/page2").at(0).header("authorization"), "Bearer secret");
    EXPECT_EQ(elsewhere.requests().at(0).header("authorization"), "");
}

TEST_F(Listing, RejectsNamesOutsideTheRepository) {
    for (const std::string name : {"../../x", "/etc/x", "", "a/../../x", "a\\u0000b", "a//b"}) {
        server.hub.on(rootList, {.body = listOfFile(name)});
        EXPECT_EQ(failure(), DownloadError::Case::invalidResponse) << name;
    }
    // The folder "a" claims to contain itself.
    server.hub.on(rootList, {.body = listOfFolder("a")});
    server.hub.on(std::string(rootList) + "/a", {.body = listOfFolder("a")});
    EXPECT_EQ(failure(), DownloadError::Case::invalidResponse);
}

TEST_F(Listing, LimitsEndlessListings) {
    // Each folder contains another one: "a", "a/a", "a/a/a", …
    server.hub.setDefaultAnswer([](const test::HttpServer::Request& request) {
        const std::string folder = request.path.substr(std::string(rootList).size()) + "/a";
        return test::HttpServer::Answer{.body = listOfFolder(folder.substr(1))};
    });
    EXPECT_EQ(failure(), DownloadError::Case::invalidResponse);
    // Each page has a next one.
    server.hub.setDefaultAnswer([](const test::HttpServer::Request& request) {
        return test::HttpServer::Answer{.headers = {{"Link", "<" + request.path + "x>; rel=next"}},
                                        .body = "[]"};
    });
    EXPECT_EQ(failure(), DownloadError::Case::invalidResponse);
    // A page has more than 16 MB.
    server.hub.on(rootList, {.body = std::string((16 << 20) + 1, ' ')});
    EXPECT_THROW(HFTreeLister::listTree("owner/repo", "main", /*startingAt=*/"", everything),
                 platform::HttpError);
}

TEST_F(Listing, WorksWithoutCommits) {
    const auto commit = [&](const test::HttpServer::Answer& answer) {
        server.hub.on("/api/models/owner/repo/revision/main", answer);
        return HFTreeLister::fetchCommit("owner/repo", "main");
    };
    const std::string sha(40, 'c');
    EXPECT_EQ(commit({.body = R"({"sha":")" + sha + "\"}"}), sha);
    // A hub without commits may answer anything, such as 501 (not implemented).
    for (const char* body : {"{}", "[]", "<?xml version=\"1.0\"?><Error>AccessDenied</Error>", ""})
        for (const int status : {200, 403, 404, 501})
            EXPECT_EQ(commit({.status = status, .body = body}), std::nullopt) << status << body;
    EXPECT_THROW(commit({.status = 500, .body = "{}"}), DownloadError) << "the hub is out of order";
}

TEST_F(Listing, RetriesIfTheHubIsTemporarilyUnavailable) {
    server.hub.onSequence(rootList,
                          {{.status = 502, .body = "<html>Bad Gateway"}, {.body = listOfFile("a")}});
    EXPECT_EQ(HFTreeLister::listTree("owner/repo", "main", /*startingAt=*/"", everything).size(), 1u);
}

TEST_F(Listing, WarningsContainNoPasswords) {
    const std::string page = "http://me:secret@127.0.0.1:" + std::to_string(server.hub.port()) + "/page";
    server.hub.on(rootList, {.headers = {{"Link", "<" + page + ">; rel=next"}}, .body = "[]"});
    server.hub.on("/page", {.headers = {{"Link", "<" + page + ">; rel=next"}}, .body = "[]"});
    list();
    EXPECT_TRUE(logged("Pagination cursor for repo root repeats http://***@127.0.0.1"));
    EXPECT_FALSE(logged("secret"));
}

TEST_F(Listing, ReportsTheKindOfError) {
    server.hub.on(rootList, {.status = 429, .body = "[]"});
    EXPECT_EQ(failure(), DownloadError::Case::rateLimited);
    server.hub.on(rootList, {.body = " \n<!DOCTYPE html><p>Sign in"});
    EXPECT_EQ(failure(), DownloadError::Case::htmlErrorResponse);
    server.hub.on(rootList, {.status = 404, .body = R"({"error":"Repository not found"})"});
    EXPECT_EQ(failure(), DownloadError::Case::invalidResponse);
    server.hub.on(rootList, {.body = "[nonsense"});
    EXPECT_EQ(failure(), DownloadError::Case::invalidResponse);
    HFClient::setOfflineMode(true);
    const std::size_t before = server.hub.requests().size();
    EXPECT_THROW(HFTreeLister::fetch(server.hub.url(rootList)), DownloadError);
    HFClient::setOfflineMode(false);
    EXPECT_EQ(server.hub.requests().size(), before);
}

TEST(HFClient, ParsesRetryAfter) {
    const auto wait = [](const std::string& value) {
        return HFClient::retryAfter({.headers = {{"Retry-After", value}}});
    };
    EXPECT_EQ(wait("120"), 120);
    EXPECT_EQ(wait("-5"), 0);
    EXPECT_EQ(wait("soon"), std::nullopt);
    EXPECT_EQ(wait("Wed, 21 Oct 2015 07:28:00 GMT"), 0);
    const platform::Date october2125{.secondsSince1970 = 4'916'705'280};
    EXPECT_NEAR(wait("Sun, 21 Oct 2125 07:28:00 GMT").value(), october2125 - platform::Date::now(), 60);
}

TEST(ModelRegistry, LongestOverrideWins) {
    ModelRegistry::repoOverrides() = {{"a", "x"}, {"a/b", "y"}};
    for (const auto& [id, mapped] : std::map<std::string, std::string>{
             {"a/b", "y"}, {"a/b/c", "y/c"}, {"a/z", "x/z"}, {"ab", "ab"}, {"a/bc", "x/bc"}})
        EXPECT_EQ(ModelRegistry::mapRepoPath(id), mapped);
    ModelRegistry::repoOverrides().clear();
}

TEST(ModelRegistry, ReadsItsAddressFromTheEnvironment) {
    const test::ScopedEnvironment second("MODEL_REGISTRY_URL", "https://b");
    {
        const test::ScopedEnvironment first("REGISTRY_URL", "https://a");
        EXPECT_EQ(ModelRegistry::apiModels("o/r", "tree/main"), "https://a/api/models/o/r/tree/main");
    }
    {
        const test::ScopedEnvironment empty("REGISTRY_URL", "");
        EXPECT_THROW(ModelRegistry::resolveModel("o/r", "f", "main"), ModelRegistry::InvalidURL);
    }
    const test::ScopedEnvironment none("REGISTRY_URL", std::nullopt);
    EXPECT_EQ(ModelRegistry::resolveModel("o/r", "f", "main"), "https://b/o/r/resolve/main/f");
}
