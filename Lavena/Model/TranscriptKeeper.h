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

/// Keeps the meetings' transcript files up to date and imports the speakers' names that people type into
/// them. If somebody changes more than that, the file is theirs from then on: it is read and renamed, but
/// never written. If it holds only the beginning of a call, the complete transcript gets another file. One
/// thread at a time unless stated otherwise; everything may take as long as a slow disk does.
class TranscriptKeeper {
public:
    explicit TranscriptKeeper(std::shared_ptr<TranscriptStore> store);

    /// Returns the meeting's file if it exists. Thread-safe.
    std::optional<platform::Path> find(const Meeting& meeting, const platform::Path& folder) const;

    struct Result {
        std::optional<platform::Path> file; ///< nothing for a meeting without utterances
        bool hadNewNames = false;           ///< which are now stored
    };
    /// Imports the names, updates the file and names it after the meeting's title. Throws platform::FileError
    /// and StoreError; the file then counts as unfinished.
    Result write(std::int64_t meetingId, const platform::Path& folder);
    /// The same, but only for a file that exists or is still expected: doesn't recreate one that the user has
    /// deleted.
    Result update(std::int64_t meetingId, const platform::Path& folder);
    /// The same for a meeting that has just been renamed; `before` has the old title.
    Result rename(const Meeting& before, const platform::Path& folder);

    /// Records that the meeting needs a file, so that it gets one even after a crash. Thread-safe. Throws
    /// StoreError, also if the disk is full.
    void requireFile(std::int64_t meetingId);
    /// Records that the meeting's file, if it has one, is outdated, so that it is updated even after a crash.
    /// Thread-safe.
    void markUnfinished(std::int64_t meetingId, const platform::Path& folder) {
        records_.markUnfinished(meetingId, folder);
    }
    /// Returns the meetings that are over but whose files are unfinished. Throws StoreError.
    std::vector<std::int64_t> unfinishedMeetings();
    /// Forgets the file of a deleted meeting, but doesn't delete it.
    void forget(std::int64_t meetingId) { records_.remove(meetingId); }

    /// Returns the meetings whose files somebody has saved and that must be written again: with new names, or
    /// without the meeting's end because an editor had an earlier text open. Reads only files that have
    /// changed since the last call, and skips those that can't be read. Throws StoreError.
    std::vector<std::int64_t> changedMeetings(const std::vector<Meeting>& meetings,
                                              const platform::Path& folder);

private:
    /// Who owns the file that was found for a meeting.
    enum class Owner {
        lavena,      ///< nobody has changed more than the speakers' names
        user,        ///< somebody has
        userPartial, ///< the same, and the file ends before the call did
        stranger,    ///< it was there before the meeting's own, as in a shared folder
    };

    bool wasWrittenByLavena(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    Owner ownerOf(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    std::string examine(const platform::Path& file, const Meeting& meeting);
    bool hasChanged(const platform::Path& file);

    const std::shared_ptr<TranscriptStore> store_;
    TranscriptRecords records_;
    /// A file's modification time, size and inode. Every save changes it.
    using Stamp = std::tuple<double, std::uint64_t, std::uint64_t>;
    std::map<platform::Path, Stamp> examined_; ///< files already searched for names
};

} // namespace lavena
