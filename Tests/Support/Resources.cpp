#include "Tests/Support/Resources.h"

platform::Path test::resources() { return LAVENA_RESOURCES; }
platform::Path test::testData() { return resources().parent_path() / "Tests"; }
