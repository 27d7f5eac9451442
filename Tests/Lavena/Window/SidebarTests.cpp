#include "Lavena/Texts/L.h"
#include "Lavena/Window/Sidebar.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAccessible>
#include <QHelpEvent>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QToolTip>

using namespace lavena;
using testing::ElementsAre;

namespace {

class SidebarTests : public ScriptedWindow {
protected:
    Sidebar& sidebar() const { return *find<Sidebar>(); }
    std::vector<std::string> rows() const {
        std::vector<std::string> rows;
        for (int row = 0; row < sidebar().model()->rowCount(); ++row)
            rows.push_back(
                sidebar().model()->index(row, 0).data(Qt::AccessibleTextRole).toString().toStdString());
        return rows;
    }
    /// Returns the row of a finished meeting.
    std::string row(std::int64_t id, const std::string& utteranceCount) const {
        const auto meeting = std::ranges::find(state().meetings, id, &Meeting::id);
        return meeting->title + ", " + L::shortDate(meeting->startedAt) + " · " + utteranceCount;
    }

    static constexpr int setupRow = 0, newestMeetingRow = 2, secondMeetingRow = 3, thirdMeetingRow = 4;
};

TEST_F(SidebarTests, ListsMeetingsWithTheirStatus) {
    open();
    EXPECT_THAT(rows(), ElementsAre("Setup", "Meetings", "No meetings"));
    EXPECT_FALSE(sidebar().model()->flags(sidebar().model()->index(2, 0)) & Qt::ItemIsSelectable);

    const auto older = storeMeeting("Older", {}), newer = storeMeeting("R&D <b>x</b>", {"One."});
    record();
    updateWindow();
    EXPECT_THAT(rows(), ElementsAre("Setup", "Meetings", state().meeting->title + ", In progress",
                                    row(newer, "1 utterance"), row(older, "0 utterances")));
    EXPECT_EQ(sidebar().currentIndex().row(), newestMeetingRow);
    const auto recorded = state().recording.meeting;
    stop();
    updateWindow();
    EXPECT_EQ(rows()[newestMeetingRow], row(recorded, "0 utterances"));

    sidebar().setCurrentIndex(sidebar().model()->index(thirdMeetingRow, 0));
    EXPECT_EQ(state().meeting->id, older);
    sidebar().setCurrentIndex(sidebar().model()->index(setupRow, 0));
    EXPECT_EQ(state().selection, SidebarItem::setup());

    services.microphone = PermissionState::denied;
    open();
    EXPECT_EQ(rows()[setupRow], "Setup, needs attention");
}

TEST_F(SidebarTests, MouseKeyboardAndScreenReaderOpenAMeeting) {
    const auto older = storeMeeting("Older", {}), newer = storeMeeting("Newer", {});
    open();
    const auto click = [this](int row, Qt::KeyboardModifiers modifiers = {}) {
        QWidget* list = sidebar().viewport();
        const QPointF place = sidebar().visualRect(sidebar().model()->index(row, 0)).center();
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, list->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton,
                              modifiers);
            QApplication::sendEvent(list, &event);
        }
    };
    const auto expectOpen = [this](int row, const SidebarItem& item) {
        updateWindow();
        EXPECT_EQ(state().selection, item);
        EXPECT_EQ(sidebar().currentIndex().row(), row);
        EXPECT_THAT(sidebar().selectionModel()->selectedIndexes(), ElementsAre(sidebar().currentIndex()));
    };
    click(secondMeetingRow);
    expectOpen(secondMeetingRow, SidebarItem{older});
    click(secondMeetingRow, Qt::ControlModifier); // usually takes a row out of the selection
    expectOpen(secondMeetingRow, SidebarItem{older});
    press(&sidebar(), Qt::Key_Up);
    expectOpen(newestMeetingRow, SidebarItem{newer});
    press(&sidebar(), Qt::Key_Up); // skips the heading
    expectOpen(setupRow, SidebarItem::setup());

    auto* row = QAccessible::queryAccessibleInterface(&sidebar())->child(secondMeetingRow)->actionInterface();
    const QString select = row->actionNames().front();
    row->doAction(select);
    expectOpen(secondMeetingRow, SidebarItem{older});
    row->doAction(select); // must not take the row out of the selection, either
    expectOpen(secondMeetingRow, SidebarItem{older});
}

TEST_F(SidebarTests, OnlyATruncatedTitleHasATooltip) {
    const std::string longTitle = std::string(90, 'm') + " & <b>others</b>";
    storeMeeting("Plan", {});
    storeMeeting(longTitle, {}); // the newest meeting, and so the first in the list
    open();
    const auto toolTip = [this](std::optional<int> row) {
        const QPoint place = row ? sidebar().visualRect(sidebar().model()->index(*row, 0)).center()
                                 : sidebar().viewport()->rect().bottomLeft();
        QHelpEvent event(QEvent::ToolTip, place, sidebar().viewport()->mapToGlobal(place));
        QApplication::sendEvent(sidebar().viewport(), &event);
        return QToolTip::text().toStdString();
    };
    EXPECT_EQ(toolTip(std::nullopt), "") << "below the last row";
    EXPECT_EQ(toolTip(secondMeetingRow), "");
    EXPECT_THAT(toolTip(newestMeetingRow), testing::HasSubstr("m &amp; &lt;b&gt;others"));
}

TEST_F(SidebarTests, DeleteKeyAsksBeforeDeletingTheSelectedMeeting) {
    const auto other = storeMeeting("Other", {"One."}), chosen = storeMeeting("Chosen", {"One."});
    open();
    const auto pressDelete = [this] {
        press(&sidebar(), Qt::Key_Delete);
        updateWindow();
    };
    app->setSelection(SidebarItem::setup());
    updateWindow();
    EXPECT_FALSE(asksUser(pressDelete, accept));

    app->setSelection(SidebarItem{chosen});
    updateWindow();
    EXPECT_TRUE(asksUser(pressDelete, reject));
    updateWindow();
    EXPECT_THAT(titles(), ElementsAre("Chosen", "Other"));
    EXPECT_TRUE(asksUser(pressDelete, accept));
    updateWindow();
    EXPECT_THAT(titles(), ElementsAre("Other"));
    EXPECT_EQ(state().selection, SidebarItem{other});
    EXPECT_EQ(sidebar().currentIndex().row(), newestMeetingRow);

    record();
    updateWindow();
    EXPECT_FALSE(asksUser(pressDelete, accept)) << "the meeting being recorded can't be deleted";
}

} // namespace
