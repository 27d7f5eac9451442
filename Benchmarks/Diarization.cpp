// Speaker diarization, with networks of realistic sizes and random weights: a segmentation with four
// bidirectional LSTM layers of 128, and an embedding like ResNet-34 on 80 bins. There are three speakers in
// each window.
//
//   preparation.share   time to process a recording, as a share of its length; an hour in five minutes
//                       is 0.083
//   preparation.work    the same in processor time of all cores, which other programs disturb less
//   clustering.share    time to cluster an hour's 5,000 embeddings, as a share of that to process the hour
//   memory.gigabytes    peak memory of the process, after the clustering

#include "Benchmarks/Benchmark.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Networks/FolderWriter.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include <sys/resource.h>

#include <algorithm>
#include <cmath>
#include <random>

using platform::MLModel;
using platform::MLMultiArray;
using platform::clocks::steadySeconds;

namespace {

constexpr int windowSamples = 160000, speechFrames = 589, features = 80, featureFrames = 998, batch = 32;

std::string ints(const std::vector<int>& values) {
    return fmt::format("tensor<int32, [{}]>([{}])", values.size(), fmt::join(values, ", "));
}

class NetworkWriter {
public:
    explicit NetworkWriter(const platform::Path& folder) : writer_(folder) {}

    struct Value {
        std::string name;
        std::vector<int> shape;
    };

    /// In one or two dimensions, depending on the input's shape.
    Value conv(const Value& x, int channels, int kernel, int stride, int padding) {
        const std::size_t dimensions = x.shape.size() - 2;
        std::vector<int> shape{x.shape[0], channels}, weight{channels, x.shape[1]};
        for (std::size_t i = 0; i < dimensions; ++i) {
            shape.push_back((x.shape[i + 2] + 2 * padding - kernel) / stride + 1);
            weight.push_back(kernel);
        }
        const float scale = std::sqrt(6.0f / float(x.shape[1] * std::pow(kernel, dimensions)));
        return add(shape,
                   fmt::format("conv(dilations = {}, groups = int32(1), pad = {}, pad_type = "
                               "string(\"custom\"), strides = {}, weight = {}, x = {})",
                               ints(std::vector(dimensions, 1)), ints(std::vector(2 * dimensions, padding)),
                               ints(std::vector(dimensions, stride)), writer_.weight(weight, scale), x.name));
    }
    Value relu(const Value& x) { return add(x.shape, fmt::format("relu(x = {})", x.name)); }
    Value sum(const Value& x, const Value& y) { return binary("add", x, y, x.shape); }
    Value binary(const char* operation, const Value& x, const Value& y, const std::vector<int>& shape) {
        return add(shape, fmt::format("{}(x = {}, y = {})", operation, x.name, y.name));
    }
    Value pool(const Value& x) {
        return add({x.shape[0], x.shape[1], x.shape[2] / 3},
                   fmt::format("max_pool(ceil_mode = bool(false), kernel_sizes = {0}, pad = {1}, pad_type = "
                               "string(\"valid\"), strides = {0}, x = {2})",
                               ints({3}), ints({0, 0}), x.name));
    }
    Value linear(const Value& x, int width) {
        auto shape = x.shape;
        shape.back() = width;
        return add(shape,
                   fmt::format("linear(weight = {}, x = {})",
                               writer_.weight({width, x.shape.back()}, 1 / std::sqrt(float(x.shape.back()))),
                               x.name));
    }
    Value transpose(const Value& x, const std::vector<int>& order) {
        std::vector<int> shape;
        for (int dimension : order) shape.push_back(x.shape[std::size_t(dimension)]);
        return add(shape, fmt::format("transpose(perm = {}, x = {})", ints(order), x.name));
    }
    Value reshape(const Value& x, const std::vector<int>& shape) {
        return add(shape, fmt::format("reshape(shape = {}, x = {})", ints(shape), x.name));
    }
    /// A bidirectional LSTM over [steps, windows, values].
    Value lstm(const Value& x, int hidden) {
        const auto weight = [&](int columns) { return writer_.weight({4 * hidden, columns}, 0.08f); };
        const std::vector<int> state{x.shape[1], 2 * hidden}, shape{x.shape[0], x.shape[1], 2 * hidden};
        const std::string initial = writer_.weight(state, 0), name = fmt::format("lstm{}", ++count_);
        writer_.line(fmt::format(
            "{0} {1}, {2} {1}_h, {2} {1}_c = lstm(activation = string(\"tanh\"), cell_activation = "
            "string(\"tanh\"), direction = string(\"bidirectional\"), initial_c = {3}, initial_h = {3}, "
            "output_sequence = bool(true), recurrent_activation = string(\"sigmoid\"), weight_hh = {4}, "
            "weight_hh_back = {5}, weight_ih = {6}, weight_ih_back = {7}, x = {8})[name = string(\"{1}\")];",
            FolderWriter::type(shape), name, FolderWriter::type(state), initial, weight(hidden),
            weight(hidden), weight(x.shape[2]), weight(x.shape[2]), x.name));
        return {name, shape};
    }
    void finish(const std::vector<Value>& inputs, const Value& result, const char* name) {
        writer_.line(fmt::format("{} {} = identity(x = {})[name = string(\"{}\")];",
                                 FolderWriter::type(result.shape), name, result.name, name));
        std::vector<std::string> parameters;
        for (const Value& input : inputs)
            parameters.push_back(FolderWriter::type(input.shape) + " " + input.name);
        writer_.finish(fmt::format("{}", fmt::join(parameters, ", ")), name);
    }

private:
    Value add(const std::vector<int>& shape, const std::string& operation) {
        return {writer_.add(shape, operation), shape};
    }

    FolderWriter writer_;
    int count_ = 0;
};

void writeSegmentation(const platform::Path& folder, int windows) {
    NetworkWriter network(folder);
    const NetworkWriter::Value audio{"audio", {windows, 1, windowSamples}};
    auto x = network.relu(network.pool(network.conv(audio, 80, 251, 10, 0)));
    x = network.relu(network.pool(network.conv(x, 60, 5, 1, 0)));
    x = network.relu(network.pool(network.conv(x, 60, 5, 1, 0)));
    x = network.transpose(x, {2, 0, 1});
    for (int layer = 0; layer < 4; ++layer) x = network.lstm(x, 128);
    x = network.linear(network.relu(network.linear(network.relu(network.linear(x, 128)), 128)), 7);
    network.finish({audio}, network.transpose(x, {1, 0, 2}), "segments");
}

void writeEmbedding(const platform::Path& folder) {
    NetworkWriter network(folder);
    const NetworkWriter::Value sound{"fbank_features", {1, 1, features, featureFrames}},
        weights{"weights", {1, 125}};
    auto x = network.relu(network.conv(sound, 32, 3, 1, 1));
    int channels = 32;
    for (int blocks : {3, 4, 6, 3}) {
        for (int block = 0; block < blocks; ++block) {
            const int stride = block == 0 && channels > 32 ? 2 : 1;
            const auto direct = stride == 2 ? network.conv(x, channels, 1, 2, 0) : x;
            const auto inner = network.relu(network.conv(x, channels, 3, stride, 1));
            x = network.relu(network.sum(network.conv(inner, channels, 3, 1, 1), direct));
        }
        channels *= 2;
    }
    const auto rows = network.reshape(x, {x.shape[1] * x.shape[2], x.shape[3]});
    const auto pooled =
        network.binary("matmul", weights, network.transpose(rows, {1, 0}), {1, rows.shape[0]});
    network.finish({sound, weights}, network.linear(pooled, 256), "embedding");
}

platform::MLFeatureDescription arrayDescription(const MLMultiArray::Shape& shape) {
    return {platform::MLFeatureType::multiArray, platform::MLMultiArrayConstraint{shape}};
}

MLModel::Features makeFeatures(const char* name, const MLMultiArray& array) {
    return std::make_shared<platform::MLDictionaryFeatureProvider>(
        std::map<std::string, platform::MLFeatureValue>{{name, array}});
}

/// Random weights find no speakers, so the segmentation only runs to take its time: its answers are made up.
vantor::OfflineDiarizerModels makeModels(const platform::Path& folder) {
    writeSegmentation(folder / "Batch.mlmodelc", batch);
    writeEmbedding(folder / "Embedding.mlmodelc");
    const MLModel segmentation(folder / "Batch.mlmodelc"), embedding(folder / "Embedding.mlmodelc");

    const auto segments = [segmentation](const platform::MLFeatureProvider& input, const auto*, const auto&) {
        const std::int64_t windows = input.multiArray("audio")->shape()[0];
        if (windows == batch) segmentation.prediction(input);
        const MLMultiArray scores({windows, speechFrames, 7}, platform::MLMultiArrayDataType::float32);
        for (std::int64_t window = 0; window < windows; ++window)
            for (std::int64_t frame = 0; frame < speechFrames; ++frame)
                scores.set({window, frame, 1 + frame * 3 / speechFrames}, 9);
        return makeFeatures("segments", scores);
    };
    const auto filterbank = [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
        const MLMultiArray audio = *input.multiArray("audio");
        const MLMultiArray bins({1, 1, features, featureFrames}, platform::MLMultiArrayDataType::float32);
        std::copy_n(audio.data<float>(), bins.count(), bins.data<float>());
        return makeFeatures("fbank_features", bins);
    };
    const auto project = [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
        return makeFeatures("rho", MLMultiArray({input.multiArray("embeddings")->shape()[0], 128},
                                                platform::MLMultiArrayDataType::float32));
    };
    platform::MLModelDescription filterbankDescription;
    filterbankDescription.inputDescriptionsByName["audio"] = arrayDescription({1, 1, windowSamples});
    filterbankDescription.outputDescriptionsByName["fbank_features"] =
        arrayDescription({1, 1, features, featureFrames});
    return {MLModel({}, segments), MLModel(filterbankDescription, filterbank), embedding,
            MLModel({}, project), std::vector<double>(128, 1)};
}

/// An hour of six voices, with embeddings that vary as much as real ones.
vantor::PreparedDiarization anHourOfEmbeddings() {
    std::mt19937 random(1);
    std::normal_distribution<float> normal;
    std::vector<std::vector<float>> voices(6, std::vector<float>(256));
    for (auto& voice : voices)
        for (float& value : voice) value = normal(random);

    vantor::PreparedDiarization prepared;
    auto& segmentation = prepared.segmentation;
    segmentation.numChunks = 1667;
    segmentation.numFrames = speechFrames;
    segmentation.numSpeakers = 3;
    segmentation.frameDuration = 10.0 / speechFrames;
    for (int window = 0; window < segmentation.numChunks; ++window) {
        segmentation.chunkOffsets.push_back(2.0 * window);
        platform::Matrix<float> weights(speechFrames, 3);
        for (std::size_t frame = 0; frame < speechFrames; ++frame)
            weights(frame, frame * 3 / speechFrames) = 1;
        segmentation.speakerWeights.push_back(std::move(weights));
        for (int speaker = 0; speaker < 3; ++speaker) {
            vantor::TimedEmbedding embedding;
            embedding.chunkIndex = window;
            embedding.speakerIndex = speaker;
            for (float value : voices[std::size_t(window / 100 + speaker) % voices.size()])
                embedding.embedding256.push_back(value + 0.7f * normal(random));
            embedding.rho128.assign(embedding.embedding256.begin(), embedding.embedding256.begin() + 128);
            prepared.timedEmbeddings.push_back(std::move(embedding));
        }
    }
    return prepared;
}

rusage usage() {
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    return used;
}

double processorSeconds() {
    const rusage used = usage();
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
           double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

void measureDiarization() {
    const platform::TemporaryFolder folder("lavena-benchmarks");
    vantor::OfflineDiarizerManager manager;
    manager.initialize(makeModels(folder.path()));

    constexpr int seconds = 2 * batch * 2; // two batches of windows
    std::mt19937 random(1);
    std::normal_distribution<float> normal(0, 0.1f);
    std::vector<float> sound(std::size_t(seconds) * 16000);
    for (float& sample : sound) sample = normal(random);
    const double workBefore = processorSeconds();
    const double preparation = manager.prepare(std::move(sound)).prepareWallSeconds / seconds;
    report("preparation.share", preparation);
    report("preparation.work", (processorSeconds() - workBefore) / seconds);

    const auto hour = anHourOfEmbeddings();
    const double start = steadySeconds();
    manager.cluster(hour);
    report("clustering.share", (steadySeconds() - start) / (preparation * 3600));

    report("memory.gigabytes", double(usage().ru_maxrss) / (1 << 20));
}

const BenchmarkGroup group("diarization", measureDiarization);

} // namespace
