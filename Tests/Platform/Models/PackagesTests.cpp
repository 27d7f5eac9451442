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
using testing::ElementsAre;
using testing::HasSubstr;
using Reason = MLModelError::Reason;

namespace {

// Messages in the wire format of protocol buffers.

std::string number(std::uint64_t value) {
    std::string bytes;
    for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
    return bytes + static_cast<char>(value);
}
std::string field(std::uint64_t key, std::uint64_t value) { return number(key << 3) + number(value); }
std::string field(std::uint64_t key, const std::string& bytes) {
    return number(key << 3 | 2) + number(bytes.size()) + bytes;
}
std::string entry(const std::string& key, const std::string& value) {
    return field(1, key) + field(2, value);
}

/// A package that lives as long as the object.
class Package {
public:
    explicit Package(const std::string& model, const std::string& modelPath = "com.example/a.mlmodel") {
        files::createFolder(path() / "Data/com.example");
        files::write(path() / "Data/com.example/a.mlmodel", model);
        files::write(path() / "Manifest.json",
                     R"({"rootModelIdentifier": "1", "itemInfoEntries": {"1": {"path": ")" + modelPath +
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

const std::string vectorOfTwo = field(1, field(1, 11) + field(3, field(1, field(1, 2)))); // fp32 [2]

std::string named(const std::string& name, const std::string& type) {
    return field(1, name) + field(2, type);
}

/// Returns a program with one function that has one operation.
std::string programOf(const std::string& operation) {
    const std::string block = field(3, entry("CoreML7", field(3, operation)));
    return field(502, field(1, 1) + field(2, entry("main", field(2, std::string("CoreML7")) + block)));
}

/// y = x + bias, where the bias is optional and defaults to 2.5. The only function isn't called "main".
std::string sumWithDefault() {
    const std::string half(reinterpret_cast<const char*>("\0\0\x20\x40"), 4); // 2.5
    const auto array = [](const std::string& more) { return field(5, field(1, 2) + field(2, 65568) + more); };
    const std::string schemas =
        field(2, named("x", "") + field(3, array(""))) +
        field(2, named("bias", "") + field(3, array(number(51 << 3 | 5) + half) + field(1000, 1))) +
        field(3, named("y", "") + field(3, array("")));
    const auto argument = [](const std::string& name, const std::string& value) {
        return field(2, entry(name, field(1, field(1, value))));
    };
    const std::string sum = field(1, std::string("add")) + argument("x", "x") + argument("y", "bias") +
                            field(3, named("y", vectorOfTwo));
    const std::string function = field(1, named("x", vectorOfTwo)) + field(1, named("bias", vectorOfTwo)) +
                                 field(2, std::string("CoreML7")) +
                                 field(3, entry("CoreML7", field(2, std::string("y")) + field(3, sum)));
    return field(1, 8) +
           field(2, field(20, field(1, std::string("sum")) + schemas) + field(21, std::string("sum"))) +
           field(502, field(1, 1) + field(2, entry("sum", function)));
}

} // namespace

TEST(Packages, KeepDefaultFunctionsAndInputsWhenCompiled) {
    const Package package(sumWithDefault());
    const TemporaryFolder folder;
    MLModel::compileModel(package.path(), folder / "Sum.mlmodelc");
    const auto x = MLMultiArray::ofFloats({2}, {1, 2});
    for (const Path& form : {package.path(), folder / "Sum.mlmodelc"}) {
        const MLModel model(form);
        EXPECT_THAT(model.prediction(MLDictionaryFeatureProvider({{"x", x}}))->multiArray("y")->toFloats(),
                    ElementsAre(3.5, 4.5));
        EXPECT_THAT(model.prediction(MLDictionaryFeatureProvider({{"x", x}, {"bias", x}}))
                        ->multiArray("y")
                        ->toFloats(),
                    ElementsAre(2, 4));
    }
}

TEST(Packages, AreCompiledCompletelyOrNotAtAll) {
    const Path package = test::testData() / "Platform/Models/Converted/embeddings/embeddings.mlpackage";
    const TemporaryFolder copy, folder;
    files::copy(package, copy / "Own.mlpackage");
    const Path weights = copy / "Own.mlpackage/Data/com.apple.CoreML/weights/weight.bin",
               compiled = folder / "Own.mlmodelc";
    files::createFolder(compiled / "of another model");
    MLModel::compileModel(copy / "Own.mlpackage", compiled / "");
    EXPECT_THAT(files::list(folder.path()), ElementsAre(compiled));
    EXPECT_THAT(files::list(compiled), ElementsAre(compiled / "coremldata.bin", compiled / "metadata.json",
                                                   compiled / "model.mil", compiled / "weights"));
    // The weights are linked, not copied: they may take gigabytes.
    EXPECT_EQ(files::info(compiled / "weights/weight.bin")->inode, files::info(weights)->inode);

    files::write(weights, "no weights");
    EXPECT_EQ(failure([&] { MLModel::compileModel(copy / "Own.mlpackage", compiled); }).reason,
              Reason::damaged);
    EXPECT_THAT(files::list(folder.path()), ElementsAre(compiled));
    EXPECT_NO_THROW(MLModel{compiled});
    EXPECT_THROW(MLModel::compileModel(package, "/nowhere/at/all.mlmodelc"), FileError);
}

// Download caches store equal files once and link to them.
TEST(Packages, AreDistinguishedEvenIfTheyShareTheProgram) {
    const Path package = test::testData() / "Platform/Models/Converted/embeddings/embeddings.mlpackage";
    const Path program = "Data/com.apple.CoreML/model.mlmodel",
               weights = "Data/com.apple.CoreML/weights/weight.bin";
    const TemporaryFolder folder;
    files::copy(package / program, folder / "blob");
    std::vector<MLModel> models;
    for (const char* name : {"One.mlpackage", "Other.mlpackage"}) {
        const Path copy = folder / name;
        files::copy(package, copy);
        files::remove(copy / program);
        std::filesystem::create_symlink(folder / "blob", copy / program);
        if (!models.empty()) {
            std::string numbers = files::read(copy / weights);
            std::fill_n(numbers.begin() + 128, 32, '\x3c'); // after the header and the first record
            files::write(copy / weights, numbers);
        }
        models.emplace_back(copy / program);
    }
    const MLMultiArray tokens({2, 7}, MLMultiArrayDataType::int32);
    const MLDictionaryFeatureProvider input(
        {{"tokens", tokens}, {"speaker", MLMultiArray({2}, MLMultiArrayDataType::int32)}});
    const auto summed = [&](const MLModel& model) {
        return model.prediction(input)->multiArray("summed")->toFloats();
    };
    EXPECT_NE(summed(models[0]), summed(models[1]));
}

TEST(Packages, ReportWhyTheyAreRejected) {
    const struct {
        std::string model;
        Reason reason;
        const char* text;
    } cases[] = {
        {field(1, 4) + field(500, std::string("layers")), Reason::unsupported, "\"neuralNetwork\""},
        {field(1, 4) + field(202, std::string()), Reason::unsupported, "\"pipeline\""},
        {field(1, 4), Reason::damaged, "no program"},
        {"", Reason::damaged, "no program"},
        {programOf(field(1, std::string("classify")) + field(3, named("best", field(4, std::string())))),
         Reason::unsupported, "\"classify\""},
        {field(2, field(1, named("photo", "") + field(3, field(4, std::string())))) + field(502, field(1, 1)),
         Reason::unsupported, "\"photo\""},
        {"version https://git-lfs.github.com/spec/v1\n", Reason::damaged, "model file"},
    };
    for (const auto& [model, reason, text] : cases) {
        const MLModelError error = failure([&] { MLModel(Package(model).path()); });
        EXPECT_EQ(error.reason, reason) << text;
        EXPECT_THAT(error.what(), HasSubstr(text));
    }
    for (const char* path : {"../../a.mlmodel", "/etc/passwd", ""})
        EXPECT_EQ(failure([&] { MLModel(Package(sumWithDefault(), path).path()); }).reason, Reason::damaged);
    EXPECT_EQ(failure([] { MLModel(Package(sumWithDefault(), "other").path()); }).reason, Reason::missing);
    EXPECT_EQ(failure([] { MLModel("/nowhere/A.mlpackage"); }).reason, Reason::missing);
}
