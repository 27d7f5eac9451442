#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Transcripts/TranscriptRecords.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace lavena {

class TranscriptStore;

/// Writes a transcript file for each meeting and keeps it up to date. People may type the speakers' names
/// into the file: the keeper then stores the names in the database.
///
/// If somebody changes more than the names, the file is theirs from then on: the keeper still reads it, and
/// renames it with the meeting, but never writes it again. If such a file has only the beginning of a call,
/// the keeper writes the complete transcript into a second file.
///
/// Use it from one thread at a time unless stated otherwise. Every function may have to wait for a slow disk.
class TranscriptKeeper {
public:
    explicit TranscriptKeeper(std::shared_ptr<TranscriptStore> store);

    /// Returns the meeting's file if it exists. Thread-safe.
    std::optional<platform::Path> find(const Meeting& meeting, const platform::Path& folder) const;

    struct Result {
        std::optional<platform::Path> file; ///< empty if the meeting has no file
        bool hadNewNames = false;           ///< whether people had typed names into it, which are now stored
    };
    /// Reads the speakers' names that people have typed into the file, and stores them in the database. Then
    /// writes the file, and names it after the meeting's title. Creates no file for a meeting without
    /// utterances. Throws platform::FileError and StoreError; the file then usually counts as unfinished.
    Result write(std::int64_t meetingId, const platform::Path& folder);
    /// Does the same as write() if the meeting's file exists or is still to be created. A file that the user
    /// has deleted isn't created again.
    Result update(std::int64_t meetingId, const platform::Path& folder);
    /// Does the same as update(), for a meeting that has just been renamed. `before` still has the old title.
    Result rename(const Meeting& before, const platform::Path& folder);

    /// Records that the meeting needs a file, so that it gets one even after a crash. Thread-safe. Throws
    /// StoreError, also if the disk is full.
    void markFileNeeded(std::int64_t meetingId);
    /// Records that the meeting's file, if any, must be written again, even after a crash. Thread-safe.
    void markUnfinished(std::int64_t meetingId, const platform::Path& folder) {
        records_.markUnfinished(meetingId, folder);
    }
    /// Returns the meetings that are over but whose files are unfinished. Throws StoreError.
    std::vector<std::int64_t> unfinishedMeetings();
    /// Forgets the file of a deleted meeting, but doesn't delete it.
    void forget(std::int64_t meetingId) { records_.remove(meetingId); }

    /// Looks for transcript files that somebody has edited, and returns the meetings for which write() must
    /// be called: people have typed new speakers' names into the file, or an editor has saved an old version
    /// over the complete transcript.
    ///
    /// Reads only the files of the newest meetings, and only if they have changed since the last call. Skips
    /// those that can't be read. Throws StoreError.
    std::vector<std::int64_t> changedMeetings(const std::vector<Meeting>& meetings,
                                              const platform::Path& folder);

private:
    /// What the file that was found for a meeting turns out to be.
    enum class FileKind {
        unedited,      ///< Lavena's own text: nobody has changed more than the speakers' names
        edited,        ///< somebody has changed more, so Lavena never writes it again
        editedPartial, ///< as `edited`, but it has only the beginning of the call
        unrelated,     ///< another file, which happens to have the name that the meeting's file would get
    };

    bool wasWrittenByLavena(std::string_view fileText, const Meeting& meeting, TranscriptRecord& record);
    FileKind kindOf(std::string_view fileText, const Meeting& meeting, TranscriptRecord& record);
    std::string readAndRecord(const platform::Path& file, const Meeting& meeting);
    bool hasChanged(const platform::Path& file);

    const std::shared_ptr<TranscriptStore> store_;
    TranscriptRecords records_;
    /// A file's modification time, size and inode number. At least one of them changes whenever it is saved.
    using Stamp = std::tuple<double, std::uint64_t, std::uint64_t>;
    std::map<platform::Path, Stamp> examined_; ///< files already searched for names, as they were then
};

} // namespace lavena
