#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Transcripts/TranscriptZones.h"
#include "LavenaCore/Transcripts/UnfinishedTranscripts.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace lavena {

class TranscriptStore;
struct StoredTranscript;

/// Keeps the meetings' transcript files up to date, and takes in the speakers' names that people type into
/// them. A file in which somebody has changed more than these is his own from then on: it is read, never
/// written. One thread at a time, unless it says otherwise; all of it may take as long as a slow disk does.
class TranscriptKeeper {
public:
    TranscriptKeeper(std::shared_ptr<TranscriptStore> store,
                     std::shared_ptr<UnfinishedTranscripts> unfinished);

    struct Result {
        std::optional<platform::Path> file; ///< nothing for a meeting without utterances
        bool hadNewNames = false;           ///< they are stored now
    };
    /// Takes in the names and brings the file up to date, with the name for the meeting's title. Throws
    /// platform::FileError and StoreError; the file is then as it was, and counts as unfinished.
    Result write(std::int64_t meetingId, const platform::Path& folder);

    /// The same for a file that is there or was never written: one that its user has deleted stays so.
    Result update(std::int64_t meetingId, const platform::Path& folder);

    /// The meetings that are over and whose files are unfinished. Throws StoreError.
    std::vector<std::int64_t> unfinishedMeetings() const;

    /// Which of the meetings have names in their files that aren't stored. Reads only what has changed since
    /// the last call; a file that can't be read has none. Throws StoreError.
    std::vector<std::int64_t> meetingsWithNewNames(const std::vector<Meeting>& meetings,
                                                   const platform::Path& folder);

    /// The meeting's file, if it is there. Any thread.
    std::optional<platform::Path> find(const Meeting& meeting, const platform::Path& folder) const;
    /// Of a deleted meeting the file stays, and nothing else.
    void forget(const Meeting& meeting) { zones_.remove(meeting); }

private:
    /// What the system says of a file: modified when, size, number. Every save changes it.
    using Stamp = std::tuple<double, std::uint64_t, std::uint64_t>;
    static std::optional<Stamp> stamp(const platform::Path& file);
    bool isAsWritten(const platform::Path& file) const;

    Result bringUpToDate(StoredTranscript& transcript, const platform::Path& folder);
    void rename(StoredTranscript& transcript, const std::string& title, const platform::Path& folder,
                Result& result);
    bool takeIn(StoredTranscript& transcript, const platform::Path& file, Result& result);
    platform::Path put(const std::string& text, const Meeting& meeting, const platform::Path& folder);

    struct Written {
        Stamp stamp;
        /// Hashes of the part above the speakers' names, of every version: an editor that was opened earlier
        /// saves an old one.
        std::set<std::size_t> transcripts;
    };

    const std::shared_ptr<TranscriptStore> store_;
    const std::shared_ptr<UnfinishedTranscripts> unfinished_;
    TranscriptZones zones_;
    std::map<platform::Path, Written> written_; ///< files as this object left them
    std::map<platform::Path, Stamp> examined_;  ///< files already searched for names
};

} // namespace lavena
