#pragma once

#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <cmath>
#include <cstdint>
#include <span>
#include <string>

namespace vantor {

/// Counts where a network answered with something that is no number. What it can't tell must not pass for
/// silence, nor for speech.
class AnswerCheck {
public:
    /// Of one frame, or one token. False when there is a not-a-number in it.
    bool add(std::span<const float> answer) {
        const bool isBroken = std::isnan(platform::largestMagnitude(answer));
        ++count_;
        brokenCount_ += isBroken;
        return !isBroken;
    }
    std::int64_t count() const { return count_; }

    /// Warns when some answers were broken. When all were, throws what `makeError` makes of the message.
    /// `unit` says what was counted: "frames".
    template<class MakeError>
    void require(const std::string& network, const char* unit, const AppLogger& logger,
                 const MakeError& makeError) const {
        if (brokenCount_ == 0) return;
        const std::string message =
            fmt::format("{} returned no numbers for {} of {} {}", network, brokenCount_, count_, unit);
        if (brokenCount_ == count_) throw makeError(message);
        logger.warning(message);
    }

private:
    std::int64_t count_ = 0, brokenCount_ = 0;
};

} // namespace vantor
