#include "VantorAudio/Diarization/Offline/ConstrainedClusterAssignment.h"

#include "VantorAudio/Diarization/HungarianAssignment.h"

#include <map>

namespace vantor::ConstrainedClusterAssignment {

std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices) {
    std::map<int, std::vector<std::size_t>> rowsOfChunk;
    for (std::size_t row = 0; row < scores.rows(); ++row) rowsOfChunk[chunkIndices[row]].push_back(row);

    std::vector<int> assignments(scores.rows(), noSpeaker);
    for (const auto& [chunk, rows] : rowsOfChunk) {
        platform::Matrix<double> chunkScores;
        for (std::size_t row : rows) chunkScores.appendRow(scores.row(row));
        const std::vector<int> columns = HungarianAssignment::maxScoreAssignment(chunkScores);
        for (std::size_t i = 0; i < rows.size(); ++i)
            if (columns[i] >= 0) assignments[rows[i]] = columns[i];
    }
    return assignments;
}

} // namespace vantor::ConstrainedClusterAssignment
