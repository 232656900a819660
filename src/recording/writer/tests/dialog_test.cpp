#include <QCloseEvent>
#include <QMessageBox>
#include <QRegularExpression>
#include <QTest>
#include <numeric>
#include <thread>

#include "formats/signal_folder.h"
#include "formats/signal_header.h"
#include "platform/bytes.h"
#include "platform/file_lock.h"
#include "platform/folders.h"
#include "recording/writer/disk_space.h"
#include "recording/writer/main_dialog.h"
#include "records.h"
#include "support/client/client.h"
#include "support/client/live_publisher.h"
#include "support/instrument/lagging_record.h"
#include "support/instrument/running_dialog.h"
#include "support/journal.h"
#include "support/rig.h"
#include "support/sound.h"
#include "support/typed_numbers.h"

namespace qelora::writer {
namespace {

using namespace std::chrono_literals;
using test::Click;
using test::WaitFor;

/// Takes the unit host's commands from the test.
class Dialog : public CWriterDlg {
 public:
  using CWriterDlg::CWriterDlg;
  using CWriterDlg::OnUnitEvent;
  int changes = 0;

 protected:
  void OnServerModify(int reason) override {
    ++changes;
    CWriterDlg::OnServerModify(reason);
  }
};

class Window : public testing::Test {
 protected:
  void Open(const QString& config, std::chrono::milliseconds settling_time = 10s) {
    WriteConfig(config);
    dialog_.emplace(settling_time);
    ASSERT_TRUE(QTest::qWaitForWindowActive(&*dialog_));
  }

  template <typename Widget = QWidget>
  Widget& Control(const char* name) {
    return test::Control<Widget>(*dialog_, name);
  }
  QString Folder() { return Control<recording::FolderEdit>("folder").Folder(); }
  void PressWithCtrl(Qt::Key key) { QTest::keyClick(&*dialog_, key, Qt::ControlModifier); }
  bool WaitForSamples() {
    return WaitFor([&] { return SampleCount(Folder() + "sig0001.ana") > 0; });
  }
  bool WaitForIdle() {
    return WaitFor([&] { return Control("record").isEnabled(); });
  }

  const test::RigModule module_{.rate_hz = 2500, .inputs = {test::Ramp(), test::Dc(1)}};
  const test::Rig rig_{module_};
  test::Client client_;
  std::optional<test::RunningDialog<Dialog>> dialog_;
};

TEST_F(Window, InputIsKeptWithinItsLimits) {
  Open("<Duration>100</Duration>");
  auto& duration = Control<SecondsEdit>("duration");
  auto& preamble = Control<SecondsEdit>("preamble");
  for (const auto& [typed, kept] : {std::pair{"7", "7"}, {"51", "50"}, {"-1", "0"}}) {
    preamble.SetText(typed);
    EXPECT_EQ(preamble.text(), kept);
  }
  duration.setFocus();
  duration.SetText("5");
  preamble.setFocus();
  EXPECT_EQ(duration.text(), "10");

  test::ExpectTypedNumbers(10, 1e6, [&](const QString& text) {
    duration.setFocus();  // Typing would end with Enter, which starts a record.
    duration.SetText(text);
    preamble.setFocus();
    return duration.Seconds();
  });
  duration.SetText("1e30");
  EXPECT_LT(duration.Seconds(), 1e10);
  EXPECT_FALSE(Control("record").isEnabled());
  EXPECT_FALSE(Control("voice_start").isEnabled());
  duration.SetText("1 000");
  EXPECT_EQ(duration.Seconds(), 1000);
  EXPECT_TRUE(Control("record").isEnabled());

  duration.SetText("");
  QTest::keyClick(&*dialog_, Qt::Key_Return);
  const auto* box = dialog_->findChild<QMessageBox*>();
  ASSERT_TRUE(box);
  EXPECT_EQ(box->text(), "Время записи равно 0");
}

TEST_F(Window, NoRecordStartsWhileADurationIsRefused) {
  Open("<Duration>100</Duration>");
  ASSERT_TRUE(QTest::qWaitForWindowActive(&*dialog_));
  auto& duration = Control<SecondsEdit>("duration");
  test::Retype(duration, "60 с");
  EXPECT_EQ(duration.Seconds(), 100);
  QTest::keyClick(&duration, Qt::Key_Return);
  EXPECT_EQ(duration.text(), "100");
  EXPECT_TRUE(dialog_->findChild<QMessageBox*>());
  EXPECT_FALSE(Control("stop").isEnabled());
}

TEST_F(Window, TheFastestChosenChannelLimitsThePreamble) {
  const test::Publisher fast("fast", 25'000);
  const int row = client_.WaitForChannel("fast");
  Open("<Duration>100</Duration><Preamble>50</Preamble>");
  const auto& preamble = Control<SecondsEdit>("preamble");
  EXPECT_EQ(preamble.text(), "50");
  Control<activex::TickList>("channels").SetTicked(row, true);
  EXPECT_EQ(preamble.text(), "5");
}

TEST_F(Window, NotesAndTheGpsLogGoIntoTheRecord) {
  const test::FileSound sound;
  client_.PutDataGPS("$BEFORE\r\n");
  Open("<Duration>1000</Duration><StartRecording>1</StartRecording><StartVoice>1</StartVoice>");
  ASSERT_TRUE(WaitForSamples());
  client_.PutDataGPS("$GPRMC,1\r\n");
  client_.PutDataGPS("$GPRMC,2\r\n");
  EXPECT_TRUE(WaitFor([&] { return test::ReadFile(Folder() + "GPSData.log") == "$GPRMC,1\r\n$GPRMC,2\r\n"; }));

  EXPECT_FALSE(Control("save_comment").isEnabled());
  Control("comment").setFocus();
  QTest::keyClicks(&Control("comment"), "shaker on");
  QTest::keyClick(&Control("comment"), Qt::Key_Return);
  Click(Control("save_comment"));
  const std::string stamp = R"(\[[0-9]{2}\.[0-9]{2}\.[0-9]{4} [0-9:]{8}\] )";
  EXPECT_THAT(test::ReadFile(Folder() + "inf1.txt").toStdString(),
              testing::MatchesRegex("\xEF\xBB\xBF" + stamp + "shaker on\r\n" + stamp));

  EXPECT_TRUE(WaitFor([&] { return QFileInfo(Folder() + "inf1.wav").size() > 44; }));
  PressWithCtrl(Qt::Key_F4);
  PressWithCtrl(Qt::Key_F3);
  EXPECT_TRUE(QFile::exists(Folder() + "inf2.wav"));

  PressWithCtrl(Qt::Key_F2);
  EXPECT_EQ(WaitForRecords(1), QStringList{Folder()});
  ASSERT_TRUE(WaitForIdle());
  EXPECT_EQ(Control<recording::CProgressCtrlEx>("progress").Caption(), "Запись окончена.");
}

TEST_F(Window, ASeriesWaitsNeitherForTheWindowNorTheRegistryNorASilentChannel) {
  const test::Publisher silent("silent", 100);
  const int row = client_.WaitForChannel("silent");
  Open("<Duration>1</Duration><Preamble>0</Preamble><Continuously>1</Continuously>");
  EXPECT_FALSE(Control<activex::TickList>("channels").IsTicked(row)) << "a program's channel";
  Control<activex::TickList>("channels").SetTicked(row, true);
  Click(Control("record"));

  const auto lock =
      platform::OpenLocked(platform::ConfigFolder() + "registry-user.json.lock", platform::LockWait::kWait);
  const QDir base(QDir::cleanPath(Folder() + ".."));
  const auto complete_files = [&] {
    QStringList files;
    for (const QString& folder : base.entryList({"s*"}, QDir::Dirs)) {
      for (const formats::SignalPair& pair : formats::ListSignalPairs(base.filePath(folder))) {
        if (pair.number % 3 == 1 && SampleCount(pair.samples_path) == 2500) files << pair.samples_path;
      }
    }
    return files;
  };
  const QDeadlineTimer patience(test::kPatience);
  while (complete_files().size() < 3 && !patience.hasExpired()) std::this_thread::sleep_for(20ms);  // No events run.
  ASSERT_GE(complete_files().size(), 3);
  EXPECT_EQ(RampBreaks(complete_files()), 0);
}

TEST_F(Window, AStartAfterAStopTakesThePresentTimeAndBoxes) {
  Open("<Duration>1000</Duration><Preamble>0</Preamble><Continuously>1</Continuously>");
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  Click(Control("stop"));
  ASSERT_TRUE(WaitForIdle());
  client_.WaitSeconds(0, 2);

  Control<activex::TickList>("channels").SetTicked(1, false);
  const QDateTime pressed = QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch());
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  const auto pairs = formats::ListSignalPairs(Folder());
  ASSERT_EQ(pairs.size(), 1);
  // Samples arrive a moment after they were taken, which may be in the second before.
  EXPECT_GE(formats::SignalHeader::Read(pairs[0].header_path)->Start(), pressed.addSecs(-1));
}

TEST_F(Window, AChangedChannelListContinuesInANewFolder) {
  auto ticked = std::make_unique<test::Publisher>("ticked", 100);
  const int row = client_.WaitForChannel("ticked");
  Open("<Duration>1000</Duration><Preamble>0</Preamble>", 1100ms);
  Control<activex::TickList>("channels").SetTicked(row, true);
  Click(Control("record"));
  auto& comment = Control<QPlainTextEdit>("comment");
  comment.setFocus();
  QTest::keyClicks(&comment, "shaker o");  // Before the window hears that the record has begun.
  ASSERT_TRUE(WaitForSamples());
  const QString first = Folder();
  ticked.reset();
  EXPECT_EQ(WaitForRecords(1).front(), first);
  ASSERT_TRUE(WaitFor([&] { return Folder() != first && test::CountInJournal("«ticked» из") == 1; }));
  EXPECT_TRUE(WaitForSamples());
  EXPECT_EQ(Control<activex::TickList>("channels").rowCount(), 2);
  EXPECT_GE(test::CountInJournal("Список каналов изменился"), 1);

  EXPECT_TRUE(comment.toPlainText().endsWith("shaker o"));
  Click(Control("stop"));
  ASSERT_TRUE(WaitForIdle());
  Click(Control("record"));
  EXPECT_TRUE(WaitFor([&] { return comment.toPlainText().isEmpty(); }));
}

TEST_F(Window, ChannelsThatStayAreRecordedWithoutABreakWhileOthersComeAndGo) {
  constexpr int kResultRateHz = 100;
  std::optional<test::Publisher> meter(std::in_place, "meter", 100);
  client_.WaitForChannel("meter");
  const test::LivePublisher result("result", kResultRateHz, [](std::int64_t n) { return static_cast<float>(n); });
  const int row = client_.WaitForChannel("result");
  client_.WaitUntil(row, 1);
  Open("<Duration>1000</Duration><Preamble>0</Preamble>", 1100ms);
  Control<activex::TickList>("channels").SetTicked(row, true);
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  const auto begins_anew_after = [&](auto change) {
    const QString before = Folder();
    change();
    return WaitFor([&] { return Folder() != before; });
  };
  const test::RigModule other{.serial = 7, .rate_hz = 2500, .inputs = {test::Dc(2)}};
  ASSERT_TRUE(begins_anew_after([&] { rig_.Rewrite({module_, other}); }));
  ASSERT_TRUE(begins_anew_after([&] { meter.reset(); }));
  ASSERT_TRUE(begins_anew_after([&] { rig_.Rewrite(module_); }));
  client_.WaitSeconds(0, 1);
  Click(Control("stop"));

  const QStringList folders = WaitForRecords(4);
  const auto recorded = [&](const QString& name) {
    std::vector<float> all;
    for (const QString& folder : folders) {
      for (const formats::SignalPair& pair : formats::ListSignalPairs(folder)) {
        if (formats::SignalHeader::Read(pair.header_path)->Name() != name) continue;
        const std::vector<float> samples = Samples(pair.samples_path);
        all.insert(all.end(), samples.begin(), samples.end());
      }
    }
    return all;
  };
  const QDateTime start = formats::SignalHeader::Read(folders.front() + "sig0001.anp")->Start().value();
  const double begin_s = start.toSecsSinceEpoch() - std::floor(client_.GetStartTime() + 0.1);
  const std::vector<float> input = recorded(client_.Commentary(0));
  const std::vector<float> taken = client_.ReadAt(0, begin_s + input.size() / module_.rate_hz, std::ssize(input));
  EXPECT_TRUE(platform::BytesOf(input) == platform::BytesOf(taken));
  const std::vector<float> results = recorded("result");
  std::vector<float> published(results.size());
  std::iota(published.begin(), published.end(), static_cast<float>(begin_s * kResultRateHz));
  EXPECT_EQ(results, published);

  EXPECT_EQ(formats::ListSignalPairs(folders.back()).size(), 3) << "without the module that is away";
  ASSERT_TRUE(WaitForIdle());
  Click(Control("record"));
  EXPECT_EQ(test::CountInJournal("отключен и пока не записывается"), 1);
}

TEST_F(Window, TellsAtTheStartOfAChannelWhoseLineBrokeSinceItWasListed) {
  test::Publisher fetched("fetched", 100);
  const int row = client_.WaitForChannel("fetched");
  Open("<Duration>1000</Duration><Preamble>0</Preamble>");
  Control<activex::TickList>("channels").SetTicked(row, true);
  fetched.SetStatus(0, dataport::ChannelKind::kCutOff);
  ASSERT_TRUE(WaitFor([&] { return client_.IsAway(row); }));
  Click(Control("record"));
  EXPECT_EQ(test::CountInJournal("«fetched» отключен и пока не записывается"), 1);
}

TEST_F(Window, ARecordThatIsStartedSoonAfterTheChannelsChangedIsNotBrokenOff) {
  std::array<std::optional<test::Publisher>, 2> leaving;
  for (auto& publisher : leaving) {
    publisher.emplace("leaving", 100);
    client_.WaitForChannel("leaving");
  }
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 4; }));
  Open("<Duration>1000</Duration><Preamble>0</Preamble><Continuously>1</Continuously>", 2s);
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  for (const bool by_host : {false, true}) {
    const QString before = Folder();
    const int changes = dialog_->changes;
    leaving[by_host].reset();
    ASSERT_TRUE(WaitFor([&] { return dialog_->changes > changes; }));

    if (by_host) {
      dialog_->OnUnitEvent({static_cast<int>(Command::kRebuildList), 0, {}, {}});
    } else {
      PressWithCtrl(Qt::Key_F1);
    }
    EXPECT_EQ(Control<activex::TickList>("channels").rowCount(), by_host ? 2 : 3);
    ASSERT_TRUE(WaitFor([&] { return Folder() != before; }));
    const QString folder = Folder();
    EXPECT_TRUE(WaitFor([&] { return Folder() != folder || SampleCount(folder + "sig0001.ana") > 3 * 2500; }));
    EXPECT_EQ(Folder(), folder) << by_host;
  }
}

TEST_F(Window, TicksStayWithTheirChannelsWhenTheListChanges) {
  auto leaving = std::make_unique<test::Publisher>("leaving", 100);
  const test::Publisher staying("staying", 100);
  for (const char* name : {"leaving", "staying"}) client_.WaitForChannel(name);
  Open("<Duration>1000</Duration><IgnoredChannels><IgnoredChannel>late</IgnoredChannel></IgnoredChannels>", 1100ms);
  auto& list = Control<activex::TickList>("channels");
  for (int row = 0; row < 4; ++row) list.SetTicked(row, row > 0);
  const QString cleared = list.Name(0);
  const auto is_listed = [&](const QString& name) { return !list.findItems(name, Qt::MatchExactly).isEmpty(); };

  leaving.reset();
  auto newcomer = std::make_unique<test::Publisher>("newcomer", 100);
  ASSERT_EQ(newcomer->SetID(0, 77), 0) << "like another program's";
  ASSERT_TRUE(WaitFor([&] { return is_listed("newcomer") && !is_listed("leaving"); }));
  EXPECT_EQ(list.ClearedNames(), (QStringList{cleared, "newcomer"}));
  newcomer.reset();
  ASSERT_TRUE(WaitFor([&] { return !is_listed("newcomer"); }));
  EXPECT_EQ(list.ClearedNames(), QStringList(cleared));
  leaving = std::make_unique<test::Publisher>("leaving", 100);
  ASSERT_TRUE(WaitFor([&] { return is_listed("leaving"); }));
  EXPECT_EQ(list.ClearedNames(), QStringList(cleared)) << "its box is as it was";
  rig_.Rewrite({module_, {.serial = 7, .rate_hz = 2500, .inputs = {test::Dc(1)}, .channels = {{.name = "late"}}}});
  ASSERT_TRUE(WaitFor([&] { return is_listed("late"); }));
  EXPECT_EQ(list.ClearedNames(), (QStringList{cleared, "late"})) << "as when the program last ended";
}

TEST_F(Window, OfChannelsThatShareANameOnlyTheClearedOnesStaySoWithTheNextStart) {
  const test::Publisher copy(client_.Commentary(0), 100);
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 3; }));
  const auto cleared = [&] {
    auto& list = Control<activex::TickList>("channels");
    return std::vector{!list.IsTicked(0), !list.IsTicked(1), !list.IsTicked(2)};
  };
  Open("<Duration>10</Duration>");
  EXPECT_EQ(cleared(), (std::vector{false, false, true}));
  dialog_.reset();
  dialog_.emplace();
  EXPECT_EQ(cleared(), (std::vector{false, false, true}));

  Control<activex::TickList>("channels").SetTicked(0, false);
  Control<activex::TickList>("channels").SetTicked(2, true);
  dialog_.reset();
  dialog_.emplace();
  EXPECT_EQ(cleared(), (std::vector{true, false, true})) << "a program's is not ticked at first";
}

TEST_F(Window, ANamesakeThatIsAwayForOneStartIsNotLeftOutAfterIt) {
  const test::Publisher result("away", 100);
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 3; }));
  const Channel cleared{.ref = client_.Ref(0).value(), .name = client_.Commentary(0)};
  Open(QString("<IgnoredChannels><IgnoredChannel id='%1'>%2</IgnoredChannel></IgnoredChannels>")
           .arg(cleared.ref.id)
           .arg(cleared.name));
  dialog_.reset();
  const Settings saved = LoadSettings(ConfigPath("writer.cfg"));
  EXPECT_TRUE(saved.Ignores(cleared));
  for (const QString& name : {cleared.name, QString("away")}) {
    EXPECT_FALSE(saved.Ignores({.ref = {.id = 12345}, .name = name})) << name.toStdString();
  }
}

TEST_F(Window, ClosedInARecordItStillKnowsWhichLiveChannelsAreCleared) {
  const test::LaggingRecord record(client_);
  ASSERT_TRUE(WaitFor([&] { return client_.Commentary(0) == "Tone1"; }));
  Open("<IgnoredChannels><IgnoredChannel>live</IgnoredChannel></IgnoredChannels>");
  dialog_.reset();
  EXPECT_TRUE(LoadSettings(ConfigPath("writer.cfg")).Ignores({.ref = {}, .name = "live"}));
}

TEST_F(Window, ABoxStaysClearedWhenItClosesAfterTheOnlyModuleHasLeft) {
  const Channel live{.ref = client_.Ref(0).value(), .name = client_.Commentary(0)};
  Open("<IgnoredChannels><IgnoredChannel>late</IgnoredChannel></IgnoredChannels>", 100ms);
  auto& list = Control<activex::TickList>("channels");
  list.SetTicked(0, false);
  rig_.UnplugAll();
  ASSERT_TRUE(WaitFor([&] { return list.Name(0) == "Demo 1"; }));
  dialog_.reset();
  const Settings saved = LoadSettings(ConfigPath("writer.cfg"));
  EXPECT_TRUE(saved.Ignores(live));
  EXPECT_TRUE(saved.Ignores({.ref = {}, .name = "late"}));
}

TEST_F(Window, ATwinThatComesBeforeItsChannelLeavesDoesNotGetItsTick) {
  auto chosen = std::make_unique<test::Publisher>("chosen", 100);
  chosen->SetID(0, 77);
  const int row = client_.WaitForChannel("chosen");
  Open("<Duration>1000</Duration>", 1100ms);
  auto& list = Control<activex::TickList>("channels");
  list.SetTicked(row, true);

  test::Publisher twin("twin", 100);
  twin.SetID(0, 77);
  client_.WaitForChannel("twin");
  chosen.reset();
  ASSERT_TRUE(WaitFor([&] { return list.rowCount() == 3 && list.Name(2) == "twin"; }));
  EXPECT_FALSE(list.IsTicked(2));
}

TEST_F(Window, AnUnsavedCommentGoesIntoTheRecordThatItIsAbout) {
  Open("<Duration>1000</Duration><Preamble>0</Preamble>");
  auto& comment = Control<QPlainTextEdit>("comment");
  const auto type = [&](const char* text) {
    comment.setFocus();
    QTest::keyClicks(&comment, text);
  };
  const auto start = [&] {
    Click(Control("record"));
    EXPECT_TRUE(WaitForSamples());
    return Folder();
  };
  const auto stop = [&] {
    Click(Control("stop"));
    EXPECT_TRUE(WaitForIdle());
  };
  const QString first = start();
  type("during");
  stop();
  Click(Control("next"));
  const QString second = start();
  EXPECT_TRUE(test::ReadFile(first + "inf1.txt").endsWith("during"));
  EXPECT_FALSE(QFile::exists(second + "inf1.txt"));
  stop();
  type("between");
  const QString deleted = start();
  EXPECT_TRUE(WaitFor([&] { return comment.toPlainText().isEmpty(); }));
  EXPECT_TRUE(test::ReadFile(deleted + "inf1.txt").endsWith("between"));
  type("of a record that is gone");
  stop();
  ASSERT_TRUE(QDir(deleted).removeRecursively());
  const QString third = start();
  EXPECT_TRUE(WaitFor([&] { return comment.toPlainText().isEmpty(); }));
  EXPECT_TRUE(test::ReadFile(third + "inf1.txt").endsWith("of a record that is gone"));
  EXPECT_EQ(test::CountInJournal("Не удалось записать комментарий"), 0);
  type("last");
  QCloseEvent by_user;
  QSpontaneKeyEvent::setSpontaneous(&by_user);
  EXPECT_TRUE(test::InModalDialog([&] { qApp->notify(&*dialog_, &by_user); }, [](QWidget&) {}));
  EXPECT_FALSE(by_user.isAccepted());
  dialog_.reset();  // Nobody can be asked.
  EXPECT_TRUE(test::ReadFile(third + "inf2.txt").endsWith("last"));
}

TEST_F(Window, ACommentIsOfTheRecordInWhichItIsTypedAlsoWhileTheBoxKeepsTheFocus) {
  Open("<Duration>1000</Duration><Preamble>0</Preamble>");
  auto& comment = Control<QPlainTextEdit>("comment");
  comment.setFocus();
  const auto start = [&] {
    PressWithCtrl(Qt::Key_F1);
    EXPECT_TRUE(WaitForSamples());
    return Folder();
  };
  const auto stop = [&] {
    PressWithCtrl(Qt::Key_F2);
    EXPECT_TRUE(WaitForIdle());
  };
  start();
  stop();
  const QString second = start();  // Which empties the box.
  QTest::keyClick(&comment, Qt::Key_Return);
  QTest::keyClicks(&comment, "?");
  for (int key = 0; key < 3; ++key) QTest::keyClick(&comment, Qt::Key_Backspace);
  comment.selectAll();
  for (const int key : {Qt::Key_Delete, Qt::Key_Return}) QTest::keyClick(&comment, static_cast<Qt::Key>(key));
  QTest::keyClicks(&comment, "?");
  for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Up, Qt::Key_End, Qt::Key_Backspace, Qt::Key_Down, Qt::Key_End}) {
    QTest::keyClick(&comment, key);
  }
  stop();
  QTest::keyClicks(&comment, "between");
  const QString third = start();
  EXPECT_TRUE(WaitFor([&] { return test::ReadFile(third + "inf1.txt").endsWith("between"); }));
  EXPECT_FALSE(QFile::exists(second + "inf1.txt"));
}

TEST_F(Window, ASeriesKeepsItsDurationOnTheDiskThatItFills) {
  const DiskSpace disk = MeasureDiskSpace(test::ScratchPath("")).value();
  constexpr double kBytesPerSecond = 2 * 2500 * sizeof(float);
  const auto seconds = static_cast<int>((disk.free_bytes + disk.total_bytes) / 2 / kBytesPerSecond);
  const QString duration = QString("<Duration>%1</Duration>").arg(seconds);
  Open(duration + "<Continuously>1</Continuously>");
  EXPECT_EQ(Control<SecondsEdit>("duration").Seconds(), seconds);
  EXPECT_TRUE(Control("record").isEnabled());
  dialog_.reset();
  Open(duration);
  EXPECT_LT(Control<SecondsEdit>("duration").Seconds(), seconds);
  Control<SecondsEdit>("duration").SetSeconds(seconds);
  EXPECT_FALSE(Control("record").isEnabled());
  Click(Control("continuous"));
  EXPECT_TRUE(Control("record").isEnabled());
}

TEST_F(Window, ARecordBeginsAtThePressHoweverSlowTheRegistryIs) {
  Open("<Duration>1000</Duration><Preamble>0</Preamble>");
  client_.WaitSeconds(0, 4);
  auto lock = platform::OpenLocked(platform::ConfigFolder() + "registry-user.json.lock", platform::LockWait::kWait);
  const std::jthread release([&] {
    std::this_thread::sleep_for(2500ms);
    lock = {};
  });
  const QDateTime pressed = QDateTime::currentDateTime();
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  EXPECT_GE(pressed.msecsTo(QDateTime::currentDateTime()), 2000) << "the registry was not slow";
  const QString header = formats::ListSignalPairs(Folder()).front().header_path;
  EXPECT_LE(formats::SignalHeader::Read(header)->Start(), pressed.addSecs(1));
}

TEST_F(Window, ARecordThatCannotBeginIsAFailure) {
  Open("<Duration>10</Duration>");
  Click(Control("check_all"));
  Click(Control("record"));
  ASSERT_TRUE(WaitForIdle());
  EXPECT_EQ(test::CountInJournal("Не выбран ни один канал"), 1);

  Click(Control("check_all"));
  pathctl::CPathctlCtrl::QelLetPath(pathctl::kDirSignal, test::WriteFile(test::ScratchPath("no folder"), ""));
  Click(Control("record"));
  ASSERT_TRUE(WaitForIdle());
  EXPECT_EQ(test::CountInJournal("Не удалось записать файл"), 1);
  EXPECT_EQ(dialog_->findChildren<QMessageBox*>().size(), 2);
  EXPECT_EQ(Control<recording::CProgressCtrlEx>("progress").Caption(), "Запись прервана!");
}

TEST_F(Window, ALossThatTheJournalCannotStoreIsShownAndGoesToStandardError) {
  Open("<Duration>100</Duration><Preamble>0</Preamble>", 100ms);
  auto& log = Control<QPlainTextEdit>("log");
  Click(Control("record"));
  ASSERT_TRUE(WaitForSamples());
  EXPECT_FALSE(log.isVisible());

  const QString journal = platform::DataFolder() + "events.log";
  ASSERT_TRUE(QFile::remove(journal) && QFile::link("/dev/full", journal));
  testing::internal::CaptureStderr();
  const test::Publisher newcomer("newcomer", 100);
  EXPECT_TRUE(WaitFor([&] { return log.isVisible() && log.toPlainText().contains("Список каналов"); }));
  EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr("Список каналов"));
}

}  // namespace
}  // namespace qelora::writer
