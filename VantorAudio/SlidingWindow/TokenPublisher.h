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
/// list. Tokens that no later window can replace are stable.
///
/// The first `retainedTokenCount` tokens stay. All others are removed, and those of the
/// SlidingWindowTokenUpdate are appended.
struct SlidingWindowTokenRevision {
    std::string jobID;          ///< identifies the stream
    int ordinal = 0;            ///< number of the revision in its stream, from 1
    int previousTokenCount = 0; ///< length of the list before the change
    int retainedTokenCount = 0;
    int stableTokenCount = 0; ///< how many tokens are stable, from the first on
    SampleRange window;       ///< all sound in the window
    SampleRange center;       ///< the new sound in it, without the context on both sides
    bool isTerminal = false;  ///< whether this is the stream's last revision
    bool operator==(const SlidingWindowTokenRevision&) const = default;
};

/// A SlidingWindowTokenRevision, with the tokens that it appends to the list.
struct SlidingWindowTokenUpdate {
    std::vector<TokenTiming> tokens; ///< with times since the recogniser's last reset
    SlidingWindowTokenRevision revision;
    bool isConfirmed = false; ///< whether the window has confirmed earlier text; `tokens` may still change
    bool operator==(const SlidingWindowTokenUpdate&) const = default;
};

/// The stream of token updates can't begin or continue.
class SlidingWindowTokenStreamError : public platform::Error {
public:
    enum class Case {
        multipleSubscribers, ///< there has been a subscriber already
        unavailableJob,      ///< subscribed too late, or another stream (job) was started
        invalidNativeUpdate, ///< the underlying AsrManager is missing, or has returned unusable tokens
        invalidLineage,      ///< a revision can't follow the one before it
    };
    explicit SlidingWindowTokenStreamError(Case kind);
    Case kind;
};

/// What is remembered of a stream's last revision, to number and check the next one. For the fields, see
/// SlidingWindowTokenRevision.
struct SlidingWindowTokenCursor {
    std::string jobID;
    int ordinal = 0;
    int count = 0;  ///< number of tokens in the list
    int stable = 0; ///< how many of them are stable
    bool isTerminal = false;
    SampleRange window, center;

    /// Fills in the revision's `jobID`, `ordinal` and `isTerminal`, and returns it with its tokens. Throws
    /// SlidingWindowTokenStreamError `invalidLineage` and changes nothing if the revision can't follow the
    /// last one: for example, if it replaces stable tokens.
    SlidingWindowTokenUpdate advance(std::vector<TokenTiming> tokens, SlidingWindowTokenRevision revision,
                                     bool isConfirmed);
    /// Returns the stream's last update, which makes all tokens stable. Throws like `advance`.
    SlidingWindowTokenUpdate finish();
};

/// Passes the tokens of a recogniser's streams to its only subscriber. Thread-safe.
class TokenPublisher {
public:
    using Updates = platform::Stream<SlidingWindowTokenUpdate>;

    /// Returns the updates. For a second subscriber, or after the first sound or failure, there are none: the
    /// returned object ends at once with an error.
    Updates subscribe();
    /// Call this when sound arrives. A later subscriber would miss tokens.
    void rejectLateSubscribers();

    bool hasSubscriber() const;
    int stableTokenCount() const; ///< how many tokens can't be replaced any more; 0 without a subscriber
    /// Begins a stream of sound, with a new list of tokens.
    void beginStream();
    /// Sends an update to the subscriber, if there is one. Throws SlidingWindowTokenStreamError
    /// `invalidLineage` if the revision can't follow the last one.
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
