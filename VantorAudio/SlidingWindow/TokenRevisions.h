#pragma once

#include "Platform/System/Error.h"
#include "Platform/Tasks/Stream.h"
#include "VantorAudio/Recognition/ASRResult.h"

#include <cstdint>
#include <exception>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

struct SampleRange {
    std::int64_t begin = 0, end = 0;
    bool operator==(const SampleRange&) const = default;
};

/// How a window changes the list of tokens: it keeps the first `retainedTokenCount`, and the update's follow.
struct SlidingWindowTokenRevision {
    std::string jobID;
    int ordinal = 0; ///< from 1
    int previousTokenCount = 0;
    int retainedTokenCount = 0;
    int stableTokenCount = 0; ///< so many tokens will never be taken back
    SampleRange window;       ///< what was heard, in the stream
    SampleRange center;       ///< what of it was new
    bool isTerminal = false;  ///< the last one
    bool operator==(const SlidingWindowTokenRevision&) const = default;
};

struct SlidingWindowTokenUpdate {
    std::vector<TokenTiming> tokens; ///< times in the stream
    SlidingWindowTokenRevision revision;
    bool isConfirmed = false;
    bool operator==(const SlidingWindowTokenUpdate&) const = default;
};

class SlidingWindowTokenStreamError : public platform::Error {
public:
    enum class Case { multipleSubscribers, unavailableJob, invalidNativeUpdate, invalidLineage };
    explicit SlidingWindowTokenStreamError(Case kind);
    Case kind;
};

/// The state after the last revision; makes the next one.
struct SlidingWindowTokenCursor {
    std::string jobID;
    int ordinal = 0;
    int count = 0, stable = 0;
    bool isTerminal = false;
    SampleRange window, center;

    /// Throws SlidingWindowTokenStreamError `invalidLineage`, and changes nothing, for a revision that can't
    /// follow. Of `revision` job, ordinal and end are filled in.
    SlidingWindowTokenUpdate advance(std::vector<TokenTiming> tokens, SlidingWindowTokenRevision revision,
                                     bool isConfirmed);
    /// The terminal update. Throws the same.
    SlidingWindowTokenUpdate finish();
};

/// The one subscriber of a recogniser's tokens. Any thread.
class TokenRevisions {
public:
    using Updates = platform::Stream<SlidingWindowTokenUpdate>;

    /// The stream fails at once for a second subscriber, and for one that comes after the first sound.
    Updates subscribe();
    void audioAccepted();

    bool hasSubscriber() const;
    int stableTokenCount() const; ///< as published; 0 without a subscriber
    void beginJob();
    /// Throws as SlidingWindowTokenCursor does.
    void publish(std::vector<TokenTiming> tokens, const SlidingWindowTokenRevision& revision,
                 bool isConfirmed);
    /// Ends the stream in order, or with the error that it throws.
    void finish();
    void fail(std::exception_ptr error);

private:
    mutable std::mutex mutex_;
    SlidingWindowTokenCursor cursor_;
    std::optional<Updates> subscriber_;
    bool hadSubscriber_ = false;
    bool isClosed_ = false; ///< for good
};

} // namespace vantor
