// The second half of OfflineDiarizerManager, which groups embeddings into speakers.
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/System/Date.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Offline/AHCClustering.h"
#include "VantorAudio/Diarization/Offline/ConstrainedClusterAssignment.h"
#include "VantorAudio/Diarization/Offline/EmbeddingExport.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineReconstruction.h"
#include "VantorAudio/Diarization/Offline/VBxClustering.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>

namespace vantor {
namespace {

using platform::Matrix;
using platform::clocks::steadySeconds;
using Case = OfflineDiarizationError::Case;

const AppLogger& logger() {
    static const AppLogger instance("OfflineDiarizer");
    return instance;
}

/// Returns the indices of the "training embeddings", from which the speakers are determined. These are the
/// embeddings with only finite values or, if there are none, all of them: the clustering needs at least one.
std::vector<std::size_t> selectTrainingEmbeddings(const std::vector<TimedEmbedding>& embeddings) {
    std::vector<std::size_t> selected;
    for (std::size_t i = 0; i < embeddings.size(); ++i) {
        const auto& values = embeddings[i].embedding256;
        if (std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); }))
            selected.push_back(i);
    }
    if (selected.empty()) {
        selected.resize(embeddings.size());
        std::iota(selected.begin(), selected.end(), 0);
    }
    return selected;
}

Matrix<double> selectRows(const Matrix<double>& matrix, const std::vector<std::size_t>& rows) {
    Matrix<double> selected;
    for (std::size_t row : rows) selected.appendRow(matrix.row(row));
    return selected;
}

/// Returns the mean embedding of each label. Labels count from 0.
Matrix<double> computeCentroidsFromClusters(const Matrix<double>& embeddings,
                                            const std::vector<int>& clusters) {
    std::vector<int> members(std::size_t(*std::max_element(clusters.begin(), clusters.end())) + 1);
    Matrix<double> centroids(members.size(), embeddings.columns());
    for (std::size_t i = 0; i < clusters.size(); ++i) {
        platform::addScaled(centroids.row(clusters[i]), 1, embeddings.row(i));
        ++members[clusters[i]];
    }
    for (std::size_t i = 0; i < members.size(); ++i) platform::scale(centroids.row(i), 1.0 / members[i]);
    return centroids;
}

/// Returns one centroid per speaker, except for those whose overall share (`pi`) is close to 0. If the
/// speaker count was forced (`wasAdjusted`), the centroids are known already. Otherwise, each is the mean of
/// all embeddings, weighted by the speaker's share in each (`gamma`). If there were no features to refine,
/// the initial clusters apply.
Matrix<double> computeCentroids(const Matrix<double>& embeddings, const VBxOutput& refined,
                                const std::vector<int>& initialClusters) {
    if (refined.wasAdjusted && !refined.centroids.empty()) return refined.centroids;
    Matrix<double> centroids;
    for (std::size_t speaker = 0; speaker < refined.pi.size(); ++speaker) {
        if (!(refined.pi[speaker] > VBxOutput::activeClusterEpsilon)) continue;
        std::vector<double> sum(embeddings.columns(), 0);
        double total = 0;
        for (std::size_t i = 0; i < embeddings.rows(); ++i) {
            const double weight = refined.gamma(i, speaker);
            if (!(weight > 0)) continue;
            platform::addScaled(sum, weight, embeddings.row(i));
            total += weight;
        }
        if (total > 0) platform::scale(sum, 1 / total);
        centroids.appendRow(std::span<const double>(sum));
    }
    return centroids.empty() ? computeCentroidsFromClusters(embeddings, initialClusters) : centroids;
}

Matrix<double> normalized(Matrix<double> rows) {
    for (std::size_t i = 0; i < rows.rows(); ++i) {
        const double squares = platform::dotProduct(rows.row(i), rows.row(i));
        if (squares > 0) platform::scale(rows.row(i), 1 / std::sqrt(squares));
    }
    return rows;
}

/// Assigns each embedding to the speaker with the best score; ties go to the lower index.
std::vector<int> assignEmbeddings(const Matrix<double>& scores) {
    std::vector<int> assignments;
    for (std::size_t i = 0; i < scores.rows(); ++i) {
        int best = 0;
        double bestScore = -std::numeric_limits<double>::infinity();
        for (std::size_t k = 0; k < scores.columns(); ++k)
            if (scores(i, k) > bestScore) {
                bestScore = scores(i, k);
                best = int(k);
            }
        assignments.push_back(best);
    }
    return assignments;
}

/// Returns a table with one row per chunk and one column per local speaker (number within the chunk). It
/// holds the index of the speaker in the whole recording.
Matrix<int> buildChunkAssignments(const SegmentationOutput& segmentation,
                                  const std::vector<TimedEmbedding>& embeddings,
                                  const std::vector<int>& assignments) {
    Matrix<int> table(std::size_t(segmentation.numChunks), std::size_t(segmentation.numSpeakers),
                      ConstrainedClusterAssignment::noSpeaker);
    for (std::size_t i = 0; i < embeddings.size(); ++i) {
        const int chunk = embeddings[i].chunkIndex, speaker = embeddings[i].speakerIndex;
        if (chunk >= 0 && chunk < segmentation.numChunks && speaker >= 0 &&
            speaker < segmentation.numSpeakers)
            table(std::size_t(chunk), std::size_t(speaker)) = assignments[i];
    }
    return table;
}

std::vector<ChunkEmbedding> buildPublicChunkEmbeddings(const std::vector<TimedEmbedding>& embeddings,
                                                       const std::vector<int>& assignments) {
    std::vector<ChunkEmbedding> result;
    for (std::size_t i = 0; i < embeddings.size(); ++i) {
        const TimedEmbedding& embedding = embeddings[i];
        result.push_back({fmt::format("S{}", assignments[i] + 1), embedding.chunkIndex,
                          embedding.speakerIndex, embedding.startTime, embedding.endTime,
                          embedding.embedding256, embedding.rho128}); // rho: features for the clustering
    }
    return result;
}

} // namespace

DiarizationResult OfflineDiarizerManager::cluster(const PreparedDiarization& prepared) const {
    const OfflineDiarizerModels& models = loadedModels();
    const auto& embeddings = prepared.timedEmbeddings;
    if (embeddings.empty()) throw OfflineDiarizationError(Case::noSpeechDetected);

    const double start = steadySeconds();
    Matrix<double> embeddingFeatures, rhoFeatures; // rho: the embeddings after the PLDATransform
    for (const TimedEmbedding& embedding : embeddings) {
        embeddingFeatures.appendRow(std::span(embedding.embedding256));
        rhoFeatures.appendRow(std::span(embedding.rho128));
    }
    const std::vector<std::size_t> training = selectTrainingEmbeddings(embeddings);
    const Matrix<double> trainingEmbeddings = selectRows(embeddingFeatures, training);
    logger().debug(fmt::format("Clustering will use {}/{} embeddings (NaN filtered)", training.size(),
                               embeddings.size()));

    const auto& settings = config_.clustering;
    const std::vector<int> initialClusters = AHCClustering::cluster(trainingEmbeddings, settings.threshold);
    std::optional<SpeakerCountConstraints> constraints;
    if (settings.numSpeakers || settings.minSpeakers || settings.maxSpeakers)
        constraints = SpeakerCountConstraints::resolve(int(training.size()), settings.numSpeakers,
                                                       settings.minSpeakers, settings.maxSpeakers);
    const VBxOutput refined = VBxClustering::applyConstraints(
        VBxClustering(config_, models.pldaPsi).refine(selectRows(rhoFeatures, training), initialClusters),
        trainingEmbeddings, constraints);

    const Matrix<double> centroids = computeCentroids(trainingEmbeddings, refined, initialClusters);
    const Matrix<double> scores =
        platform::multiplyByTransposed(normalized(std::move(embeddingFeatures)), normalized(centroids));
    std::vector<int> assignments;
    // The voices in a chunk are normally different people. But if the number of speakers was forced
    // (`wasAdjusted`), there may be fewer speakers than voices, so let several voices get the same speaker.
    if (settings.constrainedAssignment && !refined.wasAdjusted && centroids.rows() >= 2) {
        std::vector<int> chunkIndices;
        for (const TimedEmbedding& embedding : embeddings) chunkIndices.push_back(embedding.chunkIndex);
        assignments = ConstrainedClusterAssignment::assign(scores, chunkIndices);
    } else {
        assignments = assignEmbeddings(scores);
    }
    const Matrix<int> chunkAssignments =
        buildChunkAssignments(prepared.segmentation, embeddings, assignments);
    const double clusteringSeconds = steadySeconds() - start;
    std::map<int, int> histogram;
    for (int assignment : assignments) ++histogram[assignment];
    logger().debug(fmt::format("Clustering completed in {}s with {} centroids (assignment histogram: {})",
                               platform::numbers::toText(clusteringSeconds), centroids.rows(), histogram));

    OfflineReconstruction::SpanEmbedder spanEmbedder; // for speech in which no speaker was recognised
    if (config_.zeroVoteReembed.enabled) {
        const OfflineEmbeddingExtractor extractor(models.fbankModel, models.embeddingModel, std::nullopt,
                                                  config_);
        spanEmbedder = [extractor, source = prepared.audioSource](
                           double from, double to) -> std::optional<std::vector<float>> {
            try {
                return extractor.embedSpan(*source, from, to);
            } catch (const platform::CancellationError&) {
                throw;
            } catch (const std::exception&) {
                return std::nullopt; // OfflineReconstruction then logs a warning, and guesses the speaker
            }
        };
    }

    DiarizationResult result;
    result.segments = OfflineReconstruction(config_).buildSegments(prepared.segmentation, chunkAssignments,
                                                                   centroids, spanEmbedder);
    result.speakerDatabase = OfflineReconstruction::buildSpeakerDatabase(result.segments);
    if (const auto& path = config_.exportSettings.embeddingsPath) {
        exportEmbeddings(embeddings, assignments, *path);
        logger().info(fmt::format("Exported {} embeddings to {}", embeddings.size(), *path));
    }
    if (config_.exposeChunkEmbeddings)
        result.chunkEmbeddings = buildPublicChunkEmbeddings(embeddings, assignments);

    const double wallSeconds = prepared.prepareWallSeconds + steadySeconds() - start;
    const double postProcessingSeconds =
        std::max(0.0, wallSeconds - prepared.segmentationSeconds - prepared.embeddingExtractionSeconds -
                          clusteringSeconds);
    result.timings.emplace(models.compilationDuration, prepared.audioLoadingSeconds,
                           prepared.segmentationSeconds, prepared.embeddingExtractionSeconds,
                           clusteringSeconds, postProcessingSeconds);
    return result;
}

} // namespace vantor
