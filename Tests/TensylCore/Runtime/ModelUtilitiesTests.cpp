#include "TensylCore/Runtime/ModelUtilities.h"

#include "Platform/System/Files.h"
#include "TensylCore/Runtime/ModelState.h"
#include "TensylCore/Runtime/MultiArrays.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace tensyl;
using platform::MLModelError;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using testing::ElementsAre;
namespace files = platform::files;

TEST(ModelUtilities, FindsModelsInFolders) {
    const platform::TemporaryFolder folder;
    const auto inPackage = [](const platform::Path& package) {
        return package / "Data/com.apple.CoreML/model.mlmodel";
    };
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path()), std::nullopt);
    EXPECT_EQ(ModelUtilities::detectModelURL(folder / "missing"), std::nullopt);
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path(), "A"), folder / "A.mlmodelc")
        << "where a compiled model would be";

    files::createFolder(inPackage(folder / "A.mlpackage"));
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path(), "A"), inPackage(folder / "A.mlpackage"));
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path()), inPackage(folder / "A.mlpackage"));
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path(), "A", /*recursive=*/true), folder / "A.mlmodelc")
        << "a recursive search ignores packages";

    files::createFolder(folder / "deep/A.mlmodelc");
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path(), "A", /*recursive=*/true),
              folder / "deep/A.mlmodelc");
    files::createFolder(folder / "A.mlmodelc");
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path(), "A"), folder / "A.mlmodelc");
    EXPECT_EQ(ModelUtilities::detectModelURL(folder.path()), folder / "A.mlmodelc");
}

TEST(ModelUtilities, ReadsSizesFromDescriptions) {
    platform::MLModelDescription description;
    description.inputDescriptionsByName["mel"].multiArrayConstraint = {.shape = {1, 80, 3000}};
    description.inputDescriptionsByName["count"] = {.type = platform::MLFeatureType::int64};
    description.outputDescriptionsByName["logits"].multiArrayConstraint = {.shape = {1, 1, 51865}};
    const std::optional<platform::MLModel> model(std::in_place, description, platform::MLModel::Function());
    EXPECT_EQ(ModelUtilities::getModelInputDimension(model, "mel", 1), 80);
    EXPECT_EQ(ModelUtilities::getModelOutputDimension(model, "logits", 2), 51865);
    for (const int position : {-1, 3})
        EXPECT_EQ(ModelUtilities::getModelInputDimension(model, "mel", position), std::nullopt);
    EXPECT_EQ(ModelUtilities::getModelInputShape(model, "count"), std::nullopt);
    EXPECT_EQ(ModelUtilities::getModelInputShape(model, "logits"), std::nullopt);
    EXPECT_EQ(ModelUtilities::getModelInputShape(std::nullopt, "mel"), std::nullopt);
}

TEST(ModelUtilities, NamesUnitsAndStates) {
    EXPECT_EQ(description(platform::MLComputeUnits::cpuAndNeuralEngine), "cpuAndNeuralEngine");
    EXPECT_EQ(displayName(platform::MLComputeUnits::cpuAndGPU), "GPU");
    EXPECT_EQ(displayName(platform::MLComputeUnits(7)), "Unknown");
    EXPECT_EQ(description(ModelState::prewarming), "Specializing"); // another word for prewarming
    EXPECT_TRUE(isBusy(ModelState::downloading));
    EXPECT_FALSE(isBusy(ModelState::downloaded));
}

TEST(MultiArrays, AreFilledOnlyWithValuesOfTheirType) {
    EXPECT_THAT(MultiArrays::filled({2, 2}, MLMultiArrayDataType::float16, platform::Float16(1.5)).toFloats(),
                ElementsAre(1.5f, 1.5f, 1.5f, 1.5f));
    EXPECT_THAT(MultiArrays::filled({2}, MLMultiArrayDataType::int32, 7).toInts(), ElementsAre(7, 7));
    EXPECT_THAT(MultiArrays::filled({2}, MLMultiArrayDataType::float32, 7).toInts(), ElementsAre(0, 0));
    EXPECT_EQ(MultiArrays::from({5, 6, 7, 8}, /*dimensionCount=*/3).shape(), (MLMultiArray::Shape{1, 1, 4}));
    const std::vector<std::int64_t> index{0, 1, 2}, strides{12, 4};
    EXPECT_EQ(MultiArrays::linearOffset(index, strides), 0 * 12 + 1 * 4) << "ignores what has no stride";
}

TEST(MultiArrays, WritesOnlyInsideTheArray) {
    // Every second number belongs to the array; the last two are past its end.
    const auto memory = std::make_shared<std::vector<float>>(10, 0.0f);
    const MLMultiArray array(std::shared_ptr<void>(memory, memory->data()), {1, 1, 4},
                             MLMultiArrayDataType::float32, {8, 8, 2});
    MultiArrays::fill(array, {{0, 0, 3}, {0, 0, 4}, {0, -1, 0}, {0, 0}}, 1); // only the first index is valid
    MultiArrays::fillLastDimension(array, /*begin=*/1, /*end=*/3, -INFINITY);
    EXPECT_THAT(*memory, ElementsAre(0, 0, -INFINITY, 0, -INFINITY, 0, 1, 0, 0, 0));
    EXPECT_THROW(MultiArrays::fillLastDimension(array, 1, 5, 1), MLModelError);
    EXPECT_THROW(MultiArrays::fillLastDimension(array, -1, 2, 1), MLModelError);
    const MLMultiArray withOneDimension({4}, MLMultiArrayDataType::float32); // but three are needed
    EXPECT_THROW(MultiArrays::fillLastDimension(withOneDimension, 0, 1, 1), MLModelError);
}
