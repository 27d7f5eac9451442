#pragma once

#include "LavenaCore/Settings/ModelLocator.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/Support/Script.h"

#include <map>
#include <string>
#include <vector>

namespace test {

/// One of the real programs, run for a fake user who has the small models, and "mini" in the settings.
class InstalledProgram {
public:
    explicit InstalledProgram(platform::Path program) : program_(std::move(program)) {
        namespace files = platform::files;
        files::createFolder(home / "tmp");
        install("speech-mini",
                data / "models" / "models" / lavena::ModelLocator::repo / "openai_whisper-mini");
        install("voices-mini/speaker-diarization", data / "models" / "diarization" / "speaker-diarization");
        files::write(data / "settings.json", R"({"speechModel": "mini"})");
        // Lavena asks the user's shell where to search for programs.
        test::program(home / "shell", "printf '%s' \"$HOME/.local/bin\"");
    }

    platform::ChildResult run(const std::vector<std::string>& arguments) const {
        return platform::run(options(arguments), "");
    }
    platform::ChildOptions options(const std::vector<std::string>& arguments) const {
        auto variables = platform::environment::all();
        variables["HOME"] = home.path();
        variables["XDG_DATA_HOME"] = home / "data";
        variables["TMPDIR"] = home / "tmp";
        variables["SHELL"] = home / "shell"; // names the folder with the fake user's programs
        for (const auto& [name, value] : environment) variables[name] = value;
        return {.program = program_, .arguments = arguments, .environment = variables};
    }
    /// Returns the temporary files that the program has left behind.
    std::vector<platform::Path> leftovers() const { return platform::files::list(home / "tmp"); }

    const platform::TemporaryFolder home;
    const platform::Path data = home / "data" / "Lavena"; ///< database, settings, models
    std::map<std::string, std::string> environment;

private:
    static void install(const std::string& models, const platform::Path& place) {
        platform::files::createFolder(place.parent_path());
        std::filesystem::create_directory_symlink(resources() / models, place);
    }

    const platform::Path program_;
};

} // namespace test
