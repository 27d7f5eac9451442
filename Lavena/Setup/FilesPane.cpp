#include "Lavena/Controls/Buttons.h"
#include "Lavena/Setup/Panes.h"
#include "Lavena/Texts/L.h"

namespace lavena {

namespace {

SymbolLabel* makeFolderSymbol() { return new SymbolLabel(Symbol::folder, Style::Colour::secondaryText); }

} // namespace

FilesPane::FilesPane(AppModel& model) : Pane(model) {
    auto* files = addSection(L::filesSection());
    files->add(makeToggle(L::saveFiles(), L::saveFilesHelp(), &LavenaSettings::saveTranscriptFiles));
    auto* path = new PathField(L::filesSection());
    auto* folder = files->add(sideBySide(
        {makeFolderSymbol(), path, makeButton(L::chooseFolder(), [this] { model_.chooseTranscriptFolder(); }),
         makeButton(L::openFolder(), [this] { model_.showTranscriptFolder(); })}));
    autoRefresh([=, this] {
        const platform::Path transcriptFolder = settings().transcriptFolderURL();
        path->setPath(transcriptFolder.string());
        folder->setVisible(settings().saveTranscriptFiles);
    });

    // Despite the names of the texts, this section is for all AI programs.
    auto* programs = addSection(L::claudeCode(), L::claudeCodeHelp());
    const auto add = [=, this](std::string_view name, const std::string& title,
                               std::string (AppModel::*text)() const) {
        programs->add(
            new CardRow(name, {}, makeCopyButton(title, [this, text] { return (model_.*text)(); })));
    };
    add("Claude Code", L::copyCommandShort(), &AppModel::claudeCodeCommand);
    add("Codex", L::copyCommandShort(), &AppModel::codexCommand);
    add("Gemini CLI", L::copyCommandShort(), &AppModel::geminiCommand);
    add(L::otherPrograms(), L::copyConfigShort(), &AppModel::mcpJSONConfig);

    auto* data = new PathField(L::data());
    data->setPath(model_.databasePath().parent_path().string());
    addSection(L::data(), L::dataHelp())
        ->add(sideBySide(
            {makeFolderSymbol(), data, makeButton(L::showInFinder(), [this] { model_.showDataFolder(); })}));
}

} // namespace lavena
