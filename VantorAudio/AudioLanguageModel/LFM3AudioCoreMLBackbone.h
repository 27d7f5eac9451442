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

/// A network of the decoder, or a callback that loads it on first use.
///
/// The decoder is a chain of stages. It reads rows of numbers, each of which stands for a token of text or
/// 80 ms of audio. A network reads a fixed number of rows at once, so each stage has several networks.
using LFM3AudioStageModel = std::variant<platform::MLModel, std::function<platform::MLModel()>>;
/// All networks of all stages, by keys such as "0:decode".
using LFM3AudioStageModels = std::map<std::string, LFM3AudioStageModel>;
/// Returns the key "0:decode" for the network "decode" of the first stage.
std::string lfm3AudioStageKey(std::size_t stage, const std::string& network);

namespace lfm3AudioWant {
/// The most likely next token that isn't in `suppress`.
struct NextToken {
    std::span<const std::int32_t> suppress;
};
/// The decoder's output for the last row (its "hidden state"), instead of a token.
struct HiddenRow {};
} // namespace lfm3AudioWant
/// What the caller wants the decoder to return.
using LFM3AudioWant = std::variant<lfm3AudioWant::NextToken, lfm3AudioWant::HiddenRow>;

struct LFM3AudioFeedResult {
    std::int32_t token = -1;                       ///< -1 if HiddenRow was wanted
    std::vector<platform::Float16> hiddenRow = {}; ///< empty if NextToken was wanted
};

/// The decoder of the audio language model. It reads rows, which stand for text and audio, and predicts what
/// comes next. It remembers each row in a slot of its cache.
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
    /// Loads the networks that read this many rows at once. Without this call, they are loaded on first use.
    void prepare(int rows);
    /// Reads the rows, and returns what `want` asks for.
    LFM3AudioFeedResult feed(const LFM3AudioRows& rows, const LFM3AudioWant& want);

private:
    /// One network, with the arrays for its inputs and outputs.
    struct Stage {
        platform::MLModel model;
        LFM3AudioInputs inputs;
        platform::MLPredictionOptions options;
    };
    /// A variant of the whole decoder: a network for each stage. All of them read the same number of rows at
    /// once. A row stands for a token of text or 80 ms of audio.
    struct Variant {
        int rows = 0;                                  ///< how many rows each call reads
        int usableCacheSlots = 0;                      ///< how many slots of the cache it can use
        std::vector<LFM3AudioStageModel> pending = {}; ///< one per stage, until `load` loads them
        std::vector<Stage> stages = {};
        LFM3AudioArrays::Arrays inputs = {}; ///< of all stages; those with the same name share an array
    };

    void load(Variant& variant) const;
    void requireSizes(const Variant& variant, const LFM3AudioArrays::Arrays& inputs) const;
    std::vector<platform::MLState> makeStates();
    Variant& variantFor(int rows);
    const platform::MLMultiArray& call(const LFM3AudioChunk& chunk,
                                       const std::function<void(platform::Float16*)>& writeRows);
    void writePositions(const LFM3AudioChunk& chunk, const LFM3AudioArrays::Arrays& inputs) const;
    std::int32_t mostLikelyToken(const platform::Float16* outputRow, std::span<const std::int32_t> suppress);

    const LFM3AudioPackConfig config_;
    const LFM3AudioEmbeddingTable embedding_;
    LFM3AudioRope ropeFull_, ropeSliding_; ///< for layers that see all input, and those with a sliding window
    const platform::MLModel head_;
    LFM3AudioArrays::Arrays headInputs_;
    platform::MLPredictionOptions headOptions_;

    platform::OperationGate gate_;                 ///< guards the members below, and the head's arrays
    std::map<int, std::vector<Variant>> variants_; ///< by `rows`; each list is sorted by `usableCacheSlots`
    std::vector<platform::MLState> states_;        ///< the cache: one part per stage, shared by all variants
    int slot_ = 0;                                 ///< the cache slot for the next row of input
    int paddingSlots_ = 0;                         ///< slots at the start of the cache that contain padding
};

} // namespace vantor
