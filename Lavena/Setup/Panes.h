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
    void addBackground();            ///< the settings for autostart and the tray icon
    QWidget* makeIndicatorChoices(); ///< buttons to choose how the tray icon shows a recording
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
    QWidget* makeStartBlockerRow(); ///< says why no recording can start at the moment
    QWidget* makeCallApps();
    QWidget* makeActiveHours(); ///< the times of day between which calls are recorded automatically
    void addSpeech();
    QWidget* makeVocabulary();
    void addModel();
    void saveVocabulary(); ///< does nothing if it is saved already

    TextField* vocabulary_;
    QTimer* vocabularySaveTimer_;
};

/// Has the settings of the assistant, which answers questions about a meeting.
class AssistantPane : public Pane {
public:
    explicit AssistantPane(AppModel& model);

private:
    bool usesLocalProgram() const; ///< whether an AI program on this computer answers, and not the API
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
/// All panes, in the order of `SetupPane`. If one is missing, the code doesn't compile, because a Text has no
/// default value.
extern const std::array<PaneChoice, std::size_t(SetupPane::count)> paneChoices;

} // namespace lavena
