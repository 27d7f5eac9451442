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

/// A function of a stage: the loaded model, or a callback that loads it on first use.
using LFM3AudioStageModel = std::variant<platform::MLModel, std::function<platform::MLModel()>>;
/// By stage and function, such as "0:decode".
using LFM3AudioStageModels = std::map<std::string, LFM3AudioStageModel>;
std::string lfm3AudioStageKey(std::size_t stage, const std::string& function);

namespace lfm3AudioWant {
/// The most likely next token, except these.
struct Token {
    std::span<const std::int32_t> suppress;
};
struct HiddenRow {};
} // namespace lfm3AudioWant
using LFM3AudioWant = std::variant<lfm3AudioWant::Token, lfm3AudioWant::HiddenRow>;

struct LFM3AudioFeedResult {
    std::int32_t token = -1;
    std::vector<platform::Float16> hiddenRow; ///< only if requested
};

/// The decoder of the audio language model: reads rows, remembers them, and predicts what comes next. It is a
/// chain of stages with a state each, shared by functions for different numbers of rows.
///
/// Thread-safe; operations run one at a time, in order of arrival. After a failed one, call `reset`. Throws
/// LFM3AudioError, MLModelError and CancellationError.
class LFM3AudioCoreMLBackbone {
public:
    LFM3AudioCoreMLBackbone(LFM3AudioPackConfig config, LFM3AudioEmbeddingTable embedding,
                            const LFM3AudioStageModels& stageModels, platform::MLModel head);

    /// Forgets everything read so far.
    void reset();
    /// Loads the functions for this number of rows now instead of on first use.
    void prepare(int rows);
    LFM3AudioFeedResult feed(const LFM3AudioRows& rows, const LFM3AudioWant& want);

private:
    struct Stage {
        platform::MLModel model;
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    struct Function {
        int q = 0, span = 0;
        std::vector<LFM3AudioStageModel> pending = {}; ///< still to be built; empty afterwards
        std::vector<Stage> stages = {};
        LFM3AudioArrays::Arrays shared = {}; ///< inputs, one array for all stages that have it
    };

    void build(Function& function) const;
    void requireSizes(const Function& function, const LFM3AudioArrays::Arrays& shared) const;
    std::vector<platform::MLState> makeStates();
    Function& functionFor(int q);
    const platform::MLMultiArray& call(const LFM3AudioChunk& chunk,
                                       const std::function<void(platform::Float16*)>& fill);
    void writePositions(const LFM3AudioChunk& chunk, const LFM3AudioArrays::Arrays& shared) const;
    std::int32_t greedy(const platform::Float16* row, std::span<const std::int32_t> suppress);

    const LFM3AudioPackConfig config_;
    const LFM3AudioEmbeddingTable embedding_;
    LFM3AudioRope ropeFull_, ropeSliding_;
    const platform::MLModel head_;
    LFM3AudioArrays::Arrays headInputs_;
    platform::MLPredictionOptions headOptions_;

    platform::OperationGate gate_;                   ///< guards the members below, and the head's arrays
    std::map<int, std::vector<Function>> functions_; ///< by rows per call; shortest span first
    std::vector<platform::MLState> states_;          ///< one per stage
    int slot_ = 0;                                   ///< the next slot to write
    int nPad_ = 0;                                   ///< padding slots at the front
};

} // namespace vantor
