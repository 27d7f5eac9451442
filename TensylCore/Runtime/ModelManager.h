#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Runtime/Concurrency.h"
#include "TensylCore/Runtime/ModelDownloader.h"
#include "TensylCore/Runtime/ModelState.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace tensyl {

/// What is special about one family of models. Every operation blocks.
class ModelLoader {
public:
    virtual ~ModelLoader() = default;
    /// A folder with models that the user has already; with it nothing is ever fetched.
    virtual std::optional<platform::Path> modelFolder() const = 0;
    /// Obtains the files and returns their folder.
    virtual platform::Path resolveModels(const ModelDownloader& downloader,
                                         const HubApi::ProgressHandler& progressCallback) = 0;
    /// With `prewarm` the models are made ready for this machine ahead of the real load.
    virtual void load(const platform::Path& folder, bool prewarm) = 0;
    virtual void unload() noexcept = 0;
};

/// The manager was used in the wrong order.
class TensylCoreError : public platform::Error {
public:
    using Error::Error;
};

/// Takes one set of models from nothing to loaded, step by step, and tells each change of its state. An
/// operation that meets another one at work fails or returns at once; `ensureModelsLoaded` is the one made
/// for many callers. The loader's failures pass through and leave the state `unloaded`.
class ModelManager {
public:
    ModelManager(std::shared_ptr<ModelLoader> loader, ModelDownloader downloader)
        : downloader_(std::move(downloader)), loader_(std::move(loader)) {}
    virtual ~ModelManager() = default;

    /// Any number of callers share one run of download and load, and its outcome.
    virtual void ensureModelsLoaded();

    virtual void downloadModels(const HubApi::ProgressHandler& progressCallback = {});
    /// An optional step before `loadModels`. Both begin with the download if need be. Throw TensylCoreError.
    virtual void prewarmModels();
    virtual void loadModels();
    virtual void unloadModels();

    ModelState modelState() const { return state_; }
    bool isLoaded() const { return modelState() == ModelState::loaded; }
    /// Loaded, loading or downloaded.
    bool isAvailable() const;

    /// Called with the old and the new state, on the thread that changes it.
    using StateCallback = std::function<void(ModelState, ModelState)>;
    void setModelStateCallback(StateCallback callback) { callback_.set(std::move(callback)); }
    StateCallback modelStateCallback() const { return callback_.get(); }

    /// Where the models are, once they were found.
    std::optional<platform::Path> modelPath() const { return path_.get(); }
    std::optional<platform::Path> modelFolder() const { return loader_->modelFolder(); }

protected:
    /// Begins each line in the log.
    virtual std::string loggerName() const { return "ModelManager"; }

private:
    /// False, and nothing happens, when the state is no longer `from`.
    bool advance(ModelState from, ModelState to);
    void run(ModelState from, ModelState during, ModelState after, const std::string& verb,
             const std::function<void()>& operation);
    void finish(ModelState during, ModelState after, const std::string& verb,
                const std::function<void()>& operation);
    platform::Path resolvedPath() const;
    std::string logLine(const std::string& text) const { return "[" + loggerName() + "] " + text; }

    std::atomic<ModelState> state_ = ModelState::unloaded;
    PropertyLock<StateCallback> callback_;
    PropertyLock<std::optional<platform::Path>> path_;
    const ModelDownloader downloader_;
    const std::shared_ptr<ModelLoader> loader_;

    std::mutex inflightMutex_; ///< guards only the handle
    platform::Task<> inflightLoad_;
};

} // namespace tensyl
