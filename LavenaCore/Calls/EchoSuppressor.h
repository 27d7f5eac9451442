#pragma once

#include "LavenaCore/Records/Speaker.h"
#include "LavenaCore/Records/TimedWord.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A recognised utterance that isn't stored yet. Times are in seconds from the start of the meeting.
struct TranscribedUtterance {
    Speaker speaker = Speaker::me;
    double start = 0, end = 0;
    std::string text;
    std::vector<TimedWord> words; ///< may be empty

    bool operator==(const TranscribedUtterance&) const = default;
};

/// Removes echoes from the text recognised on the user's side of a meeting. Without headphones, the
/// microphone also hears the other people ("the others"), and their sentences would appear twice. Not
/// thread-safe.
///
/// The others' words may be recognised later than their echo, so the user's utterances are held for a few
/// seconds. `now` is the time in seconds from the start of the meeting. But while earlier speech still waits
/// to be recognised, the caller must not let `now` grow, or utterances would be released too early.
class EchoSuppressor {
public:
    double holdSeconds = 4; ///< how long the user's utterances are held after their end
    double window = 3;      ///< without word times, utterances up to this many seconds apart are compared
    double threshold = 0.6; ///< a sentence may be an echo if the others said at least this share of its words

    /// Takes an utterance of either side. Returns all utterances that are ready to be stored.
    std::vector<TranscribedUtterance> submit(TranscribedUtterance utterance, double now);
    /// Returns the utterances that have been held long enough, without echoes.
    std::vector<TranscribedUtterance> release(double now);
    /// Returns all held utterances, without echoes, and forgets what the other people said.
    std::vector<TranscribedUtterance> flush();

    std::int64_t suppressedCount() const { return suppressedCount_; }

    /// Returns the share of the words of `text` that are also in `other`, from 0 to 1. But if `text` has two
    /// words and only one of them is in `other`, returns 0, because a single common word proves nothing.
    static double containment(std::string_view text, std::string_view other);

private:
    std::vector<TranscribedUtterance> partsWithoutEcho(const TranscribedUtterance& mine) const;
    bool resemblesOthers(const TranscribedUtterance& mine) const;
    std::vector<TimedWord> othersWordsDuring(const TranscribedUtterance& mine) const;

    std::int64_t suppressedCount_ = 0;
    std::vector<TranscribedUtterance> heldMine_, recentOthers_; ///< as submitted, with any echoes
};

} // namespace lavena
