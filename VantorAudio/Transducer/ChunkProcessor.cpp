#include "VantorAudio/Transducer/ChunkProcessor.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/Workers.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <utility>

namespace vantor {

namespace {

constexpr std::int64_t frameSamples = ASRConstants::samplesPerEncoderFrame;

std::vector<int> idsOf(const RecognizedTokens& tokens) {
    std::vector<int> ids;
    for (const RecognizedToken& token : tokens) ids.push_back(token.token);
    return ids;
}

DecodedTokens decodedTokens(const RecognizedTokens& tokens) {
    DecodedTokens lists{.ids = idsOf(tokens)};
    for (const RecognizedToken& token : tokens) {
        lists.timestamps.push_back(token.timestamp);
        lists.confidences.push_back(token.confidence);
        lists.durations.push_back(token.duration);
    }
    return lists;
}

} // namespace

void ChunkProcessor::Job::report(std::size_t index, std::size_t windowCount, const PlannedWindow& window,
                                 const RecognizedTokens& tokens) const {
    const AsrManager::WindowHandler handler = manager.windowHandler();
    if (!handler) return;
    const WindowFrames frames = window.frames();
    handler({.index = int(index),
             .windowCount = int(windowCount),
             .startSeconds = frames.decodeStart * ASRConstants::secondsPerEncoderFrame,
             .endSeconds = frames.end * ASRConstants::secondsPerEncoderFrame,
             .text = convertTokensToText(idsOf(tokens), vocabulary())});
}

RecognizedTokens ChunkProcessor::Job::merged(const std::vector<RecognizedTokens>& decoded,
                                             const std::vector<PlannedWindow>& windows) const {
    RecognizedTokens all;
    for (std::size_t i = 0; i < decoded.size(); ++i) {
        // The seam is where the tokens of two windows are joined. If several ways to cut the recording were
        // compared, the last tokens may be from windows that aren't in `windows`.
        std::optional<TokenMerge::SeamWindows> seam;
        if (manager.config().seamTimingRealignment && i > 0 && i < windows.size())
            seam = {windows[i - 1].frames(), windows[i].frames()};
        all = TokenMerge::mergeChunks(all, decoded[i], rules, seam);
    }
    return all;
}

ChunkProcessor::Sound ChunkProcessor::read(std::int64_t firstSample, std::int64_t end) const {
    Sound sound{std::vector<float>(ASRConstants::maxModelSamples), int(std::max(end - firstSample, 0L))};
    sampleSource->copySamples(std::span(sound.samples).first(std::size_t(sound.count)), firstSample);
    return sound;
}

RecognizedTokens ChunkProcessor::decode(const Job& job, const Sound& sound, TdtWindowOptions options) {
    if (sound.count == 0) return {};
    options.language = job.language;
    // Decoding leaves out the mel context at the start, and as many frames at the end. If another window
    // follows, it contains these, too.
    const int endFrame =
        int(ASRConstants::calculateEncoderFrames(sound.count)) - options.contextFrameAdjustment;
    TdtDecoderState state(versionInfo(job.models().version).decoderLayers);
    const TdtHypothesis decoded =
        job.manager
            .infer(job.loaded,
                   {.samples = sound.samples, .originalLength = sound.count, .actualAudioFrames = endFrame},
                   state, options)
            .hypothesis;
    const std::vector<int>& ids = decoded.ySequence;
    const std::size_t count = ids.size();
    if (decoded.timestamps.size() != count || decoded.tokenConfidences.size() != count)
        throw ASRError::processingFailed("Token, timestamp, and confidence arrays are misaligned");
    RecognizedTokens tokens;
    for (std::size_t i = 0; i < count; ++i)
        tokens.push_back(
            {.token = ids[i],
             .timestamp = decoded.timestamps[i],
             .confidence = decoded.tokenConfidences[i],
             .duration = decoded.tokenDurations.size() == count ? decoded.tokenDurations[i] : 0});
    return tokens;
}

RecognizedTokens ChunkProcessor::decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                        bool overlapsNext) {
    // A token at the very end of a window may be missed. If the next window overlaps this one, it finds the
    // token. Otherwise, the end must be searched as in the last window of a recording.
    TdtWindowOptions options{.contextFrameAdjustment = int(window.contextSamples / frameSamples),
                             .isLastChunk = window.isLastChunk || !overlapsNext,
                             .globalFrameOffset = window.frames().decodeStart};
    // The warm-up is decoded, too, but its tokens aren't wanted.
    if (window.warmupSamples > 0) options.emitTokensAfterGlobalFrame = int(window.start / frameSamples);
    return decode(job, sound, options);
}

ASRResult ChunkProcessor::process(const AsrManager& manager, double startedAt,
                                  const ProgressHandler& progressHandler,
                                  std::optional<Language> language) const {
    Job job{.manager = manager,
            .loaded = manager.requireLoaded(),
            .progressHandler = progressHandler,
            .language = language,
            .loudness = measureLoudness(),
            .rules = {.overlapSeconds = overlapSeconds}};
    // Tokens such as "The" and "the" count as the same when windows are joined.
    job.rules.caseVariantIds = TokenMerge::caseVariantCanonicalIds(job.vocabulary());
    // To join two windows, their text is cut before one of these tokens. Japanese text has no marks between
    // words, so it may be cut anywhere.
    if (job.models().version != AsrModelVersion::tdtJa)
        job.rules.spliceSafeTokenIds = TokenMerge::spliceSafeTokenIds(job.vocabulary());

    // Several plans can be compared, which cut the recording into windows in different ways.
    const bool comparesPlans = manager.config().dualDecodeArbitration &&
                               !manager.usesMelContext(&job.models()) &&
                               versionInfo(job.models().version).isV3Family;
    const RecognizedTokens tokens =
        comparesPlans ? processWithDualDecodeArbitration(job) : decodeWindows(job);
    return manager.makeResult(*job.loaded.tokenInfo, decodedTokens(tokens), totalSamples, startedAt);
}

RecognizedTokens ChunkProcessor::decodeWindows(const Job& job) const {
    const AsrModels& models = job.models();
    const std::vector<PlannedWindow> windows =
        plan(models.version, job.manager.usesMelContext(&models),
             /*hasShortEncoders=*/!models.encoderLadder.empty(), job.loudness);
    const int concurrency = job.manager.config().parallelChunkConcurrency;
    if (concurrency > 1)
        AppLogger("ChunkProcessor")
            .debug(fmt::format("ChunkProcessor using worker pool of size {}", concurrency));
    std::vector<RecognizedTokens> decoded(windows.size());
    Workers<RecognizedTokens> workers(concurrency, [&](std::size_t index, RecognizedTokens tokens) {
        decoded[index] = std::move(tokens);
        job.report(index, windows.size(), windows[index], decoded[index]);
    });
    for (std::size_t i = 0; i < windows.size(); ++i) {
        platform::checkCancellation();
        const PlannedWindow& window = windows[i];
        const auto sound = std::make_shared<const Sound>(read(window.firstSample(), window.audioEnd));
        // Windows overlap, unless they meet in a pause.
        const bool overlapsNext = i + 1 < windows.size() && windows[i + 1].start < window.audioEnd;
        workers.add(
            i, [&job, &window, sound, overlapsNext] { return decode(job, *sound, window, overlapsNext); });
        // This runs ahead a little, as the latest windows are still being decoded.
        if (job.progressHandler && !window.isLastChunk)
            job.progressHandler(double(window.chunkEnd) / double(totalSamples));
    }
    workers.finish();

    RecognizedTokens tokens = TokenMerge::enforceMonotonicTimestamps(job.merged(decoded, windows));
    if (decoded.size() < 2) return tokens;
    tokens = TokenMerge::collapseSeamWordDuplicates(tokens, job.vocabulary(), overlapSeconds);
    if (tokens.size() < 2 || !job.manager.config().seamGapRepair) return tokens;
    return repairSeamGaps(std::move(tokens), job);
}

} // namespace vantor
