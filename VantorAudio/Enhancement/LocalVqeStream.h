#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Error.h"
#include "Platform/Tasks/OperationGate.h"

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class LocalVqeError : public platform::Error {
public:
    enum class Case { modelLoadingFailed, lengthMismatch, modelProcessingFailed };
    static LocalVqeError modelLoadingFailed(const std::string& reason);
    static LocalVqeError lengthMismatch(std::size_t mic, std::size_t reference);
    static LocalVqeError modelProcessingFailed(const std::string& reason);

    Case kind;

private:
    LocalVqeError(Case kind, const std::string& text) : Error(text), kind(kind) {}
};

/// Removes the sound of the room and of the loudspeakers from live microphone sound. The output has as many
/// samples as the input, but comes later.
///
/// All sound up to `flush` or `reset` is one clip. An operation that fails or is cancelled while running also
/// ends the clip. Thread-safe: operations run one at a time, in the order in which they were requested.
/// Throws LocalVqeError and CancellationError.
class LocalVqeStream {
public:
    /// `samplesPerCall` must be the length of the model's inputs. The model remembers earlier sound in
    /// states: outputs of one call that become inputs of the next.
    LocalVqeStream(platform::MLModel model, std::int64_t samplesPerCall);

    std::int64_t samplesPerCall() const { return samplesPerCall_; }
    std::size_t stateCount() const { return stateShapes_.size(); }

    /// Adds microphone sound of any length, and returns the clean samples that are ready. `reference` is what
    /// the loudspeakers played meanwhile, and must be just as long.
    std::vector<float> enhance(std::span<const float> mic, std::span<const float> reference);
    /// Returns the rest of the clip's sound, and ends the clip. The next sample starts a new one.
    std::vector<float> flush();
    /// Discards the rest of the clip and starts a new one.
    void reset();

private:
    template<class Operation>
    std::vector<float> exclusively(const Operation& operation);
    std::vector<float> enhancePending();
    /// Runs the model on `samplesPerCall_` samples, and appends the result to `enhanced`.
    void runCall(const float* mic, const float* reference, std::vector<float>& enhanced);
    std::vector<float> withoutDelay(std::vector<float> enhanced);
    void clearClip(); ///< drops the current clip's sound and states

    const platform::MLModel model_;
    const std::int64_t samplesPerCall_;
    std::map<std::string, platform::MLMultiArray::Shape> stateShapes_; ///< shape of each state, by name
    platform::MLMultiArray micInput_, referenceInput_;

    platform::OperationGate gate_; ///< protects the members below, `micInput_` and `referenceInput_`
    std::map<std::string, platform::MLMultiArray> states_; ///< empty before a clip's first call
    std::vector<float> pendingMic_, pendingReference_;     ///< fewer than `samplesPerCall_` samples
    /// Numbers of samples in the current clip: those still to be dropped because of the model's delay,
    /// received ones, and returned ones.
    std::int64_t leadingSamplesToDrop_, samplesIn_ = 0, samplesOut_ = 0;
};

} // namespace vantor
