#include "LavenaTranscription/WhisperTranscriber.h"

#include "Auralex/Core/Auralex.h"
#include "LavenaCore/Settings/ModelLocator.h"
#include "LavenaCore/Storage/LavenaPaths.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <exception>

namespace lavena {

using auralex::Auralex;
using Settings = WhisperTranscriber::Settings;
using LocalModel = Settings::LocalModel;
using Phase = WhisperTranscriber::Phase;

namespace {

bool haveSameModel(const Settings& a, const Settings& b) {
    return a.model == b.model && a.downloadBase == b.downloadBase && a.bundledBase == b.bundledBase;
}

/// Returns how much of a model has been downloaded, from 0 to 1. That is the share of its bytes, if its size
/// is known. `shareOfFiles` is less exact, because two files make up nearly all of a model.
double shareOfDownload(const Settings& settings, double shareOfFiles) {
    const SpeechModelOption* model = SpeechModelOption::option(settings.model);
    if (!model) return shareOfFiles;
    const auto bytes = ModelLocator::downloadedBytes(settings.model, settings.downloadBase);
    return std::min(double(bytes) / (model->approxSizeMB * 1e6), 1.0);
}

/// Which of the model's files to download. To find damaged ones, all files that are already there are
/// checked.
enum class Download { missingFiles, missingAndDamagedFiles };

LocalModel download(const Settings& settings, const WhisperTranscriber::PhaseCallback& onPhase,
                    Download what) {
    const bool verifiesFiles = what == Download::missingAndDamagedFiles;
    onPhase({Phase::Kind::downloading, 0});
    const auto folder = Auralex::download(
        settings.model,
        {.id = std::string(ModelLocator::repo),
         .downloadBase = settings.downloadBase,
         .verifiesFiles = verifiesFiles},
        [&](const platform::Progress& progress) {
            const double shareOfFiles = progress.fractionCompleted();
            // shareOfDownload() counts the bytes on the disk, which include those of damaged files.
            onPhase({Phase::Kind::downloading,
                     verifiesFiles ? shareOfFiles : shareOfDownload(settings, shareOfFiles)});
        });
    return {folder, settings.downloadBase};
}

std::shared_ptr<Auralex> load(const LocalModel& model, const Settings& settings,
                              const WhisperTranscriber::PhaseCallback& onPhase) {
    onPhase({Phase::Kind::loading});
    auralex::AuralexConfig config;
    config.downloadBase = settings.downloadBase;
    config.modelFolder = model.folder;
    // A model that was shipped with the program may lack the tokenizer, which is then downloaded.
    config.tokenizerFolder = ModelLocator::hasTokenizer(model.base) ? model.base : settings.downloadBase;
    config.logLevel = tensyl::Logging::LogLevel::error;
    config.prewarm = false;
    config.load = true;
    return std::make_shared<Auralex>(config);
}

std::shared_ptr<Auralex> makeEngine(const Settings& settings,
                                    const WhisperTranscriber::PhaseCallback& onPhase) {
    auto model = settings.localModel();
    if (!model) model = download(settings, onPhase, Download::missingFiles);
    try {
        return load(*model, settings, onPhase);
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error&) {
        // The files may be damaged, for example because a download was interrupted. So they are checked and
        // downloaded again below. That isn't possible for a model that was shipped with the program.
        if (model->base != settings.downloadBase) throw;
    }
    return load(download(settings, onPhase, Download::missingAndDamagedFiles), settings, onPhase);
}

} // namespace

Settings::Settings() : downloadBase(ModelLocator::downloadBase(LavenaPaths::databasePath())) {}

Settings::Settings(const LavenaSettings& settings, platform::Path base)
    : model(settings.speechModel),
      language(settings.whisperLanguage()),
      vocabularyPrompt(settings.vocabularyPrompt()),
      downloadBase(std::move(base)) {}

std::optional<LocalModel> Settings::localModel() const {
    if (const auto folder = ModelLocator::localFolder(model, downloadBase))
        return LocalModel{*folder, downloadBase};
    if (!bundledBase) return std::nullopt;
    const auto folder = ModelLocator::localFolder(model, *bundledBase);
    return folder ? std::optional(LocalModel{*folder, *bundledBase}) : std::nullopt;
}

Settings WhisperTranscriber::settings() const {
    std::lock_guard lock(mutex_);
    return settings_;
}

void WhisperTranscriber::update(const Settings& settings) {
    std::shared_ptr<Auralex> unused;
    {
        std::lock_guard lock(mutex_);
        if (!haveSameModel(settings, settings_)) unused = std::move(engine_);
        settings_ = settings;
        promptTokens_.reset();
        loaded_.notify_all(); // nobody needs to wait for the old model any more
    }
    // Freeing a large model takes a while, so it is left to a background task.
    if (unused) platform::Task<>([unused = std::move(unused)] {});
}

bool WhisperTranscriber::isReady() const {
    std::lock_guard lock(mutex_);
    return engine_ != nullptr;
}

void WhisperTranscriber::prepare(const PhaseCallback& onPhase) { loadedEngine(onPhase); }

std::string WhisperTranscriber::transcribe(std::span<const float> samples) {
    return recognise(samples, {.withoutTimestamps = true}).text;
}

RecognisedSpeech WhisperTranscriber::transcribeWithRoughTimes(std::span<const float> samples) {
    // Without timestamps in its text, the model is faster, but the times of the words are less exact.
    return recognise(samples, {.withoutTimestamps = true, .wordTimestamps = true});
}

RecognisedSpeech WhisperTranscriber::transcribeWords(std::span<const float> samples) {
    return recognise(samples, {.wordTimestamps = true});
}

/// Returns the engine for the chosen model, and loads the model if necessary. If the user chooses another one
/// meanwhile, two models may load at once, but never the same one twice.
std::shared_ptr<Auralex> WhisperTranscriber::loadedEngine(const PhaseCallback& onPhase) {
    const PhaseCallback report = onPhase ? onPhase : [](Phase) {};
    const platform::CancellationHandler wake([this] {
        std::lock_guard lock(mutex_);
        loaded_.notify_all();
    });
    std::unique_lock lock(mutex_);
    // If another thread is loading the same model, wait for that.
    loaded_.wait(lock, [this] {
        const bool isLoading = std::ranges::any_of(
            loading_, [this](const Settings& other) { return haveSameModel(other, settings_); });
        return engine_ || !isLoading || platform::isCancelled();
    });
    platform::checkCancellation();
    std::shared_ptr<Auralex> engine = engine_;
    if (!engine) {
        const Settings wanted = settings_;
        loading_.push_back(wanted);
        lock.unlock();
        std::exception_ptr failure;
        try {
            engine = makeEngine(wanted, report);
        } catch (...) {
            failure = std::current_exception();
        }
        lock.lock();
        std::erase(loading_, wanted);
        loaded_.notify_all();
        if (failure) std::rethrow_exception(failure);
        if (haveSameModel(wanted, settings_)) engine_ = engine;
    }
    lock.unlock();
    report({Phase::Kind::ready});
    return engine;
}

RecognisedSpeech WhisperTranscriber::recognise(std::span<const float> samples,
                                               auralex::DecodingOptions options) {
    const std::shared_ptr<Auralex> engine = loadedEngine();
    {
        std::lock_guard lock(mutex_);
        options.language = settings_.language;
        options.promptTokens = promptTokens_;
        const auto tokenizer = engine->tokenizer();
        if (!promptTokens_ && settings_.vocabularyPrompt && tokenizer) {
            // The model reads the vocabulary as if somebody had said it before the utterance. It is given as
            // tokens, the model's numbers for pieces of text. Special tokens don't stand for text, so they
            // are removed.
            options.promptTokens = tokenizer->encode(" " + *settings_.vocabularyPrompt);
            std::erase_if(*options.promptTokens,
                          [&](int token) { return token >= tokenizer->specialTokens().specialTokenBegin; });
            // Don't keep the tokens of a model that the user has just replaced.
            if (engine == engine_) promptTokens_ = options.promptTokens;
        }
    }
    options.detectLanguage = !options.language;
    options.skipSpecialTokens = true;

    // The engine reads sound in windows of 30 s, and skips a window that would begin in the sound's last
    // second. So it would ignore an utterance of less than a second. Silence makes such utterances longer.
    constexpr std::size_t shortest = 17'600; // 1.1 s
    std::vector<float> padded;
    if (samples.size() < shortest) {
        padded.assign(samples.begin(), samples.end());
        padded.resize(shortest);
        samples = padded;
    }

    std::vector<std::string> texts;
    RecognisedSpeech speech;
    for (const auto& result : engine->transcribe(samples, options)) {
        texts.push_back(result->text.get());
        for (const auto& word : result->allWords()) speech.words.push_back({word.word, word.start, word.end});
    }
    const std::string text = platform::text::joined(texts, " ");
    speech.text = platform::text::trimmed(text, platform::text::Space::blanksAndBreaks);
    return speech;
}

} // namespace lavena
