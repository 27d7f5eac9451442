#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Model/StoredTranscript.h"
#include "Lavena/Texts/L.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

using platform::Path;

namespace {

/// Leaves out the file's name, because it contains the meeting's title, and the last message shown goes into
/// the report for support.
std::string reason(const std::exception& failure, const Path& folder) {
    if (const auto* known = dynamic_cast<const platform::FileError*>(&failure))
        return L::describe(platform::FileError("write", folder, known->number));
    return L::describe(failure);
}

} // namespace

// The files that the application keeps

/// Runs a query on the user's folders, which may be on a slow or hanging disk. `then` receives nothing if
/// there is no answer after a second.
void AppModel::Impl::queryFolder(std::function<std::optional<Path>()> question, FileReceiver then) {
    const auto receiver = std::make_shared<FileReceiver>(std::move(then));
    const auto answer = [receiver](const std::optional<Path>& path) {
        if (const auto once = std::exchange(*receiver, nullptr)) once(path);
    };
    background.run(std::move(question),
                   [answer](const std::shared_future<std::optional<Path>>& path) { answer(path.get()); });
    background.mailbox->after(1, [answer] { answer(std::nullopt); });
}

/// Passes on the folder in which a dialog starts: this one, its nearest existing parent, or the user's home.
void AppModel::Impl::findDialogFolder(Path folder, const std::function<void(const Path&)>& then) {
    queryFolder(
        [folder = std::move(folder)]() mutable -> std::optional<Path> {
            while (!platform::files::exists(folder) && folder.has_relative_path())
                folder = folder.parent_path();
            return folder;
        },
        [then](const std::optional<Path>& start) { then(start.value_or(platform::folders::home())); });
}

/// For a task. Records that the file isn't written yet before it ends the meeting, in case of a crash.
std::function<void(std::int64_t id, platform::Date end)> AppModel::Impl::meetingEnder() const {
    return [store = store, keeper = keeper,
            isSaved = state.settings.saveTranscriptFiles](std::int64_t id, platform::Date end) {
        if (isSaved) keeper->requireFile(id);
        store->endMeeting(id, end);
    };
}

/// `force` overrides the settings. `then` receives the file, if the meeting has one.
void AppModel::Impl::writeTranscript(std::int64_t id, bool force, const FileReceiver& then) {
    scheduledWrites.erase(id);
    if (!force && !state.settings.saveTranscriptFiles) return;
    const Path folder = state.settings.transcriptFolderURL();
    writing.insert(id);
    background.run(
        fileQueue, [keeper = keeper, id, folder] { return keeper->write(id, folder); },
        [this, id, folder, then](const KeeperResult& result) {
            writing.erase(id);
            const auto file = written(id, folder, result);
            if (then) then(file);
        });
}

/// Does not recreate a file that the user has deleted.
void AppModel::Impl::updateTranscript(std::int64_t id, bool isRetry) {
    const Path folder = state.settings.transcriptFolderURL();
    const auto update = [keeper = keeper, id, folder] { return keeper->update(id, folder); };
    const auto done = [=, this](const KeeperResult& result) { written(id, folder, result, isRetry); };
    if (isRetry)
        background.run(fileQueue, background.cancellable(update), done); // the next start retries it
    else
        background.run(fileQueue, update, done);
}

/// Marks the file as outdated, so that it is updated at the next start at the latest.
void AppModel::Impl::markTranscriptOutdated(std::int64_t id) {
    // After the write at the meeting's end.
    fileQueue.add([keeper = keeper, id, folder = state.settings.transcriptFolderURL()] {
        keeper->markUnfinished(id, folder);
    });
}

/// Handles the result of all work of the keeper. Returns the meeting's file.
std::optional<Path> AppModel::Impl::written(std::int64_t id, const Path& folder, const KeeperResult& result,
                                            bool isRetry) {
    try {
        const auto& [file, hadNewNames] = result.get();
        if (hadNewNames) refreshSpeakers(id);
        if (file) dismissError(writingError);
        return file;
    } catch (const StoreError&) {
        // The next write tries again.
    } catch (const std::exception& failure) {
        if (isRetry) return std::nullopt;
        writingError = L::transcriptFileFailed(folder.string(), reason(failure, folder));
        // That utterances are waiting for the same disk is more important.
        if (unsaved.empty()) model.showError(writingError);
    }
    return std::nullopt;
}

/// Writes the file ten seconds after the first of many requests, or later if the disk is slower than that.
void AppModel::Impl::scheduleTranscript(std::int64_t id) {
    if (!state.settings.saveTranscriptFiles || scheduledWrites.contains(id)) return;
    const double due = scheduledWrites[id] = services.loop.steadySeconds() + 10;
    background.mailbox->after(10, [this, id, due] {
        const auto scheduled = scheduledWrites.find(id);
        if (scheduled == scheduledWrites.end() || scheduled->second != due) return; // written meanwhile
        scheduledWrites.erase(scheduled);
        writing.contains(id) ? scheduleTranscript(id) : writeTranscript(id, false);
    });
}

/// Every minute, writes the files that failed before or that the end of the program interrupted.
void AppModel::Impl::finishTranscripts(bool isRetry) {
    const auto again = [this] { background.mailbox->after(60, [this] { finishTranscripts(true); }); };
    if (!state.settings.saveTranscriptFiles) return again();
    background.run(fileQueue,
                   background.cancellable([keeper = keeper] { return keeper->unfinishedMeetings(); }),
                   [=, this](const std::shared_future<std::vector<std::int64_t>>& meetings) {
                       try {
                           for (const std::int64_t id : meetings.get()) updateTranscript(id, isRetry);
                       } catch (const StoreError&) {
                           // Retried in a minute.
                       }
                       again();
                   });
}

/// Every three seconds, takes in what people have saved in the files.
void AppModel::Impl::importFileChanges() {
    const auto again = [this] { background.mailbox->after(3, [this] { importFileChanges(); }); };
    if (!state.settings.saveTranscriptFiles) return again();
    background.run(fileQueue,
                   background.cancellable([keeper = keeper, meetings = state.meetings,
                                           folder = state.settings.transcriptFolderURL()] {
                       return keeper->changedMeetings(meetings, folder);
                   }),
                   [this, again](const std::shared_future<std::vector<std::int64_t>>& meetings) {
                       try {
                           for (const std::int64_t id : meetings.get()) writeTranscript(id, false);
                       } catch (const StoreError&) {
                           // Retried at the next look.
                       }
                       again();
                   });
}

void AppModel::findTranscriptFile(std::int64_t id, std::function<void(const std::optional<Path>&)> then) {
    const auto& meetings = state().meetings;
    const auto meeting = std::ranges::find(meetings, id, &Meeting::id);
    if (meeting == meetings.end()) return then(std::nullopt);
    impl_->queryFolder(
        [keeper = impl_->keeper, meeting = *meeting, folder = state().settings.transcriptFolderURL()] {
            return keeper->find(meeting, folder);
        },
        std::move(then));
}

void AppModel::revealTranscriptFile(std::int64_t id) {
    impl_->writeTranscript(id, true, [this](const std::optional<Path>& file) {
        if (!file) return showTranscriptFolder();
        impl_->open([file = *file](platform::Opener& opener) { opener.show(file); });
    });
}

void AppModel::showTranscriptFolder() {
    impl_->open([folder = state().settings.transcriptFolderURL()](platform::Opener& opener) {
        platform::files::createFolder(folder);
        opener.open(folder);
    });
}

void AppModel::showDataFolder() {
    impl_->open([folder = databasePath().parent_path()](platform::Opener& opener) { opener.show(folder); });
}

void AppModel::chooseTranscriptFolder() {
    impl_->findDialogFolder(state().settings.transcriptFolderURL(), [this](const Path& start) {
        impl_->services.askForFolder(start, [this](const Path& folder) {
            update([&](LavenaSettings& settings) { settings.transcriptFolder = folder.string(); });
        });
    });
}

// Copies for the user

void AppModel::exportMarkdown() {
    if (!state().meeting) return;
    const Meeting& meeting = *state().meeting;
    using platform::text::replacing;
    const std::string name = replacing(replacing(meeting.title, ":", "-"), "/", "-") + ".md";
    const auto save = [this, id = meeting.id](const Path& file) {
        const Path folder = impl_->exportFolder = file.parent_path();
        impl_->background.run(
            [store = impl_->store, id, file] {
                if (const auto transcript = StoredTranscript::read(*store, id))
                    platform::files::write(file, transcript->markdown());
            },
            [this, folder](const std::shared_future<void>& result) {
                try {
                    result.get();
                } catch (const std::exception& failure) {
                    showError(L::exportFailed(reason(failure, folder)));
                }
            });
    };
    impl_->findDialogFolder(impl_->exportFolder, [this, name, save](const Path& start) {
        impl_->services.askForFile(start / name, save);
    });
}

void AppModel::copyTranscript() {
    const std::int64_t id = state().meeting ? state().meeting->id : 0;
    impl_->background.run(
        [store = impl_->store, id] {
            const auto transcript = StoredTranscript::read(*store, id);
            return transcript ? transcript->text() : "";
        },
        [this](const std::shared_future<std::string>& text) {
            try {
                impl_->services.copyText(text.get());
            } catch (const std::exception& failure) {
                showError(L::describe(failure));
            }
        });
}

} // namespace lavena
