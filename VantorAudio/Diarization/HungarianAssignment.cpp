#include "VantorAudio/Diarization/HungarianAssignment.h"

#include <algorithm>
#include <cmath>

namespace vantor::HungarianAssignment {

std::vector<int> solve(std::span<const std::int64_t> costSquare, int n) {
    constexpr std::int64_t infinity = (std::int64_t(1) << 61) - 1; // higher than any cost
    // Rows are added one by one. Each takes its cheapest column, and may move earlier rows to other columns.
    // Rows and columns count from 1, because column 0 is a dummy from which each row starts its search.
    std::vector<std::int64_t> rowPotential(n + 1), columnPotential(n + 1), minCost(n + 1);
    std::vector<int> rowOfColumn(n + 1), previousColumn(n + 1);
    std::vector<char> used(n + 1);

    for (int row = 1; row <= n; ++row) {
        rowOfColumn[0] = row;
        std::fill(minCost.begin(), minCost.end(), infinity);
        std::fill(used.begin(), used.end(), 0);
        int column = 0;
        // Find the cheapest way to a free column. It may lead over columns whose rows then have to move.
        do {
            used[column] = 1;
            const int current = rowOfColumn[column];
            std::int64_t delta = infinity;
            int next = 0;
            for (int j = 1; j <= n; ++j) {
                if (used[j]) continue;
                const std::int64_t reduced = costSquare[std::size_t(current - 1) * n + (j - 1)] -
                                             rowPotential[current] - columnPotential[j];
                if (reduced < minCost[j]) {
                    minCost[j] = reduced;
                    previousColumn[j] = column;
                }
                if (minCost[j] < delta) {
                    delta = minCost[j];
                    next = j;
                }
            }
            for (int j = 0; j <= n; ++j) {
                if (used[j]) {
                    rowPotential[rowOfColumn[j]] += delta;
                    columnPotential[j] -= delta;
                } else {
                    minCost[j] -= delta;
                }
            }
            column = next;
        } while (rowOfColumn[column] != 0);
        // Move the rows along this way, from its end to its start. The new row gets the first column.
        while (column != 0) {
            const int previous = previousColumn[column];
            rowOfColumn[column] = rowOfColumn[previous];
            column = previous;
        }
    }

    std::vector<int> columns(n, -1);
    for (int j = 1; j <= n; ++j)
        if (rowOfColumn[j] != 0) columns[rowOfColumn[j] - 1] = j - 1;
    return columns;
}

std::vector<int> maxScoreAssignment(const platform::Matrix<double>& scores) {
    const int rows = int(scores.rows()), columns = int(scores.columns());
    if (columns == 0) return std::vector<int>(rows, -1);

    // The solver looks for the lowest total cost, so a high score becomes a low cost. Scores that aren't
    // finite are replaced by one that is lower than all others.
    double maxScore = 0, replacement = -1;
    bool anyFinite = false;
    for (double score : scores.values()) {
        if (!std::isfinite(score)) continue;
        maxScore = anyFinite ? std::max(maxScore, score) : score;
        replacement = anyFinite ? std::min(replacement, score - 1) : score - 1;
        anyFinite = true;
    }

    const int n = std::max(rows, columns);
    std::vector<std::int64_t> costs(std::size_t(n) * n, 0);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            const double score = scores(row, column);
            const double cost = maxScore - (std::isfinite(score) ? score : replacement);
            costs[std::size_t(row) * n + column] = std::llround(cost * 1e6); // keeps six decimal places
        }

    std::vector<int> assignment = solve(costs, n);
    assignment.resize(rows);
    for (int& column : assignment)
        if (column >= columns) column = -1;
    return assignment;
}

} // namespace vantor::HungarianAssignment
