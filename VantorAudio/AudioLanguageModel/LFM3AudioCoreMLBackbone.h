#pragma once

#include "Platform/Tasks/OperationGate.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioArrays.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioPackConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioPrefill.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioRows.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <variant>
#include <vector>

namespace vantor {

/// The decoder is a chain of networks, called stages. Each has several functions, for different numbers of
/// rows per call. This is such a function: the loaded model, or a callback that loads it on first use.
using LFM3AudioStageModel = std::variant<platform::MLModel, std::function<platform::MLModel()>>;
/// The functions of all stages, by keys such as "0:decode".
using LFM3AudioStageModels = std::map<std::string, LFM3AudioStageModel>;
/// Returns the key of a function, such as "0:decode" for the function "decode" of the first stage.
std::string lfm3AudioStageKey(std::size_t stage, const std::string& function);

namespace lfm3AudioWant {
/// The most likely next token that isn't in `suppress`.
struct Token {
    std::span<const std::int32_t> suppress;
};
/// The decoder's output for the last row, instead of a token.
struct HiddenRow {};
} // namespace lfm3AudioWant
/// What the decoder should return.
using LFM3AudioWant = std::variant<lfm3AudioWant::Token, lfm3AudioWant::HiddenRow>;

struct LFM3AudioFeedResult {
    std::int32_t token = -1;                  ///< -1 if a hidden row was requested
    std::vector<platform::Float16> hiddenRow; ///< only if requested
};

/// The decoder of the audio language model. It reads LFM3AudioRows, remembers them in a cache, and predicts
/// what comes next. The cache has a slot for each row. The decoder is a chain of stages, each of which has
/// functions for different numbers of rows. The functions of a stage share its part of the cache.
///
/// Thread-safe; operations run one at a time, in order of arrival. After a failed one, call `reset`. Throws
/// LFM3AudioError, MLModelError and CancellationError.
class LFM3AudioCoreMLBackbone {
public:
    /// `head` is the network that turns the last stage's output into scores for the next token.
    LFM3AudioCoreMLBackbone(LFM3AudioPackConfig config, LFM3AudioEmbeddingTable embedding,
                            const LFM3AudioStageModels& stageModels, platform::MLModel head);

    /// Forgets everything read so far.
    void reset();
    /// Loads the functions for this number of rows now instead of on first use.
    void prepare(int rows);
    /// Reads the rows, and returns what `want` asks for.
    LFM3AudioFeedResult feed(const LFM3AudioRows& rows, const LFM3AudioWant& want);

private:
    /// A stage's network for one number of rows, with its inputs and output arrays.
    struct Stage {
        platform::MLModel model;
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    /// The functions of all stages for one number of rows.
    struct Function {
        int q = 0, span = 0;                           ///< rows per call, and usable slots of the cache
        std::vector<LFM3AudioStageModel> pending = {}; ///< one per stage, until `build` loads them
        std::vector<Stage> stages = {};
        LFM3AudioArrays::Arrays shared = {}; ///< inputs; equal names in several stages share an array
    };

    void build(Function& function) const;
    void requireSizes(const Function& function, const LFM3AudioArrays::Arrays& shared) const;
    std::vector<platform::MLState> makeStates();
    /// Returns the functions to read `q` rows with one call per stage.
    Function& functionFor(int q);
    const platform::MLMultiArray& call(const LFM3AudioChunk& chunk,
                                       const std::function<void(platform::Float16*)>& fill);
    void writePositions(const LFM3AudioChunk& chunk, const LFM3AudioArrays::Arrays& shared) const;
    /// Returns the most likely token after this output row.
    std::int32_t greedy(const platform::Float16* row, std::span<const std::int32_t> suppress);

    const LFM3AudioPackConfig config_;
    const LFM3AudioEmbeddingTable embedding_;
    LFM3AudioRope ropeFull_, ropeSliding_; ///< for layers that see all rows, and those with a sliding window
    const platform::MLModel head_;
    LFM3AudioArrays::Arrays headInputs_;
    platform::MLPredictionOptions headOptions_;

    platform::OperationGate gate_;                   ///< guards the members below, and the head's arrays
    std::map<int, std::vector<Function>> functions_; ///< by rows per call; shortest span first
    std::vector<platform::MLState> states_;          ///< one per stage
    int slot_ = 0;                                   ///< the cache slot for the next row
    int nPad_ = 0;                                   ///< number of padding rows at the start of the cache
};

} // namespace vantor
