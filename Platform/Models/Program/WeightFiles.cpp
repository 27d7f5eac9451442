#include "Platform/Models/Program/WeightFiles.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/System/Files.h"

#include <cstring>
#include <limits>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

constexpr std::size_t recordBytes = 64;
constexpr std::uint32_t version = 2;
constexpr std::uint32_t recordMark = 0xDEADBEEF;
constexpr std::uint64_t alignment = 64;

struct Record {
    std::uint32_t mark;
    std::uint32_t element;
    std::uint64_t byteCount;
    std::uint64_t offset;
};

bool isStoredAs(ElementType element, std::uint32_t code) {
    using enum ElementType;
    static const std::map<ElementType, std::uint32_t> codes{
        {fp16, 1},  {fp32, 2},   {uint8, 3},  {int8, 4},   {bf16, 5},   {int16, 6},  {uint16, 7}, {int4, 8},
        {uint1, 9}, {uint2, 10}, {uint4, 11}, {uint3, 12}, {uint6, 13}, {int32, 14}, {uint32, 15}};
    if (element == boolean) return code == codes.at(uint8) || code == codes.at(int8);
    const auto found = codes.find(element);
    return found != codes.end() && found->second == code;
}

std::shared_ptr<const MemoryMap> open(const Path& folder, const std::string& name) {
    const Path path = weightPath(folder, name);
    try {
        auto file = std::make_shared<const MemoryMap>(path);
        std::uint32_t header[2];
        if (file->size() < recordBytes)
            throw MLModelError(Reason::damaged, "\"" + path.string() + "\" is too short for a weight file.");
        std::memcpy(header, file->data(), sizeof header);
        if (header[1] != version)
            throw MLModelError(Reason::damaged, "\"" + path.string() + "\" is no weight file.");
        return file;
    } catch (const FileError& error) {
        throw MLModelError(Reason::missing, error.what());
    }
}

} // namespace

Path weightPath(const Path& folder, const std::string& name) {
    constexpr std::string_view prefix = "@model_path/";
    const auto path =
        name.starts_with(prefix) ? files::joinedSafely(folder, name.substr(prefix.size())) : std::nullopt;
    if (!path) throw MLModelError(Reason::damaged, "The program names a weight file outside its folder.");
    return *path;
}

std::int64_t checkedCount(const Shape& shape) {
    std::int64_t count = 1;
    for (const std::int64_t size : shape)
        if (size < 0 || __builtin_mul_overflow(count, size, &count) ||
            count > std::numeric_limits<std::int64_t>::max() / 64)
            throw MLModelError(Reason::damaged, "A constant has an impossible shape.");
    return count;
}

std::size_t packedBytes(ElementType element, std::int64_t count) {
    return (static_cast<std::size_t>(count) * static_cast<std::size_t>(bitsOf(element)) + 7) / 8;
}

Constant WeightFiles::read(const std::string& name, std::uint64_t offset, ElementType element,
                           const Shape& shape) {
    auto found = files_.find(name);
    if (found == files_.end()) found = files_.emplace(name, open(folder_, name)).first;
    const std::shared_ptr<const MemoryMap>& file = found->second;

    const auto refuse = [&](const char* why) {
        throw MLModelError(Reason::damaged, "\"" + name + "\" holds no constant at " +
                                                std::to_string(offset) + ": " + why + ".");
    };
    if (offset > file->size() || file->size() - offset < recordBytes) refuse("the file ends before it");
    Record record;
    std::memcpy(&record, file->data() + offset, sizeof record);
    if (record.mark != recordMark) refuse("its mark is missing");
    if (!isStoredAs(element, record.element)) refuse("it is of another element type");
    const std::size_t needed = packedBytes(element, checkedCount(shape));
    if (record.byteCount < needed) refuse("it has too few elements");
    if (record.offset % alignment != 0) refuse("its data is not aligned");
    if (record.offset > file->size() || file->size() - record.offset < record.byteCount)
        refuse("its data lies outside the file");

    Constant constant;
    constant.element = element;
    constant.shape = shape;
    constant.data = std::shared_ptr<const std::byte>(file, file->data() + record.offset);
    constant.byteCount = needed;
    return constant;
}

} // namespace platform::network
