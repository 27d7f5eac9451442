#pragma once

#include "Platform/System/Date.h"
#include "Platform/Tasks/Task.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

namespace vantor {

/// Why text was committed.
struct CommitReason {
    enum class Kind { punctuation, debounceTimeout, manualCommit, endOfUtterance };
    Kind kind = Kind::punctuation;
    std::string punctuationMark = {}; ///< if the reason is punctuation
    bool operator==(const CommitReason&) const = default;
};

/// The text of a live transcript, after a change.
struct CommitLayerUpdate {
    std::string committedText;                    ///< never changes again
    std::string ghostText;                        ///< not committed; replaced by the next partial text
    std::string totalText;                        ///< both texts together, for a display
    std::optional<CommitReason> lastCommitReason; ///< why this update committed text; unset if it didn't
    platform::Date timestamp;
};

/// Separates the final text of a live recogniser from its last words, which may still change. Text up to the
/// last punctuation mark is final: it is committed. The rest is committed once it has such a mark, too, the
/// speaker pauses, or the caller asks for it.
///
/// Thread-safe. The callback receives every update, in order. It may destroy the layer, but not call it.
class PunctuationCommitLayer {
public:
    struct Settings {
        double debounceTimeout = 1; ///< seconds without a new partial text until the last one is committed
        std::set<std::string> punctuationMarks{".", "?", "!"};
        bool commitOnTimeout = true;
    };
    explicit PunctuationCommitLayer(Settings settings);
    ~PunctuationCommitLayer();

    /// Takes the recogniser's latest version of everything since the last commit. If it has punctuation
    /// marks, immediately commits the text up to the last mark, and leaves the rest to later calls.
    /// Otherwise, commits everything unless a newer version arrives within `debounceTimeout`.
    CommitLayerUpdate processPartialText(std::string_view text);
    /// Commits everything at the end of an utterance (EOU), when the recogniser notices a pause.
    CommitLayerUpdate processEOU();
    /// Commits everything at the caller's request.
    CommitLayerUpdate manualCommit();
    /// Forgets all text, even what has been committed.
    void reset();

    using UpdateCallback = std::function<void(const CommitLayerUpdate&)>;
    void setUpdateCallback(UpdateCallback callback);

private:
    struct State;
    void startTimer();
    CommitLayerUpdate commitAll(CommitReason reason);

    const std::shared_ptr<State> state_; ///< shared with the timer, which has only a weak reference
};

} // namespace vantor
