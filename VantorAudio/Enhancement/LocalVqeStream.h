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

/// Removes the sound of the room and of the loudspeakers from live microphone sound. The output matches the
/// input sample for sample, but is delayed.
///
/// Thread-safe; operations run one at a time, in the order of their calls. One that fails or is cancelled
/// while running ends the clip; the next one starts a new clip. Throws LocalVqeError and CancellationError.
class LocalVqeStream {
public:
    /// The model's description defines the states that it keeps between calls.
    LocalVqeStream(platform::MLModel model, std::int64_t samplesPerCall);

    std::int64_t samplesPerCall() const { return samplesPerCall_; }
    std::size_t stateCount() const { return stateShapes_.size(); }

    /// Adds a piece of any length, and equally much of what the loudspeakers played, and returns the clean
    /// samples that are ready.
    std::vector<float> enhance(std::span<const float> mic, std::span<const float> reference);
    /// Returns the rest of the clip. The next sample starts a new one.
    std::vector<float> flush();
    /// Discards the rest of the clip and starts a new one.
    void reset();

private:
    template<class Operation>
    std::vector<float> exclusively(const Operation& operation);
    std::vector<float> runCalls();
    void runCall(const float* mic, const float* reference, std::vector<float>& enhanced);
    std::vector<float> aligned(std::vector<float> enhanced);
    void clearClip();

    const platform::MLModel model_;
    const std::int64_t samplesPerCall_;
    std::map<std::string, platform::MLMultiArray::Shape> stateShapes_; ///< by name
    platform::MLMultiArray micInput_, referenceInput_;

    platform::OperationGate gate_;                         ///< for the members below, and the two inputs
    std::map<std::string, platform::MLMultiArray> states_; ///< empty: all zero
    std::vector<float> pendingMic_, pendingReference_;     ///< less than one call needs
    std::int64_t leadingSamplesToDrop_, samplesIn_ = 0, samplesOut_ = 0;
};

} // namespace vantor
