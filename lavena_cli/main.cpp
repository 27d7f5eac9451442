#include "Platform/System/Environment.h"
#include "Platform/Tasks/Interruption.h"
#include "Platform/Tasks/Task.h"
#include "lavena_cli/CommandLine.h"

int main(int argc, char** argv) {
    platform::ignoreBrokenPipes();
    const platform::CancellationScope scope(platform::interruption::startHandling());
    const int status = lavena::cli::run({argv + 1, argv + argc});
    // Ends the program here if it was interrupted, without waiting for its tasks. Otherwise does nothing.
    if (status != 0) platform::interruption::finish();
    platform::waitForAllTasks();
    return status;
}
