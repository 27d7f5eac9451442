#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/Damage.h"
#include "Tests/Platform/Models/ModelFolder.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <regex>
#include <set>
#include <string>
#include <vector>

using namespace platform;
using namespace std::chrono_literals;
using Inputs = MLDictionaryFeatureProvider;

// Models are downloaded, so their files may be damaged in any way. Loading and running them must still end in
// a result or an `MLModelError`.

namespace {

// Converting weights to 8 bits is another step that damaged files may break.
const MLModelConfiguration allWeightsInEightBits{.minQuantizedMatrixWidth = 1};

/// Damages one file of the model at a time and uses the model, every other time with 8-bit weights. Tries as
/// many kinds of damage as the time allows, always in the same order.
template<typename Use>
void damageAndUse(const Path& model, std::chrono::milliseconds time, const Use& use) {
    const ModelFolder folder("");
    std::filesystem::remove(folder.path() / "model.mil"); // the folder gets only the files of `model`
    std::map<std::string, std::string> intactFiles;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(model)) {
        const std::string name = entry.path().lexically_relative(model);
        if (entry.is_directory())
            std::filesystem::create_directory(folder.path() / name);
        else
            folder.write(name, intactFiles[name] = files::read(entry.path()));
    }
    std::map<Outcome, int> outcomes;
    const auto deadline = std::chrono::steady_clock::now() + time;
    for (std::uint32_t seed = 0; std::chrono::steady_clock::now() < deadline; ++seed)
        for (const auto& [file, content] : intactFiles) {
            SCOPED_TRACE("seed " + std::to_string(seed) + " for " + file);
            // The first 128 bytes of the weights describe them. The rest, mostly numbers, stays intact.
            const std::size_t end = file.ends_with("weight.bin") ? 128 : content.size();
            folder.write(file, Damage(seed)(content.substr(0, end)) + content.substr(end));
            const MLModelConfiguration configuration =
                seed % 2 == 1 ? allWeightsInEightBits : MLModelConfiguration();
            ++outcomes[runOrRefuse([&] { use(MLModel(folder.path(), configuration)); })];
            folder.write(file, content);
        }
    EXPECT_GT(outcomes[Outcome::ran], 0);
    EXPECT_GT(outcomes[Outcome::refused], 0);
}

} // namespace

TEST(DamagedModels, AreRefusedOrRun) {
    const MLMultiArray embeddings({2, 256}, MLMultiArrayDataType::float32);
    const Inputs input({{"embeddings", embeddings}});
    damageAndUse(test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc", 1s,
                 [&](const MLModel& model) { model.prediction(input); });
}

// Replaces each name and number of a short program by every name and number in it.
TEST(DamagedModels, ProgramsWithOneWrongWordAreRefusedOrRun) {
    const std::string program = R"(func main<ios17>(tensor<fp32, [2, 4]> x) {
        fp32 single = const()[val = fp32(0.5)];
        tensor<fp16, [?, ?]> stored = fill(shape = tensor<int32, [2]>([4, 4]), value = fp16(0.5));
        tensor<fp32, [4, 4]> weight = cast(dtype = string("fp32"), x = stored);
        tensor<fp32, [?, ?]> y = linear(weight = weight, x = x); } -> (y);)";
    const Inputs input({{"x", MLMultiArray({2, 4}, MLMultiArrayDataType::float32)}});
    const std::regex word("[a-z0-9]+");
    const std::vector<std::smatch> places(std::sregex_iterator(program.begin(), program.end(), word), {});
    std::set<std::string> words;
    for (const auto& place : places) words.insert(place.str());
    const ModelFolder folder("");
    std::size_t ran = 0;
    for (const auto& place : places)
        for (const std::string& other : words) {
            const std::string damaged = std::string(program).replace(place.position(), place.length(), other);
            SCOPED_TRACE(damaged);
            folder.write("model.mil", "program(1.3)\n{" + damaged + "}");
            if (runOrRefuse([&] { MLModel(folder.path(), allWeightsInEightBits).prediction(input); }) ==
                Outcome::ran)
                ++ran;
        }
    EXPECT_GE(ran, places.size()) << "replacing a word by itself damages nothing";
}

TEST(DamagedModels, PackagesAreRefusedOrRun) {
    const auto predictFromZeros = [](const MLModel& model) {
        std::map<std::string, MLFeatureValue> inputs;
        for (const auto& [name, input] : model.modelDescription().inputDescriptionsByName)
            inputs.emplace(
                name, MLMultiArray(input.multiArrayConstraint->shape, input.multiArrayConstraint->dataType));
        model.prediction(Inputs(inputs));
    };
    for (const std::string name : {"branches", "weights-sparse-joint", "two-functions"}) {
        SCOPED_TRACE(name);
        const Path folder = test::testData() / "Platform/Models/Converted" / name;
        damageAndUse(folder / (name + ".mlpackage"), 500ms, predictFromZeros);
    }
}

TEST(DamagedModels, WeightsWithoutElementsOrDimensionsAreRefusedInEightBitsToo) {
    const char* const withoutDimensions = "fp32 w = const()[val = fp32(1)];";
    const char* const withoutElements = R"(
        tensor<fp16, [256, 0]> empty = const()[val = tensor<fp16, [256, 0]>([])];
        tensor<fp32, [256, 256]> w = cast(dtype = string("fp32"), x = empty);)";
    for (const std::string weights : {withoutDimensions, withoutElements}) {
        const ModelFolder folder("func main<ios17>(tensor<fp32, [1, 256]> x) {" + weights +
                                 "tensor<fp32, [1, 256]> r = linear(weight = w, x = x); } -> (r);");
        EXPECT_EQ(runOrRefuse([&] { MLModel(folder.path(), allWeightsInEightBits); }), Outcome::refused)
            << weights;
    }
}

TEST(DamagedModels, WeightsInAnotherShapeThanDeclaredWorkWithAndWithoutEightBits) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1, 256]> x) {
        tensor<fp32, [256, 256]> w = fill(shape = tensor<int32, [3]>([1, 256, 256]), value = fp32(0.5));
        tensor<fp32, [1, 256]> r = matmul(x = x, y = w); } -> (r);)");
    const MLMultiArray x({1, 256}, MLMultiArrayDataType::float32);
    x.fill(1);
    for (const MLModelConfiguration& configuration : {MLModelConfiguration(), allWeightsInEightBits}) {
        const MLModel model(folder.path(), configuration);
        const auto output = model.prediction(Inputs({{"x", x}}))->multiArray("r");
        EXPECT_EQ(output->toFloats(), std::vector<float>(256, 256 * 0.5f));
    }
}

TEST(DamagedModels, WeightsAfterUnusualCastsWorkInEightBits) {
    const char* const toUnknownShape =
        R"(tensor<fp16, [?, ?]> w = cast(dtype = string("fp16"), x = stored);)";
    const char* const toIntegersAndBack = R"(
        tensor<int32, [2, 2]> integers = cast(dtype = string("int32"), x = stored);
        tensor<fp32, [2, 2]> w = cast(dtype = string("fp32"), x = integers);)";
    for (const std::string casts : {toUnknownShape, toIntegersAndBack}) {
        const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1, 2]> x) {
            tensor<fp32, [2, 2]> stored = mul(x = tensor<fp32, [2, 2]>([1, 2, 3, 4]), y = fp32(1));)" +
                                 casts + "tensor<fp32, [1, 2]> r = matmul(x = x, y = w); } -> (r);");
        const MLModel model(folder.path(), allWeightsInEightBits);
        const auto x = MLMultiArray::ofFloats({1, 2}, {1, 0});
        const auto firstRowOfWeights = model.prediction(Inputs({{"x", x}}))->multiArray("r");
        EXPECT_NEAR((*firstRowOfWeights)[1], 2, 0.1) << casts;
    }
}

TEST(DamagedModels, StayUsableAfterTheirFilesAreTruncated) {
    const Path source = test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc";
    const ModelFolder folder("");
    std::filesystem::copy(source, folder.path(),
                          std::filesystem::copy_options::recursive |
                              std::filesystem::copy_options::overwrite_existing);
    const MLModel model(folder.path());
    const auto outputs = [&](std::int64_t rows) {
        const MLMultiArray embeddings({rows, 256}, MLMultiArrayDataType::float32);
        embeddings.fill(0.5);
        const auto output = model.prediction(Inputs({{"embeddings", embeddings}}));
        return output->multiArray(*output->featureNames().begin())->toFloats();
    };
    const auto before = outputs(2);
    // The weights are truncated in place, as by an interrupted download.
    std::filesystem::resize_file(folder.path() / "weights/weight.bin", 0);
    const auto after = outputs(3); // the model has to prepare itself for another number of rows
    ASSERT_GT(after.size(), before.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), after.begin())) << "the first two rows";
}

TEST(DamagedModels, RunningOutOfFileHandlesIsNotReportedAsDamage) {
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    const rlimit noFiles{0, usual.rlim_max};
    const Path package = test::testData() / "Platform/Models/Converted/branches/branches.mlpackage";
    for (const Path& model : {test::resources() / "voices-mini/speaker-diarization/FBank.mlmodelc", package,
                              package / "Data/com.apple.CoreML/model.mlmodel"}) {
        ::setrlimit(RLIMIT_NOFILE, &noFiles);
        std::optional<MLModelError::Reason> reason;
        try {
            MLModel{model};
        } catch (const MLModelError& error) {
            reason = error.reason;
        }
        ::setrlimit(RLIMIT_NOFILE, &usual);
        EXPECT_EQ(reason, MLModelError::Reason::unsupported)
            << "for damaged files, callers get a fresh copy, which wouldn't help here";
    }
}
