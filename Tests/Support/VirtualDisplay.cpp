#include "Tests/Support/VirtualDisplay.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Server.h"

#include <stdexcept>

namespace test {

struct VirtualDisplay::State {
    platform::TemporaryFolder folder{"display"};
    std::unique_ptr<platform::ChildProcess> server =
        startHelper({"Xvfb", "-displayfd", "1", "-screen", "0", "1600x1000x24"}, folder.path(), "",
                    platform::ChildOptions::Pipe::pipe);
    ScopedEnvironment number{"DISPLAY", ":" + firstLine()};

    /// The server picks a free display number and prints it when it is ready.
    std::string firstLine() const {
        std::string line;
        char letter;
        while (server->readOutput(&letter, 1) == 1)
            if (letter != '\n')
                line += letter;
            else if (!line.empty())
                return line;
        throw std::runtime_error("No virtual display");
    }
};

VirtualDisplay::VirtualDisplay() : state_(std::make_unique<State>()) {}
VirtualDisplay::~VirtualDisplay() = default;

} // namespace test
