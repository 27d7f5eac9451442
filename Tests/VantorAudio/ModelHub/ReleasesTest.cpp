#include "Platform/Tasks/Task.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/VantorAudio/ModelHub/FaultInjector.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <algorithm>

using namespace vantor;
using ModelHub::Names;
using platform::Path;
namespace files = platform::files;

/// Several sets of models from one repository, which have some files in common.
class ReleasesTest : public HubTest {
protected:
    static constexpr auto repository = "VantorInference/parakeet-eou-streaming-coreml";
    using Files = std::map<std::string, std::string>;

    const std::vector<Names> modelSets{
        {"streaming_encoder.mlmodelc", "decoder.mlmodelc", "joint_decision.mlmodelc", "vocab.json"},
        {"other.mlmodelc", "decoder.mlmodelc", "vocab.json"},
        {"third.mlmodelc"}};
    std::vector<Files> releases; ///< those published so far
    Files nextRelease;

    /// Returns the content of a file. If it is truncated, the full stop is missing.
    static std::string contentOfVersion(unsigned version) { return "good " + std::to_string(version) + "."; }

    const ModelHub::Request request{.repo = Repo::parakeetEou160, .directory = root.path()};

    ReleasesTest() {
        for (const char* model : {"streaming_encoder", "decoder", "joint_decision", "other", "third"})
            for (const char* file : {"coremldata.bin", "model.mil", "weights/weight.bin"})
                nextRelease["160ms/" + std::string(model) + ".mlmodelc/" + file] = contentOfVersion(0);
        nextRelease["160ms/vocab.json"] = contentOfVersion(0);
    }
    void publish() {
        releases.push_back(nextRelease);
        server.add(repository, nextRelease, FaultInjector::commit(int(releases.size())));
    }
    /// Returns a function that changes a hub's answers into those of a hub that doesn't report commits, or
    /// digests of the files' content.
    static auto metadataRemover(bool hasCommits, bool hasDigests) {
        return [=](const test::HttpServer::Request& request, test::HttpServer::Answer& answer) {
            if (!hasCommits && request.path.find("/revision/") != request.path.npos)
                answer = {.status = 404, .body = "{}"};
            if (!hasDigests) answer.body = platform::text::replacing(answer.body, "\"lfs\"", "\"other\"");
        };
    }

    /// Returns the contents of all files in a set of models. Throws if a file is damaged. The test fails if
    /// the files are from different releases.
    std::string read(const Path& folder, const Names& names) const {
        std::string content;
        Files filesRead; // with their paths on the hub
        for (const std::string& name : names) {
            const auto add = [&](const Path& path) {
                if (path.filename().string().starts_with('.')) return;
                const std::string text = files::read(path);
                if (!text.starts_with("good") || !text.ends_with("."))
                    throw std::runtime_error(path.string() + " is damaged: " + text);
                filesRead["160ms/" + path.lexically_relative(folder).string()] = text;
                content += text + " ";
            };
            if (!files::isFolder(folder / name))
                add(folder / name);
            else
                files::walk(folder / name, [&](const Path& path, const files::Info& info) {
                    if (info.isFile) add(path);
                    return files::Walk::into;
                });
        }
        const auto hasAllOfThem = [&](const Files& release) {
            return std::ranges::all_of(filesRead, [&](const auto& file) {
                const auto found = release.find(file.first);
                return found != release.end() && found->second == file.second;
            });
        };
        EXPECT_TRUE(std::ranges::any_of(releases, hasAllOfThem)) << "mixed: " << content;
        return content;
    }
    /// Returns whether the models can be loaded without the hub.
    bool isLoadable(const Names& names) const {
        ModelHub::setOfflineMode(true);
        bool isWhole = false;
        try {
            ModelHub::loadWithRecovery(request, names, [&](const Path& folder) { read(folder, names); });
            isWhole = true;
        } catch (const std::exception&) {
        }
        ModelHub::setOfflineMode(false);
        return isWhole;
    }
};

TEST_F(ReleasesTest, ADamagedReleaseDoesNotReplaceTheOldOne) {
    publish();
    const auto load = [&](bool isForced, const Names& names) {
        ModelHub::Request wanted = request;
        wanted.forceDownload = isForced;
        return ModelHub::loadWithRecovery(wanted, names, [](const Path& folder) { return folder; });
    };
    load(/*isForced=*/false, modelSets[0]);
    nextRelease["160ms/decoder.mlmodelc/model.mil"] = contentOfVersion(1);
    publish();
    const Path newer = load(/*isForced=*/true, modelSets[0]);
    files::write(newer / "vocab.json", "damaged");
    // Once a release has been in use for a day, each load removes older ones that are no longer needed. Here,
    // the older one is still needed, because a file of the newer one is damaged. So both loads must keep it.
    for (int i = 0; i < 2; ++i) {
        pretendTwoDaysOfUse(newer);
        EXPECT_EQ(load(/*isForced=*/false, {"decoder.mlmodelc"}), newer);
    }
    EXPECT_TRUE(isLoadable(modelSets[0])) << "the older release still has an undamaged vocabulary";
}

TEST_F(ReleasesTest, NeverMixesReleasesOfAHubWithoutCommitsAndDigests) {
    const auto removeMetadata = metadataRemover(/*hasCommits=*/false, /*hasDigests=*/false);
    server.hub.interceptAnswers(removeMetadata);
    publish();
    ModelHub::ensureFiles(request, modelSets[0]);
    for (auto& [name, content] : nextRelease) content = contentOfVersion(1);
    publish();
    // Only a part of the new release can be downloaded.
    server.hub.interceptAnswers([&](const auto& asked, auto& answer) {
        removeMetadata(asked, answer);
        if (asked.method == "GET" && asked.path.ends_with("vocab.json")) answer = {.status = 404};
    });
    ModelHub::Request update = request;
    update.forceDownload = true;
    EXPECT_THROW(ModelHub::ensureFiles(update, modelSets[0]), platform::Error);
    EXPECT_TRUE(isLoadable(modelSets[0]));
}

/// Whatever goes wrong, models that are loadable without the hub stay so. Their files are never from
/// different releases.
TEST_F(ReleasesTest, LoadableSetsStayLoadable) {
    FaultInjector faults(/*rounds=*/40);
    const bool hasCommits = faults.seed % 4 != 0, hasDigests = faults.seed % 5 != 0; // with most seeds
    const auto removeMetadata = metadataRemover(hasCommits, hasDigests);
    std::vector<std::string> names;
    for (const auto& [name, content] : nextRelease) names.push_back(name);
    publish();
    int loadableCount = 0;
    for (unsigned round = 1; round <= faults.rounds && !HasFailure(); ++round) {
        faults.log("round " + std::to_string(round));
        if (faults.chance(40)) {
            for (unsigned changes = faults.randomBelow(6) + 1; changes > 0; --changes) {
                const std::string name = faults.pick(names);
                nextRelease[name] = contentOfVersion(round);
                if (faults.chance(15)) nextRelease.erase(name);
            }
            if (faults.chance(20)) nextRelease = releases.front();
            publish();
            faults.log("release " + std::to_string(releases.size()));
        }
        faults.inject(server, int(releases.size()), names, removeMetadata);
        faults.inject(root.path());
        std::vector<bool> wasLoadable;
        for (const Names& set : modelSets) wasLoadable.push_back(isLoadable(set));

        // Up to three programs, simulated by tasks, load or update models at the same time. Some are
        // cancelled.
        std::vector<platform::Task<>> programs;
        for (unsigned i = faults.randomBelow(3) + 1; i > 0; --i)
            programs.emplace_back([&, set = faults.pick(modelSets), isForced = faults.chance(25)] {
                std::string event = (isForced ? "update " : "load ") + *set.begin() + ": ";
                try {
                    ModelHub::Request wanted = request;
                    wanted.forceDownload = isForced;
                    event +=
                        ModelHub::loadWithRecovery(wanted, set, [&](auto& from) { return read(from, set); });
                } catch (const std::exception& error) {
                    event += error.what();
                }
                faults.log(event);
            });
        for (const auto& program : programs) {
            if (faults.chance(30) && !program.waitFor(faults.randomBelow(20) / 1000.0)) program.cancel();
            program.wait();
        }
        for (std::size_t i = 0; i < modelSets.size(); ++i) {
            const bool isStillLoadable = isLoadable(modelSets[i]);
            loadableCount += isStillLoadable;
            EXPECT_TRUE(isStillLoadable || !wasLoadable[i]) << "set " << i << " is lost";
        }
    }
    EXPECT_GT(loadableCount, 0) << "otherwise this test has tested nothing";
}
