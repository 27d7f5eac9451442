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

// Models are downloaded. However their files are damaged, loading and running them must end in an error or a
// result. Each run tries as many seeds as its time allows, always beginning with the same ones.

namespace {

/// Damages one file of the model at a time and uses the model, every other time with 8-bit weights.
template<typename Use>
void damageAndUse(const Path& model, double seconds, const Use& use) {
    const ModelFolder folder("");
    std::filesystem::remove(folder.path() / "model.mil");
    std::map<std::string, std::string> sound;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(model)) {
        const std::string name = entry.path().lexically_relative(model);
        if (entry.is_directory())
            std::filesystem::create_directory(folder.path() / name);
        else
            folder.write(name, sound[name] = files::read(entry.path()));
    }
    int ran = 0, refused = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::duration<double>(seconds);
    for (std::uint32_t seed = 0; std::chrono::steady_clock::now() < end; ++seed)
        for (const auto& [file, content] : sound) {
            SCOPED_TRACE("seed " + std::to_string(seed) + " for " + file);
            // Only the start of the weights is damaged, which describes them: the rest is just numbers.
            const std::size_t part = file.ends_with("weight.bin") ? 128 : content.size();
            folder.write(file, Damage(seed)(content.substr(0, part)) + content.substr(part));
            const MLModelConfiguration configuration{.minQuantizedMatrixWidth = seed % 2};
            (runsOrIsRefused([&] { use(MLModel(folder.path(), configuration)); }) ? ran : refused)++;
            folder.write(file, content);
        }
    EXPECT_GT(ran, 0);
    EXPECT_GT(refused, 0);
}

} // namespace

TEST(DamagedModels, AreRefusedOrRun) {
    const MLMultiArray embeddings({2, 256}, MLMultiArrayDataType::float32);
    const MLDictionaryFeatureProvider input({{"embeddings", embeddings}});
    damageAndUse(test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc", 1,
                 [&](const MLModel& model) { model.prediction(input); });
}

// Replaces each name and number of a short program by each of the others.
TEST(DamagedModels, ProgramsWithOneWrongWordAreRefusedOrRun) {
    const std::string program = R"(func main<ios17>(tensor<fp32, [2, 4]> x) {
        fp32 single = const()[val = fp32(0.5)];
        tensor<fp16, [?, ?]> stored = fill(shape = tensor<int32, [2]>([4, 4]), value = fp16(0.5));
        tensor<fp32, [4, 4]> weight = cast(dtype = string("fp32"), x = stored);
        tensor<fp32, [?, ?]> y = linear(weight = weight, x = x); } -> (y);)";
    const MLDictionaryFeatureProvider input({{"x", MLMultiArray({2, 4}, MLMultiArrayDataType::float32)}});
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
            ran += runsOrIsRefused(
                [&] { MLModel(folder.path(), {.minQuantizedMatrixWidth = 1}).prediction(input); });
        }
    EXPECT_GE(ran, places.size()) << "replacing a word with itself damages nothing";
}

TEST(DamagedModels, PackagesAreRefusedOrRun) {
    for (const char* name : {"branches", "weights-sparse-joint", "two-functions"}) {
        SCOPED_TRACE(name);
        damageAndUse(test::testData() / "Platform/Models/Converted" / name /
                         (std::string(name) + ".mlpackage"),
                     0.5, [&](const MLModel& model) {
                         std::map<std::string, MLFeatureValue> inputs;
                         for (const auto& [input, feature] : model.modelDescription().inputDescriptionsByName)
                             inputs.emplace(input, MLMultiArray(feature.multiArrayConstraint->shape,
                                                                feature.multiArrayConstraint->dataType));
                         model.prediction(MLDictionaryFeatureProvider(inputs));
                     });
    }
}

TEST(DamagedModels, WeightsWithoutElementsOrDimensionsAreRefusedInEightBitsToo) {
    for (const char* const weight : {"fp32 w = const()[val = fp32(1)];", R"(
             tensor<fp16, [256, 0]> h = const()[val = tensor<fp16, [256, 0]>([])];
             tensor<fp32, [256, 256]> w = cast(dtype = string("fp32"), x = h);)"}) {
        const ModelFolder folder("func main<ios17>(tensor<fp32, [1, 256]> x) {" + std::string(weight) +
                                 "tensor<fp32, [1, 256]> r = linear(weight = w, x = x); } -> (r);");
        EXPECT_FALSE(runsOrIsRefused([&] {
            MLModel(folder.path(),
                    {.minQuantizedMatrixWidth = MLModelConfiguration::recommendedQuantizedMatrixWidth});
        })) << weight;
    }
}

TEST(DamagedModels, WeightsInAnotherShapeThanDeclaredGiveTheSameInEightBits) {
    const ModelFolder folder(R"(func main<ios17>(tensor<fp32, [1, 256]> x) {
        tensor<fp32, [256, 256]> w = fill(shape = tensor<int32, [3]>([1, 256, 256]), value = fp32(0.5));
        tensor<fp32, [1, 256]> r = matmul(x = x, y = w); } -> (r);)");
    const MLMultiArray x({1, 256}, MLMultiArrayDataType::float32);
    x.fill(1);
    for (const std::int64_t width :
         {std::int64_t{0}, MLModelConfiguration::recommendedQuantizedMatrixWidth}) {
        const MLModel model(folder.path(), {.minQuantizedMatrixWidth = width});
        const auto output = model.prediction(MLDictionaryFeatureProvider({{"x", x}}))->multiArray("r");
        EXPECT_EQ(output->toFloats(), std::vector<float>(256, 128)) << width;
    }
}

TEST(DamagedModels, WeightsAfterUnusualCastsGiveTheSameInEightBits) {
    for (const char* casts : {"tensor<fp16, [?, ?]> w = cast(dtype = string(\"fp16\"), x = a);",
                              "tensor<int32, [2, 2]> i = cast(dtype = string(\"int32\"), x = a);"
                              "tensor<fp32, [2, 2]> w = cast(dtype = string(\"fp32\"), x = i);"}) {
        const ModelFolder folder(std::string(R"(func main<ios17>(tensor<fp32, [1, 2]> x) {
            tensor<fp32, [2, 2]> a = mul(x = tensor<fp32, [2, 2]>([1, 2, 3, 4]), y = fp32(1));)") +
                                 casts + "tensor<fp32, [1, 2]> r = matmul(x = x, y = w); } -> (r);");
        const MLMultiArray x = MLMultiArray::ofFloats({1, 2}, {1, 0});
        const auto output = MLModel(folder.path(), {.minQuantizedMatrixWidth = 1})
                                .prediction(MLDictionaryFeatureProvider({{"x", x}}))
                                ->multiArray("r");
        EXPECT_NEAR((*output)[1], 2, 0.1) << casts;
    }
}

TEST(DamagedModels, StayUsableAfterTheirFilesAreTruncated) {
    const Path source = test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc";
    const ModelFolder folder("");
    std::filesystem::copy(source, folder.path(),
                          std::filesystem::copy_options::recursive |
                              std::filesystem::copy_options::overwrite_existing);
    const MLModel model(folder.path());
    const auto outputs = [&](std::int64_t count) {
        const MLMultiArray embeddings({count, 256}, MLMultiArrayDataType::float32);
        embeddings.fill(0.5);
        const auto output = model.prediction(MLDictionaryFeatureProvider({{"embeddings", embeddings}}));
        return output->multiArray(*output->featureNames().begin())->toFloats();
    };
    const auto before = outputs(2);
    // The weights are truncated in place, as by an interrupted download, and the new shape needs a new plan.
    std::filesystem::resize_file(folder.path() / "weights/weight.bin", 0);
    const auto after = outputs(3);
    ASSERT_GT(after.size(), before.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), after.begin()));
}

TEST(DamagedModels, RunningOutOfFileHandlesIsNotReportedAsDamage) {
    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    const rlimit none{0, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    std::optional<MLModelError::Reason> reason;
    try {
        MLModel(test::resources() / "voices-mini/speaker-diarization/FBank.mlmodelc");
    } catch (const MLModelError& error) {
        reason = error.reason;
    }
    ::setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(reason, MLModelError::Reason::unsupported);
}
