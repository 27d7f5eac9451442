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
    std::string mark = {}; ///< of punctuation
    bool operator==(const CommitReason&) const = default;
};

struct CommitLayerUpdate {
    std::string committedText;                    ///< never changes again
    std::string ghostText;                        ///< the next partial text takes its place
    std::string totalText;                        ///< both, for a display
    std::optional<CommitReason> lastCommitReason; ///< of this step
    platform::Date timestamp;
};

/// Stands between a live recogniser, which revises its last words, and a display: text up to the last mark of
/// punctuation is committed for good, the rest when the speaker pauses or somebody says so.
///
/// Any thread. The callback gets every update in order. It may end the layer, but not call it.
class PunctuationCommitLayer {
public:
    struct Settings {
        double debounceTimeout = 1; ///< seconds without a new partial text that commit the last one
        std::set<std::string> punctuationMarks{".", "?", "!"};
        bool commitOnTimeout = true;
    };
    explicit PunctuationCommitLayer(Settings settings);
    ~PunctuationCommitLayer();

    /// `text`: all that isn't committed yet, as it is heard now.
    CommitLayerUpdate processPartialText(std::string_view text);
    CommitLayerUpdate processEOU();
    CommitLayerUpdate manualCommit();
    void reset();

    using UpdateCallback = std::function<void(const CommitLayerUpdate&)>;
    void setUpdateCallback(UpdateCallback callback);

private:
    struct State;
    CommitLayerUpdate commitAll(CommitReason reason);

    const std::shared_ptr<State> state_; ///< shared with the timer, which doesn't hold it
};

} // namespace vantor
