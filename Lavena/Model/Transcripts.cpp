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

/// Describes why a file couldn't be written. Leaves out the file's name, because that contains the meeting's
/// title: the last message shown gets into the report for support, and titles mustn't.
std::string reason(const std::exception& failure, const Path& folder) {
    if (const auto* known = dynamic_cast<const platform::FileError*>(&failure))
        return L::describe(platform::FileError("write", folder, known->number));
    return L::describe(failure);
}

} // namespace

// The transcript files that the application writes

void AppModel::Impl::findPath(std::function<std::optional<Path>()> find, FileReceiver then) {
    const auto receiver = std::make_shared<FileReceiver>(std::move(then));
    const auto answer = [receiver](const std::optional<Path>& path) {
        if (const auto receive = std::exchange(*receiver, nullptr)) receive(path); // only the first time
    };
    background.run(std::move(find),
                   [answer](const std::shared_future<std::optional<Path>>& path) { answer(path.get()); });
    constexpr double limitSeconds = 1; // a disk that hangs may never answer
    background.mailbox->after(limitSeconds, [answer] { answer(std::nullopt); });
}

void AppModel::Impl::findInitialFolder(Path wanted, const std::function<void(const Path&)>& then) {
    findPath(
        [folder = std::move(wanted)]() mutable -> std::optional<Path> {
            while (!platform::files::exists(folder) && folder.has_relative_path())
                folder = folder.parent_path();
            return folder;
        },
        [then](const std::optional<Path>& start) { then(start.value_or(platform::folders::home())); });
}

/// If transcripts are saved as files, the function first records that the meeting needs one, so that the file
/// is written even after a crash.
std::function<void(std::int64_t id, platform::Date end)> AppModel::Impl::functionToEndMeeting() const {
    return [store = store, files = transcriptFiles,
            savesFiles = state.settings.saveTranscriptFiles](std::int64_t id, platform::Date end) {
        if (savesFiles) files->markFileNeeded(id);
        store->endMeeting(id, end);
    };
}

/// Writes the meeting's transcript file if the settings say that files are saved.
void AppModel::Impl::writeTranscriptIfEnabled(std::int64_t id) {
    scheduledWrites.erase(id);
    if (state.settings.saveTranscriptFiles) writeTranscript(id);
}

/// Writes the meeting's transcript file, and stores the speakers' names that people have typed into it.
/// `then` receives the file, or nothing if the meeting has none or it can't be written.
void AppModel::Impl::writeTranscript(std::int64_t id, const FileReceiver& then) {
    scheduledWrites.erase(id);
    const Path folder = transcriptFolder();
    writing.insert(id);
    background.run(
        fileQueue, [files = transcriptFiles, id, folder] { return files->write(id, folder); },
        [this, id, folder, then](const KeeperResult& result) {
            writing.erase(id);
            const auto file = handleWriteResult(id, folder, result);
            if (then) then(file);
        });
}

/// Updates the meeting's transcript file. Does not recreate it if the user has deleted it.
void AppModel::Impl::updateTranscript(std::int64_t id, bool isRetry) {
    const Path folder = transcriptFolder();
    const auto update = [files = transcriptFiles, id, folder] { return files->update(id, folder); };
    const auto done = [=, this](const KeeperResult& result) {
        handleWriteResult(id, folder, result, isRetry);
    };
    if (isRetry)
        // Quitting doesn't wait for a retry, because the next start tries again.
        background.run(fileQueue, background.cancellable(update), done);
    else
        background.run(fileQueue, update, done);
}

/// Marks the file as unfinished, so that it is updated at the next start at the latest.
void AppModel::Impl::markTranscriptUnfinished(std::int64_t id) {
    // Done in the queue, after the write at the meeting's end, which would remove the mark.
    fileQueue.add(
        [files = transcriptFiles, id, folder = transcriptFolder()] { files->markUnfinished(id, folder); });
}

/// Handles the result of writing, updating or renaming a transcript file. Usually shows a failure, unless
/// this was only a retry. Returns the file, or nothing if there is none or something failed.
std::optional<Path> AppModel::Impl::handleWriteResult(std::int64_t id, const Path& folder,
                                                      const KeeperResult& result, bool isRetry) {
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
        // If utterances can't be saved either, a message already says so. That one is more important.
        if (unsaved.empty()) model.showError(writingError);
    }
    return std::nullopt;
}

/// Writes the meeting's file in ten seconds. Until then, further requests do nothing, because that write
/// includes their changes. If an earlier write is still running by then, waits another ten seconds.
void AppModel::Impl::scheduleTranscript(std::int64_t id) {
    if (!state.settings.saveTranscriptFiles || scheduledWrites.contains(id)) return;
    const double due = services.loop.steadySeconds() + 10;
    scheduledWrites[id] = due;
    background.mailbox->after(10, [this, id, due] {
        // If the file was written meanwhile, it isn't due any more, or is due again later.
        const auto scheduled = scheduledWrites.find(id);
        if (scheduled == scheduledWrites.end() || scheduled->second != due) return;
        scheduledWrites.erase(scheduled);
        writing.contains(id) ? scheduleTranscript(id) : writeTranscriptIfEnabled(id);
    });
}

/// Every minute, completes the files that couldn't be written before, or whose writing was interrupted by the
/// end of the program.
void AppModel::Impl::finishTranscripts(bool isRetry) {
    const auto scheduleNext = [this] { background.mailbox->after(60, [this] { finishTranscripts(true); }); };
    if (!state.settings.saveTranscriptFiles) return scheduleNext();
    background.run(fileQueue,
                   background.cancellable([files = transcriptFiles] { return files->unfinishedMeetings(); }),
                   [=, this](const std::shared_future<std::vector<std::int64_t>>& meetings) {
                       try {
                           for (const std::int64_t id : meetings.get()) updateTranscript(id, isRetry);
                       } catch (const StoreError&) {
                           // Retried in a minute.
                       }
                       scheduleNext();
                   });
}

/// Every three seconds, looks for transcript files into which people have typed speakers' names, and imports
/// the names.
void AppModel::Impl::importFileChanges() {
    const auto scheduleNext = [this] { background.mailbox->after(3, [this] { importFileChanges(); }); };
    if (!state.settings.saveTranscriptFiles) return scheduleNext();
    background.run(fileQueue,
                   background.cancellable(
                       [files = transcriptFiles, meetings = state.meetings, folder = transcriptFolder()] {
                           return files->changedMeetings(meetings, folder);
                       }),
                   [this, scheduleNext](const std::shared_future<std::vector<std::int64_t>>& meetings) {
                       try {
                           // Writing a file also imports its names.
                           for (const std::int64_t id : meetings.get()) writeTranscriptIfEnabled(id);
                       } catch (const StoreError&) {
                           // Retried in three seconds.
                       }
                       scheduleNext();
                   });
}

void AppModel::findTranscriptFile(std::int64_t id, std::function<void(const std::optional<Path>&)> then) {
    const auto& meetings = state().meetings;
    const auto meeting = std::ranges::find(meetings, id, &Meeting::id);
    if (meeting == meetings.end()) return then(std::nullopt);
    impl_->findPath([files = impl_->transcriptFiles, meeting = *meeting,
                     folder = impl_->transcriptFolder()] { return files->find(meeting, folder); },
                    std::move(then));
}

void AppModel::revealTranscriptFile(std::int64_t id) {
    // Write the file first, even if the settings say that none are saved.
    impl_->writeTranscript(id, [this](const std::optional<Path>& file) {
        if (!file) return showTranscriptFolder();
        impl_->showOnDesktop([file = *file](platform::Opener& opener) { opener.show(file); });
    });
}

void AppModel::showTranscriptFolder() {
    impl_->showOnDesktop([folder = impl_->transcriptFolder()](platform::Opener& opener) {
        platform::files::createFolder(folder);
        opener.open(folder);
    });
}

void AppModel::showDataFolder() {
    impl_->showOnDesktop(
        [folder = databasePath().parent_path()](platform::Opener& opener) { opener.show(folder); });
}

void AppModel::chooseTranscriptFolder() {
    impl_->findInitialFolder(impl_->transcriptFolder(), [this](const Path& start) {
        impl_->services.askForFolder(start, [this](const Path& folder) {
            update([&](LavenaSettings& settings) { settings.transcriptFolder = folder.string(); });
        });
    });
}

// Exporting and copying transcripts

void AppModel::exportMarkdown() {
    if (!state().meeting) return;
    const Meeting& meeting = *state().meeting;
    using platform::text::replacing;
    const std::string name = replacing(replacing(meeting.title, ":", "-"), "/", "-") + ".md";
    const auto save = [this, id = meeting.id](const Path& file) {
        const Path folder = file.parent_path();
        impl_->exportFolder = folder;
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
    impl_->findInitialFolder(impl_->exportFolder, [this, name, save](const Path& start) {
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
