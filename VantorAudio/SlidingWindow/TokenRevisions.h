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

/// A range of samples, counted since the recogniser's last reset. `end` is exclusive.
struct SampleRange {
    std::int64_t begin = 0, end = 0;
    bool operator==(const SampleRange&) const = default;
};

/// A change to a stream's list of tokens. Each window adds tokens, and may replace some at the end of the
/// list.
///
/// The first `retainedTokenCount` tokens stay. All others are removed, and the update's tokens are appended.
struct SlidingWindowTokenRevision {
    std::string jobID;
    int ordinal = 0;            ///< number of the revision in its stream, from 1
    int previousTokenCount = 0; ///< length of the list before the change
    int retainedTokenCount = 0;
    int stableTokenCount = 0; ///< number of tokens from the front that won't change any more
    SampleRange window;       ///< the window's range
    SampleRange center;       ///< the part of the window that was new
    bool isTerminal = false;  ///< whether this is the stream's last revision
    bool operator==(const SlidingWindowTokenRevision&) const = default;
};

/// A revision with the tokens to append.
struct SlidingWindowTokenUpdate {
    std::vector<TokenTiming> tokens; ///< with times since the recogniser's last reset
    SlidingWindowTokenRevision revision;
    bool isConfirmed = false;
    bool operator==(const SlidingWindowTokenUpdate&) const = default;
};

/// The stream of token updates can't begin or continue.
class SlidingWindowTokenStreamError : public platform::Error {
public:
    /// `multipleSubscribers`: there has been a subscriber already. `unavailableJob`: it is too late to
    /// subscribe, or a new stream has begun. `invalidNativeUpdate`: the recogniser returned unusable tokens.
    /// `invalidLineage`: a revision doesn't fit the one before it.
    enum class Case { multipleSubscribers, unavailableJob, invalidNativeUpdate, invalidLineage };
    explicit SlidingWindowTokenStreamError(Case kind);
    Case kind;
};

/// The list's state after the last revision. It is used to number and check the next one.
struct SlidingWindowTokenCursor {
    std::string jobID;
    int ordinal = 0;
    int count = 0, stable = 0; ///< length of the list, and how many of its tokens are final
    bool isTerminal = false;
    SampleRange window, center; ///< those of the last revision

    /// Returns the next update, with `jobID`, `ordinal` and `isTerminal` filled in. Throws
    /// SlidingWindowTokenStreamError `invalidLineage` and changes nothing if the revision can't follow the
    /// last one: for example, if it replaces final tokens.
    SlidingWindowTokenUpdate advance(std::vector<TokenTiming> tokens, SlidingWindowTokenRevision revision,
                                     bool isConfirmed);
    /// Returns the stream's last update, which makes all tokens final. Throws like `advance`.
    SlidingWindowTokenUpdate finish();
};

/// Passes a recogniser's tokens to its only subscriber. Thread-safe.
class TokenRevisions {
public:
    using Updates = platform::Stream<SlidingWindowTokenUpdate>;

    /// Returns the stream of updates. For a second subscriber, or after the first sound or failure, the
    /// stream ends at once with an error.
    Updates subscribe();
    /// Call this when sound arrives. A later subscriber would miss tokens.
    void rejectLateSubscribers();

    bool hasSubscriber() const;
    int stableTokenCount() const; ///< number of final tokens; 0 without a subscriber
    /// Starts a new list of tokens.
    void beginJob();
    /// Sends an update to the subscriber, if there is one. Throws like SlidingWindowTokenCursor.
    void publish(std::vector<TokenTiming> tokens, const SlidingWindowTokenRevision& revision,
                 bool isConfirmed);
    /// Sends the last update and ends the stream. If that fails, ends the stream with the error, and throws
    /// it.
    void finish();
    /// Ends the stream with this error.
    void fail(std::exception_ptr error);

private:
    mutable std::mutex mutex_;
    SlidingWindowTokenCursor cursor_;
    std::optional<Updates> subscriber_;
    bool hadSubscriber_ = false;
    bool isClosed_ = false; ///< whether no subscriber is accepted any more
};

} // namespace vantor
