#include "lavena_cli/FileSource.h"

#include <algorithm>
#include <span>

namespace lavena::cli {

void FileSource::start() {
    constexpr std::size_t chunkSize = 1600; // 0.1 s
    for (std::span<const float> rest = samples_; !rest.empty();) {
        const auto next = rest.first(std::min(chunkSize, rest.size()));
        onSamples({next});
        rest = rest.subspan(next.size());
    }
    samples_ = std::vector<float>();         // "= {}" would keep the memory
    onSamples({std::vector<float>(16'000)}); // a second of silence ends the last utterance
}

} // namespace lavena::cli
