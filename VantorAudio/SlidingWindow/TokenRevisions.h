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

/// How a window changes the list of tokens: the first `retainedTokenCount` stay, the update's follow.
struct SlidingWindowTokenRevision {
    std::string jobID;
    int ordinal = 0; ///< from 1
    int previousTokenCount = 0;
    int retainedTokenCount = 0;
    int stableTokenCount = 0; ///< number of tokens that are final
    SampleRange window;       ///< its range in the stream
    SampleRange center;       ///< the part of it that was new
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

/// The state after the last revision, which the next one is based on.
struct SlidingWindowTokenCursor {
    std::string jobID;
    int ordinal = 0;
    int count = 0, stable = 0;
    bool isTerminal = false;
    SampleRange window, center;

    /// Returns the next update. Fills in the revision's job, ordinal and end. If the revision can't follow
    /// the last one, throws SlidingWindowTokenStreamError `invalidLineage` and changes nothing.
    SlidingWindowTokenUpdate advance(std::vector<TokenTiming> tokens, SlidingWindowTokenRevision revision,
                                     bool isConfirmed);
    /// Returns the terminal update. Throws the same.
    SlidingWindowTokenUpdate finish();
};

/// Passes a recogniser's tokens to its only subscriber. Thread-safe.
class TokenRevisions {
public:
    using Updates = platform::Stream<SlidingWindowTokenUpdate>;

    /// The stream fails at once for a second subscriber, and for one that subscribes after the first sound.
    Updates subscribe();
    void rejectLateSubscribers();

    bool hasSubscriber() const;
    int stableTokenCount() const; ///< as published; 0 without a subscriber
    void beginJob();
    /// Throws like SlidingWindowTokenCursor.
    void publish(std::vector<TokenTiming> tokens, const SlidingWindowTokenRevision& revision,
                 bool isConfirmed);
    /// Ends the stream normally, or with the error that it throws.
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
