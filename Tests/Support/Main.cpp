#include "Platform/System/Environment.h"
#include "Platform/Tasks/Task.h"

#include <gmock/gmock.h>

/// Every test program starts and ends like the real ones: no task outlives main.
int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    platform::ignoreBrokenPipes();
    const int status = RUN_ALL_TESTS();
    platform::waitForAllTasks();
    return status;
}
