#pragma once

#include "Lavena/Model/AppState.h"
#include "Lavena/Setup/Pane.h"
#include "LavenaCore/Texts/Text.h"

#include <array>
#include <string_view>

class QTimer;

namespace lavena {

class TextField;

/// What is still missing, permissions, autostart and tray icon, updates and support.
class GeneralPane : public Pane {
public:
    explicit GeneralPane(AppModel& model);

private:
    bool isReady() const;
    void addReadiness();
    void addPermissions();
    void addBackground();
    QWidget* makeIndicators();
    void addUpdates();
    void addSupport();
};

/// When a recording starts automatically, and how it is transcribed.
class RecordingPane : public Pane {
public:
    explicit RecordingPane(AppModel& model);
    ~RecordingPane() override;

protected:
    void hideEvent(QHideEvent* event) override;

private:
    void addAutomaticStart();
    QWidget* makeBlocker();
    QWidget* makeApps();
    QWidget* makeHours();
    void addSpeech();
    QWidget* makeVocabulary();
    void addModel();
    void saveVocabulary(); ///< if there are unsaved changes

    TextField* vocabulary_;
    QTimer* vocabularySave_;
};

/// The assistant, which answers questions about a meeting.
class AssistantPane : public Pane {
public:
    explicit AssistantPane(AppModel& model);

private:
    bool usesProgram() const;
    void addProvider();
    void addKey();
    void saveKey(QLineEdit& field);
    void addAdvanced();
    void addProgram();
};

/// Where the transcripts are, and how other programs read them.
class FilesPane : public Pane {
public:
    explicit FilesPane(AppModel& model);
};

/// How the setup offers a pane.
struct PaneChoice {
    std::string_view name; ///< names the file of its snapshot
    Text title;
    Pane* (*make)(AppModel&);
};
/// One for each `SetupPane`, in that order. If one is missing, this doesn't compile.
extern const std::array<PaneChoice, std::size_t(SetupPane::count)> paneChoices;

} // namespace lavena
