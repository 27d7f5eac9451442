#include "Platform/Compute/VectorMath.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/HungarianAssignment.h"
#include "VantorAudio/Diarization/Offline/AHCClustering.h"
#include "VantorAudio/Diarization/Offline/CentroidLinkage.h"
#include "VantorAudio/Diarization/Offline/KMeansClustering.h"
#include "VantorAudio/Diarization/Offline/VBxClustering.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

using namespace vantor;
using platform::Matrix;
using testing::ElementsAre;

namespace {

constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();

constexpr double degree = std::numbers::pi / 180; ///< in radians

/// Returns points on the unit circle.
Matrix<double> directions(std::initializer_list<double> degrees) {
    Matrix<double> points;
    for (const double angle : degrees)
        points.appendRow(
            std::span<const double>(std::vector{std::cos(angle * degree), std::sin(angle * degree)}));
    return points;
}

/// Returns the distance between two points on the unit circle.
double distance(double degrees) { return 2 * std::sin(degrees / 2 * degree); }

/// Returns a row for each merge: the numbers of both clusters, their distance, and the number of points in
/// the new cluster. The new cluster gets the next number.
Matrix<double> merges(const Matrix<double>& points) {
    Matrix<double> merges(points.rows() - 1, 4);
    EXPECT_EQ(fastcluster_compute_centroid_linkage(points.values().data(), points.rows(), points.columns(),
                                                   merges.values().data(), merges.values().size()),
              0);
    return merges;
}

/// Speakers differ equally in the two features.
const VBxClustering vbx({}, /*psi=*/{1, 1});

KMeansClustering::Clustering kMeans(const Matrix<double>& points, int clusters) {
    return KMeansClustering::clusterWithCentroidsNInit(points, clusters, /*maxIterations=*/100, /*nInit=*/10,
                                                       /*baseSeed=*/0);
}

} // namespace

TEST(HungarianAssignment, MaximisesTheTotalScore) {
    struct Case {
        Matrix<double> scores;
        std::vector<int> expected; // the column chosen for each row; -1 for none
    };
    const std::vector<Case> cases{
        {{{.9, .8}, {.85, .1}}, {1, 0}}, // a greedy choice would take .9
        {{{.9, .1}, {.8, .2}, {.7, .6}}, {0, -1, 1}},
        {{{.5, .5}, {.5, .5}, {.5, .5}}, {0, 1, -1}},
        {{{.1, .9, .2}, {.3, .8, .1}}, {1, 0}},
        {{{notANumber, .1}, {.9, .8}}, {1, 0}},
        {Matrix<double>(2, 0), {-1, -1}},
        {{}, {}},
    };
    for (const auto& [scores, expected] : cases)
        EXPECT_EQ(HungarianAssignment::maxScoreAssignment(scores), expected);
}

TEST(KMeansClustering, TheGeneratorAndItsShuffleAreReproducible) {
    // The numbers must be the same everywhere, so that a recording always gives the same clusters.
    KMeansClustering::SeededRNG generator(0);
    EXPECT_EQ(generator.next(), 1442695040888963407u);
    EXPECT_EQ(generator.next(), 1876011003808476466u);
    EXPECT_EQ(generator.next(), 11166244414315200793u);

    const std::vector<std::pair<int, std::vector<std::size_t>>> cases{
        {0, {0, 1, 3, 2, 4}}, {1, {2, 3, 1, 0, 4}}, {42, {2, 1, 3, 4, 0}}};
    for (const auto& [seed, expected] : cases) {
        std::vector<std::size_t> order{0, 1, 2, 3, 4};
        KMeansClustering::SeededRNG(std::uint64_t(seed)).shuffle(order);
        EXPECT_EQ(order, expected) << seed;
    }
}

TEST(KMeansClustering, ClustersByDirection) {
    const Matrix<double> points{{1, 0}, {2, .2}, {0, 3}, {.1, 1}, {1, 1.1}};
    EXPECT_THAT(kMeans(points, 2).clusters, ElementsAre(0, 0, 1, 1, 1));
    EXPECT_THAT(kMeans(points, 3).clusters, ElementsAre(2, 2, 0, 0, 1));
    // With too many clusters, each point has its own.
    EXPECT_THAT(kMeans(points, 9).clusters, ElementsAre(0, 1, 2, 3, 4));
    EXPECT_EQ(kMeans(points, 9).centroids, points);
    EXPECT_THAT(kMeans(points, 0).clusters, ElementsAre(0, 0, 0, 0, 0));
}

TEST(AHCClustering, MergesClustersWithinTheThreshold) {
    const Matrix<double> fan = directions({0, 10, 90, 100, 45});
    const Matrix<double> axes{{1, 0}, {0, 1}, {0, 5}}; // length doesn't matter
    struct Case {
        Matrix<double> points;
        double threshold;
        std::vector<int> expected;
    };
    const std::vector<Case> cases{
        {fan, distance(5), {0, 1, 2, 3, 4}},
        {fan, distance(20), {0, 0, 1, 1, 2}},
        {fan, distance(45), {0, 0, 1, 1, 0}}, // 45 is nearer to 0 and 10 than to 90 and 100
        {fan, 3, {0, 0, 0, 0, 0}},            // no distance is greater than 2
        {fan, notANumber, {0, 1, 2, 3, 4}},
        {axes, 0, {0, 1, 1}},
        {{{0, 0}, {1, 0}}, .9, {0, 1}}, // silence has distance 1 to everybody
        {{{0, 0}, {1, 0}}, 1, {0, 0}},
        {{{1, 0}, {1, 0}, {notANumber, 0}}, 1, {0, 1, 2}}, // an invalid point prevents any merge
        {{{1, 0}}, .6, {0}},
        {{}, .6, {}},
    };
    for (const auto& [points, threshold, expected] : cases)
        EXPECT_EQ(AHCClustering::cluster(points, threshold), expected) << threshold;
}

/// The first two points are 1.41 apart. The third is closer to the middle between them: 1.22. So a threshold
/// of 1.3 allows the second merge, and with it the first.
TEST(AHCClustering, AnAllowedMergeIncludesTheEarlierOnes) {
    const Matrix<double> points{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    const Matrix<double> found = merges(points),
                         expected{{0, 1, std::sqrt(2.0), 2}, {2, 3, std::sqrt(1.5), 3}};
    for (std::size_t i = 0; i < 8; ++i) EXPECT_NEAR(found.values()[i], expected.values()[i], 1e-12) << i;

    EXPECT_THAT(AHCClustering::cluster(points, /*threshold=*/1.3), ElementsAre(0, 0, 0));
    EXPECT_THAT(AHCClustering::cluster(points, /*threshold=*/1.2), ElementsAre(0, 1, 2));
}

/// Compares with the naive method: always merge the closest two clusters, found by checking every pair.
TEST(AHCClustering, MergesInTheOrderOfTheClosestPairs) {
    KMeansClustering::SeededRNG generator(7);
    constexpr std::size_t count = 60, dimension = 5;
    Matrix<double> points(count, dimension);
    for (double& value : points.values()) value = double(generator.below(1'000'000)) / 1e6;

    const Matrix<double> found = merges(points);
    struct Cluster {
        std::size_t id;
        double size;
        std::vector<double> centroid;
    };
    std::vector<Cluster> clusters;
    for (std::size_t i = 0; i < count; ++i)
        clusters.push_back({i, 1, std::vector(points.row(i).begin(), points.row(i).end())});
    for (std::size_t merge = 0; merge + 1 < count; ++merge) {
        std::size_t first = 0, second = 1;
        double least = std::numeric_limits<double>::max();
        for (std::size_t a = 0; a < clusters.size(); ++a)
            for (std::size_t b = a + 1; b < clusters.size(); ++b) {
                const double distance = platform::squaredDistance(clusters[a].centroid, clusters[b].centroid);
                if (distance < least) std::tie(least, first, second) = std::tuple(distance, a, b);
            }
        Cluster &a = clusters[first], &b = clusters[second];
        enum Column { firstCluster, secondCluster, distanceBetween, size }; // see `merges`
        EXPECT_EQ(found(merge, firstCluster), double(a.id));
        EXPECT_EQ(found(merge, secondCluster), double(b.id));
        EXPECT_NEAR(found(merge, distanceBetween), std::sqrt(least), 1e-9);
        EXPECT_EQ(found(merge, size), a.size + b.size);
        for (std::size_t d = 0; d < dimension; ++d)
            a.centroid[d] = (a.size * a.centroid[d] + b.size * b.centroid[d]) / (a.size + b.size);
        Cluster joined{count + merge, a.size + b.size, a.centroid};
        clusters.erase(clusters.begin() + std::ptrdiff_t(second));
        clusters.erase(clusters.begin() + std::ptrdiff_t(first));
        clusters.push_back(std::move(joined));
    }
}

/// `elbos` shows how well the result fits after each iteration. The expected values guard the calculation
/// against unintended changes.
TEST(VBxClustering, EndsWhenAnIterationChangesNothing) {
    const VBxOutput output = vbx.refine({{1, 0}}, /*initialClusters=*/std::vector{0});
    ASSERT_EQ(output.elbos.size(), 2u);
    EXPECT_NEAR(output.elbos[0], -0.22794049, 1e-8);
    EXPECT_NEAR(output.elbos[1], -0.22794049, 1e-8);
}

TEST(VBxClustering, ASpeakerWithTooLittleEvidenceFades) {
    // The second speaker loses their only embedding. They stay active, with a tiny share (`pi`).
    const VBxOutput output =
        vbx.refine({{10, 0}, {10, 1}, {0, 10}}, /*initialClusters=*/std::vector{0, 0, 1});
    EXPECT_THAT(output.hardClusters, ElementsAre(0, 0, 0));
    EXPECT_EQ(output.assignedClusterCount(), 1);
    EXPECT_EQ(output.activeClusterCount(), 2);
    EXPECT_NEAR(output.pi[0], 0.999978, 1e-6);
    EXPECT_NEAR(output.pi[1], 0.000022, 1e-6);
    ASSERT_EQ(output.elbos.size(), 18u);
    EXPECT_NEAR(output.elbos.front(), -10.77225947, 1e-8);
    EXPECT_NEAR(output.elbos.back(), -9.84368934, 1e-8);
}

TEST(VBxClustering, CountsTheInitialSpeakers) {
    EXPECT_EQ(vbx.refine({}, {}).numClusters, 0);
    // Labels may have gaps: here, 2 stands for the second of two speakers.
    EXPECT_EQ(vbx.refine({{1, 0}, {0, 1}}, std::vector{0, 2}).gamma.columns(), 2u);
}

TEST(SpeakerCountConstraints, ReconcilesContradictoryCounts) {
    struct Row {
        int embeddings;
        std::optional<int> exactly, min, max;
        SpeakerCountConstraints expected;
    };
    const std::vector<Row> rows{
        {10, 3, 2, 5, {3, 3, 3}},     // the exact number counts
        {3, {}, 5, {}, {3, 3, 3}},    // each speaker needs an embedding
        {10, {}, 4, 2, {2, 2, 2}},    // the maximum counts
        {10, {}, 2, {}, {{}, 2, 10}}, // no contradiction
        {10, {}, -1, 0, {1, 1, 1}},   // there is at least one speaker
    };
    for (const Row& row : rows)
        EXPECT_EQ(SpeakerCountConstraints::resolve(row.embeddings, row.exactly, row.min, row.max),
                  row.expected);
}

TEST(SpeakerCountConstraints, ReclustersIfTheCountIsOutOfBounds) {
    const Matrix<double> embeddings = directions({0, 1, 90, 91, 180, 181});
    // "Winners" are speakers who are the most likely one for an embedding. "Active" are those with more than
    // a tiny share in the embeddings as a whole (`pi`). If one of these two counts is out of bounds, it is
    // corrected.
    const auto output = [&](int winners, int active) {
        VBxOutput result;
        result.numClusters = 4;
        result.gamma = Matrix<double>(6, 4, 0.0);
        for (int i = 0; i < 6; ++i) result.gamma(i, i % winners) = 1;
        result.pi.assign(4, 0);
        std::fill_n(result.pi.begin(), active, 1.0 / active);
        return result;
    };
    const SpeakerCountConstraints twoOrThree{.minSpeakers = 2, .maxSpeakers = 3};
    struct Row {
        int winners, active, wrongCount, corrected;
    };
    for (const Row& row : {Row{4, 2, 4, 3}, Row{3, 1, 1, 2}, Row{1, 3, 1, 2}}) {
        const auto forced =
            VBxClustering::applyConstraints(output(row.winners, row.active), embeddings, twoOrThree);
        EXPECT_TRUE(forced.wasAdjusted);
        EXPECT_EQ(forced.originalClusterCount, row.wrongCount);
        EXPECT_EQ(forced.numClusters, row.corrected);
        EXPECT_EQ(int(forced.centroids.rows()), row.corrected);
    }
    EXPECT_FALSE(VBxClustering::applyConstraints(output(2, 3), embeddings, twoOrThree).wasAdjusted);
    EXPECT_FALSE(VBxClustering::applyConstraints(output(4, 4), embeddings, std::nullopt).wasAdjusted);
}

TEST(Clustering, EndsWhenItsTaskIsCancelled) {
    const Matrix<double> points{{1, 0}, {0, 1}, {1, 1}};
    const std::vector<int> labels{0, 1, 1};
    const platform::Cancellation cancelled;
    cancelled.cancel();
    const platform::CancellationScope scope(cancelled);
    EXPECT_THROW(AHCClustering::cluster(points, 0.5), platform::CancellationError);
    EXPECT_THROW(vbx.refine(points, labels), platform::CancellationError);
    EXPECT_THROW(kMeans(points, 2), platform::CancellationError);
}
