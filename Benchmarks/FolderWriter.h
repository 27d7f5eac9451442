#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <fstream>
#include <string>
#include <vector>

/// Writes a compiled folder: the program text line by line, single-precision random weights beside it.
class FolderWriter {
public:
    explicit FolderWriter(const std::filesystem::path& folder) : folder_(folder) {
        std::filesystem::create_directories(folder / "weights");
        weights_.open(folder / "weights" / "weight.bin", std::ios::binary);
        weights_ << std::string(64, '\0');
    }

    static std::string type(const std::vector<int>& shape) {
        return fmt::format("tensor<fp32, [{}]>", fmt::join(shape, ", "));
    }

    std::string weight(const std::vector<int>& shape, float scale) {
        std::size_t count = 1;
        for (const int size : shape) count *= static_cast<std::size_t>(size);
        const auto place = static_cast<std::uint64_t>(weights_.tellp());
        struct {
            std::uint32_t mark = 0xDEADBEEF, element = 2;
            std::uint64_t bytes, offset, padding = 0, reserved[4] = {};
        } record{.bytes = count * 4, .offset = place + 64};
        static_assert(sizeof(record) == 64);
        weights_.write(reinterpret_cast<const char*>(&record), 64);
        std::vector<float> elements((count + 15) / 16 * 16);
        for (std::size_t i = 0; i < count; ++i) {
            random_ = random_ * 6364136223846793005u + 1442695040888963407u;
            elements[i] = (static_cast<float>(random_ >> 40) / (1 << 23) - 1) * scale;
        }
        weights_.write(reinterpret_cast<const char*>(elements.data()),
                       static_cast<std::streamsize>(elements.size() * 4));
        ++constants_;
        const std::string name = fmt::format("weight{}", ++count_);
        text_ += fmt::format("{0} {1} = const()[name = string(\"{1}\"), val = {0}(BLOBFILE(path = "
                             "string(\"@model_path/weights/weight.bin\"), offset = uint64({2})))];\n",
                             type(shape), name, place);
        return name;
    }

    /// Adds an operation with one result and returns its name.
    std::string add(const std::vector<int>& shape, const std::string& operation) {
        const std::string name = fmt::format("value{}", ++count_);
        text_ += fmt::format("{0} {1} = {2}[name = string(\"{1}\")];\n", type(shape), name, operation);
        return name;
    }

    void line(const std::string& text) { text_ += text + "\n"; }

    void finish(const std::string& parameters, const std::string& results) {
        std::ofstream(folder_ / "model.mil")
            << "program(1.3)\n[buildInfo = dict<string, string>({})]\n{\nfunc main<ios17>(" << parameters
            << ") {\n"
            << text_ << "} -> (" << results << ");\n}\n";
        // The header: how many constants, and version 2.
        const std::uint32_t header[] = {constants_, 2};
        weights_.seekp(0);
        weights_.write(reinterpret_cast<const char*>(header), sizeof(header));
        weights_.close();
    }

private:
    std::filesystem::path folder_;
    std::ofstream weights_;
    std::string text_;
    std::uint64_t random_ = 1;
    int count_ = 0;
    std::uint32_t constants_ = 0;
};
