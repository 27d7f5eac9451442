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
    std::string mark = {}; ///< if the reason is punctuation
    bool operator==(const CommitReason&) const = default;
};

struct CommitLayerUpdate {
    std::string committedText;                    ///< never changes again
    std::string ghostText;                        ///< replaced by the next partial text
    std::string totalText;                        ///< both, for a display
    std::optional<CommitReason> lastCommitReason; ///< of this update
    platform::Date timestamp;
};

/// A layer between a live recogniser, which revises its last words, and a display. Text up to the last
/// punctuation mark is committed for good, the rest when the speaker pauses or the caller asks for it.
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

    /// `text` is everything that isn't committed yet, in its current form.
    CommitLayerUpdate processPartialText(std::string_view text);
    CommitLayerUpdate processEOU();
    CommitLayerUpdate manualCommit();
    void reset();

    using UpdateCallback = std::function<void(const CommitLayerUpdate&)>;
    void setUpdateCallback(UpdateCallback callback);

private:
    struct State;
    CommitLayerUpdate commitAll(CommitReason reason);

    const std::shared_ptr<State> state_; ///< shared with the timer, which has only a weak reference
};

} // namespace vantor
