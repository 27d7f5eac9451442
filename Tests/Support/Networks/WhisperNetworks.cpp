#include "Tests/Support/Networks/WhisperNetworks.h"

#include "Tests/Support/Networks/FolderWriter.h"

#include <cmath>
#include <fmt/format.h>
#include <string>
#include <vector>

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace whisper {

namespace {

std::string halfType(const std::vector<int>& shape) {
    return fmt::format("tensor<fp16, [{}]>", fmt::join(shape, ", "));
}

/// Returns the declaration of a parameter in half precision. Writes a copy in single precision, which the
/// network uses: "audio32" for "audio".
std::string parameter(FolderWriter& writer, const std::string& name, const std::vector<int>& shape) {
    writer.line(fmt::format("{0} {1}32 = cast(dtype = string(\"fp32\"), x = {1})[name = string(\"{1}32\")];",
                            writer.type(shape), name));
    return halfType(shape) + " " + name;
}

/// Adds a result in half precision.
std::string result(FolderWriter& writer, const std::string& name, const std::vector<int>& shape,
                   const std::string& value) {
    writer.line(fmt::format("{0} {1} = cast(dtype = string(\"fp16\"), x = {2})[name = string(\"{1}\")];",
                            halfType(shape), name, value));
    return name;
}

/// Returns weights of which about one in a hundred is three times as large as usual for this number of
/// channels. The others are 0.
std::vector<float> outliers(int count, int channels) {
    std::vector<float> numbers(static_cast<std::size_t>(count), 0);
    std::uint32_t random = 1;
    for (std::size_t i = 0; i < numbers.size(); i += 1 + (random >> 8) % 199) {
        random = random * 1664525 + 1013904223;
        numbers[i] = (random >> 31 ? 3.0f : -3.0f) / std::sqrt(static_cast<float>(channels));
    }
    return numbers;
}

/// The layers that encoder and decoder share, on values of the shape [1, channels, 1, columns].
class Layers {
public:
    Layers(FolderWriter& writer, const Size& size) : writer_(writer), size_(size) {}

    std::string dense(const std::string& x, int from, int to, int columns, bool hasBias = true) {
        const std::string weight = writer_.weight({to, from, 1, 1}, 1 / std::sqrt(float(from)));
        const std::string bias = hasBias ? "bias = " + writer_.weight({to}, 0.1f) + ", " : "";
        const auto product = [&](const std::string& biasArgument, const std::string& weights) {
            return writer_.add(
                {1, to, 1, columns},
                fmt::format("conv({}dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = "
                            "tensor<int32, [4]>([0, 0, 0, 0]), pad_type = string(\"valid\"), "
                            "strides = tensor<int32, [2]>([1, 1]), weight = {}, x = {})",
                            biasArgument, weights, x));
        };
        const auto result = product(bias, weight);
        if (!size_.hasOutliers) return result;
        const auto outlierWeights = writer_.sparseConstant({to, from, 1, 1}, outliers(to * from, from));
        return binary("add", result, product("", outlierWeights), to, columns);
    }

    std::string norm(const std::string& x, int columns) {
        const int width = size_.width;
        const auto mean =
            writer_.add({1, 1, 1, columns},
                        "reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = " + x + ")");
        const auto centered = binary("sub", x, mean, width, columns);
        const auto square = binary("mul", centered, centered, width, columns);
        const auto variance = writer_.add(
            {1, 1, 1, columns},
            "reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = " + square + ")");
        const auto scale = // with an epsilon of 1e-5
            writer_.add({1, 1, 1, columns}, "rsqrt(epsilon = fp32(0x1.4f8b58p-17), x = " + variance + ")");
        const auto unit = binary("mul", centered, scale, width, columns);
        const auto scaled =
            binary("mul", unit, writer_.weight({1, width, 1, 1}, /*scale=*/1), width, columns);
        return binary("add", scaled, writer_.weight({1, width, 1, 1}, /*scale=*/0.1f), width, columns);
    }

    /// Writes the operations that compute the attention of `columns` queries to `length` keys and values.
    std::string attend(const std::string& query, const std::string& key, const std::string& value,
                       int columns, int length, const std::string& mask = "") {
        const int heads = size_.heads, depth = size_.width / heads;
        // Scaled by 1/√64, as the heads of real models have a depth of 64.
        const auto scaled =
            writer_.add({1, size_.width, 1, columns}, fmt::format("mul(x = {}, y = fp32(0x1p-3))", query));
        const auto split = [&](const std::string& x, int places) {
            return writer_.add({1, heads, depth, places},
                               fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, {}, {}]), x = {})",
                                           heads, depth, places, x));
        };
        const auto q = split(scaled, columns), k = split(key, length);
        auto scores = writer_.add(
            {1, heads, columns, length},
            fmt::format("matmul(transpose_x = bool(true), transpose_y = bool(false), x = {}, y = {})", q, k));
        if (!mask.empty())
            scores =
                writer_.add({1, heads, columns, length}, fmt::format("add(x = {}, y = {})", scores, mask));
        latestAttention = writer_.add({1, heads, columns, length},
                                      fmt::format("softmax(axis = int32(-1), x = {})", scores));
        const auto v = split(value, length);
        const auto mixed = writer_.add(
            {1, heads, depth, columns},
            fmt::format("matmul(transpose_x = bool(false), transpose_y = bool(true), x = {}, y = {})", v,
                        latestAttention));
        const auto joined =
            writer_.add({1, size_.width, 1, columns},
                        fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, 1, {}]), x = {})",
                                    size_.width, columns, mixed));
        return dense(joined, size_.width, size_.width, columns);
    }

    std::string feedForward(const std::string& x, int columns) {
        const int width = size_.width;
        const auto up = dense(norm(x, columns), width, 4 * width, columns);
        const auto gelu = writer_.add({1, 4 * width, 1, columns},
                                      fmt::format("gelu(mode = string(\"EXACT\"), x = {})", up));
        return binary("add", x, dense(gelu, 4 * width, width, columns), width, columns);
    }

    std::string binary(const char* operation, const std::string& x, const std::string& y, int channels,
                       int columns) {
        return writer_.add({1, channels, 1, columns}, fmt::format("{}(x = {}, y = {})", operation, x, y));
    }

    std::string latestAttention; ///< the attention weights of the latest attend()

private:
    FolderWriter& writer_;
    const Size& size_;
};

} // namespace

MLMultiArray noise(const MLMultiArray::Shape& shape) {
    const MLMultiArray array(shape, MLMultiArrayDataType::float32);
    std::uint32_t random = 1;
    for (std::int64_t i = 0; i < array.count(); ++i) {
        random = random * 1664525 + 1013904223;
        array.data<float>()[i] = static_cast<float>(random >> 8) / (1 << 24) - 0.5f;
    }
    return array;
}

/// Writes a network that applies `bands` filters of 25 ms each to the sound, every 10 ms.
void writeMelSpectrogram(const std::filesystem::path& folder, int bands) {
    FolderWriter writer(folder);
    const auto declaration = parameter(writer, "audio", {samples});
    // "audio32" is the copy in single precision that parameter() has written.
    const auto row =
        writer.add({1, 1, 1, samples},
                   fmt::format("reshape(shape = tensor<int32, [4]>([1, 1, 1, {}]), x = audio32)", samples));
    const auto filtered =
        writer.add({1, bands, 1, melFrames},
                   fmt::format("conv(dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = "
                               "tensor<int32, [4]>([0, 0, 120, 120]), pad_type = string(\"custom\"), "
                               "strides = tensor<int32, [2]>([1, 160]), weight = {}, x = {})",
                               writer.weight({bands, 1, 1, 400}, 0.05f), row));
    writer.finish(declaration, result(writer, "melspectrogram_features", {1, bands, 1, melFrames}, filtered));
}

void writeEncoder(const std::filesystem::path& folder, const Size& size) {
    FolderWriter writer(folder, size.hasTables);
    Layers layers(writer, size);
    const int width = size.width;
    const auto declaration =
        parameter(writer, "melspectrogram_features", {1, size.bands, 1, 2 * size.frames});
    std::string x = "melspectrogram_features32"; // the copy in single precision
    for (const int stride : {1, 2}) {
        const int from = stride == 1 ? size.bands : width, columns = 2 * size.frames / stride;
        const auto weight = writer.weight({width, from, 1, 3}, 0.05f), bias = writer.weight({width}, 0.1f);
        x = writer.add(
            {1, width, 1, columns},
            fmt::format("conv(bias = {}, dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = "
                        "tensor<int32, [4]>([0, 0, 1, 1]), pad_type = string(\"custom\"), "
                        "strides = tensor<int32, [2]>([1, {}]), weight = {}, x = {})",
                        bias, stride, weight, x));
        x = writer.add({1, width, 1, columns}, fmt::format("gelu(mode = string(\"EXACT\"), x = {})", x));
    }
    x = layers.binary("add", x, writer.weight({1, width, 1, size.frames}, 0.1f), width, size.frames);
    const std::string marker = writer.weight({width}, 1); // only marks where the layers' weights begin
    for (int layer = 0; layer < size.encoderLayers; ++layer) {
        if (size.repeatsWeights && layer > 0) writer.repeatWeights(marker);
        const auto norm = layers.norm(x, size.frames);
        const auto query = layers.dense(norm, width, width, size.frames),
                   key = layers.dense(norm, width, width, size.frames, /*hasBias=*/false),
                   value = layers.dense(norm, width, width, size.frames);
        x = layers.binary("add", x, layers.attend(query, key, value, size.frames, size.frames), width,
                          size.frames);
        x = layers.feedForward(x, size.frames);
    }
    writer.finish(declaration, result(writer, "encoder_output_embeds", {1, width, 1, size.frames},
                                      layers.norm(x, size.frames)));
}

void writeDecoder(const std::filesystem::path& folder, const Size& size) {
    FolderWriter writer(folder, size.hasTables);
    Layers layers(writer, size);
    const int width = size.width, cacheHeight = width * size.decoderLayers;
    const std::string parameters[] = {"tensor<int32, [1]> input_ids",
                                      "tensor<int32, [1]> cache_length",
                                      parameter(writer, "key_cache", {1, cacheHeight, 1, positions}),
                                      parameter(writer, "value_cache", {1, cacheHeight, 1, positions}),
                                      fmt::format("tensor<int32, [1, {}]> kv_cache_update_mask", positions),
                                      parameter(writer, "encoder_output_embeds", {1, width, 1, size.frames}),
                                      parameter(writer, "decoder_key_padding_mask", {1, positions})};
    writer.line(fmt::format("{} kv_cache_update_mask32 = cast(dtype = string(\"fp32\"), x = "
                            "kv_cache_update_mask)[name = string(\"kv_cache_update_mask32\")];",
                            writer.type({1, positions})));
    const auto tokenEmbeddings = writer.weight({size.vocabulary, width}, 0.1f),
               positionEmbeddings = writer.weight({positions, width}, 0.1f);
    const auto row = [&](const std::string& from, const std::string& index) {
        return writer.add({1, width}, fmt::format("gather(axis = int32(0), batch_dims = int32(0), indices = "
                                                  "{}, validate_indices = bool(false), x = {})",
                                                  index, from));
    };
    const auto token = row(tokenEmbeddings, "input_ids"), position = row(positionEmbeddings, "cache_length");
    auto x = writer.add({1, width}, fmt::format("add(x = {}, y = {})", token, position));
    x = writer.add({1, width, 1, 1},
                   fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, 1, 1]), x = {})", width, x));
    // `here` is 1 at the new token's position in the caches, and 0 at all others. `elsewhere` is 1 - `here`.
    const auto here = writer.add(
        {1, 1, 1, positions}, "expand_dims(axes = tensor<int32, [2]>([1, 2]), x = kv_cache_update_mask32)");
    const auto elsewhere =
        writer.add({1, 1, 1, positions}, fmt::format("sub(x = fp32(0x1p+0), y = {})", here));
    const auto paddingMask =
        writer.add({1, 1, 1, positions},
                   "expand_dims(axes = tensor<int32, [2]>([1, 2]), x = decoder_key_padding_mask32)");
    for (const char* cache : {"key", "value"}) {
        std::string results;
        for (int layer = 0; layer < size.decoderLayers; ++layer)
            results += fmt::format("{}{} old_{}{}", layer ? ", " : "", writer.type({1, width, 1, positions}),
                                   cache, layer);
        writer.line(fmt::format(
            "{} = split(axis = int32(1), num_splits = int32({}), x = {}_cache32)[name = string(\"{}s\")];",
            results, size.decoderLayers, cache, cache));
    }
    constexpr int oneColumn = 1; // for the new token
    std::vector<std::string> keys, values;
    for (int layer = 0; layer < size.decoderLayers; ++layer) {
        const auto norm = layers.norm(x, oneColumn);
        // Puts the new token's column into its place in a cache.
        const auto placed = [&](const std::string& cache, const std::string& column) {
            const auto kept = layers.binary("mul", cache, elsewhere, width, positions);
            return layers.binary("add", kept, layers.binary("mul", column, here, width, positions), width,
                                 positions);
        };
        keys.push_back(layers.dense(norm, width, width, oneColumn, /*hasBias=*/false));
        values.push_back(layers.dense(norm, width, width, oneColumn));
        const auto allKeys = placed(fmt::format("old_key{}", layer), keys.back()),
                   allValues = placed(fmt::format("old_value{}", layer), values.back());
        const auto query = layers.dense(norm, width, width, oneColumn);
        x = layers.binary("add", x,
                          layers.attend(query, allKeys, allValues, oneColumn, positions, paddingMask), width,
                          oneColumn);
        const auto crossNorm = layers.norm(x, oneColumn);
        const auto crossKeys =
                       layers.dense("encoder_output_embeds32", width, width, size.frames, /*hasBias=*/false),
                   crossValues = layers.dense("encoder_output_embeds32", width, width, size.frames);
        const auto crossQuery = layers.dense(crossNorm, width, width, oneColumn);
        x = layers.binary("add", x, layers.attend(crossQuery, crossKeys, crossValues, oneColumn, size.frames),
                          width, oneColumn);
        x = layers.feedForward(x, oneColumn);
    }
    const auto alignment =
        writer.add({1, 1, 1, size.frames},
                   fmt::format("reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = {})",
                               layers.latestAttention));
    const auto alignmentRow =
        writer.add({1, size.frames}, fmt::format("reshape(shape = tensor<int32, [2]>([1, {}]), x = {})",
                                                 size.frames, alignment));
    const auto last =
        writer.add({1, 1, width}, fmt::format("reshape(shape = tensor<int32, [3]>([1, 1, {}]), x = {})",
                                              width, layers.norm(x, oneColumn)));
    const auto logits = writer.add({1, 1, size.vocabulary},
                                   fmt::format("linear(weight = {}, x = {})", tokenEmbeddings, last));
    const auto newKeys =
        writer.add({1, cacheHeight, 1, 1},
                   fmt::format("concat(axis = int32(1), interleave = bool(false), values = ({}))",
                               fmt::join(keys, ", ")));
    const auto newValues =
        writer.add({1, cacheHeight, 1, 1},
                   fmt::format("concat(axis = int32(1), interleave = bool(false), values = ({}))",
                               fmt::join(values, ", ")));
    const std::string outputs[] = {result(writer, "logits", {1, 1, size.vocabulary}, logits),
                                   result(writer, "key_cache_updates", {1, cacheHeight, 1, 1}, newKeys),
                                   result(writer, "value_cache_updates", {1, cacheHeight, 1, 1}, newValues),
                                   result(writer, "alignment_heads_weights", {1, size.frames}, alignmentRow)};
    writer.finish(fmt::format("{}", fmt::join(parameters, ", ")),
                  fmt::format("{}", fmt::join(outputs, ", ")));
}

/// Returns noise in half precision, as the recogniser passes it.
static MLMultiArray halfPrecisionNoise(const MLMultiArray::Shape& shape) {
    const MLMultiArray array(shape, MLMultiArrayDataType::float16);
    array.copyFrom(noise(shape));
    return array;
}

Decoding::Decoding(platform::MLModel model, const Size& size)
    : model_(std::move(model)),
      token_(MLMultiArray::ofInts({1}, {0})),
      cacheLength_(MLMultiArray::ofInts({1}, {0})),
      updateMask_({1, positions}, MLMultiArrayDataType::float32),
      input_({{"input_ids", token_},
              {"cache_length", cacheLength_},
              {"key_cache", halfPrecisionNoise({1, size.width * size.decoderLayers, 1, positions})},
              {"value_cache", halfPrecisionNoise({1, size.width * size.decoderLayers, 1, positions})},
              {"kv_cache_update_mask", updateMask_},
              {"encoder_output_embeds", halfPrecisionNoise({1, size.width, 1, size.frames}).asImmutable()},
              {"decoder_key_padding_mask", MLMultiArray({1, positions}, MLMultiArrayDataType::float32)}}) {}

MLMultiArray Decoding::next() {
    step_ = step_ % (positions - 1) + 1;
    token_.set(0, step_ * 7); // any tokens will do
    cacheLength_.set(0, step_);
    updateMask_.fill(0);
    updateMask_.set(step_, 1);
    return *model_.prediction(input_)->multiArray("logits");
}

} // namespace whisper
