#include "TensylCore/Runtime/ModelManager.h"

#include "TensylCore/Runtime/Logging.h"

namespace tensyl {

using platform::Path;
using enum ModelState;

bool ModelManager::isAvailable() const {
    const ModelState state = modelState();
    return state == downloaded || state == loading || state == loaded;
}

bool ModelManager::changeState(ModelState from, ModelState to) {
    if (ModelState expected = from; !state_.compare_exchange_strong(expected, to)) return false;
    if (const auto callback = callback_.get()) callback(from, to);
    return true;
}

Path ModelManager::resolvedPath() const {
    if (auto path = modelPath()) return *path;
    if (auto folder = modelFolder()) return *folder;
    throw TensylCoreError("No model path available. Call downloadModels() first, or provide modelFolder.");
}

void ModelManager::startFrom(ModelState from, ModelState during, ModelState after, const std::string& verb,
                             const std::function<void()>& operation) {
    if (!changeState(from, during))
        throw TensylCoreError("Cannot " + verb + " in state: " + std::string(description(modelState())));
    run(during, after, verb, operation);
}

void ModelManager::run(ModelState during, ModelState after, const std::string& verb,
                       const std::function<void()>& operation) {
    try {
        operation();
    } catch (const platform::CancellationError&) {
        changeState(during, unloaded);
        throw;
    } catch (const std::exception& error) {
        changeState(during, unloaded);
        Logging::error(logLine("Failed to " + verb + " models: " + error.what()));
        throw;
    }
    changeState(during, after);
}

void ModelManager::downloadModels(const HubApi::ProgressHandler& progressCallback) {
    const auto skip = [this] {
        Logging::debug(logLine("Models already downloaded (state: " + std::string(description(modelState())) +
                               "), skipping download"));
    };
    if (modelState() != unloaded) return skip();
    if (auto folder = modelFolder()) {
        Logging::debug(logLine("modelFolder is set, skipping download"));
        path_.set(folder);
        changeState(unloaded, downloaded);
        return;
    }
    if (!changeState(unloaded, downloading)) return skip(); // another thread was faster
    Logging::info(logLine("Starting download process..."));
    run(downloading, downloaded, "download",
        [&] { path_.set(loader_->resolveModels(downloader_, progressCallback)); });
    Logging::info(logLine("Models downloaded to " + resolvedPath().string()));
}

void ModelManager::prewarmModels() {
    if (modelState() == unloaded) downloadModels();
    const Path path = resolvedPath();
    if (modelState() == prewarmed) {
        Logging::debug(logLine("Models already prewarmed, skipping"));
        return;
    }
    startFrom(downloaded, prewarming, prewarmed, "prewarm", [&] { loader_->load(path, /*prewarm=*/true); });
    Logging::info(logLine("Models prewarmed successfully"));
}

void ModelManager::loadModels() {
    if (modelState() == unloaded) downloadModels();
    const Path path = resolvedPath();
    const ModelState state = modelState();
    if (state == loaded) {
        Logging::debug(logLine("Models already loaded, skipping"));
        return;
    }
    startFrom(state == prewarmed ? prewarmed : downloaded, loading, loaded, "load",
              [&] { loader_->load(path, /*prewarm=*/false); });
    Logging::info(logLine("Models loaded successfully"));
}

void ModelManager::unloadModels() {
    if (!changeState(loaded, unloading) && !changeState(prewarmed, unloading)) return;
    loader_->unload();
    changeState(unloading, unloaded);
}

void ModelManager::ensureModelsLoaded() {
    if (isLoaded()) return;
    platform::Task<> load;
    {
        std::lock_guard lock(inflightMutex_);
        // All callers share one task, and after a failure, the next caller starts a new one. The task has a
        // cancellation of its own, so that a cancelled caller doesn't stop the loading for the others. It can
        // use `this`, because the callers wait for its end.
        if (!inflightLoad_ || inflightLoad_.isFinished())
            inflightLoad_ = platform::Task<>(
                [this] {
                    if (isLoaded()) return;
                    downloadModels();
                    loadModels();
                },
                platform::Cancellation());
        load = inflightLoad_;
    }
    load.value(); // waits for the task, and throws what it has thrown
}

} // namespace tensyl
