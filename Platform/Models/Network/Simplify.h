#pragma once

#include "Platform/Models/Network/Evaluation.h"

namespace platform::network {

/// Replaces every operation that depends on constants alone by its results. A weight stored in half precision
/// behind a `cast` stays as it is stored.
void foldConstants(Function& function, DerivedConstants& constants);

} // namespace platform::network
