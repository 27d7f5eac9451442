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

/// Without headphones, the microphone also hears the others. This drops the sentences on the microphone side
/// that the others said at the same time. As their words may be recognised later, the user's are held for a
/// while. `now` is in seconds from the start of the meeting, too, and must lag behind while earlier speech
/// isn't recognised yet. A value type without threads or a clock of its own.
class EchoSuppressor {
public:
    double holdSeconds = 4; ///< counted from the end of the user's utterance
    double window = 3;      ///< without word times, up to this many seconds apart counts as the same time
    double threshold = 0.6; ///< a sentence is an echo if the others said at least this share of its words

    /// Takes one utterance and returns those to be stored now, in order.
    std::vector<TranscribedUtterance> submit(TranscribedUtterance utterance, double now);
    /// Returns the utterances that have been held long enough.
    std::vector<TranscribedUtterance> release(double now);
    /// Returns everything that is held, and resets all but the count.
    std::vector<TranscribedUtterance> flush();

    std::int64_t suppressedCount() const { return suppressedCount_; }

    /// Returns the share of the words of `text` that are also in `other`. With one or two words, all must
    /// match.
    static double containment(std::string_view text, std::string_view other);

private:
    std::vector<TranscribedUtterance> partsWithoutEcho(const TranscribedUtterance& mine) const;
    bool resemblesOthers(const TranscribedUtterance& mine) const;
    std::vector<TimedWord> othersWordsDuring(const TranscribedUtterance& mine) const;

    std::int64_t suppressedCount_ = 0;
    std::vector<TranscribedUtterance> heldMine_, recentOthers_; ///< as submitted
};

} // namespace lavena
