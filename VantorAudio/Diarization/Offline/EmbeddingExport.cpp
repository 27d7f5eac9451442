#include "VantorAudio/Diarization/Offline/EmbeddingExport.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Diarization/Offline/OfflineEmbeddingExtractor.h"

namespace vantor {

using platform::Json;

void exportEmbeddings(std::span<const TimedEmbedding> embeddings, std::span<const int> assignments,
                      const platform::Path& file) {
    // Written record by record: for a long meeting, a single JSON tree would take far more memory.
    std::string text = "[";
    for (std::size_t i = 0; i < embeddings.size(); ++i) {
        const TimedEmbedding& embedding = embeddings[i];
        if (i > 0) text += ',';
        text += Json::object({{"chunkIndex", embedding.chunkIndex},
                              {"speakerIndex", embedding.speakerIndex},
                              {"startFrame", embedding.startFrame},
                              {"endFrame", embedding.endFrame},
                              {"startTime", embedding.startTime},
                              {"endTime", embedding.endTime},
                              {"embedding256",
                               Json::Array(embedding.embedding256.begin(), embedding.embedding256.end())},
                              // The features that PLDATransform has made of the embedding.
                              {"rho128", Json::Array(embedding.rho128.begin(), embedding.rho128.end())},
                              {"cluster", i < assignments.size() ? assignments[i] : -1}})
                    .write();
    }
    platform::files::write(file, text + "]");
}

} // namespace vantor
