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

/// A group of rows: a title, a card, and a footer below it.
class Section : public QWidget {
public:
    explicit Section(std::string_view title = {}, std::string_view footer = {});

    template<class Row>
    Row* add(Row* row) {
        return card_->add(row);
    }
    void addBelow(QWidget* widget);
    void setTitle(std::string_view title); ///< hidden while empty
    void setFooter(std::string_view text);

private:
    Label* title_;
    Card* card_;
    QVBoxLayout* below_;
    Label* footer_;
};

/// Puts widgets side by side, for the end of a row or as a row. Expanding widgets grow; a null pointer is a
/// gap that grows.
QWidget* sideBySide(std::initializer_list<QWidget*> widgets);

/// One pane of the setup. Its rows always show the model's state, whatever was clicked.
class Pane : public View<> {
public:
    explicit Pane(AppModel& model);

protected:
    Section* addSection(std::string_view title = {}, std::string_view footer = {});
    /// Runs it now, and whenever something that the setup shows has changed.
    void autoRefresh(std::function<void()> refresh);

    /// A row with a switch.
    CardRow* makeToggle(std::string_view title, std::string_view help, std::function<bool()> isOn,
                        std::function<void(bool)> onToggle);
    CardRow* makeToggle(std::string_view title, std::string_view help, bool LavenaSettings::*setting);
    Choice* makeChoice(const std::vector<std::string>& values,
                       const std::function<std::string(const std::string&)>& name,
                       std::string LavenaSettings::*setting);
    /// A button that copies the text and says so for a moment.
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
    const QPushButton* copied_ = nullptr; ///< the button that says so now
};

} // namespace lavena
