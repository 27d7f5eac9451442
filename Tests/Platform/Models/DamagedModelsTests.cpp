#include "Platform/Models/MLModel.h"
#include "Tests/Platform/Models/Damage.h"
#include "Tests/Platform/Models/ModelFolder.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <map>
#include <string>

using namespace platform;

// Models come from the network. However their files are damaged, loading and running them gives an error or a
// result. Each run goes on where chance and the clock take it, but the first seeds are always the same.

TEST(DamagedModels, AreRefusedOrRun) {
    const Path source = test::resources() / "voices-mini/speaker-diarization/PldaRho.mlmodelc";
    const ModelFolder folder("");
    std::filesystem::create_directory(folder.path() / "weights");
    std::map<std::string, std::string> sound;
    for (const char* file : {"model.mil", "metadata.json", "weights/weight.bin"}) {
        sound[file] = files::read(source / file);
        folder.write(file, sound[file]);
    }
    const MLMultiArray embeddings({2, 256}, MLMultiArrayDataType::float32);
    const MLDictionaryFeatureProvider input({{"embeddings", embeddings}});

    int ran = 0, refused = 0;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    for (std::uint32_t seed = 0; std::chrono::steady_clock::now() < end; ++seed)
        for (const auto& [file, content] : sound) {
            SCOPED_TRACE("seed " + std::to_string(seed) + " for " + file);
            // Damage in the weights themselves only changes numbers: it begins where they are described.
            const std::size_t part = file == "weights/weight.bin" ? 128 : content.size();
            folder.write(file, Damage(seed)(content.substr(0, part)) + content.substr(part));
            (runsOrIsRefused([&] { MLModel(folder.path()).prediction(input); }) ? ran : refused)++;
            folder.write(file, content);
        }
    EXPECT_GT(ran, 0);
    EXPECT_GT(refused, 0);
}

TEST(DamagedModels, OutliveTheirFiles) {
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
    // Cut where it lies, as an interrupted download does, and asked for another shape, which needs a new
    // plan.
    std::filesystem::resize_file(folder.path() / "weights/weight.bin", 0);
    const auto after = outputs(3);
    ASSERT_GT(after.size(), before.size());
    EXPECT_TRUE(std::equal(before.begin(), before.end(), after.begin()));
}
