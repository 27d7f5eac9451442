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

/// Writes a text file for each meeting and keeps it up to date. People may type the speakers' names into the
/// file: the keeper then stores them.
///
/// If somebody changes more than the names, the file is theirs from then on. It is still read, and renamed
/// with the meeting, but never written again. If such a file has only the beginning of a call, the complete
/// transcript gets a second file.
///
/// Use it from one thread at a time unless stated otherwise. Every function may have to wait for a slow disk.
class TranscriptKeeper {
public:
    explicit TranscriptKeeper(std::shared_ptr<TranscriptStore> store);

    /// Returns the meeting's file if it exists. Thread-safe.
    std::optional<platform::Path> find(const Meeting& meeting, const platform::Path& folder) const;

    struct Result {
        std::optional<platform::Path> file; ///< empty if the meeting has no file
        bool hadNewNames = false;           ///< whether new names were found in the file and stored
    };
    /// Imports new names, writes the file, and names it after the meeting's title. Creates no file for a
    /// meeting without utterances. Throws platform::FileError and StoreError; the file then usually counts as
    /// unfinished.
    Result write(std::int64_t meetingId, const platform::Path& folder);
    /// Like write(), but creates a missing file only if it is unfinished, and never one that the user has
    /// deleted.
    Result update(std::int64_t meetingId, const platform::Path& folder);
    /// Like update(), for a meeting that has just been renamed. `before` still has the old title.
    Result rename(const Meeting& before, const platform::Path& folder);

    /// Records that the meeting needs a file, so that it gets one even after a crash. Thread-safe. Throws
    /// StoreError, also if the disk is full.
    void markFileNeeded(std::int64_t meetingId);
    /// Records that the meeting's file, if it has one, is outdated. It is then updated even after a crash.
    /// Thread-safe.
    void markUnfinished(std::int64_t meetingId, const platform::Path& folder) {
        records_.markUnfinished(meetingId, folder);
    }
    /// Returns the meetings that are over but whose files are unfinished. Throws StoreError.
    std::vector<std::int64_t> unfinishedMeetings();
    /// Forgets the file of a deleted meeting, but doesn't delete it.
    void forget(std::int64_t meetingId) { records_.remove(meetingId); }

    /// Returns the meetings whose files must be written again, because somebody has saved the file. Either it
    /// has new names, or an editor has replaced the complete transcript with an old version that it still had
    /// open.
    ///
    /// Reads only the files of the newest meetings, and only if they have changed since the last call. Skips
    /// those that can't be read. Throws StoreError.
    std::vector<std::int64_t> changedMeetings(const std::vector<Meeting>& meetings,
                                              const platform::Path& folder);

private:
    /// Who owns the file that was found for a meeting.
    enum class Owner {
        lavena,      ///< nobody has changed more than the speakers' names
        user,        ///< somebody has changed more than the names
        userPartial, ///< as `user`, but the file has only the beginning of the call
        stranger,    ///< another file, which already had the name of the meeting's file
    };

    bool wasWrittenByLavena(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    Owner ownerOf(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    std::string examine(const platform::Path& file, const Meeting& meeting);
    bool hasChanged(const platform::Path& file);

    const std::shared_ptr<TranscriptStore> store_;
    TranscriptRecords records_;
    /// A file's modification time, size and inode number. At least one of them changes whenever it is saved.
    using Stamp = std::tuple<double, std::uint64_t, std::uint64_t>;
    std::map<platform::Path, Stamp> examined_; ///< files already searched for names, as they were then
};

} // namespace lavena
