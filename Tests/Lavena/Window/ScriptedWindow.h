#pragma once

#include "Lavena/Controls/Style.h"
#include "Lavena/Window/MainWindow.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Lavena/OffscreenApplication.h"

#include <QAbstractButton>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QTimer>

#include <functional>
#include <memory>
#include <string>

/// The window of a ScriptedApplication, on an invisible screen.
class ScriptedWindow : public ScriptedApplication {
protected:
    ScriptedWindow() {
        static const bool isPrepared = (lavena::Style::prepare(test::offscreenApplication()), true);
        (void)isPrepared;
    }

    /// Stores a finished meeting of half an hour, in which other people said these texts. It begins a second
    /// after the meeting stored before, so the last one is the newest.
    std::int64_t storeMeeting(const std::string& title, const std::vector<std::string>& texts) {
        lavena::TranscriptStore store(services.databasePath);
        const auto id = store.createMeeting(title, loop.start - 3600 + double(++stored_)).id;
        for (double at = 0; const std::string& text : texts) {
            store.append({id, at, at + 1, lavena::Speaker::others, text, {}});
            at += 2;
        }
        store.endMeeting(id, loop.start - 1800);
        return id;
    }
    /// Starts the application and opens its window.
    void open() {
        window.reset(); // because it uses the old application, which start() replaces
        start();
        window = std::make_unique<lavena::MainWindow>(*app);
        window->show();
        updateWindow();
    }
    /// Hides and shows the window, because that is how Lavena raises it on Wayland.
    void raiseOnWayland() {
        window->hide();
        window->show();
    }
    /// Waits until the window shows the application's state.
    void updateWindow() {
        settle();
        for (int i = 0; i < 3; ++i) QApplication::processEvents(); // some events lead to others
    }
    /// Shows the application's present state, without waiting for work in the background.
    void updateWindowWithoutWaiting() {
        loop.runDue();
        QApplication::processEvents();
    }

    /// Returns the first visible widget of this type that meets the condition, or null.
    template<class Widget = QWidget>
    Widget* find(const std::function<bool(Widget&)>& fits = [](Widget&) { return true; }) const {
        for (QWidget* each : window->findChildren<QWidget*>())
            if (auto* widget = dynamic_cast<Widget*>(each); widget && widget->isVisible() && fits(*widget))
                return widget;
        return nullptr;
    }
    QAbstractButton* button(const std::string& title) const {
        return find<QAbstractButton>([&](QAbstractButton& button) {
            return button.text().toStdString() == title || button.accessibleName().toStdString() == title;
        });
    }
    /// Returns whether this text is on a visible label.
    bool shows(const std::string& text) const {
        return find<QLabel>([&](QLabel& label) { return label.text().toStdString() == text; });
    }

    /// Returns the widget with this accessible name, or beside a label with this text.
    template<class Widget>
    Widget* named(const std::string& name) const {
        return find<Widget>([&](Widget& widget) {
            const auto isItsLabel = [&](QLabel& label) {
                return label.buddy() == &widget && label.text().toStdString() == name;
            };
            return widget.accessibleName().toStdString() == name || find<QLabel>(isItsLabel);
        });
    }

    static void press(QWidget* widget, int key, Qt::KeyboardModifiers modifiers = {},
                      const QString& text = {}) {
        widget->setFocus();
        for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
            QKeyEvent event(type, key, modifiers, text);
            QApplication::sendEvent(widget, &event);
        }
    }

    /// Returns whether `run` asks the user something in a dialog, which `answer` must close.
    static bool asksUser(const std::function<void()>& run, const std::function<void(QDialog&)>& answer) {
        bool hasAsked = false;
        QTimer timer;
        QObject::connect(&timer, &QTimer::timeout, [&] {
            auto* dialog = dynamic_cast<QDialog*>(QApplication::activeModalWidget());
            if (!dialog) return;
            hasAsked = true;
            timer.stop();
            answer(*dialog);
        });
        timer.start(1);
        run();
        return hasAsked;
    }
    static void accept(QDialog& dialog) { dialog.accept(); }
    static void reject(QDialog& dialog) { dialog.reject(); }

    std::unique_ptr<lavena::MainWindow> window;

private:
    int stored_ = 0;
};
