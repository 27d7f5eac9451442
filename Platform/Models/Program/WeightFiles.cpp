#include "Platform/Models/Program/WeightFiles.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/Models/Memory.h"
#include "Platform/System/Files.h"

#include <atomic>
#include <limits>
#include <utility>

namespace platform::network {
namespace {

using Reason = MLModelError::Reason;

/// The start of a weight file.
struct Header {
    std::uint32_t notNeeded;
    std::uint32_t version;
};
constexpr std::uint32_t supportedVersion = 2;

/// Describes a constant in a weight file.
struct Record {
    std::uint32_t magic; ///< always `recordMagic`
    std::uint32_t elementCode;
    std::uint64_t byteCount;
    std::uint64_t offset; ///< where the data starts in the file
};
constexpr std::uint32_t recordMagic = 0xDEADBEEF;
constexpr std::size_t recordBytes = 64; // of the header and of each record, with padding
constexpr std::uint64_t alignment = 64; // of the data, in bytes

/// Whether `code` stands for this element type in a weight file. Booleans are stored as 8-bit integers.
bool isStoredAs(ElementType element, std::uint32_t code) {
    using enum ElementType;
    static const std::map<ElementType, std::uint32_t> codes{
        {fp16, 1},  {fp32, 2},   {uint8, 3},  {int8, 4},   {bf16, 5},   {int16, 6},  {uint16, 7}, {int4, 8},
        {uint1, 9}, {uint2, 10}, {uint4, 11}, {uint3, 12}, {uint6, 13}, {int32, 14}, {uint32, 15}};
    if (element == boolean) return code == codes.at(uint8) || code == codes.at(int8);
    const auto found = codes.find(element);
    return found != codes.end() && found->second == code;
}

} // namespace

void throwUnreadable(const FileError& error) {
    switch (error.kind) {
    case FileError::Case::notFound:
        throw MLModelError(Reason::missing, error.what());
    case FileError::Case::isAFolder:
    case FileError::Case::notAFolder:
        throw MLModelError(Reason::damaged, error.what());
    default: // not `damaged`, because a fresh copy of the model wouldn't help
        throw MLModelError(Reason::unsupported, error.what());
    }
}

/// Reads a file. Doesn't map it, because the program would crash if it were truncated. `read` is thread-safe.
class WeightFiles::OpenFile : public std::enable_shared_from_this<OpenFile> {
public:
    explicit OpenFile(const Path& path) : path_(path), file_(path, File::Mode::read), size_(file_.size()) {
        if (size_ < recordBytes)
            throw MLModelError(Reason::damaged, "\"" + path.string() + "\" is too short for a weight file.");
        Header header;
        read(0, &header, sizeof header);
        if (header.version != supportedVersion)
            throw MLModelError(Reason::damaged, "\"" + path.string() + "\" is not a weight file.");
    }

    std::uint64_t size() const { return size_; }

    void read(std::uint64_t offset, void* to, std::size_t bytes) {
        const std::lock_guard lock(mutex_);
        try {
            file_.seek(offset);
            if (file_.read(to, bytes) == bytes) return;
        } catch (const FileError& error) {
            throwUnreadable(error);
        }
        throw MLModelError(Reason::damaged,
                           "\"" + path_.string() + "\" was truncated while it was being read.");
    }

    /// Returns the data at an offset. All constants at this place share the same object. Not thread-safe.
    std::shared_ptr<const ConstantData> data(std::uint64_t offset, std::size_t bytes) {
        std::weak_ptr<const ConstantData>& shared = sharedData_[{offset, bytes}];
        if (auto existing = shared.lock()) return existing;
        const auto readData = [file = shared_from_this(), offset, bytes] {
            const auto memory = std::static_pointer_cast<std::byte>(allocate(bytes));
            file->read(offset, memory.get(), bytes);
            return std::shared_ptr<const std::byte>(memory);
        };
        auto data = std::make_shared<const ConstantData>(readData);
        shared = data;
        return data;
    }

private:
    const Path path_;
    std::mutex mutex_; ///< guards `file_`
    File file_;
    const std::uint64_t size_;
    std::map<std::pair<std::uint64_t, std::size_t>, std::weak_ptr<const ConstantData>> sharedData_;
};

std::uint64_t ConstantData::nextUniqueNumber() {
    static std::atomic<std::uint64_t> last = 0;
    return ++last;
}

std::shared_ptr<const std::byte> ConstantData::getWithMutexHeld() const {
    if (!read_) return kept_;
    auto data = cached_.lock();
    if (!data) cached_ = data = read_();
    return data;
}

std::shared_ptr<const std::byte> ConstantData::get() const {
    const std::lock_guard lock(mutex_);
    return getWithMutexHeld();
}

void ConstantData::keep() const {
    const std::lock_guard lock(mutex_);
    kept_ = getWithMutexHeld();
    read_ = nullptr;
}

Path weightPath(const Path& folder, const std::string& name) {
    constexpr std::string_view prefix = "@model_path/";
    const auto path =
        name.starts_with(prefix) ? files::joinedSafely(folder, name.substr(prefix.size())) : std::nullopt;
    if (!path)
        throw MLModelError(Reason::damaged,
                           "The program refers to a weight file outside the model's folder.");
    return *path;
}

std::int64_t checkedCount(const Shape& shape) {
    constexpr std::int64_t maxBitsPerElement = 64;
    constexpr std::int64_t maxCount = std::numeric_limits<std::int64_t>::max() / maxBitsPerElement;
    std::int64_t count = 1;
    for (const std::int64_t size : shape)
        if (size < 0 || __builtin_mul_overflow(count, size, &count) || count > maxCount)
            throw MLModelError(Reason::damaged, "A constant has an invalid shape.");
    return count;
}

std::size_t packedBytes(ElementType element, std::int64_t count) {
    return (static_cast<std::size_t>(count) * static_cast<std::size_t>(bitsOf(element)) + 7) / 8;
}

Constant WeightFiles::find(const std::string& name, std::uint64_t offset, ElementType element,
                           const Shape& shape) {
    auto found = files_.find(name);
    if (found == files_.end()) {
        const Path path = weightPath(folder_, name);
        try {
            found = files_.emplace(name, std::make_shared<OpenFile>(path)).first;
        } catch (const FileError& error) {
            throwUnreadable(error);
        }
    }
    OpenFile& file = *found->second;

    const auto refuse = [&](const char* why) {
        throw MLModelError(Reason::damaged, "\"" + name + "\" has no valid constant at offset " +
                                                std::to_string(offset) + ": " + why + ".");
    };
    // The file is untrusted, so all numbers are checked before they are used.
    if (offset > file.size() || file.size() - offset < recordBytes) refuse("unexpected end of file");
    Record record;
    file.read(offset, &record, sizeof record);
    if (record.magic != recordMagic) refuse("wrong magic number");
    if (!isStoredAs(element, record.elementCode)) refuse("wrong element type");
    const std::size_t neededBytes = packedBytes(element, checkedCount(shape));
    if (record.byteCount < neededBytes) refuse("too few elements");
    if (record.offset % alignment != 0) refuse("its data is not aligned");
    if (record.offset > file.size() || file.size() - record.offset < record.byteCount)
        refuse("its data extends beyond the end of the file");

    Constant constant;
    constant.element = element;
    constant.shape = shape;
    constant.data = file.data(record.offset, neededBytes);
    constant.byteCount = neededBytes;
    return constant;
}

} // namespace platform::network
