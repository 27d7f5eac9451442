#include "LavenaCore/Assistant/CLIRunner.h"

#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/LineSplitter.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena::CLIRunner {

namespace {

constexpr std::size_t keptErrorBytes = 8192;
/// How long the program's output may stay open after its end.
constexpr double drainSeconds = 5;

/// Programs that look around for a project find nothing there.
struct WorkFolder {
    const platform::Path path = platform::folders::temporary() / ("lavena-chat-" + platform::uuid());

    WorkFolder() { platform::files::createFolder(path); }
    WorkFolder(const WorkFolder&) = delete;
    ~WorkFolder() {
        std::error_code ignored; // what can't be removed now, the system clears later
        std::filesystem::remove_all(path, ignored);
    }
};

} // namespace

void run(const platform::Path& executable, const std::vector<std::string>& arguments, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine) {
    auto environment = platform::environment::all();
    environment["PATH"] = path ? *path : CLILocator::shellPath();
    environment["NO_COLOR"] = "1";
    platform::checkCancellation();
    const WorkFolder folder;

    // A cancelled caller still waits for the program's end: the waits from here on follow another flag.
    const auto caller = platform::Cancellation::current();
    const platform::CancellationScope scope{platform::Cancellation()};
    platform::ChildProcess child({executable, arguments, std::move(environment), folder.path});
    const platform::CancellationHandler onCancel([&] { child.terminate(); }, caller);

    std::string errors;
    platform::TaskGroup<> helpers, errorReader;
    helpers.add([&] {
        child.write(input); // a program need not read what it is given
        child.closeInput();
    });
    helpers.add([&] {
        child.wait();
        // A program that it started may hold the pipes for ever.
        if (!caller.isCancelled()) platform::sleepSeconds(drainSeconds);
        child.stopPipes();
    });
    errorReader.add([&] {
        char buffer[keptErrorBytes];
        while (const std::size_t size = child.readErrors(buffer, sizeof buffer)) {
            errors.append(buffer, size);
            if (errors.size() > keptErrorBytes) errors.erase(0, errors.size() - keptErrorBytes);
        }
    });

    LineSplitter lines("\n", onLine);
    char buffer[16384];
    while (const std::size_t size = child.readOutput(buffer, sizeof buffer)) lines.append({buffer, size});
    const auto exit = child.wait();
    errorReader.results();
    lines.flush();

    if (caller.isCancelled()) throw platform::CancellationError();
    if (const int status = exit.signal ? exit.signal : exit.code; status != 0) {
        const std::string text = platform::utf8::repaired(errors);
        throw CLIRunError::failed(
            status, std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks)));
    }
}

} // namespace lavena::CLIRunner
