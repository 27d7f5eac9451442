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
namespace files = platform::files;

namespace {

constexpr auto repository = "VantorInference/parakeet-tdt-0.6b-v2-coreml";
constexpr auto recording = "en-meeting.wav";
const AsrModels::Options v2{.version = AsrModelVersion::v2};
const std::string sentence = "The meeting starts at eleven.";

using Files = std::map<std::string, std::string>;

/// Returns one of four releases of the trained recogniser. All of them produce the same text, but their files
/// can't be mixed: `mirrored` ones number the tokens in reverse, `negated` ones negate the encoder's output.
Files release(bool mirrored, bool negated) {
    Files published = test::contentsOf(trainedSpeech::folder() / "parakeet-tdt-0.6b-v2");
    const auto edit = [&](const char* network, const std::string& from, const std::string& to) {
        std::string& program = published.at(std::string(network) + ".mlmodelc/model.mil");
        EXPECT_NE(program.find(from), program.npos) << from;
        program = platform::text::replacing(program, from, to);
    };
    if (mirrored) {
        const std::string last = R"(int32 last = const()[name = string("last"), val = int32(1023)];)";
        edit("JointDecision", "token_id = reduce_argmax", "heard_id = reduce_argmax");
        edit("JointDecision", "string(\"token_id\")", "string(\"heard_id\")");
        edit("JointDecision", "equal(x = token_id", "equal(x = heard_id");
        edit("JointDecision", "} -> (token_id", last + R"(
            tensor<int32, [1, 1, 1]> other_id = sub(x = last, y = heard_id)[name = string("other_id")];
            tensor<int32, [1, 1, 1]> token_id = select(a = heard_id, b = other_id, cond = is_blank)[name = string("token_id")];
        } -> (token_id)");
        edit("Decoder", "indices = token", "indices = own");
        edit("Decoder", "tensor<fp16, [1025, 96]> table_half", last + R"(
            int32 blank = const()[name = string("blank"), val = int32(1024)];
            tensor<bool, [1]> is_blank = equal(x = token, y = blank)[name = string("is_blank")];
            tensor<int32, [1]> other = sub(x = last, y = token)[name = string("other")];
            tensor<int32, [1]> own = select(a = token, b = other, cond = is_blank)[name = string("own")];
            tensor<fp16, [1025, 96]> table_half)");
        platform::Json vocabulary = platform::Json::object({});
        const TokenPieces pieces = parseTokenPieces(published.at("parakeet_vocab.json")).value();
        for (const auto& [id, piece] : pieces) vocabulary.set(std::to_string(1023 - id), piece);
        published["parakeet_vocab.json"] = vocabulary.write();
    }
    if (negated) {
        const auto negate = [](const std::string& shape, const std::string& from, const std::string& to) {
            return R"(fp32 minus = const()[name = string("minus"), val = fp32(-1)];
            tensor<fp32, [)" +
                   shape + "]> " + to + " = mul(x = " + from + ", y = minus)[name = string(\"" + to +
                   "\")];\n";
        };
        edit("Encoder", "encoder = pad(", "straight = pad(");
        edit("Encoder", "string(\"encoder\")", "string(\"straight\")");
        edit("Encoder", "} -> (encoder,", negate("1, 1024, 188", "straight", "encoder") + "} -> (encoder,");
        edit("JointDecision", "x = encoder_step", "x = heard_step");
        edit("JointDecision", "tensor<int32, [3]> begin_0",
             negate("1, 1024, 1", "encoder_step", "heard_step") + "tensor<int32, [3]> begin_0");
    }
    return published;
}

std::string transcribeWith(const AsrModels& models) {
    const AsrManager recognizer({}, models);
    TdtDecoderState state(recognizer.decoderLayerCount());
    return recognizer.transcribe(trainedSpeech::folder() / "speech" / recording, state).text;
}

} // namespace

class ModelReleasesTest : public HubTest {
protected:
    const Path folder = root / "parakeet-tdt-0.6b-v2";
    int releases = 0;

    void publish(const Files& files) { server.add(repository, files, FaultInjector::commit(++releases)); }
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
    const auto transcript = [&](const Files& models, const Files& others, const std::string& name) {
        const platform::TemporaryFolder mixed;
        for (const auto& [file, content] : models) {
            files::createFolder((mixed / file).parent_path());
            files::write(mixed / file, file.starts_with(name) ? others.at(file) : content);
        }
        return transcribeWith(AsrModels::loadLocal(mixed.path(), v2));
    };
    for (const auto& [mirrored, negated] : {std::pair(false, true), {true, false}, {true, true}})
        EXPECT_EQ(transcript(release(mirrored, negated), {}, "none"), sentence);
    for (const char* part : {"Decoder", "Joint", "parakeet_vocab"})
        EXPECT_NE(transcript(release(false, false), release(true, false), part), sentence) << part;
    EXPECT_NE(transcript(release(false, false), release(false, true), "Encoder"), sentence);
}

TEST_F(ModelReleasesTest, RepairsFromTheInstalledRelease) {
    publish(release(false, false));
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    publish(release(true, true));
    for (const char* name : {"Encoder.mlmodelc/model.mil", "JointDecision.mlmodelc/weights/weight.bin",
                             "Preprocessor.mlmodelc/model.mil", "parakeet_vocab.json"}) {
        files::write(folder / name, "damaged");
        const std::size_t before = transfers();
        EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence) << name;
        EXPECT_EQ(transfers() - before, 1u) << name;
    }

    // The folder was copied by hand, without its hidden files and one of the models.
    files::remove(folder / ".vantoraudio-commit");
    files::remove(folder / "Decoder.mlmodelc");
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    EXPECT_EQ(transcribeOffline(), sentence);
}

TEST_F(ModelReleasesTest, KeepsWorkingModelsWhateverTheHubDoes) {
    const Files first = release(false, false);
    publish(first);
    AsrModels::load(v2, folder);
    const auto lostCommit = [&](const auto& asked, auto& answer) {
        if (asked.path.find(FaultInjector::commit(1)) != asked.path.npos)
            answer = {.status = 404, .body = "{}"};
    };
    const std::string damaged = "Encoder.mlmodelc/model.mil";

    // The new release has its files elsewhere, or none at all, and the old one is gone.
    Files elsewhere;
    for (const auto& [name, content] : first) elsewhere["v2/" + name] = content;
    files::write(folder / damaged, "damaged");
    const Files before = test::contentsOf(folder);
    server.hub.interceptAnswers(lostCommit);
    for (const Files& next : {elsewhere, Files()}) {
        publish(next);
        EXPECT_THROW(AsrModels::load(v2, folder), platform::Error);
        EXPECT_THROW(AsrModels::download(v2, folder, true), platform::Error);
        EXPECT_EQ(test::contentsOf(folder), before);
    }
    files::write(folder / damaged, first.at(damaged));
    EXPECT_EQ(transcribeOffline(), sentence);

    // An update is interrupted, and completed later.
    const Files last = release(true, false);
    publish(last);
    const std::string lost =
        "/" + std::string(repository) + "/resolve/" + FaultInjector::commit(4) + "/" + damaged;
    server.hub.interceptAnswers([&](const auto& asked, auto& answer) {
        if (asked.path == lost) answer = {.status = 404};
    });
    EXPECT_THROW(AsrModels::download(v2, folder, true), platform::Error);
    EXPECT_EQ(transcribeOffline(), sentence);
    server.hub.interceptAnswers({});
    const Path updated = AsrModels::download(v2, folder, true);
    EXPECT_EQ(files::read(updated / "parakeet_vocab.json"), last.at("parakeet_vocab.json"));
    EXPECT_EQ(transcribeOffline(), sentence);

    // If a release can't be loaded, the previous one remains in use.
    for (const std::string& file : {damaged, std::string("parakeet_vocab.json")}) {
        Files broken = last;
        broken.at(file) = "broken";
        publish(broken);
        EXPECT_EQ(files::read(AsrModels::download(v2, folder, true) / file), last.at(file));
        EXPECT_EQ(transcribeOffline(), sentence);
    }
    const std::size_t asked = server.hub.requests().size();
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, folder)), sentence);
    EXPECT_EQ(server.hub.requests().size(), asked) << "that is known by now";
}

/// The test below runs this one in separate programs that share its models.
TEST(ModelReleasesProgram, PrintsTheTranscript) {
    const auto given = platform::environment::get("MODELS");
    const Path folder = given ? Path(*given) : trainedSpeech::folder() / "parakeet-tdt-0.6b-v2";
    if (platform::environment::get("UPDATES")) AsrModels::download(v2, folder, true);
    const std::string transcript = transcribeWith(AsrModels::load(v2, folder));
    std::cout << "said: " << transcript << std::endl;
    EXPECT_EQ(transcript, sentence);
}

/// Models that worked before still work afterwards, without the hub, and no program ever mixes two releases.
TEST_F(ModelReleasesTest, SurvivesRandomMishaps) {
    FaultInjector faults(12);
    const std::vector<Files> contents{release(false, false), release(true, false), release(false, true),
                                      release(true, true)};
    std::vector<std::string> names;
    for (const auto& [name, content] : contents[0]) names.push_back(name);
    publish(contents[0]);
    AsrModels::load(v2, folder);
    for (unsigned round = 1; round <= faults.rounds && !HasFailure(); ++round) {
        faults.log("round " + std::to_string(round));
        if (faults.chance(50)) {
            Files next = faults.pick(contents);
            if (faults.chance(20)) next.erase(faults.pick(names));
            if (faults.chance(10)) next[faults.pick(names)] = "broken";
            publish(next);
            faults.log("release " + std::to_string(releases));
        }
        faults.inject(server, releases, names);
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
            EXPECT_EQ(output.find("said: ") == output.npos,
                      output.find("said: " + sentence + "\n") == output.npos);
        }
        const std::string after = transcribeOffline();
        faults.log("after: " + after);
        if (before == sentence || !after.starts_with("failed")) {
            EXPECT_EQ(after, sentence);
        }
    }

    // In the end, the hub is back and everything works again.
    server.hub.interceptAnswers({});
    publish(contents[3]);
    EXPECT_EQ(transcribeWith(AsrModels::load(v2, AsrModels::download(v2, folder, true))), sentence);
}
