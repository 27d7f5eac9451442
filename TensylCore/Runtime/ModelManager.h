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

/// Loads the models of one family; each family has its own subclass. All functions block.
class ModelLoader {
public:
    virtual ~ModelLoader() = default;
    /// Returns a folder of models that the user already has, if any. Nothing is downloaded then.
    virtual std::optional<platform::Path> modelFolder() const = 0;
    /// Downloads the files unless they are here, and returns their folder.
    virtual platform::Path resolveModels(const ModelDownloader& downloader,
                                         const HubApi::ProgressHandler& progressCallback) = 0;
    /// Loads the models. With `prewarm`, only prepares them for this machine, ahead of the actual loading.
    virtual void load(const platform::Path& folder, bool prewarm) = 0;
    virtual void unload() noexcept = 0;
};

/// Thrown by ModelManager if an operation isn't possible in the current state.
class TensylCoreError : public platform::Error {
public:
    using Error::Error;
};

/// Downloads and loads one set of models, and reports each change of state.
///
/// Several threads can call `ensureModelsLoaded` at the same time. The other operations don't wait for each
/// other: while one is in progress, `prewarmModels` and `loadModels` throw TensylCoreError, and
/// `downloadModels` and `unloadModels` do nothing. If the loader throws, the state is `unloaded` afterwards.
class ModelManager {
public:
    ModelManager(std::shared_ptr<ModelLoader> loader, ModelDownloader downloader)
        : downloader_(std::move(downloader)), loader_(std::move(loader)) {}
    virtual ~ModelManager() = default;

    /// Downloads and loads the models if they aren't loaded yet. Threads that call this at the same time
    /// share one attempt and its outcome.
    virtual void ensureModelsLoaded();

    virtual void downloadModels(const HubApi::ProgressHandler& progressCallback = {});
    /// Prepares the models for this machine, as an optional step before `loadModels`. `prewarmModels` and
    /// `loadModels` download missing models first. They throw TensylCoreError during another operation, and
    /// `prewarmModels` also if the models are already loaded.
    virtual void prewarmModels();
    virtual void loadModels();
    virtual void unloadModels();

    ModelState modelState() const { return state_; }
    bool isLoaded() const { return modelState() == ModelState::loaded; }
    /// Returns whether the state is `downloaded`, `loading` or `loaded`.
    bool isAvailable() const;

    /// Called with the old and the new state, on the thread that changes it.
    using StateCallback = std::function<void(ModelState, ModelState)>;
    void setModelStateCallback(StateCallback callback) { callback_.set(std::move(callback)); }
    StateCallback modelStateCallback() const { return callback_.get(); }

    /// Returns the folder from which the models are loaded, or nothing before `downloadModels` has been
    /// called.
    std::optional<platform::Path> modelPath() const { return path_.get(); }
    /// Returns the user's own folder of models, if there is one. Nothing is downloaded then.
    std::optional<platform::Path> modelFolder() const { return loader_->modelFolder(); }

protected:
    /// The prefix of each log line.
    virtual std::string loggerName() const { return "ModelManager"; }

private:
    /// Changes the state and returns true, or returns false if the state is no longer `from`.
    bool changeState(ModelState from, ModelState to);
    /// Runs an operation, which changes the state from `during` to `after` or, if it throws, to `unloaded`.
    /// `verb` is for messages, as in "Failed to load".
    void run(ModelState during, ModelState after, const std::string& verb,
             const std::function<void()>& operation);
    /// Changes the state from `from` to `during`, and calls `run`. Throws TensylCoreError in any other state.
    void startFrom(ModelState from, ModelState during, ModelState after, const std::string& verb,
                   const std::function<void()>& operation);
    platform::Path resolvedPath() const;
    std::string logLine(const std::string& text) const { return "[" + loggerName() + "] " + text; }

    std::atomic<ModelState> state_ = ModelState::unloaded;
    PropertyLock<StateCallback> callback_;
    PropertyLock<std::optional<platform::Path>> path_;
    const ModelDownloader downloader_;
    const std::shared_ptr<ModelLoader> loader_;

    std::mutex inflightMutex_;      ///< guards `inflightLoad_`
    platform::Task<> inflightLoad_; ///< the task that callers of `ensureModelsLoaded` share
};

} // namespace tensyl
