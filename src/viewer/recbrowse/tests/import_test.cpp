#include <QCheckBox>
#include <QDateTimeEdit>
#include <QDoubleSpinBox>
#include <QStatusBar>

#include "support/network.h"
#include "viewer/recbrowse/data/formula.h"
#include "viewer/recbrowse/tests/archive_peer.h"
#include "viewer/recbrowse/tests/viewer.h"
#include "viewer/recbrowse/view/progress_dialog.h"

namespace qelora::recbrowse {
namespace {

using test::Control;
using test::WaitFor;
using testing::ElementsAre;

constexpr char kInsideVariable[] = "QELORA_TEST_OWN_NETWORK";

/// The archive's port is fixed, so each of these tests runs once more, as a process with a network of its own.
class Import : public Viewer {
 protected:
  /// True in that process. Outside it the test is over.
  bool IsInOwnNetwork() {
    if (qEnvironmentVariableIsSet(kInsideVariable)) return peer_.emplace("127.0.0.2").IsRunning();
    const QString filter =
        QString("--gtest_filter=Import.") + testing::UnitTest::GetInstance()->current_test_info()->name();
    test::Process inside("/usr/bin/unshare", test::InOwnNetwork({"env", kInsideVariable + QString("=1"),
                                                                 QCoreApplication::applicationFilePath(), filter}));
    EXPECT_EQ(inside.WaitForExit(3 * test::kPatience), 0) << inside.ReadAll().toStdString();
    return false;
  }

  void SetUp() override {
    if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
    Viewer::SetUp();
  }

  static void Pick(QWidget& dialog, const char* name, const QString& text) {
    auto& box = Control<QComboBox>(dialog, name);
    ASSERT_GE(box.findText(text), 0) << text.toStdString();
    test::Choose(box, box.findText(text));
  }

  /// Types the source, if one is given, and waits for its channels.
  void InDialog(const QString& source, const std::function<void(QWidget&)>& act) {
    ASSERT_TRUE(test::InModalDialog([&] { Command("import").trigger(); },
                                    [&](QWidget& dialog) {
                                      if (!source.isEmpty())
                                        QTest::keyClicks(Control<QComboBox>(dialog, "source").lineEdit(), source);
                                      ASSERT_TRUE(WaitFor([&] { return Control(dialog, "import").isEnabled(); }));
                                      list_request_ = peer_->ReadLine();
                                      act(dialog);
                                    }));
  }

  /// Without averaging. It returns before anything has arrived.
  void ImportRaw(const QString& channel, const QString& source = {}) {
    InDialog(source, [&](QWidget& dialog) {
      Pick(dialog, "channel", channel);
      Control<QCheckBox>(dialog, "average").setChecked(false);
      test::Click(Control(dialog, "import"));
    });
  }

  bool WaitForTransfer() {
    return WaitFor([&] { return !frame_->findChild<CProgressDlg*>(); });
  }

  std::optional<ArchivePeer> peer_;
  QString list_request_;
};

TEST_F(Import, BlocksArriveHoweverTheyAreCutAlsoThroughAProxyThatOutlivesARestart) {
  if (!IsInOwnNetwork()) return;
  ImportRaw("split", "10.1.2.3<127.0.0.2");
  QList<int> percents;
  QObject::connect(View().Document()->Archive(), &ArchiveLink::Progressed,
                   [&](QString, int done) { percents << done; });
  ASSERT_TRUE(WaitForTransfer());
  EXPECT_EQ(list_request_, "28>10.1.2.3 list");
  EXPECT_EQ(peer_->ReadLine(), "368>10.1.2.3 split 0 3 0x120 0");
  EXPECT_THAT(percents, ElementsAre(1, 10, 40, 80, 100));
  EXPECT_EQ(frame_->statusBar()->currentMessage(), "Готово");
  EXPECT_EQ(View().windowTitle(), "split");
  EXPECT_EQ(Data().info_lines.value(0), "Импорт сигнала");
  EXPECT_EQ(Grid().Text({-1, 1}), QString(40, 'g'));
  EXPECT_EQ(Grid().Text({2999, 0}) + Grid().Text({2999, 1}), "2.9990002.999000");

  Restart();
  InDialog({}, [](QWidget& dialog) {
    EXPECT_EQ(test::TextOf(Control(dialog, "source")), "10.1.2.3<127.0.0.2");
    EXPECT_EQ(Control<QComboBox>(dialog, "channel").count(), 9);
    Control(dialog, "cancel").setFocus();
    QTest::keyClick(&Control(dialog, "cancel"), Qt::Key_Return);
    EXPECT_EQ(static_cast<QDialog&>(dialog).result(), QDialog::Rejected) << "it would import";
  });
  EXPECT_EQ(list_request_, "28>10.1.2.3 list");
}

TEST_F(Import, ARefinementAsksForTheSelectionAndUndoRepeatsTheFirstRequest) {
  if (!IsInOwnNetwork()) return;
  InDialog("127.0.0.2", [&](QWidget& dialog) {
    Pick(dialog, "channel", "год");
    EXPECT_EQ(test::TextOf(Control(dialog, "type")) + test::TextOf(Control(dialog, "interval")), "Среднее1ч");
    Control<QCheckBox>(dialog, "average").setChecked(false);
    test::Click(Control(dialog, "import"));
    EXPECT_TRUE(TakeMessage().startsWith("Выбрана слишком большая продолжительность."));

    // A first digit ticks its box, so that nobody goes to click it.
    QTest::keyClick(&Control(dialog, "duration"), Qt::Key_5);
    EXPECT_TRUE(Control<QCheckBox>(dialog, "limit").isChecked());
    QTest::keyClick(Control<QComboBox>(dialog, "interval").lineEdit(), Qt::Key_5);
    EXPECT_TRUE(Control<QCheckBox>(dialog, "average").isChecked());

    Pick(dialog, "type", "Максимум");
    auto& start = Control<QTimeEdit>(dialog, "start_time");
    start.setTime(start.time().addSecs(-20));
    EXPECT_EQ(Control<QDoubleSpinBox>(dialog, "duration").value(), 2'000'020);
    Control<QDoubleSpinBox>(dialog, "duration").setValue(300'020);
    Control<QComboBox>(dialog, "interval").setEditText("5 минут");
    test::Click(Control(dialog, "import"));
    EXPECT_TRUE(dialog.isVisible());
    Control<QComboBox>(dialog, "interval").setEditText("5 МИН");
    test::Click(Control(dialog, "import"));
  });
  ASSERT_TRUE(WaitForTransfer());
  const QString first_request = "352 год -20 300000 0x920 300";
  EXPECT_EQ(peer_->ReadLine(), first_request);
  EXPECT_EQ(View().windowTitle(), "год Максимум за 00:05:00");
  EXPECT_FALSE(Command("undo").isEnabled());

  test::ChooseFile([&] { Command("save").trigger(); }, test::ScratchPath("first.dtu"));

  View().Document()->EditValues([](ResultData& data) { return EvaluateFormula("<Y1>+1", 2, data); });
  View().Document()->SetFormula(2, "<Y1>+1");
  View().Document()->EditValues([](ResultData& data) { return EvaluateFormula("<Y1>*2", 1, data); });

  // Rows 500 to 699 of 1000.
  Chart().SetMathdx(199);
  Chart().SetMathlx(500);
  Command("refine").trigger();
  ASSERT_TRUE(WaitForTransfer());
  EXPECT_EQ(peer_->ReadLine(), "12 probe");
  EXPECT_EQ(peer_->ReadLine(), "352 год 131980 96000 0x920 20");
  EXPECT_THAT((std::array{Figure(7, 1), Figure(8, 1)}), ElementsAre(2 * 149'980, 2 * 209'960));
  EXPECT_EQ(View().Document()->Path(), "") << "saving asks for a name again";
  ASSERT_EQ(Data().Length(2), Data().Length(1)) << "computed columns are computed anew";
  EXPECT_EQ(Data().FindColumn(2)->values[7], Data().FindColumn(1)->values[7] / 2 + 1) << "in the order of before";

  Chart().SetPx(2400);
  Command("undo").trigger();
  ASSERT_TRUE(WaitForTransfer());
  EXPECT_EQ(peer_->ReadLine(), "12 probe");
  EXPECT_EQ(peer_->ReadLine(), first_request);
  EXPECT_EQ(Chart().Px(), 600) << "the cursor stays at its moment";
  EXPECT_FALSE(Command("undo").isEnabled());
  InDialog({}, [](QWidget& dialog) { EXPECT_EQ(Control<QComboBox>(dialog, "interval").itemText(0), "5 мин"); });

  peer_.reset();
  Command("refine").trigger();
  EXPECT_THAT(TakeMessage().toStdString(),
              testing::AllOf(testing::StartsWith("Не удалось запустить процесс получения данных"),
                             testing::HasSubstr("Ошибка: WSAECONNREFUSED: ")));
  EXPECT_EQ(Data().Length(1), 1000);
  EXPECT_FALSE(Command("undo").isEnabled());
}

TEST_F(Import, AStretchWithoutDataHasNoValuesButCanBeRefinedAndLeft) {
  if (!IsInOwnNetwork()) return;
  ImportRaw("hole", "127.0.0.2");
  ASSERT_TRUE(WaitForTransfer());
  EXPECT_EQ(peer_->ReadLine(), "352 hole 0 3 0x120 0");
  const auto refine = [&](double from_s, double span_s) {
    Chart().SetMathdx(span_s);
    Chart().SetMathlx(from_s);
    Command("refine").trigger();
    EXPECT_TRUE(WaitForTransfer());
    EXPECT_EQ(peer_->ReadLine(), "12 probe");
  };
  refine(0, 0.999);
  EXPECT_EQ(peer_->ReadLine(), "352 hole -1 3 0x120 0");
  EXPECT_THAT(Values(1), testing::AllOf(testing::SizeIs(3000), testing::Each(testing::IsNan())));
  refine(0.5, 0.499);
  EXPECT_EQ(peer_->ReadLine(), "352 hole -2 3.25 0x120 0") << "-1.75 to 1.25 s";
  Command("undo").trigger();
  ASSERT_TRUE(WaitForTransfer());
  EXPECT_EQ(Values(1).at(2999), 2.999f);
}

TEST_F(Import, AServerThatDoesNotAnswerIsToldAsAFailure) {
  if (!IsInOwnNetwork()) return;
  test::Process mute(test::kPython, {"-c",
                                     "import socket, time\n"
                                     "listener = socket.create_server(('127.0.0.3', 1802))\n"
                                     "print('ready', flush=True)\ntime.sleep(60)"});
  ASSERT_EQ(mute.ReadLine(), "ready");
  ASSERT_TRUE(test::InModalDialog([&] { Command("import").trigger(); },
                                  [](QWidget& dialog) {
                                    QTest::keyClicks(Control<QComboBox>(dialog, "source").lineEdit(), "127.0.0.3");
                                    const auto status = [&] { return test::TextOf(Control(dialog, "status")); };
                                    EXPECT_TRUE(WaitFor([&] { return status().startsWith("Ошибка: WSAETIMEDOUT: "); }))
                                        << status().toStdString();
                                  }));
}

TEST_F(Import, ATransferThatStallsOrFailsLeavesOnlyWhatHasArrived) {
  if (!IsInOwnNetwork()) return;
  ImportRaw("stall", "127.0.0.2");
  ASSERT_TRUE(WaitFor([&] { return Data().Length(1) == 1200; }));
  test::Click(Control(*frame_->findChild<CProgressDlg*>(), "cancel"));
  EXPECT_FALSE(QApplication::activeModalWidget());
  EXPECT_EQ(Data().LongestColumn(), 1200);

  ImportRaw("stall");
  ASSERT_TRUE(WaitFor([&] { return Data().Length(1) == 1200; }));
  Command("close").trigger();
  ASSERT_TRUE(WaitForTransfer());
  ImportRaw("stall");
  QTest::keyClick(frame_->findChild<CProgressDlg*>(), Qt::Key_Escape);
  EXPECT_TRUE(WaitFor([&] { return frame_->Views().size() == 1; }));

  const std::tuple<const char*, const char*, int> failures[] = {
      {"drop", "Ошибка: WSAENOTCONN: ", 1200},
      {"long", "Ошибка: WSAEMSGSIZE: ", 0},
      {"many", "Ошибка: WSAEMSGSIZE: ", 0},
      {"empty", "Не найдено данных, удовлетворяющих запросу", 0}};
  for (const auto& [channel, message, rows] : failures) {
    ImportRaw(channel);
    EXPECT_THAT(TakeMessage().toStdString(), testing::StartsWith(message));
    EXPECT_EQ(Data().LongestColumn(), rows) << channel;
  }
  ImportRaw("stall");  // The window ends in mid-transfer.
}

}  // namespace
}  // namespace qelora::recbrowse
