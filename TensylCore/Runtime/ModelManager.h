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

/// The operations that differ between families of models. All of them block.
class ModelLoader {
public:
    virtual ~ModelLoader() = default;
    /// Returns the folder of models that the user already has, if any. Nothing is downloaded then.
    virtual std::optional<platform::Path> modelFolder() const = 0;
    /// Obtains the files and returns their folder.
    virtual platform::Path resolveModels(const ModelDownloader& downloader,
                                         const HubApi::ProgressHandler& progressCallback) = 0;
    /// With `prewarm`, only prepares the models for this machine, ahead of the actual loading.
    virtual void load(const platform::Path& folder, bool prewarm) = 0;
    virtual void unload() noexcept = 0;
};

/// An operation was called in the wrong state.
class TensylCoreError : public platform::Error {
public:
    using Error::Error;
};

/// Downloads, prewarms and loads one set of models, and reports each change of state. An operation fails or
/// returns at once while another one is running; only `ensureModelsLoaded` is made for concurrent callers.
/// The loader's exceptions pass through and leave the state `unloaded`.
class ModelManager {
public:
    ModelManager(std::shared_ptr<ModelLoader> loader, ModelDownloader downloader)
        : downloader_(std::move(downloader)), loader_(std::move(loader)) {}
    virtual ~ModelManager() = default;

    /// Downloads and loads the models. Concurrent callers share one run and its outcome.
    virtual void ensureModelsLoaded();

    virtual void downloadModels(const HubApi::ProgressHandler& progressCallback = {});
    /// An optional step before `loadModels`. Both download the models if necessary. Throw TensylCoreError.
    virtual void prewarmModels();
    virtual void loadModels();
    virtual void unloadModels();

    ModelState modelState() const { return state_; }
    bool isLoaded() const { return modelState() == ModelState::loaded; }
    /// Returns whether the models are loaded, loading or downloaded.
    bool isAvailable() const;

    /// Called with the old and the new state, on the thread that changes it.
    using StateCallback = std::function<void(ModelState, ModelState)>;
    void setModelStateCallback(StateCallback callback) { callback_.set(std::move(callback)); }
    StateCallback modelStateCallback() const { return callback_.get(); }

    /// The models' folder, once it is known.
    std::optional<platform::Path> modelPath() const { return path_.get(); }
    std::optional<platform::Path> modelFolder() const { return loader_->modelFolder(); }

protected:
    /// The prefix of each log line.
    virtual std::string loggerName() const { return "ModelManager"; }

private:
    /// Changes the state and returns true, or returns false if the state is no longer `from`.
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

    std::mutex inflightMutex_; ///< guards only the task's handle
    platform::Task<> inflightLoad_;
};

} // namespace tensyl
