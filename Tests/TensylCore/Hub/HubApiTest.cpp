#include "TensylCore/Hub/HubApi.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Progress.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Hub/HubFileDownloader.h"
#include "TensylCore/Hub/LocalCopy.h"
#include "TensylCore/Hub/NetworkState.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Failure.h"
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

std::string sha256(std::string_view content) {
    return platform::Digest::hex(platform::Digest::Kind::sha256, content);
}

/// A local copy of the repository, and a hub that has the original.
class HubApiTest : public testing::Test {
protected:
    /// Publishes a new version of the repository.
    void publish(const std::map<std::string, std::string>& contentsByPath,
                 const std::string& commitHash = commit) {
        server.add("owner/name", contentsByPath, commitHash);
    }
    /// The hub describes a file, and redirects its download to a content server, which knows it by its hash.
    static std::string hubPathOf(const std::string& file) {
        return "/owner/name/resolve/" + commit + "/" + file;
    }
    static std::string contentPathOf(std::string_view content) { return "/" + sha256(content); }
    std::size_t downloads() const { return server.content.requests().size(); }

    HubApi client(std::optional<bool> offline = false) {
        return HubApi({.downloadBase = folder.path(),
                       .hfToken = "secret",
                       .endpoint = server.endpoint(),
                       .useOfflineMode = offline});
    }
    Path inLocalCopy(const std::string& file) const { return folder.path() / "models/owner/name" / file; }
    std::string contentOf(const std::string& file) const { return files::read(inLocalCopy(file)); }
    /// For each downloaded file, there is a record of its version, and of when it was downloaded.
    Path recordPath(const std::string& file) const { return localCopy::recordFile(inLocalCopy(""), file); }
    std::optional<localCopy::LocalDownloadFileMetadata> recordOf(const std::string& file) const {
        return localCopy::readDownloadMetadata(recordPath(file));
    }
    /// Makes a file newer than its record, as if it had been changed after the download.
    void makeNewer(const std::string& file) {
        std::filesystem::last_write_time(inLocalCopy(file), std::filesystem::file_time_type::clock::now() +
                                                                std::chrono::seconds(9));
    }
    /// Returns the error of a snapshot in offline mode, or "" if the local copy is usable.
    std::string offlineFailure(const std::vector<std::string>& globs = {}) {
        return test::failure<EnvironmentError>(
            [&] { client(/*offline=*/true).snapshot(repo, "main", globs); });
    }

    platform::TemporaryFolder folder;
    test::ModelHub server;
};

} // namespace

TEST_F(HubApiTest, SnapshotDownloadsOnlyMatchingFiles) {
    publish({{"a/weights.bin", "weights"}, {"config.json", "{}"}, {"README", "no"}}, commit);
    std::vector<double> fractions;
    const Path snapshot =
        client().snapshot(repo, "main", {"*.json", "a/*", "*.bin"}, [&](const platform::Progress& progress) {
            EXPECT_EQ(progress.totalUnits(), 2);
            fractions.push_back(progress.fractionCompleted());
        });
    EXPECT_EQ(snapshot, folder.path() / "models/owner/name");
    EXPECT_EQ(contentOf("a/weights.bin"), "weights");
    EXPECT_EQ(contentOf("config.json"), "{}");
    EXPECT_FALSE(files::exists(inLocalCopy("README")));
    EXPECT_EQ(recordOf("a/weights.bin")->commitHash, commit);
    EXPECT_TRUE(std::is_sorted(fractions.begin(), fractions.end()));
    EXPECT_EQ(fractions.back(), 1);
    for (const auto& request : server.hub.requests())
        EXPECT_EQ(request.header("authorization"), "Bearer secret");
    for (const auto& request : server.content.requests()) EXPECT_EQ(request.header("authorization"), "");
}

TEST_F(HubApiTest, NextSnapshotDownloadsOnlyWhatHasChangedOnTheHub) {
    const auto snapshot = [&] {
        client().snapshot(repo, "main", {}, [](const platform::Progress& progress) {
            EXPECT_EQ(progress.totalUnits(), 2) << "unchanged files count, too";
        });
    };
    publish({{"weights", "same"}, {"config", "old"}}, commit);
    snapshot();
    snapshot();
    EXPECT_EQ(downloads(), 2u) << "nothing changed";

    publish({{"weights", "same"}, {"config", "new"}}, otherCommit);
    snapshot();
    EXPECT_EQ(downloads(), 3u) << "one file changed";
    EXPECT_EQ(contentOf("config"), "new");
    EXPECT_EQ(recordOf("weights")->commitHash, otherCommit);
}

TEST_F(HubApiTest, SnapshotRepairsTheLocalCopy) {
    publish({{"weights", "weights"}});
    client().snapshot(repo);
    files::remove(recordPath("weights"));
    client().snapshot(repo);
    EXPECT_TRUE(recordOf("weights"));
    EXPECT_EQ(downloads(), 1u) << "the file has the right content, so it isn't needed again";

    files::write(inLocalCopy("weights"), "weig"); // cut short
    client().snapshot(repo);
    EXPECT_EQ(contentOf("weights"), "weights");
    files::write(inLocalCopy("weights"), "WEIGHTS");
    makeNewer("weights"); // the size is right, so only the time shows the change
    client().snapshot(repo);
    EXPECT_EQ(contentOf("weights"), "weights");
}

TEST_F(HubApiTest, NextSnapshotResumesABrokenTransfer) {
    const std::string bytes(1000, 'x');
    publish({{"model.bin", bytes}});
    // The names of partly downloaded files contain the hash of the complete one.
    const Path cache = localCopy::metadataFolder(inLocalCopy(""));
    const Path partial = cache / ("model.bin." + sha256(bytes) + ".incomplete"),
               otherVersion = cache / "model.bin.0123.incomplete",
               otherFile = cache / "model.bin.txt.0123.incomplete";
    files::createFolder(cache);
    files::write(partial, bytes.substr(0, 600));
    files::write(otherVersion, "x");
    files::write(otherFile, "x");
    client().snapshot(repo);
    EXPECT_FALSE(files::exists(otherVersion)) << "it isn't needed any more";
    EXPECT_TRUE(files::exists(otherFile));
    EXPECT_EQ(server.content.requests().at(0).header("range"), "bytes=600-");
    EXPECT_EQ(contentOf("model.bin"), bytes);
    EXPECT_FALSE(files::exists(partial));
}

TEST_F(HubApiTest, RetriesIfTheNetworkFailsBetweenFiles) {
    publish({{"a", "1"}, {"b", "2"}});
    std::atomic<int> answersToLose = 2; // the HTTP client repeats a request itself after a single lost answer
    server.hub.interceptAnswers([&](const auto& request, auto& answer) {
        if (request.path.ends_with("/b") && answersToLose-- > 0) answer.sendsNothing = true;
    });
    client().snapshot(repo);
    EXPECT_EQ(contentOf("a") + contentOf("b"), "12");
}

TEST_F(HubApiTest, FileNamesFromTheHubCannotEscapeTheLocalCopy) {
    for (const char* name : {"../../../escaped", "/tmp/escaped", "a/../../escaped", "a//b", "./a", ""}) {
        publish({{name, "evil"}});
        EXPECT_THROW(client().snapshot(repo), EnvironmentError) << name;
    }
    EXPECT_TRUE(files::list(folder.path()).empty());

    // The name of a partly downloaded file contains its ETag, which mustn't escape either.
    publish({{"a", "content"}});
    server.hub.on(hubPathOf("a"),
                  {.headers = {{"X-Repo-Commit", commit}, {"ETag", "\"../../../x\""}}, .body = "content"});
    client().snapshot(repo);
    EXPECT_EQ(contentOf("a"), "content");
    EXPECT_EQ(recordOf("a")->etag, "../../../x");
}

TEST_F(HubApiTest, ConcurrentSnapshotsShareOneDownload) {
    publish({{"a", std::string(3'000'000, 'a')}, {"b", std::string(3'000'000, 'b')}});
    platform::TaskGroup<> group;
    for (int i = 0; i < 6; ++i) group.add([&] { client().snapshot(repo); });
    group.results();
    EXPECT_EQ(contentOf("b"), std::string(3'000'000, 'b'));
    EXPECT_EQ(downloads(), 2u) << "one for each file";
}

TEST_F(HubApiTest, AFolderKeepsItsOldFilesUntilAllNewOnesAreThere) {
    const std::map<std::string, std::string> oldFiles{{"model/a", "a1"}, {"model/b", "b1"}},
        newFiles{{"model/a", "a2"}, {"model/b", "abcdef"}, {"tokenizer.json", "{}"}};
    const auto contents = [&] { return contentOf("model/a") + " " + contentOf("model/b"); };
    publish(oldFiles, commit);
    client().snapshot(repo);
    publish(newFiles, otherCommit);
    server.content.on(contentPathOf("abcdef"), {.body = "abcdef", .stallAfter = 3});
    platform::Task<Path> update([&] { return client().snapshot(repo, "main", {"model/*"}); });
    ASSERT_TRUE(server.content.waitForRequests(2 + 2));  // for the old and the new files of the model
    client().snapshot(repo, "main", {"tokenizer.json"}); // doesn't wait for the model's download
    update.cancel();
    update.wait();
    EXPECT_EQ(contents(), "a1 b1");
    EXPECT_EQ(offlineFailure(), "");

    server.content.on(contentPathOf("abcdef"), {.body = "abcdef"});
    client().snapshot(repo);
    EXPECT_EQ(contents(), "a2 abcdef");
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(downloads(), oldFiles.size() + newFiles.size() + 1)
        << "only the interrupted file was requested twice";
}

TEST_F(HubApiTest, FinishesAnInterruptedUpdateOffline) {
    publish({{"model/a", "a1"}, {"model/b", "b1"}}, commit);
    client().snapshot(repo);
    // The program was killed when it had moved the new "a" to its place, but not yet the new "b".
    const std::string temporaryA = ".cache/huggingface/download/model/a.x.incomplete",
                      temporaryB = ".cache/huggingface/download/model/b.x.incomplete";
    files::write(inLocalCopy("model/a"), "a2");
    files::write(inLocalCopy(temporaryB), "b2");
    localCopy::setPendingFiles(inLocalCopy(""), "model",
                               {{"model/a", {temporaryA, otherCommit, sha256("a2")}},
                                {"model/b", {temporaryB, otherCommit, sha256("b2")}},
                                {"../../../../outside", {temporaryB, otherCommit, sha256("b2")}}});
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(contentOf("model/a") + contentOf("model/b"), "a2b2");
    EXPECT_FALSE(files::exists(inLocalCopy("../outside.metadata")))
        << "a damaged list can't lead out of .cache/huggingface/download";
    EXPECT_FALSE(files::exists(inLocalCopy("model/.incomplete"))) << "the list of pending files";
}

TEST_F(HubApiTest, AFolderIsIncompleteUntilItsLastFileIsThere) {
    publish({{"model/a", "a"}, {"model/b", "b"}});
    client().snapshot(repo);
    files::write(inLocalCopy("model/.incomplete"), "model/a\nmodel/b"); // as older versions left it
    EXPECT_EQ(offlineFailure({"model/*"}), "Offline mode error: Metadata not available for a");
    client().snapshot(repo, "main", {"model/a"});
    EXPECT_THAT(localCopy::pendingFiles(inLocalCopy(""), "model"), ElementsAre(testing::Key("model/b")));
    client().snapshot(repo);
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_FALSE(files::exists(inLocalCopy("model/.incomplete")));
}

TEST_F(HubApiTest, VerifiesFileContentsOnRequest) {
    publish({{"a", "content"}, {"b", "other"}});
    client().snapshot(repo);
    // Changes the content, but not the time, which would reveal the change.
    const auto time = std::filesystem::last_write_time(inLocalCopy("a"));
    files::write(inLocalCopy("a"), "CONTENT");
    std::filesystem::last_write_time(inLocalCopy("a"), time);
    client().snapshot(repo);
    EXPECT_EQ(contentOf("a"), "CONTENT");
    HubApi({.downloadBase = folder.path(), .endpoint = server.endpoint(), .verifiesFiles = true})
        .snapshot(repo);
    EXPECT_EQ(contentOf("a"), "content");
    EXPECT_EQ(downloads(), 2 + 1) << "only the changed file is downloaded again";
}

TEST_F(HubApiTest, ASnapshotHasTheFilesOfASingleCommit) {
    publish({{"a", "a1"}, {"b", "b1"}}, commit);
    // A new commit is published while the first file is being downloaded.
    server.content.on(contentPathOf("a1"), [&](auto&) {
        publish({{"a", "a2"}, {"b", "b2"}}, otherCommit);
        return HttpServer::Answer{.body = "a1"};
    });
    client().snapshot(repo);
    EXPECT_EQ(contentOf("a") + contentOf("b"), "a1b1");
    client().snapshot(repo);
    EXPECT_EQ(contentOf("a") + contentOf("b"), "a2b2");
}

TEST_F(HubApiTest, KeepsTheOldFileIfTheNewOneHasTheWrongContent) {
    publish({{"a", "old"}}, commit);
    client().snapshot(repo);
    publish({{"a", "good"}}, otherCommit);
    server.content.on(contentPathOf("good"), {.body = "evil"});
    EXPECT_THROW(client().snapshot(repo), EnvironmentError);
    EXPECT_EQ(server.content.requests(contentPathOf("good")).size(), 2u) << "it tries once more";
    EXPECT_EQ(contentOf("a"), "old");
}

TEST_F(HubApiTest, DoesNotDownloadACopiedFolderAgain) {
    publish({{"a", "content"}});
    // Git's hash of a file includes the word "blob" and the length.
    const std::string gitHash = platform::Digest::hex(platform::Digest::Kind::sha1, {"blob 7\0content", 14});
    localCopy::writeDownloadMetadata(commit, gitHash, recordPath("a"));
    files::write(inLocalCopy("a"), "content");
    makeNewer("a"); // copying gives a file a new time, but its record keeps the old one
    for (const bool hasETag : {false, true}) {
        HttpServer::Answer answer{.headers = {{"X-Repo-Commit", commit}}, .body = "content"};
        if (hasETag) answer.headers.emplace_back("ETag", gitHash);
        server.hub.on(hubPathOf("a"), answer);
        client().snapshot(repo);
        for (const auto& request : server.hub.requests(hubPathOf("a")))
            EXPECT_EQ(request.method, "HEAD") << "the file is only described, not downloaded";
    }
}

TEST_F(HubApiTest, UsesAReadOnlyLocalCopy) {
    publish({{"a", "content"}});
    client().snapshot(repo);
    const Path lock = localCopy::metadataFolder(inLocalCopy("")) / "a.lock";
    files::remove(lock);
    std::filesystem::create_symlink("/sys/none", lock); // can't be opened, as in a read-only folder
    client().snapshot(repo);
    EXPECT_EQ(downloads(), 1u);
}

TEST_F(HubApiTest, CancellingASnapshotLeavesNoRecord) {
    publish({{"a", "abcdef"}});
    server.content.on(contentPathOf("abcdef"), {.body = "abcdef", .stallAfter = 3});
    platform::Task<Path> task([&] { return client().snapshot(repo); });
    ASSERT_TRUE(server.content.waitForRequests(1));
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_FALSE(recordOf("a"));
}

TEST_F(HubApiTest, ChecksOfflineWhetherTheLocalCopyIsUsable) {
    EXPECT_EQ(offlineFailure(), "Offline mode error: Repository not available locally");
    files::createFolder(inLocalCopy(".cache"));
    files::write(inLocalCopy(".cache/hidden"), "");
    files::write(inLocalCopy(".hidden"), "");
    EXPECT_EQ(offlineFailure(), "Offline mode error: No files available locally for this repository");

    publish({{"sub/a.bin", "content"}});
    client().snapshot(repo);
    EXPECT_EQ(offlineFailure(), "");
    EXPECT_EQ(offlineFailure({"*.bin"}), "");
    EXPECT_EQ(offlineFailure({"*.json"}),
              "Offline mode error: No files matching the requested patterns are available locally");

    files::write(inLocalCopy("sub/a.bin"), "Content");
    EXPECT_EQ(offlineFailure(), "File integrity check failed: Hash mismatch for a.bin");
    const std::string noHash(64, 'A'); // the hub writes hashes without capitals
    localCopy::writeDownloadMetadata(commit, noHash, recordPath("sub/a.bin"));
    EXPECT_EQ(offlineFailure(), "") << "without a hash, there is nothing to compare the content with";
}

TEST_F(HubApiTest, RemovesBrokenRecords) {
    publish({{"a", "content"}});
    client().snapshot(repo);
    const Path record = recordPath("a");
    files::write(record, " commit \netag\n1.5\nmore\n"); // 1.5 is the time of the download
    EXPECT_EQ(localCopy::readDownloadMetadata(record)->commitHash, "commit");

    const std::pair<const char*, const char*> broken[] = {
        {"no time", "commit\netag\n"},
        {"not a time", "commit\netag\n1.5x\n"},
        {"line ends of Windows", "commit\r\netag\r\n1.5\r\n"},
        {"not UTF-8", "\xff\netag\n1.5\n"},
        {"empty", ""}};
    for (const auto& [fault, content] : broken) {
        files::write(record, content);
        EXPECT_EQ(offlineFailure(), "Offline mode error: Metadata not available for a") << fault;
        EXPECT_FALSE(files::exists(record)) << fault;
    }
}

TEST_F(HubApiTest, NoticesDeletedFilesOffline) {
    publish({{"a", "1"}, {"sub/b.bin", "2"}, {"dropped", "3"}}, commit);
    client().snapshot(repo);
    publish({{"a", "1"}, {"sub/b.bin", "2"}}, otherCommit);
    client().snapshot(repo);
    files::remove(inLocalCopy("dropped"));
    EXPECT_EQ(offlineFailure(), "");
    files::remove(inLocalCopy("sub/b.bin"));
    EXPECT_EQ(offlineFailure(), "Offline mode error: File not available locally: sub/b.bin");
    EXPECT_EQ(offlineFailure({"a"}), "");
}

TEST(NetworkState, OnlyTheValueOneDisablesTheMonitor) {
    EXPECT_FALSE(shouldUseOfflineMode(/*isConnected=*/true));
    const std::pair<std::optional<const char*>, bool> cases[] = {
        {{}, true}, {"1", false}, {"true", true}, {" 1", true}};
    for (const auto& [value, isOffline] : cases) {
        environment::set("CI_DISABLE_NETWORK_MONITOR", value);
        EXPECT_EQ(shouldUseOfflineMode(/*isConnected=*/false), isOffline) << value.value_or("unset");
    }
    environment::set("CI_DISABLE_NETWORK_MONITOR", std::nullopt);
}

TEST_F(HubApiTest, OnlyThePublicHubNeedsANetwork) {
    test::runInNamespace(CLONE_NEWNET, [&] {
        test::ModelHub ownHub;
        ownHub.add("owner/name", {{"a", "content"}});
        HubApi({.downloadBase = folder.path(), .endpoint = ownHub.endpoint()}).snapshot(repo);
        EXPECT_EQ(contentOf("a"), "content");
        const HubApi publicHub({.downloadBase = folder / "public"});
        EXPECT_THROW(publicHub.snapshot(repo), EnvironmentError) << "offline mode, without a local copy";
        const test::ScopedEnvironment proxy("https_proxy", ownHub.endpoint());
        EXPECT_THROW(publicHub.snapshot(repo), HubClientError) << "a proxy might reach it, so it is tried";
    });
}

TEST_F(HubApiTest, ListsEachMatchOnce) {
    server.hub.on(
        "/x/api/datasets/o/n/revision/refs%2Fpr%2F7",
        {.body = R"({"siblings":[{"rfilename":"b.json"},{"rfilename":"a/c.json"},{"rfilename":"d"}]})"});
    const HubApi hub({.hfToken = "", .endpoint = server.endpoint() + "/x/"});
    const HubApi::Repo dataset{"o/n", HubApi::RepoType::datasets};
    EXPECT_THAT(hub.getFilenames(dataset, "refs/pr/7", {"*.json", "b*"}), ElementsAre("b.json", "a/c.json"));
    EXPECT_FALSE(server.hub.requests().at(0).headers.contains("authorization"));
    EXPECT_EQ((HubFileDownloader{hub, dataset, "refs/pr/7", "a/b c"}.source()),
              server.endpoint() + "/x/datasets/o/n/resolve/refs%2Fpr%2F7/a/b%20c");
}

TEST_F(HubApiTest, ReportsWhyFilesCannotBeListed) {
    const HubApi hub = client();
    const auto answerAlways = [&](const HttpServer::Answer& answer) {
        server.hub.setDefaultAnswer([=](auto&) { return answer; });
    };
    const std::pair<int, const char*> cases[] = {
        {401, "Authentication failed with status code: 401. Please check your Hugging Face token."},
        {404, "File not found: refs/pr/8"},
        {500, "HTTP error with status code: 500"},
    };
    for (const auto& [status, text] : cases) {
        answerAlways({.status = status});
        EXPECT_EQ(test::failure<HubClientError>([&] { hub.getFilenames(repo, "refs/pr/8"); }), text);
    }
    answerAlways({.body = R"({"siblings":[{}]})"}); // a file without a name
    EXPECT_THROW(hub.getFilenames(repo), platform::JsonError);
    answerAlways({.sendsNothing = true});
    EXPECT_THROW(hub.getFilenames(repo), HubClientError);

    server.hub.onSequence("/api/models/owner/name/revision/busy",
                          {{.status = 429}, {.body = R"({"siblings":[]})"}});
    EXPECT_TRUE(hub.getFilenames(repo, "busy").empty()) << "a busy hub is asked again";
}

TEST_F(HubApiTest, NoticesWebPagesThatAnswerInsteadOfTheHub) {
    constexpr int signInPageOfAHotel = 200, webFilterOfACompany = 403;
    for (const int status : {signInPageOfAHotel, webFilterOfACompany}) {
        server.hub.setDefaultAnswer([&](auto&) {
            return HttpServer::Answer{
                .status = status, .headers = {{"Content-Type", "text/html"}}, .body = "<html>"};
        });
        try {
            client().getFilenames(repo);
            ADD_FAILURE() << status;
        } catch (const HubClientError& error) {
            EXPECT_EQ(error.network, platform::HttpError::Case::proxy) << status;
        }
    }
}

TEST_F(HubApiTest, FollowsOnlyRelativeRedirects) {
    server.hub.on("/c", HttpServer::Answer{});
    const std::pair<std::string, bool> cases[] = {
        {"/c?y=2", true}, {"/c", true}, {"//127.0.0.1/c", false}, {server.endpoint() + "/c", false}};
    for (const auto& [location, isFollowed] : cases) {
        SCOPED_TRACE(location);
        server.hub.on("/a", HttpServer::redirect(location));
        const std::size_t before = server.hub.requests().size();
        const auto answer = client().httpHead(server.endpoint() + "/a?x=1");
        EXPECT_EQ(answer.status, isFollowed ? 200 : 302);
        std::vector<std::string> targets = {"/a?x=1"};
        if (isFollowed) targets.push_back(location);
        const auto requests = server.hub.requests();
        ASSERT_EQ(requests.size() - before, targets.size());
        for (std::size_t i = 0; i < targets.size(); ++i) {
            EXPECT_EQ(requests[before + i].target, targets[i]);
            EXPECT_EQ(requests[before + i].method, "HEAD");
            EXPECT_EQ(requests[before + i].header("authorization"), "Bearer secret");
            // After a redirect, the request repeats its own address in this header.
            EXPECT_EQ(requests[before + i].header("location"), i == 0 ? "" : server.endpoint() + targets[i]);
        }
    }
    server.hub.on("/a", HttpServer::redirect("/a"));
    EXPECT_THROW(client().httpHead(server.endpoint() + "/a"), platform::HttpError) << "an endless redirect";
}

TEST(HubFile, ReadsTheETagAndSizeFromTheHeaders) {
    const auto metadataFrom = [](const platform::HttpHeaders& headers) {
        return FileMetadata::of({.status = 200, .headers = headers, .url = "http://h/a"});
    };
    EXPECT_EQ(metadataFrom({{"ETag", "W/\"abc\""}}).etag, "abc");
    EXPECT_EQ(metadataFrom({{"ETag", "\"\"abc\"\""}}).etag, "abc");
    EXPECT_EQ(metadataFrom({{"ETag", "W/W/\"a\""}}).etag, "W/\"a") << "only one W/ is removed";
    EXPECT_EQ(metadataFrom({}).etag, std::nullopt);

    EXPECT_EQ(metadataFrom({{"Content-Length", "+12"}}).size, 12);
    const char* tooGreat = "9223372036854775808"; // for a signed number of 64 bits
    for (const char* invalid : {"12x", "-1", tooGreat})
        EXPECT_EQ(metadataFrom({{"Content-Length", invalid}}).size, std::nullopt) << invalid;

    const auto linked = metadataFrom(
        {{"ETag", "a"}, {"Content-Length", "1"}, {"x-linked-etag", "b"}, {"x-linked-size", "2"}});
    EXPECT_EQ(linked.etag, "b") << "the linked file is the one with the content";
    EXPECT_EQ(linked.size, 2);
}

TEST(HubFile, HasItsContentWhereTheHubRedirectsTo) {
    const auto locationAfter = [](int status) {
        return FileMetadata::of(
                   {.status = status, .headers = {{"Location", "http://cdn/b"}}, .url = "http://h/a"})
            .location;
    };
    EXPECT_EQ(locationAfter(302), "http://cdn/b");
    EXPECT_EQ(locationAfter(301), "http://h/a") << "the hub refers to the content only with 302";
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
    EXPECT_EQ(HubApi().endpoint(), "") << "unlike an empty token, an empty endpoint counts";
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
