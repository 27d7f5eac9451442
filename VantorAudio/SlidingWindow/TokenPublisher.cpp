#include "VantorAudio/SlidingWindow/TokenPublisher.h"

#include "Platform/System/Random.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace vantor {

using Case = SlidingWindowTokenStreamError::Case;

namespace {

const char* textOf(Case kind) {
    switch (kind) {
    case Case::multipleSubscribers:
        return "The token stream allows only one subscriber.";
    case Case::unavailableJob:
        return "The tokens of this stream are no longer available.";
    case Case::invalidNativeUpdate:
        return "The recognizer returned invalid tokens.";
    case Case::invalidLineage:
        break;
    }
    return "The token update doesn't follow from the previous one.";
}

/// Throws if a revision can't follow the last one.
void requirePlausible(bool canFollow) {
    if (!canFollow) throw SlidingWindowTokenStreamError(Case::invalidLineage);
}

bool isValid(const TokenTiming& token) {
    return std::isfinite(token.startTime) && std::isfinite(token.endTime) && token.startTime >= 0 &&
           token.startTime <= token.endTime && token.confidence >= 0 && token.confidence <= 1;
}

} // namespace

SlidingWindowTokenStreamError::SlidingWindowTokenStreamError(Case why) : Error(textOf(why)), kind(why) {}

SlidingWindowTokenUpdate SlidingWindowTokenCursor::advance(std::vector<TokenTiming> tokens,
                                                           SlidingWindowTokenRevision next,
                                                           bool isConfirmed) {
    const int newCount = next.retainedTokenCount + int(tokens.size());
    requirePlausible(!isTerminal && ordinal < std::numeric_limits<int>::max());
    requirePlausible(next.previousTokenCount == count);
    requirePlausible(next.retainedTokenCount >= stable && next.retainedTokenCount <= next.previousTokenCount);
    requirePlausible(next.stableTokenCount >= stable && next.stableTokenCount <= newCount);
    // `center`, the new sound between a window's left and right context, moves on with each window.
    requirePlausible(next.window.begin >= 0 && next.center.begin >= next.window.begin);
    requirePlausible(next.center.begin >= center.begin && next.center.end >= center.end);
    requirePlausible(std::ranges::all_of(tokens, isValid) &&
                     std::ranges::is_sorted(tokens, {}, &TokenTiming::startTime));

    next.jobID = jobID;
    next.ordinal = ++ordinal;
    next.isTerminal = false;
    count = newCount;
    stable = next.stableTokenCount;
    window = next.window;
    center = next.center;
    return {std::move(tokens), std::move(next), isConfirmed};
}

SlidingWindowTokenUpdate SlidingWindowTokenCursor::finish() {
    requirePlausible(!isTerminal && ordinal < std::numeric_limits<int>::max() && count >= stable);
    requirePlausible(window.begin >= 0 && center.begin >= window.begin && center.end <= window.end);
    stable = count;
    isTerminal = true;
    return {.tokens = {},
            .revision = {.jobID = jobID,
                         .ordinal = ++ordinal,
                         .previousTokenCount = count,
                         .retainedTokenCount = count,
                         .stableTokenCount = count,
                         .window = window,
                         .center = center,
                         .isTerminal = true}};
}

TokenPublisher::Updates TokenPublisher::subscribe() {
    std::lock_guard lock(mutex_);
    Updates updates;
    if (hadSubscriber_ || isClosed_) {
        // A late subscriber would miss the first tokens of the stream, here called a job.
        updates.finish(std::make_exception_ptr(SlidingWindowTokenStreamError(
            hadSubscriber_ ? Case::multipleSubscribers : Case::unavailableJob)));
    } else {
        hadSubscriber_ = true;
        subscriber_ = updates;
    }
    return updates;
}

void TokenPublisher::rejectLateSubscribers() {
    std::lock_guard lock(mutex_);
    if (!hadSubscriber_) isClosed_ = true;
}

bool TokenPublisher::hasSubscriber() const {
    std::lock_guard lock(mutex_);
    return subscriber_.has_value();
}

int TokenPublisher::stableTokenCount() const {
    std::lock_guard lock(mutex_);
    return subscriber_ ? cursor_.stable : 0;
}

void TokenPublisher::beginStream() {
    std::lock_guard lock(mutex_);
    cursor_ = {};
    cursor_.jobID = platform::uuid();
}

void TokenPublisher::publish(std::vector<TokenTiming> tokens, const SlidingWindowTokenRevision& revision,
                             bool isConfirmed) {
    std::lock_guard lock(mutex_);
    if (!subscriber_) return;
    // The push fails if the subscriber has ended the stream.
    if (!subscriber_->push(cursor_.advance(std::move(tokens), revision, isConfirmed))) {
        subscriber_.reset();
        isClosed_ = true;
    }
}

void TokenPublisher::finish() {
    std::lock_guard lock(mutex_);
    isClosed_ = true;
    const auto subscriber = std::exchange(subscriber_, std::nullopt);
    if (!subscriber) return;
    auto updates = *subscriber;
    try {
        updates.push(cursor_.finish());
        updates.finish();
    } catch (const SlidingWindowTokenStreamError&) {
        updates.finish(std::current_exception());
        throw;
    }
}

void TokenPublisher::fail(std::exception_ptr error) {
    std::lock_guard lock(mutex_);
    isClosed_ = true;
    if (subscriber_) subscriber_->finish(error);
    subscriber_.reset();
}

} // namespace vantor
