#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Replaces groups of operations by single ones that are faster and need less memory. Such groups are
/// attentions, feed-forward layers, layer norms written out as arithmetic, sums of two products, and products
/// followed by element-wise operations. The results change only by rounding.
void fuseOperations(Function& function);

} // namespace platform::network
