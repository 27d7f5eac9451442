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

/// Keeps the meetings' transcript files up to date, and takes in the speakers' names that people type into
/// them. A file in which somebody has changed more than these is his own from then on: it is read and
/// renamed, never written. If that has only the beginning of a call, all of it gets another file once it is
/// over. One thread at a time, unless it says otherwise; all of it may take as long as a slow disk does.
class TranscriptKeeper {
public:
    explicit TranscriptKeeper(std::shared_ptr<TranscriptStore> store);

    /// The meeting's file, if it is there. Any thread.
    std::optional<platform::Path> find(const Meeting& meeting, const platform::Path& folder) const;

    struct Result {
        std::optional<platform::Path> file; ///< nothing for a meeting without utterances
        bool hadNewNames = false;           ///< they are stored now
    };
    /// Takes in the names and brings the file up to date, with the name for the meeting's title. Throws
    /// platform::FileError and StoreError; the file then counts as unfinished.
    Result write(std::int64_t meetingId, const platform::Path& folder);
    /// The same for a file that is there or still expected: one that its user has deleted stays so.
    Result update(std::int64_t meetingId, const platform::Path& folder);
    /// The same for a meeting that had another title before.
    Result rename(const Meeting& before, const platform::Path& folder);

    /// The meeting is to have a file, whatever happens until it is written. Any thread. Throws StoreError,
    /// also where a full disk doesn't take that.
    void expect(std::int64_t meetingId);
    /// What is stored of the meeting changes, and the file that it may have with it, whatever happens until
    /// that is written. Any thread.
    void outdate(std::int64_t meetingId, const platform::Path& folder) {
        records_.outdate(meetingId, folder);
    }
    /// The meetings that are over and whose files are unfinished. Throws StoreError.
    std::vector<std::int64_t> unfinishedMeetings();
    /// Of a deleted meeting the file stays, and nothing else.
    void forget(std::int64_t meetingId) { records_.remove(meetingId); }

    /// Which of the meetings have files that were saved and are to be written again: with names that aren't
    /// stored, or without the meeting's end, by an editor that was open since. Reads only what has changed
    /// since the last call; a file that can't be read has none. Throws StoreError.
    std::vector<std::int64_t> changedMeetings(const std::vector<Meeting>& meetings,
                                              const platform::Path& folder);

private:
    /// Of the file that stands where the meeting's belongs.
    enum class Owner {
        lavena,          ///< nobody has changed more than the speakers' names
        user,            ///< somebody has
        userOfBeginning, ///< the same, and the file ends before the call did
        stranger,        ///< it was there before the meeting's, as in a folder that several people have
    };

    bool recognise(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    Owner ownerOf(std::string_view file, const Meeting& meeting, TranscriptRecord& record);
    std::string examine(const platform::Path& file, const Meeting& meeting);
    bool hasChanged(const platform::Path& file);

    const std::shared_ptr<TranscriptStore> store_;
    TranscriptRecords records_;
    /// What the system says of a file: modified when, size, number. Every save changes it.
    using Stamp = std::tuple<double, std::uint64_t, std::uint64_t>;
    std::map<platform::Path, Stamp> examined_; ///< files already searched for names
};

} // namespace lavena
