#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Model/StoredTranscript.h"
#include "Lavena/Texts/L.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

/// Shows the failure, unless it is the same as the last one: the lists are read often, and each time it would
/// appear again.
void AppModel::Impl::showReadingFailure(const StoreError& failure) {
    const std::string message = L::describe(failure);
    if (message == readingError) return;
    readingError = message;
    model.showError(message);
}

void AppModel::Impl::reloadMeetings() {
    constexpr int maxMeetings = 500; // older ones stay in the database, but the window doesn't list them
    try {
        state.meetings = reader.meetings(maxMeetings);
    } catch (const StoreError& failure) {
        state.meetings.clear();
        showReadingFailure(failure);
    }
    changed(Change::meetings | Change::counts);
    countUtterances();
}

/// Counts the utterances of each listed meeting, unless their number is known. Counting again would take long
/// with hundreds of meetings on a slow disk, so utterances that arrive later are added to the number.
void AppModel::Impl::countUtterances() {
    std::vector<std::int64_t> uncounted;
    for (const Meeting& meeting : state.meetings)
        if (!state.segmentCounts.contains(meeting.id)) uncounted.push_back(meeting.id);
    if (uncounted.empty()) return;
    struct Counts {
        std::vector<std::pair<std::int64_t, std::int64_t>> byMeeting;
        std::optional<StoreError> failure; ///< the last one; it doesn't stop the counting
    };
    background.run(
        [path = services.databasePath, uncounted] {
            Counts counts;
            TranscriptStore ownConnection(path, /*readOnly=*/true); // so that nobody else has to wait
            for (const std::int64_t id : uncounted) {
                platform::checkCancellation();
                try {
                    counts.byMeeting.emplace_back(id, ownConnection.segmentCount(id));
                } catch (const StoreError& failure) {
                    counts.failure = failure;
                }
            }
            return counts;
        },
        [this](const std::shared_future<Counts>& result) {
            try {
                const Counts& counts = result.get();
                for (const auto& [id, count] : counts.byMeeting) state.segmentCounts.try_emplace(id, count);
                if (counts.failure) showReadingFailure(*counts.failure);
            } catch (const StoreError& failure) {
                showReadingFailure(failure);
            }
            changed(Change::meetings | Change::counts); // the list shows the counts
        });
}

/// Reads the meeting with its utterances and speakers, and shows it. Does nothing if it is already shown.
void AppModel::Impl::show(std::int64_t id) {
    if (isShown(id)) return;
    loadMeeting(id);
    try {
        state.segments = StoredTranscript::readSegments(reader, id);
    } catch (const StoreError& failure) {
        state.segments.clear();
        model.showError(L::describe(failure));
    }
    state.speakers = reader.speakers(id);
    changed(Change::speakers);
    notifyObservers([](AppObserver& observer) { observer.segmentsReplaced(); });
}

void AppModel::Impl::loadMeeting(std::int64_t id) {
    try {
        state.meeting = reader.meeting(id);
    } catch (const StoreError&) {
        state.meeting.reset();
    }
    changed(Change::meeting);
}

/// Reloads a meeting that has changed, wherever it is shown.
void AppModel::Impl::refreshMeeting(std::int64_t id) {
    reloadMeetings();
    if (isShown(id)) loadMeeting(id);
}

/// Reloads the speakers if the meeting is shown.
void AppModel::Impl::refreshSpeakers(std::int64_t id) {
    if (!isShown(id)) return;
    background.run(
        dataQueue, [store = store, id] { return store->speakers(id); },
        [this, id](const std::shared_future<MeetingSpeakers>& speakers) {
            if (!isShown(id)) return;
            state.speakers = speakers.get();
            changed(Change::speakers);
        });
}

std::optional<Meeting> AppModel::recordingMeeting() const {
    const RecordingState& recording = state().recording;
    const auto found = std::ranges::find_if(state().meetings, [&](const Meeting& meeting) {
        return recording.isRecording() ? recording.meeting == meeting.id : recording.isProcessing(meeting.id);
    });
    return found != state().meetings.end() ? std::optional(*found) : std::nullopt;
}

void AppModel::renameMeeting(std::int64_t id, std::string_view title) {
    const std::string trimmed(platform::text::trimmed(title, platform::text::Space::blanksAndBreaks));
    if (trimmed.empty()) return;
    Impl& impl = *impl_;
    impl.background.run(
        impl.dataQueue,
        [store = impl.store, files = impl.transcriptFiles, folder = impl.transcriptFolder(), id, trimmed] {
            const auto before = store->meeting(id);
            // If Lavena crashes before the file has its new name, the next start renames it.
            files->markUnfinished(id, folder);
            store->renameMeeting(id, trimmed);
            return before;
        },
        [&impl, id](const std::shared_future<std::optional<Meeting>>& before) {
            impl.refreshMeeting(id);
            try {
                if (!before.get()) return;
            } catch (const std::exception& failure) {
                return impl.model.showError(L::describe(failure));
            }
            // The file is renamed in another queue, because its folder may be on a slower disk than the
            // database.
            const auto folder = impl.transcriptFolder();
            impl.background.run(
                impl.fileQueue,
                [files = impl.transcriptFiles, folder, before] {
                    return files->rename(*before.get(), folder);
                },
                [&impl, id, folder](const Impl::KeeperResult& result) {
                    impl.handleWriteResult(id, folder, result);
                });
        });
}

void AppModel::deleteMeeting(std::int64_t id) {
    Impl& impl = *impl_;
    if (impl.isBeingRecorded(id) || state().recording.isProcessing(id)) return;
    impl.background.run(
        impl.dataQueue,
        [store = impl.store, files = impl.transcriptFiles, fileQueue = impl.fileQueue, id]() mutable {
            store->deleteMeeting(id);
            fileQueue.add([files, id] { files->forget(id); }); // the file may still be being written
        },
        [this, id](const std::shared_future<void>& result) {
            try {
                result.get();
                impl_->handleDeletion(id);
                impl_->truncateJournal(); // removes the meeting's text from the disk, too
            } catch (const std::exception& failure) {
                showError(L::describe(failure));
            }
        });
}

/// Removes deleted text from the database's journal, the file in which SQLite keeps recent changes. That is
/// only possible while nobody else uses the database, so this tries again every minute until it succeeds. It
/// is also tried at each start.
void AppModel::Impl::truncateJournal() {
    background.run([store = store] { return store->truncateJournal(); },
                   [this](const std::shared_future<bool>& isEmpty) {
                       try {
                           if (isEmpty.get()) return;
                       } catch (const std::exception&) {
                           // For example, the disk is full.
                       }
                       background.mailbox->after(60, [this] { truncateJournal(); });
                   });
}

void AppModel::Impl::handleDeletion(std::int64_t id) {
    const auto position = std::ranges::find(state.meetings, id, &Meeting::id) - state.meetings.begin();
    const bool wasListed = position < std::ssize(state.meetings);
    if (const auto answer = pendingAnswers.extract(id)) answer.mapped().cancel();
    clearUnsaved(id); // its utterances no longer wait for space on the disk
    state.chats.erase(id);
    state.segmentCounts.erase(id);
    reloadMeetings();
    changed(Change::chat);
    // The user may have selected the deleted meeting in the list just now, although it can't be shown.
    if (!isShown(id) && state.selection != SidebarItem{id}) return;

    state.meeting.reset();
    state.segments.clear();
    state.speakers = {};
    changed(Change::meeting | Change::speakers);
    notifyObservers([](AppObserver& observer) { observer.segmentsReplaced(); });
    if (!wasListed || state.meetings.empty()) return model.setSelection(SidebarItem::setup());
    const auto next = std::min(position, std::ssize(state.meetings) - 1);
    model.setSelection(SidebarItem{state.meetings[std::size_t(next)].id});
}

} // namespace lavena
