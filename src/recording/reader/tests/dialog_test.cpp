#include <gmock/gmock.h>

#include <QClipboard>
#include <QDir>
#include <QTest>
#include <QToolButton>

#include "platform/text.h"
#include "recording/common/wave_file.h"
#include "recording/reader/main_dialog.h"
#include "records.h"
#include "server/shared/server_info.h"
#include "support/instrument/panel.h"
#include "support/instrument/running_dialog.h"
#include "support/rig.h"
#include "support/sound.h"

namespace qelora::reader {
namespace {

using namespace std::chrono_literals;
using test::Click;
using test::WaitFor;

/// Two channels of 100 s; the first counts its own samples.
constexpr char kRamps[] = R"(
ramp = np.arange(10000, dtype='<f4')
ramp[5000:5100] = np.nan
channel(1, 'ramp\nFRQ 100\nFORMAT f2', ramp)
channel(2, 'counts\nFRQ 10\nABSVOLT 0.000001', np.tile(np.array([-1, 4], '<i2'), 500))
)";

class ReaderDialog : public testing::Test {
 protected:
  template <typename Widget = QWidget>
  Widget& Get(const char* name) {
    return test::Control<Widget>(dialog_, name);
  }
  recording::CProgressCtrlEx& Progress() { return Get<recording::CProgressCtrlEx>("progress"); }
  QString Folder() { return Get("folder").toolTip(); }
  bool IsStopped() { return !Get("stop").isEnabled(); }
  double PlayedS() { return port_.CurrentTime(0); }

  void Choose(const QString& path) {
    ASSERT_FALSE(test::ChooseFile([&] { Click(Get("choose")); }, path).isEmpty());
  }
  void Open(const QString& path, const QString& first_channel) {
    Choose(path);
    ASSERT_TRUE(WaitFor(
        [&] { return server_.ReaderMode == server::PlaybackMode::kPlayback && port_.Commentary(0) == first_channel; }));
  }
  /// The text of the message box that a click on the button brings up.
  QString Complaint(const char* button) {
    QString text;
    EXPECT_TRUE(test::InModalDialog([&] { Click(Get(button)); }, [&](QWidget& box) { text = test::TextOf(box); }));
    return text;
  }

  const test::Rig rig_{{.inputs = {test::Dc(1)}}};
  test::RunningDialog<CReaderDlg> dialog_;
  dataport::CDataportCtrl& port_ = dialog_.port();
  server::ServerInfoS& server_ = port_.PointAllInfo();
};

TEST_F(ReaderDialog, PausesContinuesAndStops) {
  EXPECT_EQ(Complaint("play"), "Файлы сигналов не найдены!");
  EXPECT_TRUE(IsStopped());

  const QString folder = MakeRecord("record", kRamps);
  Open(folder + "sig0002.anp", "ramp");
  EXPECT_EQ(Folder(), folder);
  Click(Get("real_time"));
  EXPECT_EQ(server_.reader_paced, 1);
  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] { return Progress().value() >= 1; }));
  EXPECT_EQ(Progress().Caption(), QString("Воспроизведение... %1 сек").arg(Progress().value()));

  Click(Get("play"));
  const double paused_s = PlayedS();
  QTest::keyClick(&Get("slider"), Qt::Key_End);
  QTest::keyClick(&dialog_, Qt::Key_Escape);
  test::RunEventsFor(500ms);
  EXPECT_LT(PlayedS(), paused_s + 0.15) << "only a block that was under way may come";
  EXPECT_LT(Get<QSlider>("slider").value(), 100);
  EXPECT_EQ(Progress().Caption(), "Воспроизведение приостановлено");
  EXPECT_EQ(Progress().StateInTray(), recording::CProgressCtrlEx::TrayState::kPaused);
  EXPECT_TRUE(dialog_.isVisible());

  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] { return PlayedS() > paused_s + 0.3; }));
  Click(Get("stop"));
  EXPECT_TRUE(WaitFor([&] { return server_.ReaderCommand == server::PlaybackCommand::kIdle; }));
  EXPECT_EQ(Progress().Caption(), "Воспроизведение остановлено");
  EXPECT_EQ(Progress().value(), 0);
}

TEST_F(ReaderDialog, TheSliderSeeksAndPlaybackStartsThere) {
  Open(MakeRecord("record", kRamps), "ramp");
  for (int page = 0; page < 9; ++page) QTest::keyClick(&Get("slider"), Qt::Key_PageUp);
  EXPECT_EQ(Progress().Caption(), "Воспроизведение... 90 сек");
  ASSERT_TRUE(WaitFor([&] { return PlayedS() == 90 && server_.playback_busy == 0; }));

  double earliest_s = 100;
  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] {
    earliest_s = std::min<double>(earliest_s, server_.ReaderPosition);
    return IsStopped();
  }));
  EXPECT_GE(earliest_s, 90);
  EXPECT_EQ(PlayedS(), 100);
}

TEST_F(ReaderDialog, ContinuousPlaybackGoesThroughTheLaterRecords) {
  const QString first = MakeDatedRecord("day/c", " 1:00:00.000");
  MakeDatedRecord("day/b", " 2:00:00.000");
  const QString last = MakeDatedRecord("day/a", "11:00:00.000");
  test::WriteFile(last + "inf1.txt", "the end");
  Open(first, "day/c");
  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] { return IsStopped(); }));
  EXPECT_EQ(Folder(), first);

  QStringList played;
  const QObject listener;
  QObject::connect(Get<QToolButton>("stop").defaultAction(), &QAction::enabledChanged, &listener, [&](bool runs) {
    if (!runs && PlayedS() == 1) played << port_.Commentary(0);
  });
  Click(Get("continuous"));
  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] { return IsStopped(); }));
  EXPECT_THAT(played, testing::ElementsAre("day/c", "day/b", "day/a"));
  EXPECT_EQ(Folder(), last);
  EXPECT_EQ(Get<QPlainTextEdit>("note").toPlainText(), "the end");
}

TEST_F(ReaderDialog, ContinuousPlaybackGoesOnAfterADeletedRecordAndPassesOverAnEmptyOne) {
  MakeDatedRecord("day/oldest", " 0:30:00.000");
  const QString deleted = MakeRecord("day/deleted", R"(
channel(1, 'deleted\nFRQ 100\nDATE 03-03-2013\nSTART 1:00:00', np.ones(2000, '<i2'))
)");
  test::WriteFile(MakeDatedRecord("day/empty", " 2:00:00.000") + "sig0001.ana", {});
  const QString last = MakeDatedRecord("day/last", " 3:00:00.000");
  Open(deleted, "deleted");
  QStringList played;
  const QObject listener;
  QObject::connect(Get<QToolButton>("stop").defaultAction(), &QAction::enabledChanged, &listener, [&](bool runs) {
    if (runs) played << Folder();
  });
  Click(Get("continuous"));
  Click(Get("play"));
  ASSERT_TRUE(WaitFor([&] { return PlayedS() > 0; }));
  ASSERT_TRUE(QDir(deleted).removeRecursively());
  ASSERT_TRUE(WaitFor([&] { return IsStopped(); }));
  EXPECT_THAT(played, testing::ElementsAre(deleted, last));
}

TEST_F(ReaderDialog, AFolderChosenDuringPlaybackWaitsStopped) {
  const QString chosen = MakeDatedRecord("day/a", " 1:00:00.000");
  MakeDatedRecord("day/b", " 2:00:00.000");
  Open(MakeRecord("record", kRamps), "ramp");
  for (const char* control : {"continuous", "real_time", "play"}) Click(Get(control));
  ASSERT_TRUE(WaitFor([&] { return PlayedS() > 0; }));
  Open(chosen, "day/a");
  EXPECT_TRUE(IsStopped());
  EXPECT_EQ(Folder(), chosen);
}

TEST_F(ReaderDialog, TheGraphFitsTheChosenChannelAndAClickInItSeeks) {
  test::Panel panel;
  ASSERT_TRUE(panel.Attach(QCoreApplication::applicationPid()));
  Open(MakeRecord("record", kRamps), "ramp");
  auto& graph = Get<LevelGraph>("graph");
  const int height = dialog_.height();
  Click(Get("toggle_graph"));
  EXPECT_EQ(dialog_.height(), height + 176);
  ASSERT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
  EXPECT_EQ(panel.Received(frame::WM_PANEL_WINDOW).front().lparam, 2);

  ASSERT_TRUE(WaitFor([&] { return graph.Mathly() < 0; }));
  EXPECT_EQ(graph.Size(), 100);
  EXPECT_NEAR(graph.Mathly(), -0.2 * 9999, 0.01);
  EXPECT_NEAR(graph.Mathdy(), 1.4 * 9999, 0.01);
  test::Choose(Get<QComboBox>("channel"), 1);
  ASSERT_TRUE(WaitFor([&] { return graph.Mathdy() < 100; }));
  EXPECT_NEAR(graph.Mathly(), -2e-6, 1e-11);
  EXPECT_NEAR(graph.Mathdy(), 7e-6, 1e-11);
  QTest::keyClick(&graph, Qt::Key_T);
  const QString read = QGuiApplication::clipboard()->text();
  EXPECT_TRUE(read.contains("Макс 0.00000400") && read.contains("Мин -0.00000100")) << read.toStdString();
  EXPECT_EQ(panel.Get<ReaderSettings>().graph_channel, 1);

  QTest::mousePress(&graph, Qt::LeftButton);
  ASSERT_TRUE(WaitFor([&] { return graph.Px() > 30; }));
  QTest::mouseRelease(&graph, Qt::LeftButton);
  EXPECT_EQ(Get<QSlider>("slider").value(), graph.Px());
  EXPECT_TRUE(WaitFor([&] { return PlayedS() == graph.Px(); }));

  Click(Get("toggle_graph"));
  EXPECT_EQ(dialog_.height(), height);
}

TEST_F(ReaderDialog, TheGraphShowsNoChannelsLevelsUnderAnothersName) {
  const char* too_short = "channel(3, 'short\\nFRQ 100\\nFORMAT f2', ramp[:50])";
  Open(MakeRecord("record", QString(kRamps) + too_short), "ramp");
  const auto has_levels = [&] {
    QTest::keyClick(&Get("graph"), Qt::Key_T);
    return QGuiApplication::clipboard()->text().contains("Макс   99.00");
  };
  Click(Get("toggle_graph"));
  ASSERT_TRUE(WaitFor(has_levels));
  auto& channel = Get<QComboBox>("channel");
  test::Choose(channel, 2);
  EXPECT_FALSE(has_levels());
  test::Choose(channel, 0);
  EXPECT_TRUE(has_levels()) << "they are not measured again";
  QDir().mkdir(test::ScratchPath("empty"));
  Choose(test::ScratchPath("empty"));
  EXPECT_FALSE(has_levels());
}

TEST_F(ReaderDialog, ARecordWithoutDurationIsNotDividedBy) {
  Open(MakeRecord("record", "for n in (1, 2): channel(n, 'no rate', np.ones(4))"), "no rate");
  Click(Get("toggle_graph"));
  Click(Get("graph"));
  QTest::keyClick(&dialog_, Qt::Key_Return);
  EXPECT_EQ(Progress().value(), 0);
  Click(Get("play"));
  EXPECT_TRUE(WaitFor([&] { return IsStopped(); }));
}

TEST_F(ReaderDialog, NotesAreShownSavedAndPlayed) {
  EXPECT_EQ(test::TextOf(Get("text_notes")), "Комментарии не найдены");
  for (const char* control : {"text_notes", "note", "save_note", "voice_notes", "play_voice"}) {
    EXPECT_FALSE(Get(control).isEnabled()) << control;
  }

  const test::FileSound sound;
  const QString folder = MakeDatedRecord("record", " 1:00:00.000");
  const QByteArray voice = QByteArray("\1\2\3\4").repeated(500);
  test::WriteFile(folder + "inf2.txt", "\xEF\xBB\xBFвторой");
  test::WriteFile(folder + "inf1.txt", platform::ToAnsi(u"первый"));
  test::WriteFile(folder + "inf1.wav", recording::WaveHeader({.rate_hz = 8000, .channels = 1}, 2000) + voice);
  test::WriteFile(folder + "inf2.wav", "no sound");
  Choose(folder);

  auto& note = Get<QPlainTextEdit>("note");
  EXPECT_EQ(note.toPlainText(), "первый");
  test::Choose(Get<QComboBox>("text_notes"), 1);
  note.appendPlainText("ещё");
  Click(Get("save_note"));
  EXPECT_EQ(test::ReadFile(folder + "inf2.txt"), "\xEF\xBB\xBFвторой\r\nещё");

  Click(Get("play_voice"));
  EXPECT_TRUE(Get("play_voice").toolTip().contains("остановки"));
  ASSERT_TRUE(WaitFor([&] { return !Get("play_voice").toolTip().contains("остановки"); }));
  EXPECT_TRUE(test::ReadFile(sound.PlayedPath()).startsWith(voice));
  test::Choose(Get<QComboBox>("voice_notes"), 1);
  EXPECT_TRUE(Complaint("play_voice").endsWith("inf2.wav"));

  QDir(folder).removeRecursively();
  test::WriteFile(folder.chopped(1), "a file in the folder's place");
  EXPECT_TRUE(Complaint("save_note").endsWith("inf2.txt"));
}

TEST_F(ReaderDialog, AnEditedNoteIsNotLeftUnasked) {
  const QString folder = MakeDatedRecord("record", " 1:00:00.000");
  const QString other = MakeDatedRecord("other", " 2:00:00.000");
  test::WriteFile(folder + "inf1.txt", "one");
  test::WriteFile(folder + "inf2.txt", "two");
  Choose(folder);

  auto answer = QMessageBox::Cancel;
  int questions = 0;
  QTimer user;
  user.callOnTimeout([&] {
    auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
    if (!box) return;
    ++questions;
    box->button(answer)->click();
  });
  user.start(1);

  auto& note = Get<QPlainTextEdit>("note");
  auto& list = Get<QComboBox>("text_notes");
  QTest::keyClicks(&note, "1");
  test::Choose(list, 1);
  Choose(other);
  QCloseEvent by_user;
  QSpontaneKeyEvent::setSpontaneous(&by_user);
  qApp->notify(&dialog_, &by_user);
  EXPECT_EQ(questions, 3);
  EXPECT_FALSE(by_user.isAccepted());
  EXPECT_EQ(Folder(), folder);
  EXPECT_EQ(list.currentText(), "inf1.txt");
  EXPECT_EQ(note.toPlainText(), "1one");

  answer = QMessageBox::Save;
  test::Choose(list, 1);
  EXPECT_TRUE(test::ReadFile(folder + "inf1.txt").endsWith("1one"));
  answer = QMessageBox::Discard;
  QTest::keyClicks(&note, "2");
  test::Choose(list, 0);
  EXPECT_EQ(test::ReadFile(folder + "inf2.txt"), "two");

  QTest::keyClicks(&note, "3");
  dialog_.Shutdown();
  EXPECT_TRUE(test::ReadFile(folder + "inf1.txt").endsWith("31one"));
  EXPECT_EQ(questions, 5);
}

}  // namespace
}  // namespace qelora::reader
