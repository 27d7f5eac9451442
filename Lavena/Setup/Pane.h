#pragma once

#include "Lavena/Controls/Card.h"
#include "Lavena/Controls/View.h"
#include "Lavena/Setup/Fields.h"

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

class QPushButton;
class QVBoxLayout;

namespace lavena {

/// A group of settings: a title, a box with a row for each setting (the card), and a line of help below it.
class Section : public QWidget {
public:
    explicit Section(std::string_view title = {}, std::string_view footer = {});

    template<class Row>
    Row* add(Row* row) {
        return card_->add(row);
    }
    void addBelow(QWidget* widget);        ///< adds it at the end, below the line of help
    void setTitle(std::string_view title); ///< an empty title is hidden
    void setFooter(std::string_view text); ///< sets the line of help

private:
    Label* title_;
    Card* card_;
    QVBoxLayout* below_;
    Label* footer_;
};

/// Returns a widget that shows the given ones side by side. In the list, `growingGap` stands for an empty
/// space. The gaps and the widgets that can grow share the room that is left.
QWidget* sideBySide(std::initializer_list<QWidget*> widgets);
inline constexpr QWidget* growingGap = nullptr;

/// One pane of the setup page. Its controls show the settings as they are. For example, if the user turns a
/// switch on and AppModel refuses the change, the switch turns off again.
class Pane : public View<> {
public:
    explicit Pane(AppModel& model);

protected:
    Section* addSection(std::string_view title = {}, std::string_view footer = {});
    /// Calls the function now, and again whenever something changes that the setup page shows.
    void autoRefresh(std::function<void()> refresh);

    /// Returns a row with a switch. `isOn` returns whether the switch is on, and `onToggle` is called when
    /// the user turns it on or off.
    CardRow* makeToggle(std::string_view title, std::string_view help, std::function<bool()> isOn,
                        std::function<void(bool)> onToggle);
    /// Returns a row with a switch that turns one setting on and off.
    CardRow* makeToggle(std::string_view title, std::string_view help, bool LavenaSettings::*setting);
    /// Returns a drop-down list that changes one setting. `textFor` returns the text for a value in the list.
    Choice* makeChoice(const std::vector<std::string>& values,
                       const std::function<std::string(const std::string&)>& textFor,
                       std::string LavenaSettings::*setting);
    /// Returns a button that copies a text to the clipboard. For a moment, it then says "Copied".
    QPushButton* makeCopyButton(std::string_view title, std::function<std::string()> text);

    const LavenaSettings& settings() const { return state().settings; }
    template<class Value>
    void set(Value LavenaSettings::*setting, const Value& value) {
        model_.update([&](LavenaSettings& settings) { settings.*setting = value; });
    }

private:
    void changed(Changes changes) override;
    void refreshAll();

    QVBoxLayout* sections_;
    std::vector<std::function<void()>> refreshes_;
    const QPushButton* copied_ = nullptr; ///< the button that now says "Copied"
};

} // namespace lavena
