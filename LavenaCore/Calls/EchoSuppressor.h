#pragma once

#include "LavenaCore/Records/Speaker.h"
#include "LavenaCore/Records/TimedWord.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// A recognised utterance on its way to the store. Times are seconds from the meeting's start.
struct TranscribedUtterance {
    Speaker speaker = Speaker::me;
    double start = 0, end = 0;
    std::string text;
    std::vector<TimedWord> words; ///< may be empty

    bool operator==(const TranscribedUtterance&) const = default;
};

/// Without headphones the microphone hears the others too. This drops the sentences that the user seems to
/// have said while the others said the same. Since their words may be recognised later, the user's are held
/// for a while. `now` is on the clock of the utterances, and behind the present as long as what was said then
/// isn't recognised. A value without threads or clocks.
class EchoSuppressor {
public:
    double holdSeconds = 4; ///< from the end of an utterance of the user
    double window = 3;      ///< seconds apart that still count as the same time, for words without times
    double threshold = 0.6; ///< share of its words by which a sentence is an echo

    /// Takes one utterance; returns what is to be stored now, in order.
    std::vector<TranscribedUtterance> submit(TranscribedUtterance utterance, double now);
    /// Returns the utterances that were held long enough.
    std::vector<TranscribedUtterance> release(double now);
    /// Returns all that is held, and forgets everything but the count.
    std::vector<TranscribedUtterance> flush();

    std::int64_t suppressedCount() const { return suppressedCount_; }

    /// The share of the words of `text` that are also in `other`; of one or two words all or nothing.
    static double containment(std::string_view text, std::string_view other);

private:
    std::vector<TranscribedUtterance> ownParts(const TranscribedUtterance& mine) const;
    bool repeatsOneOfOthers(const TranscribedUtterance& mine) const;
    std::vector<TimedWord> saidMeanwhile(const TranscribedUtterance& mine) const;

    std::int64_t suppressedCount_ = 0;
    std::vector<TranscribedUtterance> heldMine_, recentOthers_; ///< as submitted
};

} // namespace lavena
