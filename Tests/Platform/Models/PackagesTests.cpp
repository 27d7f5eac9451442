#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <functional>
#include <string>

using namespace platform;
using Inputs = MLDictionaryFeatureProvider;
using testing::ElementsAre;
using testing::HasSubstr;
using Reason = MLModelError::Reason;

namespace {

// A package describes its model in nested binary messages, whose fields have numbers instead of names.
constexpr int modelVersion = 1, modelDescription = 2, modelPipeline = 202, modelNeuralNetwork = 500,
              modelProgram = 502, descriptionInputs = 1, descriptionFunctions = 20,
              descriptionDefaultFunction = 21, schemaName = 1, schemaInputs = 2, schemaOutputs = 3;
constexpr int featureName = 1, featureType = 3, typeImage = 4, typeArray = 5, typeIsOptional = 1000,
              arrayShape = 1, arrayElementType = 2, arrayFloatDefault = 51;
constexpr int programVersion = 1, programFunctions = 2, functionParameters = 1, functionOperationSet = 2,
              functionBodies = 3, bodyResults = 2, bodyOperations = 3, operationType = 1,
              operationArguments = 2, operationResults = 3, valueTensor = 1, valueDictionary = 4,
              tensorElement = 1, tensorDimensions = 3, dimensionSize = 1, argumentBindings = 1,
              bindingName = 1;
constexpr int wrappedValue = 1; // of a message that only wraps a value

/// Writes a number in bytes of 7 bits. The highest bit says whether another byte follows.
std::string number(std::uint64_t value) {
    std::string bytes;
    for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
    return bytes + static_cast<char>(value);
}
// A field begins with its number, followed by three bits that say how its value is stored.
std::string field(int fieldNumber, std::uint64_t value) { return number(fieldNumber << 3) + number(value); }
std::string field(int fieldNumber, const std::string& bytes) {
    return number(fieldNumber << 3 | 2) + number(bytes.size()) + bytes;
}
std::string floatField(int fieldNumber, float value) {
    return number(fieldNumber << 3 | 5) + std::string(reinterpret_cast<const char*>(&value), sizeof value);
}
/// In many messages, field 1 is a name and field 2 is what it stands for.
std::string named(const std::string& name, const std::string& content) {
    return field(1, name) + field(2, content);
}

const std::string anyVersion = field(modelVersion, 8); // of the format; has no effect

/// A package that lives as long as the object.
class Package {
public:
    explicit Package(const std::string& model, const std::string& pathInManifest = "com.example/a.mlmodel") {
        files::createFolder(path() / "Data/com.example");
        files::write(path() / "Data/com.example/a.mlmodel", model);
        files::write(path() / "Manifest.json",
                     R"({"rootModelIdentifier": "1", "itemInfoEntries": {"1": {"path": ")" + pathInManifest +
                         "\"}}}");
    }
    Path path() const { return folder_ / "Small.mlpackage"; }

private:
    TemporaryFolder folder_;
};

MLModelError failure(const std::function<void()>& action) {
    try {
        action();
    } catch (const MLModelError& error) {
        return error;
    }
    throw std::runtime_error("nothing failed");
}

std::string programWithOneOperation(const std::string& operation) {
    const std::string body = named("CoreML7", field(bodyOperations, operation));
    const std::string function = field(functionOperationSet, "CoreML7") + field(functionBodies, body);
    return field(modelProgram, field(programVersion, 1) + field(programFunctions, named("main", function)));
}

/// A model that returns y = x + bias. The bias is optional and defaults to 2.5. The function is called "sum".
std::string sumWithDefaultBias() {
    const auto array = [](const std::string& defaultValue = "") {
        constexpr auto float32 = static_cast<std::uint64_t>(MLMultiArrayDataType::float32);
        return field(typeArray, field(arrayShape, 2) + field(arrayElementType, float32) + defaultValue);
    };
    const std::string optionalArray = array(floatField(arrayFloatDefault, 2.5f)) + field(typeIsOptional, 1);
    const std::string schema =
        field(schemaName, "sum") +
        field(schemaInputs, field(featureName, "x") + field(featureType, array())) +
        field(schemaInputs, field(featureName, "bias") + field(featureType, optionalArray)) +
        field(schemaOutputs, field(featureName, "y") + field(featureType, array()));

    constexpr int fp32 = 11;
    const std::string two = field(dimensionSize, field(wrappedValue, 2));
    const std::string type = field(valueTensor, field(tensorElement, fp32) + field(tensorDimensions, two));
    const auto argument = [](const std::string& name, const std::string& value) {
        return field(operationArguments, named(name, field(argumentBindings, field(bindingName, value))));
    };
    const std::string sum = field(operationType, "add") + argument("x", "x") + argument("y", "bias") +
                            field(operationResults, named("y", type));
    const std::string function =
        field(functionParameters, named("x", type)) + field(functionParameters, named("bias", type)) +
        field(functionOperationSet, "CoreML7") +
        field(functionBodies, named("CoreML7", field(bodyResults, "y") + field(bodyOperations, sum)));
    return anyVersion +
           field(modelDescription,
                 field(descriptionFunctions, schema) + field(descriptionDefaultFunction, "sum")) +
           field(modelProgram, field(programVersion, 1) + field(programFunctions, named("sum", function)));
}

} // namespace

TEST(Packages, HaveTheSameDefaultFunctionAndInputsWhenCompiled) {
    const Package package(sumWithDefaultBias());
    const TemporaryFolder folder;
    MLModel::compileModel(package.path(), folder / "Sum.mlmodelc");
    const auto x = MLMultiArray::ofFloats({2}, {1, 2});
    for (const Path& form : {package.path(), folder / "Sum.mlmodelc"}) {
        const MLModel model(form);
        EXPECT_THAT(model.prediction(Inputs({{"x", x}}))->multiArray("y")->toFloats(),
                    ElementsAre(1 + 2.5, 2 + 2.5));
        EXPECT_THAT(model.prediction(Inputs({{"x", x}, {"bias", x}}))->multiArray("y")->toFloats(),
                    ElementsAre(1 + 1, 2 + 2));
    }
}

namespace {

const Path embeddings = test::testData() / "Platform/Models/Converted/embeddings/embeddings.mlpackage";

/// A copy of a package, which tests may change.
struct CopiedPackage {
    CopiedPackage() { files::copy(embeddings, path); }

    TemporaryFolder folder;
    Path path = folder / "Own.mlpackage", weights = path / "Data/com.apple.CoreML/weights/weight.bin";
};

} // namespace

TEST(Packages, CompilingReplacesWhateverIsThere) {
    const TemporaryFolder folder;
    const Path compiled = folder / "Own.mlmodelc";
    files::createFolder(compiled / "something else");
    MLModel::compileModel(embeddings, compiled / ""); // with a slash at its end
    EXPECT_THAT(files::list(folder.path()), ElementsAre(compiled));
    EXPECT_THAT(files::list(compiled), ElementsAre(compiled / "coremldata.bin", compiled / "metadata.json",
                                                   compiled / "model.mil", compiled / "weights"));
}

TEST(Packages, CompilingLinksTheWeightsInsteadOfCopyingGigabytes) {
    const CopiedPackage package;
    const Path compiled = package.folder / "Own.mlmodelc";
    MLModel::compileModel(package.path, compiled);
    EXPECT_EQ(files::info(compiled / "weights/weight.bin")->inode, files::info(package.weights)->inode);
}

TEST(Packages, FailedCompilingChangesNothing) {
    const CopiedPackage package;
    const TemporaryFolder folder;
    const Path compiled = folder / "Own.mlmodelc";
    MLModel::compileModel(package.path, compiled);
    files::write(package.weights, "no weights");
    EXPECT_EQ(failure([&] { MLModel::compileModel(package.path, compiled); }).reason, Reason::damaged);
    EXPECT_THAT(files::list(folder.path()), ElementsAre(compiled));
    EXPECT_NO_THROW(MLModel{compiled});
}

TEST(Packages, CompilingReportsAFolderThatCannotBeWritten) {
    EXPECT_THROW(MLModel::compileModel(embeddings, "/nowhere/at/all.mlmodelc"), FileError);
}

// Download caches store equal files once and link to them.
TEST(Packages, AreDistinguishedEvenIfTheyShareTheProgram) {
    const CopiedPackage one, other;
    const Path program = "Data/com.apple.CoreML/model.mlmodel";
    files::remove(other.path / program);
    std::filesystem::create_symlink(one.path / program, other.path / program);
    std::string weights = files::read(other.weights);
    constexpr int startOfNumbers = 128;                        // after the header and the first record
    std::fill_n(weights.begin() + startOfNumbers, 32, '\x3c'); // changes a few numbers
    files::write(other.weights, weights);

    const MLMultiArray tokens({2, 7}, MLMultiArrayDataType::int32), speaker({2}, MLMultiArrayDataType::int32);
    const auto summed = [&](const MLModel& model) {
        return model.prediction(Inputs({{"tokens", tokens}, {"speaker", speaker}}))
            ->multiArray("summed")
            ->toFloats();
    };
    const MLModel first(one.path / program), second(other.path / program);
    EXPECT_NE(summed(first), summed(second));
}

TEST(Packages, ReportWhyTheyAreRejected) {
    const struct {
        std::string model;
        Reason reason;
        const char* text;
    } cases[] = {
        {anyVersion + field(modelNeuralNetwork, "layers"), Reason::unsupported, "\"neuralNetwork\""},
        {anyVersion + field(modelPipeline, ""), Reason::unsupported, "\"pipeline\""},
        {anyVersion, Reason::damaged, "no program"},
        {"", Reason::damaged, "no program"},
        {programWithOneOperation(field(operationType, "classify") +
                                 field(operationResults, named("best", field(valueDictionary, "")))),
         Reason::unsupported, "\"classify\""},
        {field(modelDescription, field(descriptionInputs, field(featureName, "photo") +
                                                              field(featureType, field(typeImage, "")))) +
             field(modelProgram, field(programVersion, 1)),
         Reason::unsupported, "\"photo\""},
        // What Git leaves in place of a large file if Git LFS isn't installed.
        {"version https://git-lfs.github.com/spec/v1\n", Reason::damaged, "model file"},
    };
    for (const auto& [model, reason, text] : cases) {
        const MLModelError error = failure([&] { MLModel(Package(model).path()); });
        EXPECT_EQ(error.reason, reason) << text;
        EXPECT_THAT(error.what(), HasSubstr(text));
    }
}

TEST(Packages, AreDamagedIfTheirManifestLeadsOutOfThem) {
    for (const char* path : {"../../a.mlmodel", "/etc/passwd", ""})
        EXPECT_EQ(failure([&] { MLModel(Package(sumWithDefaultBias(), path).path()); }).reason,
                  Reason::damaged);
}

TEST(Packages, AreMissingIfTheirModelIsMissing) {
    EXPECT_EQ(failure([] { MLModel(Package(sumWithDefaultBias(), "other").path()); }).reason,
              Reason::missing);
    EXPECT_EQ(failure([] { MLModel("/nowhere/A.mlpackage"); }).reason, Reason::missing);
}
