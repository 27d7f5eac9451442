#include "Lavena/Model/Jobs.h"
#include "Lavena/Model/StoredTranscript.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/System/Files.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

using platform::Path;

namespace {

/// Without the file's name: that holds the meeting's title, and what was shown last goes into the report for
/// support.
std::string reason(const std::exception& failure, const Path& folder) {
    if (const auto* known = dynamic_cast<const platform::FileError*>(&failure))
        return L::describe(platform::FileError("write", folder, known->number));
    return L::describe(failure);
}

} // namespace

// The files that the application keeps

Path AppModel::Jobs::file(const Meeting& meeting) const {
    return TranscriptFiles::file(meeting, state.settings.transcriptFolderURL());
}

/// `force` writes it whatever the settings say. `then` hears of the file, if the meeting has one.
void AppModel::Jobs::writeTranscript(std::int64_t id, bool force, const FileReceiver& then) {
    scheduledWrites.erase(id);
    if (!force && !state.settings.saveTranscriptFiles) return;
    const Path folder = state.settings.transcriptFolderURL();
    background.run(
        fileWork, [keeper = keeper, id, folder] { return keeper->write(id, folder); },
        [this, id, folder, then](const KeeperResult& result) {
            const auto file = written(id, folder, result);
            if (then) then(file);
        });
}

/// What every work of the keeper ends with. Gives the meeting's file.
std::optional<Path> AppModel::Jobs::written(std::int64_t id, const Path& folder, const KeeperResult& result) {
    try {
        if (result.get().hadNewNames) refreshSpeakers(id);
        return result.get().file;
    } catch (const StoreError&) {
        // The file is as it was; the next write tries again.
    } catch (const std::exception& failure) {
        model.showError(L::transcriptFileFailed(folder.string(), reason(failure, folder)));
    }
    return std::nullopt;
}

/// Ten seconds after the first of many requests.
void AppModel::Jobs::scheduleTranscript(std::int64_t id) {
    if (!state.settings.saveTranscriptFiles || scheduledWrites.contains(id)) return;
    const int number = scheduledWrites[id] = ++lastScheduledWrite;
    background.mailbox->after(10, [this, id, number] {
        const auto scheduled = scheduledWrites.find(id);
        if (scheduled != scheduledWrites.end() && scheduled->second == number) writeTranscript(id, false);
    });
}

/// Every three seconds.
void AppModel::Jobs::takeInNames() {
    const auto again = [this] { background.mailbox->after(3, [this] { takeInNames(); }); };
    if (!state.settings.saveTranscriptFiles) return again();
    background.run(
        fileWork,
        [keeper = keeper, meetings = state.meetings, folder = state.settings.transcriptFolderURL()] {
            return keeper->meetingsWithNewNames(meetings, folder);
        },
        [this, again](const std::shared_future<std::vector<std::int64_t>>& meetings) {
            try {
                for (const std::int64_t id : meetings.get()) writeTranscript(id, false);
            } catch (const StoreError&) {
                // Until the next look.
            }
            again();
        });
}

std::optional<Path> AppModel::transcriptFile(std::int64_t id) const {
    const auto& meetings = state().meetings;
    const auto meeting = std::ranges::find(meetings, id, &Meeting::id);
    if (meeting == meetings.end() || !platform::files::exists(jobs_->file(*meeting))) return std::nullopt;
    return jobs_->file(*meeting);
}

void AppModel::revealTranscriptFile(std::int64_t id) {
    jobs_->writeTranscript(id, true, [this](const std::optional<Path>& file) {
        if (!file) return showTranscriptFolder();
        jobs_->open([file = *file](platform::Opener& opener) { opener.show(file); });
    });
}

void AppModel::showTranscriptFolder() {
    jobs_->open([folder = state().settings.transcriptFolderURL()](platform::Opener& opener) {
        platform::files::createFolder(folder);
        opener.open(folder);
    });
}

void AppModel::showDataFolder() {
    jobs_->open([folder = databasePath().parent_path()](platform::Opener& opener) { opener.show(folder); });
}

void AppModel::chooseTranscriptFolder() {
    jobs_->services.askForFolder(state().settings.transcriptFolderURL(), [this](const Path& folder) {
        update([&](LavenaSettings& settings) { settings.transcriptFolder = folder.string(); });
    });
}

// Copies for the user

void AppModel::exportMarkdown() {
    if (!state().meeting) return;
    const Meeting& meeting = *state().meeting;
    using platform::text::replacing;
    const std::string name = replacing(replacing(meeting.title, ":", "-"), "/", "-") + ".md";
    jobs_->services.askForFile(name, [this, id = meeting.id](const Path& file) {
        jobs_->background.run(
            [store = jobs_->store, id, file] {
                if (const auto transcript = StoredTranscript::read(*store, id))
                    platform::files::write(file, transcript->markdown());
            },
            [this, folder = file.parent_path()](const std::shared_future<void>& result) {
                try {
                    result.get();
                } catch (const std::exception& failure) {
                    showError(L::exportFailed(reason(failure, folder)));
                }
            });
    });
}

void AppModel::copyTranscript() {
    const std::int64_t id = state().meeting ? state().meeting->id : 0;
    jobs_->background.run(
        [store = jobs_->store, id] {
            const auto transcript = StoredTranscript::read(*store, id);
            return transcript ? transcript->text() : "";
        },
        [this](const std::shared_future<std::string>& text) {
            try {
                jobs_->services.copyText(text.get());
            } catch (const std::exception& failure) {
                showError(L::describe(failure));
            }
        });
}

} // namespace lavena
