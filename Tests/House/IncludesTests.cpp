#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <iterator>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

using namespace platform;

namespace {

/// From the ground up: a room includes those that stand before it, and what lies inside it.
const std::vector<std::string> rooms = [] {
    std::istringstream names(R"(
        Platform/System Platform/Text Platform/Json Platform/Tasks Platform/Net Platform/Process
        Platform/Compute Platform/Audio
        Platform/Models Platform/Models/Program Platform/Models/Package Platform/Models/Kernels
        Platform/Models/Network
        Platform/Desktop

        TensylCore Auralex
        VantorAudio VantorAudio/Foundation VantorAudio/ModelHub VantorAudio/Recognition
        VantorAudio/VoiceActivity VantorAudio/Vocabulary VantorAudio/Transducer VantorAudio/SlidingWindow
        VantorAudio/EndOfUtterance VantorAudio/NemotronStreaming VantorAudio/Multilingual
        VantorAudio/UnifiedStreaming VantorAudio/Live
        VantorAudio/Diarization VantorAudio/Speakers VantorAudio/Diarization/Timeline
        VantorAudio/Diarization/Sortformer VantorAudio/Diarization/LSEEND VantorAudio/Diarization/Nemotron
        VantorAudio/Diarization/Offline VantorAudio/Diarization/Online VantorAudio/TranscribeLite

        LavenaCore LavenaAudio LavenaTranscription LavenaSpeakers
        LavenaMCPKit lavena_cli
        Lavena Lavena/Model Lavena/Controls Lavena/Setup Lavena/Window Lavena/Shell
        Benchmarks)");
    return std::vector<std::string>(std::istream_iterator<std::string>(names), {});
}();

/// The place in the list of the innermost room that a file lies in; -1 when there is none.
long roomOf(const std::string& file) {
    const auto room = std::find_if(rooms.rbegin(), rooms.rend(),
                                   [&](const std::string& each) { return file.starts_with(each + "/"); });
    return std::distance(rooms.begin(), room.base()) - 1;
}

} // namespace

TEST(Includes, NeverRunUp) {
    const Path house = test::resources().parent_path();
    for (const Path& library : files::list(house)) {
        if (!files::exists(library / "CMakeLists.txt")) continue;
        files::walk(library, [&](const Path& path, const files::Info& info) {
            if (!info.isFile) return files::Walk::into;
            const std::string text = files::read(path), file = path.lexically_relative(house).string();
            const long room = roomOf(file);
            static const std::regex include("#include \"([^\"]+)\"");
            for (std::sregex_iterator each(text.begin(), text.end(), include), end; each != end; ++each) {
                const std::string included = (*each)[1];
                if (room < 0) {
                    ADD_FAILURE() << file << " lies in no room of the list above";
                    break;
                }
                EXPECT_TRUE(roomOf(included) <= room || included.starts_with(rooms[std::size_t(room)] + "/"))
                    << file << " includes " << included;
            }
            return files::Walk::into;
        });
    }
}
