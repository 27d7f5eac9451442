#include "TensylCore/Runtime/Concurrency.h"

#include "Platform/System/Host.h"

namespace tensyl {

int ConcurrencyUtilities::activeProcessorCount() { return platform::host::cores(); }

} // namespace tensyl
