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

bool isBlank(std::string_view character) { return text::trimmed(character, text::Space::unicode).empty(); }

/// Returns whether a character after a punctuation mark still belongs to the sentence, because it closes a
/// quotation or bracket, as in “Go.” and (Go.).
///
/// Some characters can both open and close a quotation, such as the last one in „Go.“. After an ASCII mark,
/// they close it: if they opened the next sentence, there would be a space before them. After other marks,
/// such as the Chinese full stop, sentences follow without a space, so these characters may open the next
/// one.
bool closesQuote(std::string_view character, std::string_view punctuationMark) {
    using enum platform::codepoints::Category;
    const auto category = platform::codepoints::category(platform::utf8::first(character));
    return category == closePunctuation || category == finalPunctuation ||
           (text::isAscii(punctuationMark) &&
            (character == "\"" || character == "'" || category == initialPunctuation));
}

/// Joins the texts with a space, unless there is already white space between them.
std::string joined(const std::string& before, std::string_view after) {
    const bool needsSpace = !before.empty() && !after.empty() &&
                            text::trimmedEnd(before, text::Space::unicode).size() == before.size() &&
                            text::trimmedStart(after, text::Space::unicode).size() == after.size();
    return (before + (needsSpace ? " " : "")).append(after);
}

} // namespace

struct PunctuationCommitLayer::State {
    explicit State(Settings settings) : settings(std::move(settings)) {}

    const Settings settings;
    platform::OperationGate gate; ///< protects everything except `updateCallback`
    std::string committedText, ghostText;
    platform::Task<> timer;
    // The number of the current timer. A timer with an older number does nothing.
    std::uint64_t generation = 0;

    std::mutex callbackMutex;
    UpdateCallback updateCallback;

    void invalidateTimer() {
        timer.cancel();
        timer = {};
        ++generation;
    }
    // Passes the current text to the callback, and returns it.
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

PunctuationCommitLayer::PunctuationCommitLayer(Settings settings)
    : state_(std::make_shared<State>(std::move(settings))) {}

PunctuationCommitLayer::~PunctuationCommitLayer() {
    try {
        const platform::OperationGate::UncancellableTurn turn(state_->gate);
        state_->invalidateTimer();
    } catch (const std::logic_error&) {
        state_->invalidateTimer(); // the layer's own callback destroys it, and has the turn already
    }
}

CommitLayerUpdate PunctuationCommitLayer::processPartialText(std::string_view partial) {
    const std::shared_ptr<State> alive = state_; // the callback may destroy the layer
    State& state = *alive;
    const platform::OperationGate::UncancellableTurn turn(state.gate);
    state.invalidateTimer();

    const std::vector<std::string_view> characters = text::characters(partial);
    const auto endsSentence = [&](std::size_t i) {
        if (!state.settings.punctuationMarks.contains(std::string(characters[i]))) return false;
        if (i + 1 == characters.size() || !text::isAscii(characters[i])) return true;
        const char32_t next = platform::utf8::first(characters[i + 1]);
        return !platform::codepoints::isLetter(next) && !platform::codepoints::isNumber(next); // not in "3.5"
    };
    std::size_t end = characters.size();
    while (end > 0 && !endsSentence(end - 1)) --end;
    if (end > 0) {
        const std::string punctuationMark(characters[end - 1]);
        while (end < characters.size() && closesQuote(characters[end], punctuationMark)) ++end;
        // The blanks after the sentence are committed with it. If there are none, a space is added.
        std::size_t rest = end;
        while (rest < characters.size() && isBlank(characters[rest])) ++rest;
        const std::size_t restStart =
            rest < characters.size() ? std::size_t(characters[rest].data() - partial.data()) : partial.size();
        state.committedText = joined(state.committedText, partial.substr(0, restStart));
        if (rest == end) state.committedText += ' ';
        state.ghostText = partial.substr(restStart);
        return state.publish(CommitReason{CommitReason::Kind::punctuation, punctuationMark});
    }

    state.ghostText = partial;
    if (state.settings.commitOnTimeout) {
        // The wait is limited to 1e9 seconds, which is about 30 years.
        const double seconds = state.settings.debounceTimeout;
        state.timer = platform::Task<>(
            [weak = std::weak_ptr(state_), generation = state.generation,
             delay = std::isfinite(seconds) ? std::clamp(seconds, 0.0, 1e9) : 1e9] {
                platform::sleepSeconds(delay);
                const auto layer = weak.lock();
                if (!layer) return;
                const platform::OperationGate::Turn timersTurn(layer->gate);
                if (layer->generation != generation || layer->ghostText.empty()) return;
                layer->timer = {}; // this task, which must not be cancelled during the callback
                layer->commitAll({CommitReason::Kind::debounceTimeout});
            },
            platform::Cancellation());
    }
    return state.publish({});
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
    state->publish({});
}

void PunctuationCommitLayer::setUpdateCallback(UpdateCallback callback) {
    std::lock_guard lock(state_->callbackMutex);
    state_->updateCallback = std::move(callback);
}

} // namespace vantor
