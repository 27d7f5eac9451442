#include "TensylCore/Runtime/ModelManager.h"

#include <gmock/gmock.h>

#include <atomic>

using namespace tensyl;
using enum ModelState;
using testing::ElementsAre;

namespace {

struct Loader : ModelLoader {
    std::optional<platform::Path> folder;
    bool fails = false;
    std::atomic<int> resolved = 0, loads = 0;
    std::function<void()> whileLoading;

    std::optional<platform::Path> modelFolder() const override { return folder; }
    platform::Path resolveModels(const ModelDownloader&, const HubApi::ProgressHandler&) override {
        ++resolved;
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
        try {
            (manager.*operation)();
        } catch (const platform::Error& error) {
            return error.what();
        }
        return "";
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
    loader->folder = "/own";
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
    EXPECT_EQ(loader->resolved, 2);
}

TEST_F(ModelManagerTest, RejectsOverlappingOperations) {
    loader->whileLoading = [&] {
        loader->whileLoading = nullptr;
        EXPECT_EQ(failure(&ModelManager::loadModels), "Cannot load in state: Specializing");
        manager.unloadModels();
    };
    manager.prewarmModels();
    EXPECT_EQ(manager.modelState(), prewarmed);

    ModelManager fresh(loader, ModelDownloader({.modelRepo = "o/n"}));
    std::string overlapping;
    fresh.setModelStateCallback([&](ModelState, ModelState state) {
        if (state != downloading) return;
        try {
            fresh.loadModels();
        } catch (const TensylCoreError& error) {
            overlapping = error.what();
        }
    });
    fresh.downloadModels();
    EXPECT_EQ(overlapping, "No model path available. Call downloadModels() first, or provide modelFolder.");
}

TEST_F(ModelManagerTest, ConcurrentCallersShareOneLoad) {
    for (const bool fails : {true, false}) {
        loader->fails = fails;
        loader->loads = 0;
        std::atomic<int> callers = 0, failures = 0;
        // On a busy machine a caller may arrive after the others have failed, and start another load.
        for (double pause = 0.05; pause < 10 && loader->loads != 1; pause *= 4) {
            loader->loads = callers = failures = 0;
            loader->whileLoading = [&] {
                // Callers that have arrived by now have found the models unloaded.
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
        for (const int attempts : {1, 2})
            group.add([&, attempts] {
                for (int i = 0; i < attempts; ++i)
                    EXPECT_EQ(failure(&ModelManager::ensureModelsLoaded), "broken");
            });
        group.results();
        EXPECT_GE(loader->loads, 2);
    }
}
