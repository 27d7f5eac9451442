#include "Platform/Models/Memory.h"

#include "Platform/System/Host.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <sys/mman.h>

namespace platform::network {
namespace {

constexpr std::size_t largePage = 2 << 20; // 2 MiB, the size of a huge page

std::atomic<std::uint64_t> failures = 0;

[[noreturn]] void throwBadAlloc() {
    ++failures;
    throw std::bad_alloc();
}

/// Allocates memory directly from the system instead of the heap. It returns to the system as soon as it is
/// freed and doesn't fragment the heap.
std::shared_ptr<void> allocatePages(std::size_t bytes) {
    // Linux grants more memory than there is, and kills programs that then use it. So requests of 1 GiB or
    // more are compared with the available memory first.
    constexpr std::size_t large = std::size_t{1} << 30;
    if (bytes >= large && bytes >= host::availableMemory()) throwBadAlloc();
    const std::size_t mapped = bytes + largePage; // leaves room to align the start
    void* const block = mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED) throwBadAlloc();
    const std::shared_ptr<void> memory(block, [mapped](void* start) { munmap(start, mapped); });
    const auto address = (reinterpret_cast<std::uintptr_t>(block) + largePage - 1) / largePage * largePage;
    auto* const start = reinterpret_cast<void*>(address);
    // Matrix products jump between rows that are kilobytes apart. With huge pages, the processor translates
    // their addresses several times as fast. A remainder smaller than a huge page stays in small ones. A
    // system without huge pages ignores the request.
    (void)madvise(start, bytes / largePage * largePage, MADV_HUGEPAGE);
    return {memory, start};
}

} // namespace

std::shared_ptr<void> allocate(std::size_t bytes) {
    // The heap is faster for small blocks, because the system clears every page that it provides.
    constexpr std::size_t heapLimit = 1 << 20; // 1 MiB
    if (bytes >= heapLimit) return allocatePages(bytes);
    constexpr std::size_t cacheLine = 64;
    void* const block = std::aligned_alloc(cacheLine, bytes / cacheLine * cacheLine + cacheLine);
    if (!block) throwBadAlloc();
    return {block, std::free};
}

std::uint64_t failedAllocations() { return failures; }

} // namespace platform::network
