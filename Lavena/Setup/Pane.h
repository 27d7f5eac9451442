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

/// A group of settings: a title, a card with a row for each setting, and a line of help below the card.
class Section : public QWidget {
public:
    explicit Section(std::string_view title = {}, std::string_view footer = {});

    template<class Row>
    Row* add(Row* row) {
        return card_->add(row);
    }
    void addBelow(QWidget* widget);
    void setTitle(std::string_view title); ///< an empty title is hidden
    void setFooter(std::string_view text);

private:
    Label* title_;
    Card* card_;
    QVBoxLayout* below_;
    Label* footer_;
};

/// Returns a widget with the given ones side by side. It can be a whole row of a card, or the control at its
/// end. Widgets that can grow share the space that is left. A null pointer stands for a gap, which grows,
/// too.
QWidget* sideBySide(std::initializer_list<QWidget*> widgets);

/// One pane of the setup. Its rows show the model's state. If the model refuses a change, for example, the
/// switch goes back.
class Pane : public View<> {
public:
    explicit Pane(AppModel& model);

protected:
    Section* addSection(std::string_view title = {}, std::string_view footer = {});
    /// Calls the function now, and again whenever something changes that the setup shows.
    void autoRefresh(std::function<void()> refresh);

    /// Returns a row with a switch. The first version reads and changes its state with functions. The second
    /// is for a switch that stands for one setting.
    CardRow* makeToggle(std::string_view title, std::string_view help, std::function<bool()> isOn,
                        std::function<void(bool)> onToggle);
    CardRow* makeToggle(std::string_view title, std::string_view help, bool LavenaSettings::*setting);
    /// Returns a drop-down list that changes one setting. `name` returns the text that stands for a value.
    Choice* makeChoice(const std::vector<std::string>& values,
                       const std::function<std::string(const std::string&)>& name,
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

    QVBoxLayout* sections_;
    std::vector<std::function<void()>> refreshes_;
    const QPushButton* copied_ = nullptr; ///< the button that now says "Copied"
};

} // namespace lavena
