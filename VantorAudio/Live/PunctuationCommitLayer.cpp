#include "VantorAudio/Live/PunctuationCommitLayer.h"

#include "Platform/Tasks/OperationGate.h"
#include "Platform/Text/Ascii.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <mutex>
#include <stdexcept>
#include <utility>
#include <vector>

namespace vantor {

namespace text = platform::text;

namespace {

constexpr auto whiteSpace = text::Space::unicode; // everything that Unicode calls white space

bool isBlank(std::string_view character) { return text::trimmed(character, whiteSpace).empty(); }

/// Whether the character at `index` ends a sentence. An ASCII mark can also be within a number or name, as in
/// "3.5". After others, such as the Chinese full stop, the next sentence follows without a space.
bool endsSentence(const std::vector<std::string_view>& characters, std::size_t index,
                  const std::set<std::string>& punctuationMarks) {
    if (!punctuationMarks.contains(std::string(characters[index]))) return false;
    if (index + 1 == characters.size() || !text::isAscii(characters[index])) return true;
    const char32_t next = platform::utf8::first(characters[index + 1]);
    return !platform::codepoints::isLetter(next) && !platform::codepoints::isNumber(next);
}

/// Returns whether a character after a punctuation mark still belongs to the sentence, because it closes a
/// quotation or bracket, as in “Go.” and (Go.).
///
/// Some characters can both open and close a quotation, such as the last one in „Go.“. After an ASCII mark,
/// they close it, because the next sentence would begin after a space. After other marks, such as the Chinese
/// full stop, they may open the next sentence.
bool closesQuoteAfter(std::string_view punctuationMark, std::string_view character) {
    using enum platform::codepoints::Category;
    const auto category = platform::codepoints::category(platform::utf8::first(character));
    return category == closePunctuation || category == finalPunctuation ||
           (text::isAscii(punctuationMark) &&
            (character == "\"" || character == "'" || category == initialPunctuation));
}

/// Joins the texts with a space, unless there is already white space between them.
std::string joined(const std::string& before, std::string_view after) {
    const bool needsSpace = !before.empty() && !after.empty() &&
                            text::trimmedEnd(before, whiteSpace).size() == before.size() &&
                            text::trimmedStart(after, whiteSpace).size() == after.size();
    return (before + (needsSpace ? " " : "")).append(after);
}

} // namespace

struct PunctuationCommitLayer::State {
    explicit State(Settings settings) : settings(std::move(settings)) {}

    const Settings settings;
    platform::OperationGate gate; ///< protects everything except `updateCallback`
    std::string committedText;
    std::string ghostText; ///< the text after it, which isn't committed yet
    platform::Task<> timer;
    std::uint64_t generation = 0; ///< number of the current timer; one with an older number does nothing

    std::mutex callbackMutex;
    UpdateCallback updateCallback;

    void invalidateTimer() {
        timer.cancel();
        timer = {};
        ++generation;
    }
    /// Passes the current text to the callback, and returns it.
    CommitLayerUpdate publish(std::optional<CommitReason> reason) {
        const CommitLayerUpdate update{committedText, ghostText, joined(committedText, ghostText),
                                       std::move(reason), platform::Date::now()};
        const UpdateCallback callback = [&] {
            std::lock_guard lock(callbackMutex);
            return updateCallback;
        }();
        if (callback) callback(update);
        return update;
    }
    CommitLayerUpdate commitAll(CommitReason reason) {
        committedText = joined(committedText, ghostText);
        ghostText.clear();
        return publish(std::move(reason));
    }
};

/// Starts the timer that commits everything if there is no newer text.
void PunctuationCommitLayer::startTimer() {
    // The wait is limited to 1e9 seconds, which is about 30 years.
    const double seconds = state_->settings.debounceTimeout;
    state_->timer = platform::Task<>(
        [weak = std::weak_ptr(state_), generation = state_->generation,
         delay = std::isfinite(seconds) ? std::clamp(seconds, 0.0, 1e9) : 1e9] {
            platform::sleepSeconds(delay);
            const auto current = weak.lock();
            if (!current) return;
            const platform::OperationGate::Turn timersTurn(current->gate);
            if (current->generation != generation || current->ghostText.empty()) return;
            // `commitAll` calls the update callback, which may destroy the layer. That would cancel this task
            // if it was still the timer.
            current->timer = {};
            current->commitAll({CommitReason::Kind::debounceTimeout});
        },
        platform::Cancellation()); // goes on if the caller's task is cancelled
}

PunctuationCommitLayer::PunctuationCommitLayer(Settings settings)
    : state_(std::make_shared<State>(std::move(settings))) {}

PunctuationCommitLayer::~PunctuationCommitLayer() {
    try {
        const platform::OperationGate::UncancellableTurn turn(state_->gate);
        state_->invalidateTimer();
    } catch (const std::logic_error&) {
        // The layer is being destroyed by its own callback. This thread already has the turn, in which the
        // callback was called, and can't take another one.
        state_->invalidateTimer();
    }
}

CommitLayerUpdate PunctuationCommitLayer::processPartialText(std::string_view partial) {
    const std::shared_ptr<State> alive = state_; // the callback may destroy the layer
    State& state = *alive;
    const platform::OperationGate::UncancellableTurn turn(state.gate);
    state.invalidateTimer();

    const std::vector<std::string_view> characters = text::characters(partial);
    std::size_t end = characters.size(); // of the last complete sentence
    while (end > 0 && !endsSentence(characters, end - 1, state.settings.punctuationMarks)) --end;
    if (end == 0) {
        state.ghostText = partial;
        if (state.settings.commitOnTimeout) startTimer();
        return state.publish(/*reason=*/std::nullopt);
    }

    const std::string punctuationMark(characters[end - 1]);
    while (end < characters.size() && closesQuoteAfter(punctuationMark, characters[end])) ++end;
    // The blanks after the sentence are committed with it. If there are none, a space is added, even after a
    // Chinese full stop.
    const bool hasBlanks = end < characters.size() && isBlank(characters[end]);
    while (end < characters.size() && isBlank(characters[end])) ++end;
    const std::size_t committedBytes =
        end < characters.size() ? std::size_t(characters[end].data() - partial.data()) : partial.size();
    state.committedText = joined(state.committedText, partial.substr(0, committedBytes));
    if (!hasBlanks) state.committedText += ' ';
    state.ghostText = partial.substr(committedBytes);
    return state.publish(CommitReason{CommitReason::Kind::punctuation, punctuationMark});
}

CommitLayerUpdate PunctuationCommitLayer::commitAll(CommitReason reason) {
    const std::shared_ptr<State> state = state_;
    const platform::OperationGate::UncancellableTurn turn(state->gate);
    state->invalidateTimer();
    return state->commitAll(std::move(reason));
}

CommitLayerUpdate PunctuationCommitLayer::processEOU() {
    return commitAll({CommitReason::Kind::endOfUtterance});
}
CommitLayerUpdate PunctuationCommitLayer::manualCommit() {
    return commitAll({CommitReason::Kind::manualCommit});
}

void PunctuationCommitLayer::reset() {
    const std::shared_ptr<State> state = state_;
    const platform::OperationGate::UncancellableTurn turn(state->gate);
    state->invalidateTimer();
    state->committedText.clear();
    state->ghostText.clear();
    state->publish(/*reason=*/std::nullopt);
}

void PunctuationCommitLayer::setUpdateCallback(UpdateCallback callback) {
    std::lock_guard lock(state_->callbackMutex);
    state_->updateCallback = std::move(callback);
}

} // namespace vantor
