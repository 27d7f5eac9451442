#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Program.h"

namespace platform::network {

Program readProgram(const std::filesystem::path&) {
    throw MLModelError(MLModelError::Reason::unsupported, "Compiled folders can't be read yet.");
}

} // namespace platform::network
