#include "VantorAudio/Diarization/HungarianAssignment.h"

#include <algorithm>
#include <cmath>

namespace vantor::HungarianAssignment {

std::vector<int> solve(std::span<const std::int64_t> costSquare, int n) {
    constexpr std::int64_t infinity = (std::int64_t(1) << 61) - 1; // higher than any cost
    // Rows are added one by one. Each takes its cheapest column, and may move earlier rows to other columns.
    // Potentials are subtracted from the costs, so that none is negative and each row's own column costs 0.
    // Rows and columns count from 1, because column 0 is a dummy from which each row starts its search.
    const auto cost = [&](int row, int column) {
        return costSquare[std::size_t(row - 1) * n + (column - 1)]; // n x n costs, row by row
    };
    std::vector<std::int64_t> rowPotential(n + 1), columnPotential(n + 1), minCost(n + 1);
    std::vector<int> rowOfColumn(n + 1), previousColumn(n + 1);
    std::vector<char> visited(n + 1);

    for (int row = 1; row <= n; ++row) {
        rowOfColumn[0] = row;
        std::fill(minCost.begin(), minCost.end(), infinity);
        std::fill(visited.begin(), visited.end(), 0);
        int column = 0;
        // Find the cheapest path to a free column. It may lead over columns whose rows then have to move.
        do {
            visited[column] = 1;
            const int currentRow = rowOfColumn[column];
            std::int64_t delta = infinity;
            int next = 0;
            for (int j = 1; j <= n; ++j) {
                if (visited[j]) continue;
                const std::int64_t reducedCost =
                    cost(currentRow, j) - rowPotential[currentRow] - columnPotential[j];
                if (reducedCost < minCost[j]) {
                    minCost[j] = reducedCost;
                    previousColumn[j] = column;
                }
                if (minCost[j] < delta) {
                    delta = minCost[j];
                    next = j;
                }
            }
            for (int j = 0; j <= n; ++j) {
                if (visited[j]) {
                    rowPotential[rowOfColumn[j]] += delta;
                    columnPotential[j] -= delta;
                } else {
                    minCost[j] -= delta;
                }
            }
            column = next;
        } while (rowOfColumn[column] != 0);
        // Follow the path back to the dummy column, and move each row one step towards the free column.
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
    double highest = -INFINITY, lowest = INFINITY;
    for (double score : scores.values()) {
        if (!std::isfinite(score)) continue;
        highest = std::max(highest, score);
        lowest = std::min(lowest, score);
    }
    if (lowest > highest) highest = lowest = 0; // no score is finite
    const double replacement = lowest - 1;

    const int n = std::max(rows, columns);
    std::vector<std::int64_t> costs(std::size_t(n) * n, 0);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            const double score = scores(row, column);
            const double cost = highest - (std::isfinite(score) ? score : replacement);
            costs[std::size_t(row) * n + column] = std::llround(cost * 1e6); // keeps six decimal places
        }

    std::vector<int> assignment = solve(costs, n);
    assignment.resize(rows);
    for (int& column : assignment)
        if (column >= columns) column = -1;
    return assignment;
}

} // namespace vantor::HungarianAssignment
