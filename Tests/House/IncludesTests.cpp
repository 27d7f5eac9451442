#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <regex>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

using namespace platform;

namespace {

/// The source folders by dependency: each may include earlier ones, and its own subfolders.
const std::vector<std::string> levels = [] {
    std::istringstream names(R"(
        Platform/System Platform/Text Platform/Json Platform/Tasks Platform/Desktop Platform/Net
        Platform/Process Platform/Compute Platform/Audio
        Platform/Models Platform/Models/Program Platform/Models/Package Platform/Models/Kernels
        Platform/Models/Network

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

/// Returns the index in `levels` of the innermost folder that contains the file, or -1.
long levelOf(const std::string& file) {
    const auto level = std::find_if(levels.rbegin(), levels.rend(),
                                    [&](const std::string& each) { return file.starts_with(each + "/"); });
    return std::distance(levels.begin(), level.base()) - 1;
}

/// Calls `visit` for each #include of the project. `included` begins with its quote or angle bracket.
void visitIncludes(const std::function<void(const std::string& file, const std::string& included)>& visit) {
    const Path project = test::resources().parent_path();
    static const std::regex include("#include ([\"<][^\">]+)");
    for (const Path& library : files::list(project)) {
        if (!files::exists(library / "CMakeLists.txt")) continue;
        files::walk(library, [&](const Path& path, const files::Info& info) {
            if (!info.isFile) return files::Walk::into;
            const std::string text = files::read(path), file = path.lexically_relative(project).string();
            for (std::sregex_iterator each(text.begin(), text.end(), include), end; each != end; ++each)
                visit(file, (*each)[1]);
            return files::Walk::into;
        });
    }
}

} // namespace

TEST(Includes, PointOnlyToLowerLevels) {
    visitIncludes([](const std::string& file, const std::string& included) {
        if (included.front() != '"') return;
        const long level = levelOf(file);
        ASSERT_GE(level, 0) << file << " lies in no folder of the list above";
        const std::string header = included.substr(1);
        // A folder may use its own subfolders, even if they have a higher level.
        const bool isInSubfolder = header.starts_with(levels[std::size_t(level)] + "/");
        EXPECT_TRUE(levelOf(header) <= level || isInSubfolder) << file << " includes " << included;
    });
}

TEST(Includes, KeepThirdPartyHeadersInTheirWrappers) {
    const std::pair<std::string, std::string> callers[] = {
        {"<openssl/", "Platform/System/"},   {"<zlib", "Platform/System/"},
        {"<unicode/", "Platform/Text/"},     {"<curl/", "Platform/Net/"},
        {"<libav", "Platform/Audio/"},       {"<libsw", "Platform/Audio/"},
        {"<pulse/", "Platform/Audio/"},      {"<kiss_fft", "Platform/Compute/"},
        {"<Eigen/", "Platform/Compute/"},    {"<dnnl", "Platform/Models/"},
        {"<gio/", "Platform/Desktop/"},      {"<libsecret/", "Platform/Desktop/"},
        {"<sqlite3", "LavenaCore/Storage/"}, {"<Q", "Lavena/"}};
    visitIncludes([&](const std::string& file, const std::string& included) {
        if (file.starts_with("Benchmarks/")) return; // benchmarks may call libraries directly
        for (const auto& [library, caller] : callers)
            EXPECT_TRUE(!included.starts_with(library) || file.starts_with(caller))
                << file << " includes " << included;
    });
}
