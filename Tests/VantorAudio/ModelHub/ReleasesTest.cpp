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

    const std::vector<Names> sets{
        {"streaming_encoder.mlmodelc", "decoder.mlmodelc", "joint_decision.mlmodelc", "vocab.json"},
        {"other.mlmodelc", "decoder.mlmodelc", "vocab.json"},
        {"third.mlmodelc"}};
    std::vector<Files> releases;
    Files current; ///< the files of the next release

    const ModelHub::Request request{.repo = Repo::parakeetEou160, .directory = root.path()};

    ReleasesTest() {
        for (const char* model : {"streaming_encoder", "decoder", "joint_decision", "other", "third"})
            for (const char* file : {"coremldata.bin", "model.mil", "weights/weight.bin"})
                current["160ms/" + std::string(model) + ".mlmodelc/" + file] = "good 0.";
        current["160ms/vocab.json"] = "good 0.";
    }
    void publish() {
        releases.push_back(current);
        server.add(repository, current, FaultInjector::commit(int(releases.size())));
    }
    /// Simulates hubs that reveal less than the public one.
    static auto limitedHub(bool commits, bool digests) {
        return [=](const test::HttpServer::Request& asked, test::HttpServer::Answer& answer) {
            if (!commits && asked.path.find("/revision/") != asked.path.npos)
                answer = {.status = 404, .body = "{}"};
            if (!digests) answer.body = platform::text::replacing(answer.body, "\"lfs\"", "\"other\"");
        };
    }

    /// Returns the content of a set. Throws if a file is damaged, or if they are from different releases.
    std::string read(const Path& folder, const Names& names) const {
        std::string content;
        Files present;
        for (const std::string& name : names) {
            const auto add = [&](const Path& path) {
                if (path.filename().string().starts_with('.')) return;
                const std::string text = files::read(path);
                if (!text.starts_with("good") || !text.ends_with("."))
                    throw std::runtime_error(path.string() + " is damaged: " + text);
                present["160ms/" + path.lexically_relative(folder).string()] = text;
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
        const auto isOf = [&](const Files& release) {
            return std::ranges::all_of(present, [&](const auto& file) {
                const auto found = release.find(file.first);
                return found != release.end() && found->second == file.second;
            });
        };
        EXPECT_TRUE(std::ranges::any_of(releases, isOf)) << "mixed: " << content;
        return content;
    }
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
    load(false, sets[0]);
    current["160ms/decoder.mlmodelc/model.mil"] = "good 1.";
    publish();
    const Path newer = load(true, sets[0]);
    files::write(newer / "vocab.json", "damaged");
    for (int i = 0; i < 2; ++i) {
        std::filesystem::last_write_time(newer / ".vantoraudio-loaded",
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::days(2));
        EXPECT_EQ(load(false, {"decoder.mlmodelc"}), newer);
    }
    EXPECT_TRUE(isLoadable(sets[0])) << "the older release had a whole vocabulary";
}

TEST_F(ReleasesTest, NeverMixesReleasesWithoutHashes) {
    const auto limited = limitedHub(false, false);
    server.hub.interceptAnswers(limited);
    publish();
    ModelHub::ensureFiles(request, sets[0]);
    for (auto& [name, content] : current) content = "good 1.";
    publish();
    server.hub.interceptAnswers([&](const auto& asked, auto& answer) {
        limited(asked, answer);
        if (asked.method == "GET" && asked.path.ends_with("vocab.json")) answer = {.status = 404};
    });
    ModelHub::Request update = request;
    update.forceDownload = true;
    EXPECT_THROW(ModelHub::ensureFiles(update, sets[0]), platform::Error);
    EXPECT_TRUE(isLoadable(sets[0]));
}

/// A set that could be loaded before still can be, without the hub, and is of a single release.
TEST_F(ReleasesTest, LoadableSetsStayLoadable) {
    FaultInjector faults(40);
    const auto limited = limitedHub(faults.seed % 4 != 0, faults.seed % 5 != 0);
    std::vector<std::string> names;
    for (const auto& [name, content] : current) names.push_back(name);
    publish();
    int loadable = 0;
    for (unsigned round = 1; round <= faults.rounds && !HasFailure(); ++round) {
        faults.log("round " + std::to_string(round));
        if (faults.chance(40)) {
            for (unsigned changes = faults.randomBelow(6) + 1; changes > 0; --changes) {
                const std::string name = faults.pick(names);
                current[name] = "good " + std::to_string(round) + ".";
                if (faults.chance(15)) current.erase(name);
            }
            if (faults.chance(20)) current = releases.front();
            publish();
            faults.log("release " + std::to_string(releases.size()));
        }
        faults.inject(server, int(releases.size()), names, limited);
        faults.inject(root.path());
        std::vector<bool> wasLoadable;
        for (const Names& set : sets) wasLoadable.push_back(isLoadable(set));

        std::vector<platform::Task<>> programs;
        for (unsigned i = faults.randomBelow(3) + 1; i > 0; --i)
            programs.emplace_back([&, set = faults.pick(sets), isForced = faults.chance(25)] {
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
        for (std::size_t i = 0; i < sets.size(); ++i) {
            const bool isStillLoadable = isLoadable(sets[i]);
            loadable += isStillLoadable;
            EXPECT_TRUE(isStillLoadable || !wasLoadable[i]) << "set " << i << " is lost";
        }
    }
    EXPECT_GT(loadable, 0);
}
