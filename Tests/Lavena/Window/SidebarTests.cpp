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
    std::string dated(std::int64_t id, const std::string& count) const {
        const auto meeting = std::ranges::find(state().meetings, id, &Meeting::id);
        return meeting->title + ", " + L::shortDate(meeting->startedAt) + " · " + count;
    }
    /// Presses a key in the list, and answers the question that may come up. Returns whether it came up.
    bool ask(int key, bool isAccepted) {
        return answering([=](QDialog& dialog) { isAccepted ? dialog.accept() : dialog.reject(); },
                         [=, this] {
                             press(&sidebar(), key);
                             pump();
                         });
    }
};

TEST_F(SidebarTests, ListsMeetingsWithTheirStatus) {
    open();
    EXPECT_THAT(rows(), ElementsAre("Setup", "Meetings", "No meetings"));
    EXPECT_FALSE(sidebar().model()->flags(sidebar().model()->index(2, 0)) & Qt::ItemIsSelectable);

    const auto older = store("Older", {}), newer = store("R&D <b>x</b>", {"One."});
    record();
    pump();
    EXPECT_THAT(rows(), ElementsAre("Setup", "Meetings", state().meeting->title + ", In progress",
                                    dated(newer, "1 utterance"), dated(older, "0 utterances")));
    EXPECT_EQ(sidebar().currentIndex().row(), 2);
    const auto live = state().recording.meeting;
    stop();
    pump();
    EXPECT_EQ(rows()[2], dated(live, "0 utterances"));

    sidebar().setCurrentIndex(sidebar().model()->index(4, 0));
    EXPECT_EQ(state().meeting->id, older);
    sidebar().setCurrentIndex(sidebar().model()->index(0, 0));
    EXPECT_EQ(state().selection, SidebarItem::setup());

    services.microphone = PermissionState::denied;
    window.reset();
    model = std::make_unique<Model>(services);
    window = std::make_unique<MainWindow>(*model);
    window->show();
    EXPECT_EQ(rows()[0], "Setup, needs attention");
}

TEST_F(SidebarTests, MouseKeyboardAndScreenReaderOpenAMeeting) {
    const auto older = store("Older", {}), newer = store("Newer", {});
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
        pump();
        EXPECT_EQ(state().selection, item);
        EXPECT_EQ(sidebar().currentIndex().row(), row);
        EXPECT_THAT(sidebar().selectionModel()->selectedIndexes(), ElementsAre(sidebar().currentIndex()));
    };
    click(3);
    expectOpen(3, SidebarItem{older});
    click(3, Qt::ControlModifier);
    expectOpen(3, SidebarItem{older});
    press(&sidebar(), Qt::Key_Up);
    expectOpen(2, SidebarItem{newer});
    press(&sidebar(), Qt::Key_Up); // skips the heading
    expectOpen(0, SidebarItem::setup());

    auto* row = QAccessible::queryAccessibleInterface(&sidebar())->child(3)->actionInterface();
    row->doAction(row->actionNames().front());
    expectOpen(3, SidebarItem{older});
    row->doAction(row->actionNames().front());
    expectOpen(3, SidebarItem{older});
}

TEST_F(SidebarTests, OnlyATruncatedTitleHasATooltip) {
    store("Plan", {});
    store(std::string(90, 'm') + " & <b>others</b>", {});
    open();
    const auto toolTip = [this](std::optional<int> row) {
        const QPoint place = row ? sidebar().visualRect(sidebar().model()->index(*row, 0)).center()
                                 : sidebar().viewport()->rect().bottomLeft();
        QHelpEvent event(QEvent::ToolTip, place, sidebar().viewport()->mapToGlobal(place));
        QApplication::sendEvent(sidebar().viewport(), &event);
        return QToolTip::text().toStdString();
    };
    EXPECT_EQ(toolTip({}), ""); // below the last row
    EXPECT_EQ(toolTip(3), "");
    EXPECT_THAT(toolTip(2), testing::HasSubstr("m &amp; &lt;b&gt;others"));
}

TEST_F(SidebarTests, DeleteKeyAsksBeforeDeletingTheSelectedMeeting) {
    const auto other = store("Other", {"One."}), chosen = store("Chosen", {"One."});
    open();
    model->setSelection(SidebarItem::setup());
    pump();
    EXPECT_FALSE(ask(Qt::Key_Delete, true));

    model->setSelection(SidebarItem{chosen});
    pump();
    EXPECT_TRUE(ask(Qt::Key_Delete, false));
    pump();
    EXPECT_THAT(titles(), ElementsAre("Chosen", "Other"));
    EXPECT_TRUE(ask(Qt::Key_Delete, true));
    pump();
    EXPECT_THAT(titles(), ElementsAre("Other"));
    EXPECT_EQ(state().selection, SidebarItem{other});
    EXPECT_EQ(sidebar().currentIndex().row(), 2);

    record();
    pump();
    EXPECT_FALSE(ask(Qt::Key_Delete, true)); // the meeting being recorded can't be deleted
}

} // namespace
