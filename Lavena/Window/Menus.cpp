#include "Lavena/Window/Menus.h"

#include "Lavena/Controls/Label.h"
#include "Lavena/Model/AppModel.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/MainWindow.h"

#include <QKeyEvent>
#include <QMenuBar>
#include <QPointer>

namespace lavena {

namespace {

/// Sends the shortcut of a command to the widget that has the focus, as if the user had pressed the keys
/// there.
void sendKeys(QWidget* window, QKeySequence::StandardKey standard) {
    const QKeySequence keys(standard);
    const QPointer<QWidget> target = window->focusWidget();
    if (keys.isEmpty() || !target) return;
    for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
        QKeyEvent event(type, keys[0].key(), keys[0].keyboardModifiers());
        // Call the widget directly. If the application passed the keys on, they would trigger the menu's
        // command again. The function is public only in QObject.
        if (QObject* receiver = target) receiver->event(&event);
    }
}

} // namespace

QMenuBar* makeMenus(AppModel& model, MainWindow* window) {
    auto* bar = new QMenuBar;
    bar->setNativeMenuBar(false);
    bar->setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
    const auto add = [&](QMenu* menu, std::string_view title, const QKeySequence& keys, auto call) {
        menu->addAction(escapedForButton(title), keys, window, std::move(call));
    };

    // The user can open each menu with Alt and its first letter.
    const auto addMenu = [bar](std::string_view title) {
        return bar->addMenu('&' + escapedForButton(title));
    };
    QMenu* lavena = addMenu("Lavena");
    add(lavena, L::openSetup(), QKeySequence("Ctrl+,"),
        [&model] { model.setSelection(SidebarItem::setup()); });
    lavena->addSeparator();
    add(lavena, L::quit(), QKeySequence("Ctrl+Q"), [window] {
        if (window->onQuit) window->onQuit();
    });

    QMenu* file = addMenu(L::fileMenu());
    add(file, L::openTranscriptFolder(), QKeySequence("Ctrl+Shift+O"),
        [&model] { model.showTranscriptFolder(); });
    file->addSeparator();
    add(file, L::closeWindow(), QKeySequence::Close, [window] { window->close(); });

    QMenu* edit = addMenu(L::editMenu());
    const auto addEdit = [&](std::string_view title, QKeySequence::StandardKey keys) {
        add(edit, title, keys, [window, keys] { sendKeys(window, keys); });
    };
    addEdit(L::undo(), QKeySequence::Undo);
    addEdit(L::redo(), QKeySequence::Redo);
    edit->addSeparator();
    addEdit(L::cut(), QKeySequence::Cut);
    addEdit(L::copy(), QKeySequence::Copy);
    addEdit(L::paste(), QKeySequence::Paste);
    addEdit(L::deleteMeeting(), QKeySequence::Delete); // deletes text or, in the sidebar, a meeting
    edit->addSeparator();
    addEdit(L::selectAll(), QKeySequence::SelectAll);
    return bar;
}

} // namespace lavena
