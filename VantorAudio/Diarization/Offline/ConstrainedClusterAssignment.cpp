#include "VantorAudio/Diarization/Offline/ConstrainedClusterAssignment.h"

#include "VantorAudio/Diarization/HungarianAssignment.h"

#include <map>

namespace vantor::ConstrainedClusterAssignment {

std::vector<int> assign(const platform::Matrix<double>& scores, std::span<const int> chunkIndices) {
    std::map<int, std::vector<std::size_t>> rowsOfWindow;
    for (std::size_t row = 0; row < scores.rows(); ++row) rowsOfWindow[chunkIndices[row]].push_back(row);

    std::vector<int> assignments(scores.rows(), -2);
    for (const auto& [window, rows] : rowsOfWindow) {
        platform::Matrix<double> windowScores;
        for (std::size_t row : rows) windowScores.appendRow(scores.row(row));
        const std::vector<int> columns = HungarianAssignment::maxScoreAssignment(windowScores);
        for (std::size_t i = 0; i < rows.size(); ++i)
            if (columns[i] >= 0) assignments[rows[i]] = columns[i];
    }
    return assignments;
}

} // namespace vantor::ConstrainedClusterAssignment
