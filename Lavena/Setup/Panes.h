#pragma once

#include "Lavena/Model/AppState.h"
#include "Lavena/Setup/Pane.h"
#include "LavenaCore/Texts/Text.h"

#include <array>
#include <string_view>

class QTimer;

namespace lavena {

class TextField;

/// Shows whether Lavena is ready, and has the settings for permissions, autostart, tray icon and updates.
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

/// Has the settings for starting recordings automatically and for transcribing them.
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
    void saveVocabulary(); ///< does nothing if it is saved already

    TextField* vocabulary_;
    QTimer* vocabularySave_;
};

/// Has the settings of the assistant, which answers questions about a meeting.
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

/// Shows where the transcripts are, and how other programs can read them.
class FilesPane : public Pane {
public:
    explicit FilesPane(AppModel& model);
};

/// What the setup needs to know about a pane before it creates it.
struct PaneChoice {
    std::string_view name; ///< names its picture in takeSetupSnapshots()
    Text title;
    Pane* (*make)(AppModel&);
};
/// All panes, in the order of `SetupPane`. The compiler reports a pane that is missing.
extern const std::array<PaneChoice, std::size_t(SetupPane::count)> paneChoices;

} // namespace lavena
