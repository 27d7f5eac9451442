#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"

#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace vantor::CtcDPAlgorithm {

namespace {

constexpr float unreachable = std::numeric_limits<float>::lowest();

/// The best path through the frames so far that leads to one symbol of the term.
struct State {
    float score = unreachable;
    int start = 0, end = 0;
};

/// Returns the score of a token in a frame, or `fallback` if the model doesn't have this token.
float emission(const std::vector<float>& row, int token, float fallback) {
    return token >= 0 && std::size_t(token) < row.size() ? row[std::size_t(token)] : fallback;
}

} // namespace

int nonWildcardCount(std::span<const int> keywordTokens) {
    return int(std::ranges::count_if(
        keywordTokens, [](int token) { return token != ContextBiasingConstants::wildcardTokenId; }));
}

TerminalStates terminalStates(CtcRows logProbs, std::span<const int> tokens, int blankId) {
    const std::size_t boundaries = logProbs.size() + 1;
    TerminalStates result{std::vector<float>(boundaries, tokens.empty() ? 0 : unreachable),
                          std::vector<int>(boundaries), std::vector<int>(boundaries)};
    if (tokens.empty()) return result;

    // The symbols of the term are its tokens, with a blank before, between and after them. Blanks have even
    // positions, tokens odd ones. From one frame to the next, a path stays at its position or moves to the
    // next one. It may skip the blank between two different tokens.
    std::vector<State> previous(2 * tokens.size() + 1), current(previous.size());
    previous[0] = {0, 0, 0};
    for (std::size_t boundary = 1; boundary < boundaries; ++boundary) {
        const std::vector<float>& row = logProbs[boundary - 1];
        const float blank = emission(row, blankId, 0);
        current[0] = {0, int(boundary), 0}; // a term may begin anywhere
        for (std::size_t position = 1; position < previous.size(); ++position) {
            const bool isToken = position % 2 == 1;
            const std::size_t index = position / 2;
            const State* best = &previous[position];
            if (previous[position - 1].score > best->score) best = &previous[position - 1];
            if (isToken && index > 0 && tokens[index] != tokens[index - 1] &&
                previous[position - 2].score > best->score)
                best = &previous[position - 2];
            // There is no such path. Half of the value is enough, because real scores never come near it.
            if (best->score <= unreachable / 2) {
                current[position] = {};
                continue;
            }
            const float cost = !isToken ? blank
                               : tokens[index] == ContextBiasingConstants::wildcardTokenId
                                   ? 0
                                   : emission(row, tokens[index], unreachable);
            current[position] = {best->score + cost, best->start, isToken ? int(boundary) : best->end};
        }
        const State& token = current[current.size() - 2];
        const State& last = token.score >= current.back().score ? token : current.back();
        result.scores[boundary] = last.score;
        result.starts[boundary] = last.start;
        result.ends[boundary] = last.end;
        std::swap(previous, current);
    }
    return result;
}

std::vector<Match> ctcWordSpotMultiple(CtcRows logProbs, std::span<const int> tokens, float minScore,
                                       bool mergeOverlap, int blankId) {
    if (tokens.empty() || logProbs.size() < tokens.size()) return {};
    const TerminalStates states = terminalStates(logProbs, tokens, blankId);
    const float count = float(std::max(1, nonWildcardCount(tokens)));
    const std::size_t first = tokens.size(), end = states.scores.size();
    const auto matchAt = [&](std::size_t at) {
        return Match{states.scores[at] / count, states.starts[at], states.ends[at]};
    };

    std::vector<Match> matches;
    std::size_t best = 0;
    float bestScore = unreachable;
    for (std::size_t at = first; at < end; ++at) {
        const float score = matchAt(at).score;
        const float left = at == first ? unreachable : matchAt(at - 1).score;
        const float right = at + 1 == end ? unreachable : matchAt(at + 1).score;
        // The term fits here if it fits worse directly before and after.
        if (left <= score && right < score && score >= minScore) matches.push_back(matchAt(at));
        if (score > bestScore) {
            best = at;
            bestScore = score;
        }
    }
    if (matches.empty() && best > 0 && bestScore >= minScore) matches.push_back(matchAt(best));
    if (!mergeOverlap) return matches;

    std::ranges::stable_sort(matches, {}, &Match::startFrame);
    std::vector<Match> merged;
    for (const Match& match : matches) {
        if (merged.empty() || merged.back().endFrame < match.startFrame) {
            merged.push_back(match);
            continue;
        }
        Match& last = merged.back();
        // Keep the better one of two overlapping matches, but let it last until both have ended.
        const int endFrame = std::max(last.endFrame, match.endFrame);
        if (match.score > last.score) last = match;
        last.endFrame = endFrame;
    }
    return merged;
}

} // namespace vantor::CtcDPAlgorithm
