#include "VantorAudio/Vocabulary/CtcDPAlgorithm.h"

#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace vantor::CtcDPAlgorithm {

namespace {

constexpr float noPathScore = std::numeric_limits<float>::lowest();

/// The best path through the frames so far that leads to one symbol of the term.
struct State {
    float score = noPathScore;
    int start = 0, end = 0;
};

/// Returns the score of a token in a frame, or `fallback` if the model doesn't have this token. No token fits
/// a frame for which the model returned NaN.
float emission(const std::vector<float>& row, int token, float fallback) {
    if (token < 0 || std::size_t(token) >= row.size()) return fallback;
    const float score = row[std::size_t(token)];
    return std::isnan(score) ? noPathScore : score;
}

} // namespace

int nonWildcardCount(std::span<const int> keywordTokens) {
    return int(std::ranges::count_if(
        keywordTokens, [](int token) { return token != ContextBiasingConstants::wildcardTokenId; }));
}

TerminalStates terminalStates(CtcRows logProbs, std::span<const int> tokens, int blankId) {
    const std::size_t boundaries = logProbs.size() + 1; // the points before, between and after the frames
    TerminalStates result{std::vector<float>(boundaries, tokens.empty() ? 0 : noPathScore),
                          std::vector<int>(boundaries), std::vector<int>(boundaries)};
    if (tokens.empty()) return result;

    // The symbols of the term are its tokens, with a blank before, between and after them. Blanks have even
    // positions, tokens odd ones. From one frame to the next, a path stays at its position or moves to the
    // next one. It may skip the blank between two different tokens.
    std::vector<State> previous(2 * tokens.size() + 1), current(previous.size());
    previous[0].score = 0; // a term may begin with the first frame
    for (std::size_t boundary = 1; boundary < boundaries; ++boundary) {
        const std::vector<float>& row = logProbs[boundary - 1];
        const float blank = emission(row, blankId, 0);
        current[0] = {.score = 0, .start = int(boundary)}; // a term may begin anywhere
        for (std::size_t position = 1; position < previous.size(); ++position) {
            const bool isToken = position % 2 == 1;
            const std::size_t index = position / 2;
            const State* best = &previous[position];
            if (previous[position - 1].score > best->score) best = &previous[position - 1];
            if (isToken && index > 0 && tokens[index] != tokens[index - 1] &&
                previous[position - 2].score > best->score)
                best = &previous[position - 2];
            // Without a path, the score is near `noPathScore`, the lowest float. Real scores are far higher.
            if (best->score <= noPathScore / 2) {
                current[position] = {};
                continue;
            }
            float score = blank;
            if (isToken) {
                const bool isWildcard = tokens[index] == ContextBiasingConstants::wildcardTokenId;
                score = isWildcard ? 0 : emission(row, tokens[index], noPathScore);
            }
            current[position] = {best->score + score, best->start, isToken ? int(boundary) : best->end};
        }
        // A complete path leads to the last token, or to the blank after it.
        const State &atToken = current[current.size() - 2], &atBlank = current.back();
        const State& best = atToken.score >= atBlank.score ? atToken : atBlank;
        result.scores[boundary] = best.score;
        result.starts[boundary] = best.start;
        result.ends[boundary] = best.end;
        std::swap(previous, current);
    }
    return result;
}

std::vector<Match> ctcWordSpotMultiple(CtcRows logProbs, std::span<const int> tokens, float minScore,
                                       bool mergeOverlap, int blankId) {
    if (tokens.empty() || logProbs.size() < tokens.size()) return {};
    const TerminalStates states = terminalStates(logProbs, tokens, blankId);
    const float count = float(std::max(1, nonWildcardCount(tokens)));
    const std::size_t first = tokens.size(), end = states.scores.size(); // a token needs at least one frame
    const auto matchAt = [&](std::size_t boundary) {
        return Match{states.scores[boundary] / count, states.starts[boundary], states.ends[boundary]};
    };

    std::vector<Match> matches;
    for (std::size_t boundary = first; boundary < end; ++boundary) {
        const Match match = matchAt(boundary);
        const float before = boundary == first ? noPathScore : matchAt(boundary - 1).score;
        const float after = boundary + 1 == end ? noPathScore : matchAt(boundary + 1).score;
        // The term fits where its score is greatest. Of equal scores in a row, the last one counts.
        if (before <= match.score && after < match.score && match.score >= minScore) matches.push_back(match);
    }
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
