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

/// Cleans a microphone's sound of the room and of what the loudspeakers play, while it comes. What it returns
/// lines up with what it was given: sample for sample, only later.
///
/// Any thread; operations wait for each other in the order of their coming. One that fails, or is cancelled
/// while it works, ends the clip: the next one begins anew. Throws LocalVqeError and CancellationError.
class LocalVqeStream {
public:
    /// The model says itself what it remembers from call to call.
    LocalVqeStream(platform::MLModel model, std::int64_t samplesPerCall);

    std::int64_t samplesPerCall() const { return samplesPerCall_; }
    std::size_t stateCount() const { return stateShapes_.size(); }

    /// Takes a piece of any length, and as much of what the loudspeakers played, and returns the clean
    /// samples that are ready.
    std::vector<float> enhance(std::span<const float> mic, std::span<const float> reference);
    /// The rest of the clip; the next sample begins another.
    std::vector<float> flush();
    /// Begins another clip without the rest of this one.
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

    platform::OperationGate gate_;                         ///< for what follows, and the two inputs
    std::map<std::string, platform::MLMultiArray> states_; ///< empty: all zero
    std::vector<float> pendingMic_, pendingReference_;     ///< less than a call takes
    std::int64_t leadingSamplesToDrop_, samplesIn_ = 0, samplesOut_ = 0;
};

} // namespace vantor
