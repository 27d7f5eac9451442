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

void ChunkProcessor::Job::report(int index, std::size_t windowCount, const WindowFrames& frames,
                                 const RecognizedTokens& tokens) const {
    const AsrManager::WindowHandler handler = manager.windowHandler();
    if (!handler) return;
    handler({.index = index,
             .windowCount = int(windowCount),
             .startSeconds = frames.decodeStart * ASRConstants::secondsPerEncoderFrame,
             .endSeconds = frames.end * ASRConstants::secondsPerEncoderFrame,
             .text = convertTokensToText(idsOf(tokens), vocabulary())});
}

RecognizedTokens ChunkProcessor::Job::merged(const std::vector<RecognizedTokens>& decoded,
                                             const std::vector<std::optional<WindowFrames>>& frames) const {
    RecognizedTokens all;
    for (std::size_t i = 0; i < decoded.size(); ++i) {
        std::optional<TokenMerge::SeamWindows> seam;
        if (manager.config().seamTimingRealignment && i > 0 && frames[i - 1] && frames[i])
            seam = {*frames[i - 1], *frames[i]};
        all = TokenMerge::mergeChunks(all, decoded[i], rules, seam);
    }
    return all;
}

ChunkProcessor::Sound ChunkProcessor::read(std::int64_t firstSample, std::int64_t end) const {
    Sound sound{std::vector<float>(ASRConstants::maxModelSamples), int(std::max(end - firstSample, 0L))};
    sampleSource->copySamples(std::span(sound.samples).first(std::size_t(sound.count)), firstSample);
    return sound;
}

RecognizedTokens ChunkProcessor::decode(const Job& job, const Sound& sound, TdtWindowPlacement placement) {
    if (sound.count == 0) return {};
    placement.language = job.language;
    const int frames = int(ASRConstants::calculateEncoderFrames(sound.count));
    TdtDecoderState state(versionInfo(job.models().version).decoderLayers);
    const TdtHypothesis decoded = job.manager
                                      .infer(job.loaded,
                                             {.samples = sound.samples,
                                              .originalLength = sound.count,
                                              .actualAudioFrames = frames - placement.contextFrameAdjustment},
                                             state, placement)
                                      .hypothesis;
    const std::size_t count = decoded.ySequence.size();
    if (decoded.timestamps.size() != count || decoded.tokenConfidences.size() != count)
        throw ASRError::processingFailed("Token, timestamp, and confidence arrays are misaligned");
    RecognizedTokens tokens;
    for (std::size_t i = 0; i < count; ++i)
        tokens.push_back({decoded.ySequence[i], decoded.timestamps[i], decoded.tokenConfidences[i],
                          decoded.tokenDurations.size() == count ? decoded.tokenDurations[i] : 0});
    return tokens;
}

RecognizedTokens ChunkProcessor::decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                        bool isEndInNextWindow) {
    TdtWindowPlacement placement{.contextFrameAdjustment = int(window.contextSamples / frameSamples),
                                 // Otherwise a token that reaches the window's end would be lost.
                                 .isLastChunk = window.isLastChunk || !isEndInNextWindow,
                                 .globalFrameOffset = window.frames().decodeStart};
    if (window.warmupSamples > 0) {
        placement.emitTokensAfterGlobalFrame = int(window.start / frameSamples);
        placement.initialTimeIndexOverride = 0;
    }
    return decode(job, sound, placement);
}

ASRResult ChunkProcessor::process(const AsrManager& manager, double startSeconds,
                                  const ProgressHandler& progressHandler,
                                  std::optional<Language> language) const {
    Job job{.manager = manager,
            .loaded = manager.requireLoaded(),
            .progressHandler = progressHandler,
            .language = language,
            .levels = levels(),
            .rules = {.overlapSeconds = overlapSeconds}};
    job.rules.caseVariantIds = TokenMerge::caseVariantCanonicalIds(job.vocabulary());
    if (job.models().version != AsrModelVersion::tdtJa)
        job.rules.spliceSafeTokenIds = TokenMerge::spliceSafeTokenIds(job.vocabulary());

    const bool arbitrates = manager.config().dualDecodeArbitration &&
                            !manager.melChunkContext(&job.models()) &&
                            versionInfo(job.models().version).isV3Family;
    const RecognizedTokens tokens = arbitrates ? processWithDualDecodeArbitration(job) : decodeWindows(job);
    return manager.makeResult(*job.loaded.text, decodedTokens(tokens), totalSamples, startSeconds);
}

RecognizedTokens ChunkProcessor::decodeWindows(const Job& job) const {
    const AsrModels& models = job.models();
    const std::vector<PlannedWindow> windows =
        plan(models.version, job.manager.melChunkContext(&models), !models.encoderLadder.empty(), job.levels);
    std::vector<std::optional<WindowFrames>> frames;
    for (const PlannedWindow& window : windows) frames.emplace_back(window.frames());

    const int concurrency = job.manager.config().parallelChunkConcurrency;
    if (concurrency > 1)
        AppLogger("ChunkProcessor")
            .debug(fmt::format("ChunkProcessor using worker pool of size {}", concurrency));
    std::vector<RecognizedTokens> decoded(windows.size());
    Workers<RecognizedTokens> workers(concurrency, [&](std::size_t index, RecognizedTokens tokens) {
        decoded[index] = std::move(tokens);
        job.report(int(index), windows.size(), *frames[index], decoded[index]);
    });
    for (const PlannedWindow& window : windows) {
        platform::checkCancellation();
        const auto sound = std::make_shared<const Sound>(read(window.firstSample(), window.audioEnd));
        // Windows overlap, unless they meet in a pause.
        const bool isEndInNextWindow = &window != &windows.back() && (&window)[1].start < window.audioEnd;
        workers.add(std::size_t(window.index), [&job, &window, sound, isEndInNextWindow] {
            return decode(job, *sound, window, isEndInNextWindow);
        });
        if (job.progressHandler && !window.isLastChunk)
            job.progressHandler(double(window.chunkEnd) / double(totalSamples));
    }
    workers.finish();

    RecognizedTokens tokens = TokenMerge::enforceMonotonicTimestamps(job.merged(decoded, frames));
    if (decoded.size() < 2) return tokens;
    tokens = TokenMerge::collapseSeamWordDuplicates(tokens, job.vocabulary(), overlapSeconds);
    if (tokens.size() < 2 || !job.manager.config().seamGapRepair) return tokens;
    return repairSeamGaps(std::move(tokens), job);
}

} // namespace vantor
