#pragma once

#include <cstddef>
#include <cstdint>

namespace lavena {

/// Says which members of AppState have changed. Each value is one bit, so that Changes can combine several.
enum class Change : std::uint32_t {
    selection = 1 << 0, ///< `selection`, `setupPane`
    meetings = 1 << 1,  ///< `meetings`
    counts = 1 << 2,    ///< `segmentCounts`
    meeting = 1 << 3,   ///< `meeting`; for `segments`, see AppObserver::segmentsReplaced()
    speakers = 1 << 4,  ///< `speakers`
    identifying = 1 << 5,
    /// `recording`, `backlog`, `echoSuppressed`, `activeCallApp`, `autoRecordingApp`, `unsavedReason`
    recording = 1 << 6,
    banner = 1 << 7,
    settings = 1 << 8,
    readiness = 1 << 9, ///< `modelStatus`, permissions, `hasAPIKey`, `loginItem`
    update = 1 << 10,
    onboarding = 1 << 11,
    chat = 1 << 12,
    programs = 1 << 13, ///< `cliPaths`, `engineCheck`
};

/// A set of changes.
class Changes {
public:
    constexpr Changes() = default;
    constexpr Changes(Change change) : bits_(std::uint32_t(change)) {}
    static constexpr Changes all() { return Changes(~std::uint32_t(0)); }

    constexpr Changes operator|(Changes other) const { return Changes(bits_ | other.bits_); }
    constexpr Changes& operator|=(Changes other) { return *this = *this | other; }
    /// Returns whether the set contains at least one of these changes.
    constexpr bool has(Changes any) const { return (bits_ & any.bits_) != 0; }
    constexpr explicit operator bool() const { return bits_ != 0; }

private:
    constexpr explicit Changes(std::uint32_t bits) : bits_(bits) {}
    std::uint32_t bits_ = 0;
};
constexpr Changes operator|(Change a, Change b) { return Changes(a) | Changes(b); }

/// Receives the changes of an AppModel, on the main loop. Override what you need.
class AppObserver {
public:
    virtual ~AppObserver() = default;

    /// Called once for all changes made in the same turn of the main loop.
    virtual void changed(Changes) {}

    /// Called as soon as all of AppState::segments, the utterances of the shown meeting, were replaced.
    virtual void segmentsReplaced() {}
    /// Called as soon as a single utterance was inserted into AppState::segments.
    virtual void segmentInserted(std::size_t /*index*/) {}
};

} // namespace lavena
