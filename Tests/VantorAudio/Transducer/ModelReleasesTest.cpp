#include "Platform/Json/Json.h"
#include "Platform/Process/ChildProcess.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/VantorAudio/ModelHub/FaultInjector.h"
#include "Tests/VantorAudio/TrainedSpeech.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Transducer/AsrManager.h"

#include <gmock/gmock.h>

#include <iostream>
#include <memory>

using namespace vantor;
using platform::Path;
using platform::text::replacing;
namespace files = platform::files;

namespace {

constexpr auto repository = "VantorInference/parakeet-tdt-0.6b-v2-coreml";
constexpr auto recording = "en-meeting.wav";
const AsrModels::Options v2{.version = AsrModelVersion::v2};
const std::string sentence = "The meeting starts at eleven."; // what is said in the recording
const std::string encoder = "Encoder.mlmodelc/model.mil", vocabulary = "parakeet_vocab.json";

using Files = std::map<std::string, std::string>;

/// Adds steps to a network's program that change a value as soon as it is calculated. In a step, "$" is the
/// value so far. The last result gets the value's name, so that the rest of the program uses it.
void changeValue(std::string& program, const std::string& value, const std::vector<std::string>& steps) {
    const std::size_t nameStart = program.find(" " + value + " = "), end = program.find('\n', nameStart);
    EXPECT_NE(nameStart, program.npos) << value;
    const std::size_t start = program.rfind("tensor<", nameStart);
    const std::string type = program.substr(start, nameStart - start),
                      line = program.substr(start, end - start);
    std::string previous = "original_" + value, lines = replacing(line, value, previous);
    for (const std::string& step : steps) {
        const std::string next = &step == &steps.back() ? value : "changed_" + value;
        lines += "\n" + type + " " + next + " = " + replacing(step, "$", previous) + ";";
        previous = next;
    }
    program.replace(start, end - start, lines);
}

/// What the files of a release agree on. Each release produces the right text, but files from releases with
/// different conventions don't work together.
struct Conventions {
    bool numbersTokensBackwards = false;
    bool negatesFrames = false; ///< those that the encoder passes to the joint network
};
constexpr Conventions allConventionsChanged{.numbersTokensBackwards = true, .negatesFrames = true};

Files release(const Conventions& conventions = {}) {
    Files published = test::contentsOf(trainedSpeech::folder() / "parakeet-tdt-0.6b-v2");
    std::string &encoderProgram = published.at(encoder),
                &decoderProgram = published.at("Decoder.mlmodelc/model.mil"),
                &jointProgram = published.at("JointDecision.mlmodelc/model.mil");
    if (conventions.numbersTokensBackwards) {
        // (2048 - id) mod 1025 turns 0 into 1023, 1 into 1022, and so on. The blank, 1024, keeps its number.
        const std::vector<std::string> backwards{"sub(x = int32(2048), y = $)",
                                                 "mod(x = $, y = int32(1025))"};
        changeValue(jointProgram, "token_id", backwards);
        changeValue(decoderProgram, "token", backwards);
        platform::Json renumbered = platform::Json::object({});
        const TokenPieces pieces = parseTokenPieces(published.at(vocabulary)).value();
        for (const auto& [id, piece] : pieces) renumbered.set(std::to_string(1023 - id), piece);
        published[vocabulary] = renumbered.write();
    }
    if (conventions.negatesFrames) {
        changeValue(encoderProgram, "vectors", {"mul(x = $, y = fp32(-1))"});
        changeValue(jointProgram, "heard_part", {"mul(x = $, y = fp32(-1))"});
    }
    return published;
}

std::string transcribeWith(const AsrModels& models) {
    const AsrManager recognizer({}, models);
    TdtDecoderState state(recognizer.decoderLayerCount());
    return recognizer.transcribe(trainedSpeech::folder() / "speech" / recording, state).text;
}

/// Downloads the newest release, even if there are complete models.
Path forceDownload(const Path& folder) { return AsrModels::download(v2, folder, /*force=*/true); }

} // namespace

class ModelReleasesTest : public HubTest {
protected:
    const Path folder = root / "parakeet-tdt-0.6b-v2";
    int releaseCount = 0;

    static std::string commitOf(int release) { return FaultInjector::commit(release); }
    void publish(const Files& files) { server.add(repository, files, commitOf(++releaseCount)); }
    /// Returns the text from the models that are present, without the hub.
    std::string transcribeOffline() const {
        ModelHub::setOfflineMode(true);
        std::string transcript;
        try {
            transcript = transcribeWith(AsrModels::load(v2, folder));
        } catch (const platform::Error& error) {
            transcript = std::string("failed: ") + error.what();
        }
        ModelHub::setOfflineMode(false);
        return transcript;
    }
};

TEST_F(ModelReleasesTest, ReleasesCannotBeMixed) {
    const auto transcriptOf = [](const Files& models) {
        const platform::TemporaryFolder installed;
        for (const auto& [file, content] : models) {
            files::createFolder((installed / file).parent_path());
            files::write(installed / file, content);
        }
        return transcribeWith(AsrModels::loadLocal(installed.path(), v2));
    };
    const Files numberedBackwards = release({.numbersTokensBackwards = true}),
                negated = release({.negatesFrames = true});
    for (const Files& models : {numberedBackwards, negated, release(allConventionsChanged)})
        EXPECT_EQ(transcriptOf(models), sentence);

    // Returns the usual release, but with one part of another one.
    const auto mixedWith = [](const Files& other, const std::string& part) {
        Files mixed = release();
        for (auto& [file, content] : mixed)
            if (file.starts_with(part)) content = other.at(file);
        return mixed;
    };
    for (const char* part : {"Decoder", "Joint", "parakeet_vocab"})
        EXPECT_NE(transcriptOf(mixedWith(numberedBackwards, part)), sentence) << part;
    EXPECT_NE(transcriptOf(mixedWith(negated, "Encoder")), sentence);
}

TEST_F(ModelReleasesTest, RepairsFromTheInstalledRelease) {
    publish(release());
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    publish(release(allConventionsChanged)); // has no files that would work with the installed ones
    for (const char* name : {"Encoder.mlmodelc/model.mil", "JointDecision.mlmodelc/weights/weight.bin",
                             "Preprocessor.mlmodelc/model.mil", "parakeet_vocab.json"}) {
        files::write(folder / name, "damaged");
        const std::size_t transfersBefore = transfers();
        EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence) << name;
        EXPECT_EQ(transfers() - transfersBefore, 1u) << name;
    }

    // The folder was copied by hand, without its hidden files and one of the models.
    files::remove(folder / ".vantoraudio-commit");
    files::remove(folder / "Decoder.mlmodelc");
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    EXPECT_EQ(transcribeOffline(), sentence);
}

TEST_F(ModelReleasesTest, KeepsDamagedModelsThatCannotBeRepaired) {
    const Files installed = release();
    publish(installed);
    AsrModels::load(v2, folder);
    files::write(folder / encoder, "damaged");
    const Files before = test::contentsOf(folder);

    // Their release is gone from the hub, and the next ones have their files elsewhere, or none at all.
    server.hub.interceptAnswers([&](const auto& request, auto& answer) {
        if (request.path.find(commitOf(1)) != request.path.npos) answer = {.status = 404, .body = "{}"};
    });
    Files elsewhere;
    for (const auto& [name, content] : installed) elsewhere["v2/" + name] = content;
    for (const Files& next : {elsewhere, Files()}) {
        publish(next);
        EXPECT_THROW(AsrModels::load(v2, folder), platform::Error);
        EXPECT_THROW(forceDownload(folder), platform::Error);
        EXPECT_EQ(test::contentsOf(folder), before);
    }
    files::write(folder / encoder, installed.at(encoder)); // repaired by hand
    EXPECT_EQ(transcribeOffline(), sentence);
}

TEST_F(ModelReleasesTest, KeepsTheOldReleaseUntilTheNewOneIsCompleteAndLoads) {
    publish(release());
    AsrModels::load(v2, folder);

    // The first attempt to update fails, because a file can't be downloaded.
    const Files update = release({.numbersTokensBackwards = true});
    publish(update);
    const std::string missing =
        "/" + std::string(repository) + "/resolve/" + commitOf(releaseCount) + "/" + encoder;
    server.hub.interceptAnswers([&](const auto& request, auto& answer) {
        if (request.path == missing) answer = {.status = 404};
    });
    EXPECT_THROW(forceDownload(folder), platform::Error);
    EXPECT_EQ(transcribeOffline(), sentence);
    server.hub.interceptAnswers({});
    const Path updated = forceDownload(folder);
    EXPECT_EQ(files::read(updated / vocabulary), update.at(vocabulary));
    EXPECT_EQ(transcribeOffline(), sentence);

    // The next releases are broken.
    for (const std::string& file : {encoder, vocabulary}) {
        Files broken = update;
        broken.at(file) = "broken";
        publish(broken);
        EXPECT_EQ(files::read(forceDownload(folder) / file), update.at(file));
        EXPECT_EQ(transcribeOffline(), sentence);
    }
    const std::size_t requestsBefore = server.hub.requests().size();
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    EXPECT_EQ(server.hub.requests().size(), requestsBefore) << "tried the broken release again";
}

/// SurvivesRandomMishaps runs this test in several programs at once, which share one folder of models.
TEST(ModelReleasesProgram, PrintsTheTranscript) {
    const auto given = platform::environment::get("MODELS");
    const Path folder = given ? Path(*given) : trainedSpeech::folder() / "parakeet-tdt-0.6b-v2";
    if (platform::environment::get("UPDATES")) forceDownload(folder);
    const std::string transcript = transcribeWith(AsrModels::load(v2, folder));
    std::cout << "said: " << transcript << std::endl;
    EXPECT_EQ(transcript, sentence);
}

/// Models that worked before still work afterwards, without the hub, and no program ever mixes two releases.
TEST_F(ModelReleasesTest, SurvivesRandomMishaps) {
    FaultInjector faults(/*rounds=*/12);
    const std::vector<Files> variants{release(), release({.numbersTokensBackwards = true}),
                                      release({.negatesFrames = true}), release(allConventionsChanged)};
    std::vector<std::string> fileNames;
    for (const auto& [name, content] : variants[0]) fileNames.push_back(name);
    publish(variants[0]);
    AsrModels::load(v2, folder);
    for (unsigned round = 1; round <= faults.rounds && !HasFailure(); ++round) {
        faults.log("round " + std::to_string(round));
        if (faults.chance(50)) {
            Files next = faults.pick(variants);
            if (faults.chance(20)) next.erase(faults.pick(fileNames));
            if (faults.chance(10)) next[faults.pick(fileNames)] = "broken";
            publish(next);
            faults.log("release " + std::to_string(releaseCount));
        }
        faults.inject(server, releaseCount, fileNames);
        faults.inject(root.path());
        const std::string before = transcribeOffline();
        faults.log("before: " + before);

        std::vector<std::unique_ptr<platform::ChildProcess>> programs;
        for (unsigned i = faults.randomBelow(2) + 1; i > 0; --i) {
            auto variables = platform::environment::all();
            variables["MODELS"] = folder;
            if (faults.chance(40)) variables["UPDATES"] = "yes";
            programs.push_back(std::make_unique<platform::ChildProcess>(
                platform::ChildOptions{.program = "/proc/self/exe",
                                       .arguments = {"--gtest_filter=ModelReleasesProgram.*"},
                                       .environment = variables,
                                       .errors = platform::ChildOptions::Pipe::none}));
        }
        for (const auto& program : programs) {
            if (faults.chance(40) && !program->waitFor(faults.randomBelow(400) / 1000.0)) program->kill();
            std::string output;
            char bytes[4096];
            while (const std::size_t size = program->readOutput(bytes, sizeof bytes))
                output.append(bytes, size);
            faults.log(output);
            const bool hasPrinted = output.find("said: ") != output.npos; // it may have been killed before
            if (hasPrinted) {
                EXPECT_THAT(output, testing::HasSubstr("said: " + sentence + "\n"));
            }
        }
        const std::string after = transcribeOffline();
        faults.log("after: " + after);
        // Only models that failed before may fail now, and none may produce another text.
        if (before == sentence || !after.starts_with("failed")) {
            EXPECT_EQ(after, sentence);
        }
    }

    // In the end, the hub is back and everything works again.
    server.hub.interceptAnswers({});
    publish(variants[3]);
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, forceDownload(folder))), sentence);
}
