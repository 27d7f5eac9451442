#include "Tests/Support/Resources.h"

platform::Path test::resources() { return LAVENA_RESOURCES; }
