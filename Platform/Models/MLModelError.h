#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace platform {

/// Thrown when a model can't be loaded or run. `reason` tells callers what they can do about it.
class MLModelError : public Error {
public:
    enum class Reason {
        missing,      ///< the folder, a file that it needs, or the requested function isn't there
        damaged,      ///< a file is invalid or contradicts itself; a fresh copy may help
        unsupported,  ///< the files are intact, but this runtime lacks an operation, the memory or the
                      ///< permission that they need; a fresh copy won't help
        invalidInput, ///< the caller's arrays don't fit: an input is missing, or an array for an input or
                      ///< output has a wrong shape or type
    };

    MLModelError(Reason why, const std::string& text) : Error(text), reason(why) {}

    Reason reason;
};

} // namespace platform
