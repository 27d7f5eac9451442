#include "Platform/Json/Json.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <string>

using namespace platform;

// The folder "Converted" holds small networks as a converter wrote them, each with inputs and the outputs of
// the original network. Its README describes the files.

namespace {

Path networks() { return test::testData() / "Platform/Models/Converted"; }

/// Reads an array whose file and shape are given in case.json.
MLMultiArray arrayFrom(const Path& folder, const JsonRecord& record) {
    const auto file = record.required<std::string>("file");
    const MLMultiArray array(record.required<std::vector<std::int64_t>>("shape"),
                             file.ends_with(".i32") ? MLMultiArrayDataType::int32
                                                    : MLMultiArrayDataType::float32);
    const std::string bytes = files::read(folder / file);
    EXPECT_EQ(bytes.size(), static_cast<std::size_t>(array.count()) * 4) << file;
    std::memcpy(array.dataPointer(), bytes.data(), bytes.size());
    return array;
}

void expectNear(const MLMultiArray& found, const MLMultiArray& expected, double tolerance) {
    ASSERT_EQ(found.shape(), expected.shape());
    double worst = 0;
    for (std::int64_t i = 0; i < expected.count(); ++i) {
        const double difference = std::fabs(found[i] - expected[i]);
        worst = difference >= 0 ? std::max(worst, difference) : INFINITY; // a NaN is never near
    }
    EXPECT_LE(worst, tolerance);
}

class ConvertedNetworks : public testing::TestWithParam<std::string> {
protected:
    /// Repeats every run of the original network and compares the outputs. Runs of a function share its
    /// state.
    void expectOriginalOutputs(const Path& model) const {
        const Path folder = networks() / GetParam();
        const Json description = Json::parse(files::read(folder / "case.json"));
        struct LoadedFunction {
            MLModel model;
            MLState state;
        };
        std::map<std::string, LoadedFunction> functions;
        for (const JsonRecord& run : JsonRecord(description).records("runs")) {
            const auto name = run.valueOr<std::string>("function", "");
            if (!functions.contains(name)) {
                const MLModel loaded(model, {.functionName = name});
                functions.emplace(name, LoadedFunction{loaded, loaded.makeState()});
            }
            const LoadedFunction& function = functions.at(name);
            std::map<std::string, MLFeatureValue> inputs;
            const auto given = run.required<Json>("inputs"), expected = run.required<Json>("outputs");
            for (const auto& [input, json] : *given.object())
                inputs.emplace(input, arrayFrom(folder, JsonRecord(json)));
            const auto outputs =
                function.model.prediction(MLDictionaryFeatureProvider(inputs), function.state);
            for (const auto& [output, json] : *expected.object()) {
                SCOPED_TRACE(name + ' ' + output);
                const JsonRecord record(json);
                const auto found = outputs->multiArray(output);
                ASSERT_TRUE(found);
                expectNear(*found, arrayFrom(folder, record), record.required<double>("tolerance"));
            }
        }
    }
};

std::vector<std::string> names() {
    std::vector<std::string> names;
    for (const Path& entry : files::list(networks()))
        if (files::isFolder(entry)) names.push_back(entry.filename());
    return names;
}

} // namespace

TEST_P(ConvertedNetworks, ReturnTheSameAsTheOriginals) {
    const Path package = networks() / GetParam() / (GetParam() + ".mlpackage");
    const TemporaryFolder folder;
    const Path compiled = folder / (GetParam() + ".mlmodelc");
    MLModel::compileModel(package, compiled);
    for (const Path& form : {compiled, package, package / "Data/com.apple.CoreML/model.mlmodel"}) {
        SCOPED_TRACE(form);
        expectOriginalOutputs(form);
    }
}

INSTANTIATE_TEST_SUITE_P(All, ConvertedNetworks, testing::ValuesIn(names()), [](const auto& network) {
    std::string name = network.param;
    std::ranges::replace(name, '-', '_');
    return name;
});
