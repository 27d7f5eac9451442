#include "VantorAudio/Transducer/ChunkProcessor.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/AsrManager.h"
#include "VantorAudio/Transducer/Workers.h"

#include <fmt/format.h>

#include <algorithm>
#include <span>
#include <utility>

namespace vantor {

namespace {

constexpr std::int64_t frameSamples = ASRConstants::samplesPerEncoderFrame;

std::vector<int> idsOf(const HeardTokens& tokens) {
    std::vector<int> ids;
    for (const HeardToken& token : tokens) ids.push_back(token.token);
    return ids;
}

DecodedTokens decodedTokens(const HeardTokens& tokens) {
    DecodedTokens lists{.ids = idsOf(tokens)};
    for (const HeardToken& token : tokens) {
        lists.timestamps.push_back(token.timestamp);
        lists.confidences.push_back(token.confidence);
        lists.durations.push_back(token.duration);
    }
    return lists;
}

} // namespace

void ChunkProcessor::Job::report(int index, std::size_t windowCount, const WindowFrames& frames,
                                 const HeardTokens& tokens) const {
    const AsrManager::WindowHandler handler = caller.windowHandler();
    if (!handler) return;
    handler({.index = index,
             .windowCount = int(windowCount),
             .startSeconds = frames.decodeStart * ASRConstants::secondsPerEncoderFrame,
             .endSeconds = frames.end * ASRConstants::secondsPerEncoderFrame,
             .text = recognizer.convertTokensToText(idsOf(tokens))});
}

HeardTokens ChunkProcessor::Job::merged(const std::vector<HeardTokens>& heard,
                                        const std::vector<std::optional<WindowFrames>>& frames) const {
    HeardTokens all;
    for (std::size_t i = 0; i < heard.size(); ++i) {
        std::optional<TokenMerge::SeamWindows> seam;
        if (recognizer.config().seamTimingRealignment && i > 0 && frames[i - 1] && frames[i])
            seam = {*frames[i - 1], *frames[i]};
        all = TokenMerge::mergeChunks(all, heard[i], rules, seam);
    }
    return all;
}

ChunkProcessor::Sound ChunkProcessor::read(std::int64_t firstSample, std::int64_t end) const {
    Sound sound{std::vector<float>(ASRConstants::maxModelSamples), int(std::max(end - firstSample, 0L))};
    sampleSource->copySamples(std::span(sound.samples).first(std::size_t(sound.count)), firstSample);
    return sound;
}

HeardTokens ChunkProcessor::decode(const Job& job, const Sound& sound, TdtWindowPlacement placement) {
    if (sound.count == 0) return {};
    placement.language = job.language;
    const int frames = int(ASRConstants::calculateEncoderFrames(sound.count));
    TdtDecoderState state(job.recognizer.decoderLayerCount());
    const TdtHypothesis heard =
        job.recognizer
            .executeMLInferenceWithTimings({.samples = sound.samples,
                                            .originalLength = sound.count,
                                            .actualAudioFrames = frames - placement.contextFrameAdjustment},
                                           state, placement)
            .hypothesis;
    const std::size_t count = heard.ySequence.size();
    if (heard.timestamps.size() != count || heard.tokenConfidences.size() != count)
        throw ASRError::processingFailed("Token, timestamp, and confidence arrays are misaligned");
    HeardTokens tokens;
    for (std::size_t i = 0; i < count; ++i)
        tokens.push_back({heard.ySequence[i], heard.timestamps[i], heard.tokenConfidences[i],
                          heard.tokenDurations.size() == count ? heard.tokenDurations[i] : 0});
    return tokens;
}

HeardTokens ChunkProcessor::decode(const Job& job, const Sound& sound, const PlannedWindow& window,
                                   bool isEndHeardAgain) {
    TdtWindowPlacement placement{.contextFrameAdjustment = int(window.contextSamples / frameSamples),
                                 // Otherwise a token that reaches the window's end would be lost.
                                 .isLastChunk = window.isLastChunk || !isEndHeardAgain,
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
    const auto models = manager.asrModels();
    if (!models) throw ASRError::notInitialized();
    // The caller's may be given other models meanwhile.
    const AsrManager recognizer(manager.config(), *models);
    const auto vocabulary = recognizer.vocabulary();
    Job job{.recognizer = recognizer,
            .caller = manager,
            .progressHandler = progressHandler,
            .language = language,
            .vocabulary = vocabulary,
            .rules = {.caseVariantIds = TokenMerge::caseVariantCanonicalIds(*vocabulary),
                      .overlapSeconds = overlapSeconds}};
    if (models->version != AsrModelVersion::tdtJa)
        job.rules.spliceSafeTokenIds = TokenMerge::spliceSafeTokenIds(*vocabulary);

    const bool arbitrates = recognizer.config().dualDecodeArbitration && !recognizer.melChunkContext() &&
                            versionInfo(models->version).isV3Family;
    const HeardTokens tokens = arbitrates ? processWithDualDecodeArbitration(job) : decodeWindows(job);
    return recognizer.makeResult(decodedTokens(tokens), totalSamples, startSeconds);
}

HeardTokens ChunkProcessor::decodeWindows(const Job& job) const {
    const auto models = job.recognizer.asrModels();
    const std::vector<PlannedWindow> windows =
        plan(models->version, job.recognizer.melChunkContext(), !models->encoderLadder.empty());
    std::vector<std::optional<WindowFrames>> frames;
    for (const PlannedWindow& window : windows) frames.emplace_back(window.frames());

    const int atOnce = job.recognizer.config().parallelChunkConcurrency;
    if (atOnce > 1)
        AppLogger("ChunkProcessor").debug(fmt::format("ChunkProcessor using worker pool of size {}", atOnce));
    std::vector<HeardTokens> heard(windows.size());
    Workers<HeardTokens> workers(atOnce, [&](std::size_t index, HeardTokens tokens) {
        heard[index] = std::move(tokens);
        job.report(int(index), windows.size(), *frames[index], heard[index]);
    });
    for (const PlannedWindow& window : windows) {
        platform::checkCancellation();
        const auto sound = std::make_shared<const Sound>(read(window.firstSample(), window.audioEnd));
        const bool isEndHeardAgain = &window != &windows.back() && (&window)[1].start < window.audioEnd;
        workers.add(std::size_t(window.index), [&job, &window, sound, isEndHeardAgain] {
            return decode(job, *sound, window, isEndHeardAgain);
        });
        if (job.progressHandler && !window.isLastChunk)
            job.progressHandler(double(window.chunkEnd) / double(totalSamples));
    }
    workers.finish();

    HeardTokens tokens = TokenMerge::enforceMonotonicTimestamps(job.merged(heard, frames));
    if (heard.size() < 2) return tokens;
    tokens = TokenMerge::collapseSeamWordDuplicates(tokens, *job.vocabulary, overlapSeconds);
    if (tokens.size() < 2 || !job.recognizer.config().seamGapRepair) return tokens;
    return repairSeamGaps(std::move(tokens), job);
}

} // namespace vantor
