#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <fstream>
#include <string>
#include <vector>

/// Writes a compiled model folder: the program text, line by line, and random weights.
class FolderWriter {
public:
    /// With tables, each large array of weights is stored as indices into a table of values. The arrays
    /// alternate between indices of 4 and of 8 bits.
    explicit FolderWriter(const std::filesystem::path& folder, bool hasTables = false)
        : folder_(folder), hasTables_(hasTables) {
        std::filesystem::create_directories(folder / "weights");
        weights_.open(folder / "weights" / "weight.bin", std::ios::binary);
        weights_ << std::string(64, '\0'); // finish() writes the header here
    }

    static std::string type(const std::vector<int>& shape) {
        return fmt::format("tensor<fp32, [{}]>", fmt::join(shape, ", "));
    }

    /// Adds random numbers of roughly this magnitude, unless repeatWeights() has chosen existing ones to use
    /// again. Returns their name.
    std::string weight(const std::vector<int>& shape, float scale) {
        if (nextReused_ < reused_.size()) return reused_[nextReused_++];
        std::size_t count = 1;
        for (const int size : shape) count *= static_cast<std::size_t>(size);
        constexpr std::size_t large = 1 << 20;
        if (hasTables_ && count >= large && shape[0] > 1) return packedWeight(shape, count, scale);
        std::vector<float> elements(count);
        for (float& element : elements) // from -scale to scale
            element = (static_cast<float>(random() >> 40) / (1 << 23) - 1) * scale;
        return constant(shape, elements);
    }
    /// Adds a half-precision constant that is mostly zeros, which aren't stored.
    std::string sparseConstant(const std::vector<int>& shape, const std::vector<float>& elements) {
        std::vector<std::uint8_t> mask((elements.size() + 7) / 8);
        std::vector<_Float16> others;
        for (std::size_t i = 0; i < elements.size(); ++i) {
            if (elements[i] == 0) continue;
            mask[i / 8] |= static_cast<std::uint8_t>(1 << i % 8);
            others.push_back(static_cast<_Float16>(elements[i]));
        }
        const std::string name = newName();
        text_ += fmt::format(
            "tensor<fp16, [{0}]> {1} = constexpr_sparse_to_dense(mask = tensor<uint8, [{2}]>({3}), "
            "nonzero_data = tensor<fp16, [{4}]>({5}), "
            "shape = tensor<uint32, [{6}]>([{0}]))[name = string(\"{1}\")];\n",
            fmt::join(shape, ", "), name, mask.size(), store(mask, Element::uint8), others.size(),
            store(others, Element::float16), shape.size());
        return name;
    }

    /// Makes the next calls of `weight` reuse the weights that were added after `marker`, in the same order.
    void repeatWeights(const std::string& marker) {
        const auto start = std::find(names_.begin(), names_.end(), marker);
        reused_.assign(start == names_.end() ? start : start + 1, names_.end());
        nextReused_ = 0;
    }

    std::string constant(const std::vector<int>& shape, const std::vector<float>& elements) {
        const std::string name = newName();
        text_ += fmt::format("{0} {1} = const()[name = string(\"{1}\"), val = {0}({2})];\n", type(shape),
                             name, store(elements, Element::float32));
        return name;
    }

    /// Adds an operation with one result and returns its name.
    std::string add(const std::vector<int>& shape, const std::string& operation) {
        const std::string name = fmt::format("value{}", ++nameCount_);
        text_ += fmt::format("{0} {1} = {2}[name = string(\"{1}\")];\n", type(shape), name, operation);
        return name;
    }

    void line(const std::string& text) { text_ += text + "\n"; }

    void finish(const std::string& parameters, const std::string& results) {
        std::ofstream(folder_ / "model.mil")
            << "program(1.3)\n[buildInfo = dict<string, string>({})]\n{\nfunc main<ios17>(" << parameters
            << ") {\n"
            << text_ << "} -> (" << results << ");\n}\n";
        // The header: number of constants, version 2.
        const std::uint32_t header[] = {constantCount_, 2};
        weights_.seekp(0);
        weights_.write(reinterpret_cast<const char*>(header), sizeof(header));
        weights_.close();
    }

private:
    std::string newName() { return names_.emplace_back(fmt::format("weight{}", ++nameCount_)); }

    std::string packedWeight(const std::vector<int>& shape, std::size_t count, float scale) {
        const std::string name = newName();
        const std::size_t bits = ++packedWeightCount_ % 2 == 0 ? 8 : 4; // so that a network has both kinds
        const std::size_t entries = std::size_t{1} << bits;
        // The quantiles of a logistic distribution, which resembles that of trained weights. Divided by pi,
        // they have the same variance as the other weights, which are evenly distributed from -1 to 1.
        std::vector<_Float16> table;
        for (std::size_t i = 0; i < entries; ++i) {
            const double part = (static_cast<double>(i) + 0.5) / static_cast<double>(entries);
            table.push_back(static_cast<_Float16>(std::log(part / (1 - part)) / 3.14 * scale));
        }
        std::vector<std::uint64_t> indices(count * bits / 64);
        for (std::uint64_t& word : indices)
            word = random() ^ (random() >> 32); // the low bits alone repeat soon
        const std::string dimensions =
            fmt::format("tensor<uint32, [{}]>([{}])", shape.size(), fmt::join(shape, ", "));
        text_ += fmt::format(
            "tensor<fp16, [{}]> {} = constexpr_lut_to_dense(indices = tensor<uint8, [{}]>({}), lut = "
            "tensor<fp16, [{}]>({}), shape = {})[name = string(\"{}\")];\n",
            fmt::join(shape, ", "), name, indices.size() * 8, store(indices, Element::uint8), entries,
            store(table, Element::float16), dimensions, name);
        return name;
    }

    /// The element types, by their numbers in the weights file.
    enum class Element : std::uint32_t { float16 = 1, float32 = 2, uint8 = 3 };

    /// Writes a constant and returns the program's reference to it.
    template<typename T>
    std::string store(const std::vector<T>& elements, Element element) {
        const auto place = static_cast<std::uint64_t>(weights_.tellp());
        const std::size_t bytes = elements.size() * sizeof(T);
        struct {
            std::uint32_t magic = 0xDEADBEEF;
            Element element;
            std::uint64_t bytes, offset, padding = 0, reserved[4] = {};
        } record{.element = element, .bytes = bytes, .offset = place + 64};
        static_assert(sizeof(record) == 64);
        weights_.write(reinterpret_cast<const char*>(&record), 64);
        weights_.write(reinterpret_cast<const char*>(elements.data()), static_cast<std::streamsize>(bytes));
        weights_ << std::string((64 - bytes % 64) % 64, '\0');
        ++constantCount_;
        return fmt::format("BLOBFILE(path = string(\"@model_path/weights/weight.bin\"), offset = uint64({}))",
                           place);
    }

    std::uint64_t random() { return random_ = random_ * 6364136223846793005u + 1442695040888963407u; }

    std::filesystem::path folder_;
    bool hasTables_;
    std::ofstream weights_;
    std::string text_;
    std::vector<std::string> names_;  ///< of all weights so far
    std::vector<std::string> reused_; ///< names of the weights that repeatWeights() has chosen
    std::size_t nextReused_ = 0;      ///< index in reused_
    std::uint64_t random_ = 1;
    int nameCount_ = 0, packedWeightCount_ = 0;
    std::uint32_t constantCount_ = 0;
};
