#include "Auralex/Models/WhisperError.h"

#include "Auralex/Models/Logging.h"

#include <string_view>

namespace auralex {

std::string WhisperError::errorDescription() const {
    Logging::error(what()); // whatever is displayed is also logged
    return what();
}

bool WhisperError::operator==(const WhisperError& other) const {
    return kind == other.kind && std::string_view(what()) == other.what();
}

} // namespace auralex
