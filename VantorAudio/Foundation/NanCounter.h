#pragma once

#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <cmath>
#include <cstdint>
#include <span>
#include <string>

namespace vantor {

/// Counts the results of a neural network that contain NaN ("not a number"). Such a result says nothing about
/// the sound, not even that it is silent.
class NanCounter {
public:
    /// Counts the result for one frame or token. Returns whether it is valid, which means without NaN.
    bool check(std::span<const float> answer) {
        const float largest = platform::largestMagnitude(answer); // NaN if any value is NaN
        const bool hasNan = std::isnan(largest);
        ++count_;
        nanCount_ += hasNan;
        return !hasNan;
    }
    std::int64_t count() const { return count_; }

    /// Logs a warning if some results contained NaN. If all did, throws what `makeError` returns for the
    /// message. `unit` names what was counted, such as "frames".
    template<class MakeError>
    void throwIfAllNaN(const std::string& network, const char* unit, const AppLogger& logger,
                       const MakeError& makeError) const {
        if (nanCount_ == 0) return;
        const std::string message =
            fmt::format("{} returned NaN for {} of {} {}", network, nanCount_, count_, unit);
        if (nanCount_ == count_) throw makeError(message);
        logger.warning(message);
    }

private:
    std::int64_t count_ = 0, nanCount_ = 0;
};

} // namespace vantor
