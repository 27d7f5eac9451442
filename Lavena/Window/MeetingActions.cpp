#include "Lavena/Window/MeetingActions.h"

#include "Lavena/Controls/Alert.h"
#include "Lavena/Controls/Buttons.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Texts/L.h"

#include <QApplication>
#include <QDialog>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QMenu>
#include <QPointer>
#include <QVBoxLayout>

namespace lavena {

void MeetingActions::addTo(QMenu& menu, AppModel& model, const Meeting& meeting, QWidget* owner) {
    menu.addAction(escapedForButton(L::showFileInFinder()), &menu, // in the desktop's file manager
                   [&model, id = meeting.id] { model.revealTranscriptFile(id); });
    menu.addSeparator();
    menu.addAction(escapedForButton(L::rename()), &menu, [=, &model] { rename(model, meeting, owner); });
    menu.addAction(escapedForButton(L::askToDelete()), &menu,
                   [=, &model] { askToDelete(model, meeting, owner); })
        ->setEnabled(!model.state().recording.isProcessing(meeting.id));
}

void MeetingActions::rename(AppModel& model, const Meeting& meeting, QWidget* owner) {
    using Style::layoutUnits;
    QDialog dialog(owner);
    dialog.setWindowTitle(toQString(L::meetingName()));
    auto* column = new QVBoxLayout(&dialog);
    column->setContentsMargins(layoutUnits(5), layoutUnits(5), layoutUnits(5), layoutUnits(4));
    column->setSpacing(layoutUnits(3));
    column->setSizeConstraint(QLayout::SetFixedSize);
    column->addWidget(
        new Label(L::meetingName(), Style::Colour::text, Style::TextSize::title, QFont::DemiBold));
    auto* field = new QLineEdit(toQString(meeting.title));
    field->setPlaceholderText(toQString(L::meetingName()));
    field->setAccessibleName(toQString(L::meetingName()));
    field->setFixedWidth(layoutUnits(84));
    field->selectAll();
    column->addWidget(field);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    auto* cancel = makeButton(L::cancel(), [&dialog] { dialog.reject(); });
    auto* save = makeButton(L::save(), [&dialog] { dialog.accept(); });
    for (auto* button : {cancel, save}) {
        button->setAutoDefault(true); // Return presses the one that has the focus
        buttons->addWidget(button);
    }
    save->setDefault(true);
    column->addLayout(buttons);
    const auto allow = [=] { save->setEnabled(!field->text().trimmed().isEmpty()); };
    QObject::connect(field, &QLineEdit::textChanged, save, allow);
    allow();

    if (dialog.exec() == QDialog::Accepted) model.renameMeeting(meeting.id, field->text().toStdString());
}

void MeetingActions::askToDelete(AppModel& model, const Meeting& meeting, QWidget* owner) {
    model.findTranscriptFile(meeting.id, [&model, meeting, owner = QPointer(owner)](const auto& file) {
        // The folder may have responded slowly, and the user may have chosen "Delete" again meanwhile.
        if (!owner || QApplication::activeModalWidget()) return;
        if (model.state().recording.isProcessing(meeting.id)) return;
        const std::string message =
            L::deleteBody() + "\n\n" + (file ? L::transcriptFileKept(file->string()) : L::unknownFilesKept());
        const std::string title = isolated(meeting.title); // keeps the reading direction of a Hebrew title
        if (Alert{.title = L::deleteTitle(title),
                  .message = message,
                  .accept = L::deleteMeeting(),
                  .isDangerous = true}
                .ask(owner))
            model.deleteMeeting(meeting.id);
    });
}

} // namespace lavena
