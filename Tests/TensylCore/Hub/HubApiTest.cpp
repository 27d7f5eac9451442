#include "TensylCore/Hub/HubApi.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Progress.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Hub/HubFileDownloader.h"
#include "TensylCore/Hub/Mirror.h"
#include "TensylCore/Hub/NetworkState.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/ModelHub.h"
#include "Tests/Support/Namespaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

using namespace tensyl;
using platform::Path;
using test::HttpServer;
using testing::ElementsAre;
namespace files = platform::files;
namespace environment = platform::environment;

namespace {

const HubApi::Repo repo{"owner/name"};
const std::string commit(40, 'a'), otherCommit(40, 'b');

class HubApiTest : public testing::Test {
protected:
    HubApi client(std::optional<bool> offline = false) {
        return HubApi({.downloadBase = folder.path(),
                       .hfToken = "secret",
                       .endpoint = server.endpoint(),
                       .useOfflineMode = offline});
    }
    Path inMirror(const std::string& file) const { return folder.path() / "models/owner/name" / file; }
    std::optional<mirror::LocalDownloadFileMetadata> recordOf(const std::string& file) {
        return mirror::readDownloadMetadata(mirror::recordFile(inMirror(""), file));
    }
    std::string offlineFailure(const std::vector<std::string>& globs = {}) {
        try {
            client(true).snapshot(repo, "main", globs);
            return "";
        } catch (const EnvironmentError& error) {
            return error.what();
        }
    }

    platform::TemporaryFolder folder;
    test::ModelHub server;
};

} // namespace

TEST_F(HubApiTest, SnapshotDownloadsOnlyMatchingAndChangedFiles) {
    server.add("owner/name", {{"a/weights.bin", "weights"}, {"config.json", "{}"}, {"README", "no"}}, commit);
    std::vector<double> fractions;
    const auto snapshot = [&] {
        return client().snapshot(repo, "main", {"*.json", "a/*", "*.bin"},
                                 [&](const platform::Progress& progress) {
                                     EXPECT_EQ(progress.totalUnits(), 2);
                                     fractions.push_back(progress.fractionCompleted());
                                 });
    };
    EXPECT_EQ(snapshot(), folder.path() / "models/owner/name");
    EXPECT_EQ(files::read(inMirror("a/weights.bin")), "weights");
    EXPECT_EQ(files::read(inMirror("config.json")), "{}");
    EXPECT_FALSE(files::exists(inMirror("README")));
    EXPECT_EQ(recordOf("a/weights.bin")->commitHash, commit);
    EXPECT_TRUE(std::is_sorted(fractions.begin(), fractions.end()));
    EXPECT_EQ(fractions.back(), 1);
    for (const auto& request : server.hub.requests())
        EXPECT_EQ(request.header("authorization"), "Bearer secret");
    for (const auto& request : server.content.requests()) EXPECT_EQ(request.header("authorization"), "");

    snapshot();
    EXPECT_EQ(server.content.requests().size(), 2u) << "nothing changed";

    server.add("owner/name", {{"a/weights.bin", "weights"}, {"config.json", "{\"new\":1}"}}, otherCommit);
    snapshot();
    EXPECT_EQ(server.content.requests().size(), 3u) << "one file changed";
    EXPECT_EQ(files::read(inMirror("config.json")), "{\"new\":1}");
    EXPECT_EQ(recordOf("a/weights.bin")->commitHash, otherCommit);

    files::remove(mirror::recordFile(inMirror(""), "a/weights.bin"));
    snapshot();
    EXPECT_EQ(server.content.requests().size(), 3u) << "the content proves the file without its record";
    EXPECT_TRUE(recordOf("a/weights.bin"));

    files::write(inMirror("a/weights.bin"), "weig");
    snapshot();
    EXPECT_EQ(files::read(inMirror("a/weights.bin")), "weights") << "cut short";
    files::write(inMirror("a/weights.bin"), "WEIGHTS");
    std::filesystem::last_write_time(inMirror("a/weights.bin"),
                                     std::filesystem::file_time_type::clock::now() + std::chrono::seconds(9));
    snapshot();
    EXPECT_EQ(files::read(inMirror("a/weights.bin")), "weights") << "written since";
}

TEST_F(HubApiTest, NextSnapshotResumesABrokenTransfer) {
    const std::string bytes(1000, 'x');
    server.add("owner/name", {{"model.bin", bytes}});
    const std::string hash = platform::Digest::hex(platform::Digest::Kind::sha256, bytes);
    const Path partial = mirror::metadataFolder(inMirror("")) / ("model.bin." + hash + ".incomplete");
    files::createFolder(partial.parent_path());
    files::write(partial, bytes.substr(0, 600));
    const Path outdated = partial.parent_path() / "model.bin.0123.incomplete",
               another = partial.parent_path() / "model.bin.txt.0123.incomplete";
    files::write(outdated, "x");
    files::write(another, "x");
    client().snapshot(repo);
    EXPECT_FALSE(files::exists(outdated));
    EXPECT_TRUE(files::exists(another));
    EXPECT_EQ(server.content.requests().at(0).header("range"), "bytes=600-");
    EXPECT_EQ(files::read(inMirror("model.bin")), bytes);
    EXPECT_FALSE(files::exists(partial));
}

TEST_F(HubApiTest, RetriesIfTheNetworkFailsBetweenFiles) {
    server.add("owner/name", {{"a", "1"}, {"b", "2"}});
    std::atomic<int> lost = 2; // the first only causes a reconnection
    server.hub.interceptAnswers([&](const auto& asked, auto& answer) {
        if (asked.path.ends_with("/b") && lost-- > 0) answer.sendsNothing = true;
    });
    client().snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")) + files::read(inMirror("b")), "12");
}

TEST_F(HubApiTest, ServerNamesCannotEscapeTheMirror) {
    for (const char* name : {"../../../escaped", "/tmp/escaped", "a/../../escaped", "a//b", "./a", ""}) {
        server.add("owner/name", {{name, "evil"}});
        EXPECT_THROW(client().snapshot(repo), EnvironmentError) << name;
    }
    EXPECT_TRUE(files::list(folder.path()).empty());

    server.add("owner/name", {{"a", "content"}});
    server.hub.on("/owner/name/resolve/" + commit + "/a",
                  {.headers = {{"X-Repo-Commit", commit}, {"ETag", "\"../../../x\""}}, .body = "content"});
    client().snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")), "content");
    EXPECT_EQ(recordOf("a")->etag, "../../../x");
}

TEST_F(HubApiTest, ConcurrentSnapshotsShareOneDownload) {
    server.add("owner/name", {{"a", std::string(3'000'000, 'a')}, {"b", std::string(3'000'000, 'b')}});
    platform::TaskGroup<> group;
    for (int i = 0; i < 6; ++i) group.add([&] { client().snapshot(repo); });
    group.results();
    EXPECT_EQ(files::read(inMirror("b")), std::string(3'000'000, 'b'));
    EXPECT_EQ(server.content.requests().size(), 2u);
}

TEST_F(HubApiTest, UpdatesAFolderOnlyOnceAllNewFilesAreThere) {
    const std::map<std::string, std::string> first{{"model/a", "a1"}, {"model/b", "b1"}},
        second{{"model/a", "a2"}, {"model/b", "abcdef"}, {"tokenizer.json", "{}"}};
    const auto contents = [&] {
        return files::read(inMirror("model/a")) + " " + files::read(inMirror("model/b"));
    };
    server.add("owner/name", first, commit);
    client().snapshot(repo);
    server.add("owner/name", second, otherCommit);
    const std::string large = "/" + platform::Digest::hex(platform::Digest::Kind::sha256, "abcdef");
    server.content.on(large, {.body = "abcdef", .stallAfter = 3});
    platform::Task<Path> update([&] { return client().snapshot(repo, "main", {"model/*"}); });
    ASSERT_TRUE(server.content.waitForRequests(4));
    client().snapshot(repo, "main", {"tokenizer.json"}); // doesn't wait for the model's download
    update.cancel();
    update.wait();
    EXPECT_EQ(contents(), "a1 b1");
    EXPECT_EQ(offlineFailure(), "");

    server.content.on(large, {.body = "abcdef"});
    client().snapshot(repo);
    EXPECT_EQ(contents(), "a2 abcdef");
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(server.content.requests().size(), 6u) << "what had arrived is kept";
}

TEST_F(HubApiTest, FinishesAnInterruptedUpdateOffline) {
    server.add("owner/name", {{"model/a", "a1"}, {"model/b", "b1"}}, commit);
    client().snapshot(repo);
    // It was killed after "a" was put in its place, and before "b" was.
    const std::string part = ".cache/huggingface/download/model/b.x.incomplete";
    const auto tag = [](const char* content) {
        return platform::Digest::hex(platform::Digest::Kind::sha256, content);
    };
    files::write(inMirror("model/a"), "a2");
    files::write(inMirror(part), "b2");
    mirror::setPendingFiles(
        inMirror(""), "model",
        {{"model/a", {"gone", otherCommit, tag("a2")}}, {"model/b", {part, otherCommit, tag("b2")}}});
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(files::read(inMirror("model/a")) + files::read(inMirror("model/b")), "a2b2");
    EXPECT_FALSE(files::exists(inMirror("model/.incomplete")));
}

TEST_F(HubApiTest, AFolderIsIncompleteUntilItsLastFileIsThere) {
    server.add("owner/name", {{"model/a", "a"}, {"model/b", "b"}});
    client().snapshot(repo);
    files::write(inMirror("model/.incomplete"), "model/a\nmodel/b"); // as older versions left it
    EXPECT_EQ(offlineFailure({"model/*"}), "Offline mode error: Metadata not available for a");
    client().snapshot(repo, "main", {"model/a"});
    EXPECT_THAT(mirror::pendingFiles(inMirror(""), "model"), ElementsAre(testing::Key("model/b")));
    client().snapshot(repo);
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_FALSE(files::exists(inMirror("model/.incomplete")));
}

TEST_F(HubApiTest, VerifiesFileContentsOnRequest) {
    server.add("owner/name", {{"a", "content"}, {"b", "other"}});
    client().snapshot(repo);
    const auto time = std::filesystem::last_write_time(inMirror("a"));
    files::write(inMirror("a"), "CONTENT");
    std::filesystem::last_write_time(inMirror("a"), time); // otherwise the record would reveal it
    client().snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")), "CONTENT");
    HubApi({.downloadBase = folder.path(), .endpoint = server.endpoint(), .verifiesFiles = true})
        .snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")), "content");
    EXPECT_EQ(server.content.requests().size(), 3u);
}

TEST_F(HubApiTest, SnapshotNeverMixesReleasesAndVerifiesHashes) {
    const std::map<std::string, std::string> first{{"a", "a1"}, {"b", "b1"}},
        second{{"a", "a2"}, {"b", "b2"}};
    server.add("owner/name", first, commit);
    server.content.on("/" + platform::Digest::hex(platform::Digest::Kind::sha256, "a1"), [&](auto&) {
        server.add("owner/name", second, otherCommit);
        return HttpServer::Answer{.body = "a1"};
    });
    client().snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")) + files::read(inMirror("b")), "a1b1");
    client().snapshot(repo);
    EXPECT_EQ(files::read(inMirror("a")) + files::read(inMirror("b")), "a2b2");

    server.add("owner/name", {{"a", "good"}}, commit);
    server.content.setDefaultAnswer([](auto&) { return HttpServer::Answer{.body = "evil"}; });
    server.hub.on(
        "/owner/name/resolve/" + commit + "/a",
        {.status = 302,
         .headers = {{"Location", server.content.url("/elsewhere")},
                     {"X-Repo-Commit", commit},
                     {"X-Linked-Etag", platform::Digest::hex(platform::Digest::Kind::sha256, "good")},
                     {"X-Linked-Size", "4"}}});
    EXPECT_THROW(client().snapshot(repo), EnvironmentError);
    EXPECT_EQ(server.content.requests("/elsewhere").size(), 2u);
    EXPECT_EQ(files::read(inMirror("a")), "a2");
}

TEST_F(HubApiTest, DoesNotDownloadACopiedMirrorAgain) {
    server.add("owner/name", {{"a", "content"}});
    const std::string gitName = platform::Digest::hex(platform::Digest::Kind::sha1, {"blob 7\0content", 14});
    for (const char* tag : {"", gitName.c_str()}) {
        HttpServer::Answer answer{.headers = {{"X-Repo-Commit", commit}}, .body = "content"};
        if (*tag) answer.headers.emplace_back("ETag", tag);
        server.hub.on("/owner/name/resolve/" + commit + "/a", answer);
        if (!recordOf("a"))
            mirror::writeDownloadMetadata(commit, gitName, mirror::recordFile(inMirror(""), "a"));
        files::write(inMirror("a"), "content");
        std::filesystem::last_write_time(inMirror("a"), std::filesystem::file_time_type::clock::now() +
                                                            std::chrono::seconds(9));
        client().snapshot(repo);
        for (const auto& request : server.hub.requests("/owner/name/resolve/" + commit + "/a"))
            EXPECT_EQ(request.method, "HEAD") << tag;
    }
}

TEST_F(HubApiTest, UsesAReadOnlyMirror) {
    server.add("owner/name", {{"a", "content"}});
    client().snapshot(repo);
    const Path lock = mirror::metadataFolder(inMirror("")) / "a.lock";
    files::remove(lock);
    std::filesystem::create_symlink("/sys/none", lock); // not even root can open it
    client().snapshot(repo);
    EXPECT_EQ(server.content.requests().size(), 1u);
}

TEST_F(HubApiTest, CancellingASnapshotLeavesNoRecord) {
    server.add("owner/name", {{"a", "abcdef"}});
    const std::string hash = platform::Digest::hex(platform::Digest::Kind::sha256, "abcdef");
    server.content.on("/" + hash, {.body = "abcdef", .stallAfter = 3});
    platform::Task<Path> task([&] { return client().snapshot(repo); });
    ASSERT_TRUE(server.content.waitForRequests(1));
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_FALSE(recordOf("a"));
}

TEST_F(HubApiTest, VerifiesTheMirrorOffline) {
    EXPECT_EQ(offlineFailure(), "Offline mode error: Repository not available locally");
    files::createFolder(inMirror(".cache"));
    files::write(inMirror(".cache/hidden"), "");
    files::write(inMirror(".hidden"), "");
    EXPECT_EQ(offlineFailure(), "Offline mode error: No files available locally for this repository");

    server.add("owner/name", {{"sub/a.bin", "content"}});
    client().snapshot(repo);
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(offlineFailure({"*.bin"}), "");
    EXPECT_EQ(offlineFailure({"*.json"}),
              "Offline mode error: No files matching the requested patterns are available locally");

    files::write(inMirror("sub/a.bin"), "Content");
    EXPECT_EQ(offlineFailure(), "File integrity check failed: Hash mismatch for a.bin");
    const Path record = mirror::recordFile(inMirror(""), "sub/a.bin");
    mirror::writeDownloadMetadata(commit, std::string(64, 'A'), record);
    EXPECT_EQ(offlineFailure(), "") << "a tag in capitals is no hash";

    for (const char* broken : {"c\ne\n", "c\r\ne\r\n1.5\r\n", "c\ne\n1.5x\n", "\xff\n\n1\n", ""}) {
        files::write(record, broken);
        EXPECT_EQ(offlineFailure(), "Offline mode error: Metadata not available for a.bin") << broken;
        EXPECT_FALSE(files::exists(record)) << broken;
    }
    files::write(record, " c \ne\n1.5\nmore\n");
    EXPECT_EQ(mirror::readDownloadMetadata(record)->commitHash, "c");
}

TEST_F(HubApiTest, NoticesDeletedFilesOffline) {
    server.add("owner/name", {{"a", "1"}, {"sub/b.bin", "2"}, {"dropped", "3"}}, commit);
    client().snapshot(repo);
    server.add("owner/name", {{"a", "1"}, {"sub/b.bin", "2"}}, otherCommit);
    client().snapshot(repo);
    files::remove(inMirror("dropped"));
    EXPECT_EQ(offlineFailure(), "");
    files::remove(inMirror("sub/b.bin"));
    EXPECT_EQ(offlineFailure(), "Offline mode error: File not available locally: sub/b.bin");
    EXPECT_EQ(offlineFailure({"a"}), "");
}

TEST(NetworkState, OnlyTheValueOneDisablesTheMonitor) {
    EXPECT_FALSE(shouldUseOfflineMode(true));
    const std::pair<std::optional<const char*>, bool> cases[] = {
        {{}, true}, {"1", false}, {"true", true}, {" 1", true}};
    for (const auto& [value, expected] : cases) {
        environment::set("CI_DISABLE_NETWORK_MONITOR", value);
        EXPECT_EQ(shouldUseOfflineMode(false), expected) << value.value_or("unset");
    }
    environment::set("CI_DISABLE_NETWORK_MONITOR", std::nullopt);
}

TEST_F(HubApiTest, OnlyThePublicHubNeedsANetwork) {
    test::runInNamespace(CLONE_NEWNET, [&] {
        test::ModelHub near;
        near.add("owner/name", {{"a", "content"}});
        HubApi({.downloadBase = folder.path(), .endpoint = near.endpoint()}).snapshot(repo);
        EXPECT_EQ(files::read(inMirror("a")), "content");
        const HubApi far({.downloadBase = folder / "far"});
        EXPECT_THROW(far.snapshot(repo), EnvironmentError) << "the mirror has to do";
        const test::ScopedEnvironment proxy("https_proxy", near.endpoint());
        EXPECT_THROW(far.snapshot(repo), HubClientError) << "asked";
    });
}

TEST_F(HubApiTest, ListsEachMatchOnceAndReportsErrors) {
    server.hub.on(
        "/x/api/datasets/o/n/revision/refs%2Fpr%2F7",
        {.body = R"({"siblings":[{"rfilename":"b.json"},{"rfilename":"a/c.json"},{"rfilename":"d"}]})"});
    const HubApi hub({.hfToken = "", .endpoint = server.endpoint() + "/x/"});
    const HubApi::Repo dataset{"o/n", HubApi::RepoType::datasets};
    EXPECT_THAT(hub.getFilenames(dataset, "refs/pr/7", {"*.json", "b*"}), ElementsAre("b.json", "a/c.json"));
    EXPECT_FALSE(server.hub.requests().at(0).headers.contains("authorization"));
    EXPECT_EQ((HubFileDownloader{hub, dataset, "refs/pr/7", "a/b c"}.source()),
              server.endpoint() + "/x/datasets/o/n/resolve/refs%2Fpr%2F7/a/b%20c");

    const std::pair<int, const char*> cases[] = {
        {401, "Authentication failed with status code: 401. Please check your Hugging Face token."},
        {404, "File not found: refs/pr/8"},
        {500, "HTTP error with status code: 500"},
    };
    for (const auto& [status, text] : cases) {
        server.hub.setDefaultAnswer(
            [status = status](auto&) { return HttpServer::Answer{.status = status}; });
        try {
            hub.getFilenames(dataset, "refs/pr/8");
            ADD_FAILURE() << status;
        } catch (const HubClientError& error) {
            EXPECT_STREQ(error.what(), text);
        }
    }
    // A sign-in page and a company's filter have nothing to do with the user's token.
    for (const int status : {200, 403}) {
        server.hub.setDefaultAnswer([&](auto&) {
            return HttpServer::Answer{
                .status = status, .headers = {{"Content-Type", "text/html"}}, .body = "<html>"};
        });
        try {
            hub.getFilenames(dataset);
            ADD_FAILURE() << status;
        } catch (const HubClientError& error) {
            EXPECT_EQ(error.network, platform::HttpError::Case::proxy) << status;
        }
    }
    server.hub.onSequence("/x/api/datasets/o/n/revision/busy",
                          {{.status = 429}, {.body = R"({"siblings":[]})"}});
    EXPECT_TRUE(hub.getFilenames(dataset, "busy").empty());
    server.hub.setDefaultAnswer([](auto&) { return HttpServer::Answer{.body = R"({"siblings":[{}]})"}; });
    EXPECT_THROW(hub.getFilenames(dataset), platform::JsonError);
    server.hub.setDefaultAnswer([](auto&) { return HttpServer::Answer{.sendsNothing = true}; });
    EXPECT_THROW(hub.getFilenames(dataset), HubClientError);
}

TEST_F(HubApiTest, FollowsOnlyRelativeRedirects) {
    server.hub.on("/c", HttpServer::Answer{});
    const std::pair<std::string, std::vector<std::string>> cases[] = {
        {"/c?y=2", {"/a?x=1", "/c?y=2"}},
        {"/c", {"/a?x=1", "/c"}},
        {"//127.0.0.1/c", {"/a?x=1"}},
        {server.endpoint() + "/c", {"/a?x=1"}},
    };
    for (const auto& [location, targets] : cases) {
        server.hub.on("/a", HttpServer::redirect(location));
        const std::size_t before = server.hub.requests().size();
        const auto answer = client().httpHead(server.endpoint() + "/a?x=1");
        EXPECT_EQ(answer.status, targets.size() == 1 ? 302 : 200) << location;
        const auto requests = server.hub.requests();
        ASSERT_EQ(requests.size() - before, targets.size()) << location;
        for (std::size_t i = 0; i < targets.size(); ++i) {
            EXPECT_EQ(requests[before + i].target, targets[i]);
            EXPECT_EQ(requests[before + i].method, "HEAD");
            EXPECT_EQ(requests[before + i].header("authorization"), "Bearer secret");
            EXPECT_EQ(requests[before + i].header("location"), i == 0 ? "" : server.endpoint() + targets[i]);
        }
    }
    server.hub.on("/a", HttpServer::redirect("/a"));
    EXPECT_THROW(client().httpHead(server.endpoint() + "/a"), platform::HttpError);
}

TEST(HubFile, ReadsTagsAndSizesFromTheHeaders) {
    using Headers = platform::HttpHeaders;
    const struct {
        Headers headers;
        std::optional<std::string> etag;
        std::optional<std::uint64_t> size;
    } cases[] = {
        {{{"ETag", "W/\"abc\""}, {"Content-Length", "+12"}}, "abc", 12},
        {{{"ETag", "\"\"abc\"\""}, {"Content-Length", "12x"}}, "abc", {}},
        {{{"ETag", "W/W/\"a\""}, {"Content-Length", "9223372036854775808"}}, "W/\"a", {}},
        {{{"ETag", "a"}, {"Content-Length", "1"}, {"x-linked-etag", "b"}, {"x-linked-size", "2"}}, "b", 2},
        {{{"Content-Length", "-1"}}, {}, {}},
    };
    for (const auto& [headers, etag, size] : cases) {
        const auto metadata = FileMetadata::of({.status = 200, .headers = headers, .url = "http://h/a"});
        EXPECT_EQ(metadata.etag, etag);
        EXPECT_EQ(metadata.size, size);
    }
    const Headers location = {{"Location", "http://cdn/b"}};
    EXPECT_EQ(FileMetadata::of({.status = 302, .headers = location, .url = "http://h/a"}).location,
              "http://cdn/b");
    EXPECT_EQ(FileMetadata::of({.status = 301, .headers = location, .url = "http://h/a"}).location,
              "http://h/a");
}

TEST(HubSettings, ComeFromTheArgumentsThenTheEnvironment) {
    const auto withTokens = [](const char* first, const char* second) {
        environment::set("HF_TOKEN", first);
        environment::set("HUGGING_FACE_HUB_TOKEN", second);
        return HubApi().hfToken();
    };
    EXPECT_EQ(withTokens("", "b"), "b");
    EXPECT_EQ(withTokens("a", "b"), "a");
    EXPECT_EQ(HubApi({.hfToken = ""}).hfToken(), "");
    EXPECT_EQ(withTokens("", ""), "");

    EXPECT_EQ(HubApi().endpoint(), "https://huggingface.co");
    environment::set("HF_ENDPOINT", "");
    EXPECT_EQ(HubApi().endpoint(), "");
    EXPECT_EQ(HubApi({.endpoint = "http://h"}).endpoint(), "http://h");
    for (const char* name : {"HF_TOKEN", "HUGGING_FACE_HUB_TOKEN", "HF_ENDPOINT"})
        environment::set(name, std::nullopt);
}

TEST(HubRepo, ConvertsToAndFromJson) {
    const HubApi::Repo space{"a/b", HubApi::RepoType::spaces};
    EXPECT_EQ(space.json().write(), R"({"id":"a/b","type":"spaces"})");
    EXPECT_EQ(HubApi::Repo::fromJson(space.json()), space);
    EXPECT_THROW(HubApi::Repo::fromJson(platform::Json::parse(R"({"id":"a/b","type":"space"})")),
                 platform::JsonError);
    EXPECT_THROW(HubApi::Repo::fromJson(platform::Json::parse(R"({"id":"a/b"})")), platform::JsonError);
}
