#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Assistant/CLIChat.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/LavenaPrompt.h"
#include "Platform/System/Folders.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena {

using platform::Path;

void AppModel::setEngine(ChatEngine engine) {
    Impl& impl = *impl_;
    impl.engineCheckCancellation.cancel();
    ++impl.latestEngineCheck; // the cancelled check is no longer the latest, so its result is ignored
    impl.setEngineCheck({});
    update([engine](LavenaSettings& settings) { settings.chatEngine = rawValue(engine); });
}

void AppModel::setLocalProgramsAllowed(bool allowed) {
    update([allowed](LavenaSettings& settings) {
        settings.allowLocalPrograms = allowed;
        if (!allowed) settings.chatEngine = rawValue(ChatEngine::api);
    });
    if (allowed) refreshPrograms();
}

bool AppModel::assistantReady() const {
    const ChatEngine engine = state().settings.engine();
    if (engine == ChatEngine::api) return state().hasAPIKey;
    return state().cliPaths && state().cliPaths->contains(std::string(rawValue(engine)));
}

void AppModel::refreshPrograms() {
    using Paths = std::map<std::string, std::string>;
    impl_->background.run(
        [find = impl_->services.findProgram] {
            Paths paths;
            for (const ChatEngine engine : allChatEngines) {
                const bool isProgram = executable(engine).has_value(); // false for the API
                if (!isProgram) continue;
                if (const auto file = find(engine)) paths.emplace(rawValue(engine), file->string());
            }
            return paths;
        },
        [impl = impl_.get()](const std::shared_future<Paths>& paths) {
            impl->state.cliPaths = paths.get();
            impl->changed(Change::programs);
        });
}

/// Returns a function with which a task gets the path of the engine's program. It searches only if the last
/// search hasn't found the program, and throws CLIRunError if there is none.
std::function<Path()> AppModel::Impl::programFinder(ChatEngine engine) const {
    std::optional<Path> foundBefore;
    if (state.cliPaths)
        if (const auto path = state.cliPaths->find(std::string(rawValue(engine)));
            path != state.cliPaths->end())
            foundBefore = path->second;
    return [engine, foundBefore, find = services.findProgram] {
        const auto program = foundBefore ? foundBefore : find(engine);
        if (!program) throw CLIRunError::notFound(std::string(*executable(engine)));
        return *program;
    };
}

std::optional<std::string> AppModel::Impl::programModel(ChatEngine engine) const {
    const auto model = state.settings.cliModels.find(std::string(rawValue(engine)));
    return model != state.settings.cliModels.end() ? std::optional(model->second) : std::nullopt;
}

void AppModel::Impl::setEngineCheck(EngineCheck check) {
    state.engineCheck = std::move(check);
    changed(Change::programs);
}

void AppModel::checkEngine() {
    Impl& impl = *impl_;
    const ChatEngine engine = state().settings.engine();
    if (!executable(engine) || state().engineCheck.kind == EngineCheck::Case::running) return;
    impl.setEngineCheck({EngineCheck::Case::running});
    const int checkNumber = ++impl.latestEngineCheck;
    const auto message = JSONValue::object({{"role", "user"}, {"content", L::engineCheckPrompt()}});
    impl.engineCheckCancellation = impl.background.run(
        [engine, message, find = impl.programFinder(engine), model = impl.programModel(engine)] {
            // The system prompt is in Polish, but asks for answers in the language of the question.
            return CLIChat::answer(engine, find(), model, LavenaPrompt::systemPL, {message});
        },
        [this, &impl, engine, checkNumber](const std::shared_future<std::string>& answer) {
            EngineCheck check;
            try {
                const auto text =
                    platform::text::trimmed(answer.get(), platform::text::Space::blanksAndBreaks);
                // The first 80 characters are enough to show that the program answers.
                check = {EngineCheck::Case::ok, std::string(platform::text::prefix(text, 80))};
                // If the program was installed after the last search, the window doesn't know it yet.
                if (!state().cliPaths || !state().cliPaths->contains(std::string(rawValue(engine))))
                    refreshPrograms();
            } catch (const std::exception& failure) {
                check = {EngineCheck::Case::failed, L::describe(failure)};
            }
            // The user may have chosen another engine meanwhile.
            if (checkNumber == impl.latestEngineCheck && state().settings.engine() == engine)
                impl.setEngineCheck(std::move(check));
        });
}

// Registering the transcript server with AI programs

namespace {

/// Quotes text for a shell: in double quotes, or in single quotes if it has characters that are special in
/// double quotes.
std::string quoted(const std::string& text) {
    if (text.find_first_of("\"$`\\!") == text.npos) return '"' + text + '"';
    return "'" + platform::text::replacing(text, "'", "'\\''") + "'";
}

} // namespace

/// Returns the command that starts the transcript server. If the database isn't in the usual place, the
/// command names it, because AI programs don't pass the user's environment on.
std::string AppModel::Impl::serverCommand() const {
    const std::string program = quoted(services.transcriptServer.string());
    return hasCustomDataFolder() ? "env LAVENA_DB=" + quoted(services.databasePath.string()) + " " + program
                                 : program;
}

bool AppModel::Impl::hasCustomDataFolder() const {
    return services.databasePath != platform::folders::home() / ".local/share/Lavena/lavena.sqlite";
}

std::string AppModel::claudeCodeCommand() const {
    return "claude mcp add --scope user lavena -- " + impl_->serverCommand();
}
std::string AppModel::codexCommand() const { return "codex mcp add lavena -- " + impl_->serverCommand(); }
/// Without `--scope user`, Gemini CLI would register the server for the current folder only, and refuse to do
/// so in the home folder.
std::string AppModel::geminiCommand() const {
    return "gemini mcp add --scope user lavena " + impl_->serverCommand();
}

std::string AppModel::mcpJSONConfig() const {
    const AppServices& services = impl_->services;
    JSONValue::Object server{{"command", services.transcriptServer.string()}};
    if (impl_->hasCustomDataFolder())
        server["env"] = JSONValue::object({{"LAVENA_DB", services.databasePath.string()}});
    return JSONValue::object({{"mcpServers", JSONValue::object({{"lavena", std::move(server)}})}})
        .serializedString();
}

} // namespace lavena
