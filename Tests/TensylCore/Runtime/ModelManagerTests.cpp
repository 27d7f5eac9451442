#include "TensylCore/Runtime/ModelManager.h"

#include "Tests/Support/Failure.h"

#include <gmock/gmock.h>

#include <atomic>

using namespace tensyl;
using enum ModelState;
using testing::ElementsAre;

namespace {

/// Loads nothing, but counts the attempts.
struct Loader : ModelLoader {
    std::optional<platform::Path> folder;
    bool fails = false;
    std::atomic<int> downloads = 0, loads = 0;
    std::function<void()> whileLoading;

    std::optional<platform::Path> modelFolder() const override { return folder; }
    platform::Path resolveModels(const ModelDownloader&, const HubApi::ProgressHandler&) override {
        ++downloads;
        return "/found";
    }
    void load(const platform::Path&, bool) override {
        ++loads;
        if (whileLoading) whileLoading();
        if (fails) throw platform::Error("broken");
    }
    void unload() noexcept override {}
};

class ModelManagerTest : public testing::Test {
protected:
    std::shared_ptr<Loader> loader = std::make_shared<Loader>();
    ModelManager manager{loader, ModelDownloader({.modelRepo = "o/n"})};
    std::vector<ModelState> states;

    void SetUp() override {
        manager.setModelStateCallback([this](ModelState, ModelState state) { states.push_back(state); });
    }
    template<class Operation>
    std::string failure(Operation operation) {
        return test::failure<platform::Error>([&] { (manager.*operation)(); });
    }
};

} // namespace

TEST_F(ModelManagerTest, GoesThroughItsStates) {
    manager.prewarmModels();
    EXPECT_FALSE(manager.isAvailable());
    manager.loadModels();
    EXPECT_EQ(failure(&ModelManager::prewarmModels), "Cannot prewarm in state: Loaded");
    manager.loadModels();
    manager.unloadModels();
    manager.unloadModels();
    EXPECT_THAT(states, ElementsAre(downloading, downloaded, prewarming, prewarmed, loading, loaded,
                                    unloading, unloaded));
    EXPECT_EQ(manager.modelPath(), "/found");

    states.clear();
    loader->folder = "/own"; // the user's own models, which need no download
    manager.loadModels();
    EXPECT_THAT(states, ElementsAre(downloaded, loading, loaded));
    EXPECT_EQ(manager.modelPath(), "/own");
}

TEST_F(ModelManagerTest, AFailedLoadResetsTheState) {
    loader->fails = true;
    EXPECT_EQ(failure(&ModelManager::loadModels), "broken");
    EXPECT_THAT(states, ElementsAre(downloading, downloaded, loading, unloaded));
    EXPECT_EQ(manager.modelPath(), "/found");
    loader->fails = false;
    manager.loadModels();
    EXPECT_EQ(loader->downloads, 2) << "the manager starts again from the beginning";
}

TEST_F(ModelManagerTest, RejectsOverlappingOperations) {
    loader->whileLoading = [&] {
        // "Specializing" is the displayed name of `prewarming`.
        EXPECT_EQ(failure(&ModelManager::loadModels), "Cannot load in state: Specializing");
        manager.unloadModels(); // has no effect
    };
    manager.prewarmModels();
    EXPECT_EQ(manager.modelState(), prewarmed);

    ModelManager other(loader, ModelDownloader({.modelRepo = "o/n"}));
    std::string errorWhileDownloading;
    other.setModelStateCallback([&](ModelState, ModelState state) {
        if (state == downloading)
            errorWhileDownloading = test::failure<TensylCoreError>([&] { other.loadModels(); });
    });
    other.downloadModels();
    EXPECT_EQ(errorWhileDownloading,
              "No model path available. Call downloadModels() first, or provide modelFolder.");
}

TEST_F(ModelManagerTest, ConcurrentCallersShareOneLoad) {
    for (const bool fails : {true, false}) {
        loader->fails = fails;
        loader->loads = 0;
        std::atomic<int> callers = 0, failures = 0;
        // Loading lasts until all callers wait for it. On a busy machine, a caller may still be late and
        // start another load. Then the test tries again and gives the callers more time.
        for (double pause = 0.05; pause < 10; pause *= 4) {
            loader->loads = callers = failures = 0;
            loader->whileLoading = [&] {
                while (callers < 3) std::this_thread::yield();
                platform::sleepSeconds(pause);
            };
            platform::TaskGroup<> group;
            for (int i = 0; i < 3; ++i)
                group.add([&] {
                    ++callers;
                    failures += failure(&ModelManager::ensureModelsLoaded) == "broken";
                });
            group.results();
            if (loader->loads == 1) break;
        }
        EXPECT_EQ(loader->loads, 1);
        EXPECT_EQ(failures, fails ? 3 : 0);
    }
    manager.ensureModelsLoaded();
    EXPECT_EQ(loader->loads, 1);
}

TEST_F(ModelManagerTest, ARetryAfterAFailureStartsANewLoad) {
    loader->fails = true;
    loader->whileLoading = [] { platform::sleepSeconds(0.005); };
    for (int round = 0; round < 20; ++round) {
        loader->loads = 0;
        platform::TaskGroup<> group;
        // While one caller learns of the failure, the other one already tries again.
        for (const int attempts : {1, 2})
            group.add([&, attempts] {
                for (int i = 0; i < attempts; ++i)
                    EXPECT_EQ(failure(&ModelManager::ensureModelsLoaded), "broken");
            });
        group.results();
        EXPECT_GE(loader->loads, 2);
    }
}
