#include "Lavena/Window/TranscriptView.h"

#include "Lavena/Controls/TextColumn.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/StatusLine.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QLabel>
#include <QScrollBar>

using namespace lavena;

namespace {

class TranscriptViewTests : public ScriptedWindow {
protected:
    TextColumn& utterances() const {
        return *find<TextColumn>(
            [this](TextColumn& column) { return find<TranscriptView>()->isAncestorOf(&column); });
    }
    std::string row(std::size_t index) const { return utterances().spoken(index).toStdString(); }
    bool offersJump() const { return button(L::jumpToLatest()); }
    bool shows(const std::string& text) const {
        return find<QLabel>([&](QLabel& label) { return label.text().toStdString() == text; });
    }
    void speak() {
        const std::size_t before = state().segments.size();
        others->speak();
        waitFor([&] { return state().segments.size() > before; });
        pump();
    }
    std::string status() const {
        std::string all;
        for (auto* label : find<StatusLine>()->findChildren<QLabel*>())
            if (label->isVisible()) all += (all.empty() ? "" : "|") + label->text().toStdString();
        return all;
    }
};

TEST_F(TranscriptViewTests, FollowsTheMeetingUnlessTheUserReadsFurtherUp) {
    const auto other = store("Plan", std::vector<std::string>(60, "Something."));
    open();
    record();
    pump();
    EXPECT_TRUE(shows(L::noSegmentsLive()));
    for (int i = 0; i < 20; ++i) speak();
    EXPECT_FALSE(shows(L::noSegmentsLive()));
    EXPECT_TRUE(utterances().isAtEnd());
    EXPECT_GT(utterances().firstVisible(), 0u);
    EXPECT_FALSE(offersJump());

    utterances().verticalScrollBar()->setValue(100);
    pump();
    const auto first = utterances().firstVisible();
    const QRect place = utterances().boxOf(first);
    speak();
    EXPECT_TRUE(offersJump());
    EXPECT_EQ(utterances().firstVisible(), first);
    EXPECT_EQ(utterances().boxOf(first), place);
    utterances().verticalScrollBar()->setValue(utterances().verticalScrollBar()->maximum());
    EXPECT_FALSE(offersJump());

    utterances().verticalScrollBar()->setValue(0);
    speak();
    EXPECT_TRUE(offersJump());
    model->setSelection(SidebarItem{other});
    pump();
    EXPECT_FALSE(offersJump());
    EXPECT_TRUE(utterances().isAtEnd());
}

TEST_F(TranscriptViewTests, ShowsWhoSpoke) {
    TranscriptStore store(services.databasePath);
    const auto id = store.createMeeting("Plan", loop.start).id;
    store.append({id, 3600, 3602, Speaker::me, "R&D <b>now</b>", {}});
    store.append(
        {id, 3610, 3614, Speaker::others, "Yes. No.", {{" Yes.", 3610, 3611}, {" No.", 3613, 3614}}});
    store.endMeeting(id, loop.start + 3700);
    open();
    model->setSelection(SidebarItem{id});
    pump();
    EXPECT_EQ(row(0), "01:00:00 · Me\nR&D <b>now</b>");
    EXPECT_EQ(row(1), "01:00:10 · Others\nYes. No.");

    store.replaceSpeakerTurns(id, {{3609, 3611.5, 1}, {3612, 3615, 2}}, 3700, true);
    store.setSpeakerNames(id, {{2, "Anna"}});
    model->setSelection(SidebarItem::setup());
    window.reset();
    model = std::make_unique<Model>(services);
    window = std::make_unique<MainWindow>(*model);
    window->show();
    model->setSelection(SidebarItem{id});
    pump();
    EXPECT_EQ(row(1), "01:00:10 · Speaker 1\nYes.\n01:00:13 · Anna\nNo.");
    utterances().selectAll();
    EXPECT_EQ(utterances().selectedText().toStdString(),
              row(0) + "\n\n01:00:10 · Speaker 1\nYes.\n\n01:00:13 · Anna\nNo.");
}

TEST_F(TranscriptViewTests, StatusLineShowsTheProgress) {
    platform::Stream<bool> recognising, finding;
    recogniser->before = [&] { recognising.next(); };
    findSpeakers = [&] { finding.next(); };
    const auto old = store("Plan", {});
    open();
    model->setSelection(SidebarItem{old});
    pump();
    EXPECT_EQ(status(), L::shortDate(state().meeting->startedAt) + " · 30 min");

    record();
    pump();
    EXPECT_EQ(status(), "Transcribing|00:00:00");
    others->speak();
    others->speak();
    waitFor([this] { return state().backlog.at(state().recording.meeting) == 2; });
    pump();
    EXPECT_EQ(status(), "Transcribing|00:00:00|" + L::backlog(2));

    model->stopMeeting(AppModel::StopReason::manual);
    loop.runDue();
    QApplication::processEvents();
    EXPECT_EQ(status(), L::stopping() + "|" + L::backlog(2));
    recognising.finish();
    waitFor([this] { return !state().identifyingSpeakers.empty(); });
    loop.runDue();
    QApplication::processEvents();
    EXPECT_EQ(status(), L::identifyingSpeakers());
    finding.finish();
    pump();
    EXPECT_EQ(status(), L::shortDate(state().meeting->startedAt) + " · 0 min");
}

} // namespace
