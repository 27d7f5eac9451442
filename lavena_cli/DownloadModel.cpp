#include "Platform/System/StandardStreams.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Session.h"
#include "lavena_cli/Stopwatch.h"

#include <fmt/format.h>

void lavena::cli::downloadModel(Session& session) {
    session.arguments.rejectRemaining();
    const Stopwatch stopwatch;
    session.prepareTranscriber();
    platform::streams::writeOutput(fmt::format("OK w {:.1f} s\n", stopwatch.seconds())); // Polish: "in … s"
}
