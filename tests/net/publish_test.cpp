#include <QDir>
#include <QLocalServer>
#include <QLocalSocket>
#include <QtEndian>
#include <csignal>

#include "link_test.h"
#include "platform/folders.h"
#include "platform/registry.h"
#include "server/shared/server_info.h"
#include "support/desktop.h"
#include "support/instrument/lagging_record.h"

namespace qelora::test {
namespace {

using namespace std::chrono_literals;

constexpr int kSelectionOffset = 532;

class Netpublish : public LinkTest {
 protected:
  RemoteWindow& Start(const RigModule& module, const QStringList& arguments = {}) {
    address_.emplace("10.9.0.1");
    rig_.emplace(module);
    client_.emplace().WaitSeconds(0, 0.1);
    AwaitNoNetpublish();
    return window_.emplace("netpublish", arguments);
  }

  /// The period is chosen before anybody connects.
  RemoteWindow& StartFast(double rate_hz, const QString& period) {
    Start({.rate_hz = rate_hz, .inputs = {Ramp()}, .channels = {{"ramp"}}}, {"/z-"}).Choose("period", period);
    EXPECT_EQ(client_->Frequency(0), rate_hz);
    return *window_;
  }

  std::optional<ExtraAddress> address_;
  std::optional<Rig> rig_;
  std::optional<Client> client_;
  std::optional<RemoteWindow> window_;
  LinkPeer peer_;
};

/// As much of X11's session management as one program needs to hear of a log-out.
class DesktopSession {
 public:
  DesktopSession() {
    QObject::connect(&server_, &QLocalServer::newConnection, [this] {
      program_ = server_.nextPendingConnection();
      QObject::connect(program_, &QLocalSocket::readyRead, [this] { Answer(); });
    });
    server_.listen(ScratchPath("session"));
    const QString address = "local/" + QSysInfo::machineHostName() + ':' + server_.fullServerName();
    qputenv("SESSION_MANAGER", address.toUtf8());
  }
  ~DesktopSession() { qputenv("SESSION_MANAGER", ""); }

  /// The user chooses "Log out" and then "Cancel". Returns whether the program has answered.
  bool CancelLogOut() {
    if (!WaitFor([&] { return saves_ > 0; })) return false;
    const int earlier = saves_;
    Send("0103000001000000 0201020000000000");
    const bool has_answered = WaitFor([&] { return saves_ > earlier; });
    Send("010A000000000000");
    return has_answered;
  }
  void LogOut() { Send("0109000000000000"); }

 private:
  void Send(const char* message) { program_->write(QByteArray::fromHex(message)); }

  void Answer() {
    while (program_->bytesAvailable() >= 8) {
      const QByteArray head = program_->peek(8);
      const qint64 size = 8 + 8 * qint64{qFromLittleEndian<quint32>(head.data() + 4)};
      if (program_->bytesAvailable() < size) return;
      program_->skip(size);
      const int request = head[0] * 0x100 + head[1];
      if (request == 0x001) Send("0001000000000000");                   // The order of bytes.
      if (request == 0x002) Send("0006000001000000 0000000000000000");  // The connection,
      if (request == 0x007) Send("0008000101000000 0000000000000000");  // and the protocol on it.
      if (request == 0x101) Send("0102000001000000 0100000031000000 0103000001000000 0100000000000000");
      if (request == 0x108) ++saves_;
    }
  }

  QLocalServer server_;
  QLocalSocket* program_ = nullptr;
  int saves_ = 0;  ///< The first one belongs to the program's start.
};

TEST_F(Netpublish, StaysWhenALogOutIsCancelledAndEndsByOneThatIsNot) {
  const Desktop desktop;
  DesktopSession session;
  RemoteWindow& window = Start({.inputs = {Ramp()}}, {"/z-"});
  EXPECT_TRUE(session.CancelLogOut());
  EXPECT_TRUE(session.CancelLogOut());
  session.LogOut();
  EXPECT_EQ(window.process().WaitForExit(), 0);
}

TEST_F(Netpublish, SendsTheSignalsAsTheyAreAndObeysSecondStarts) {
  RemoteWindow& window =
      Start({.inputs = {Sine(1000, 1), Ramp(), Dc(1), Dc(2)}, .channels = {{"tone"}, {"ramp"}, {"a"}, {"b"}}},
            {"Стенд 7", "/v"});
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.seconds('tone') > 1"));
  EXPECT_EQ(peer_.Run("r.names, r.status_length"), "(['tone', 'ramp', 'a', 'b'], 304)");
  EXPECT_NEAR(peer_.Number("r.samples('tone')[-20000:].std()"), 707.1, 0.2);
  EXPECT_EQ(peer_.Run("hex(r.blocks['tone'][-1].type)"), "0xabababab");
  EXPECT_TRUE(window.WaitForText("log", "Приемник 10.9.0.1 присоединился под номером"));

  StartAgain("netpublish", {"/z-", "/v"});
  EXPECT_TRUE(peer_.Sees("r.blocks['tone'][-1].type == 0xBABABABA"));
  window.Type("description", "Стенд 8");
  ASSERT_TRUE(peer_.Sees("r.sender == 'Стенд 8'"));
  peer_.Run("before = r.seconds('ramp')");
  ASSERT_TRUE(peer_.Sees("r.seconds('ramp') > before + 0.3"));
  EXPECT_EQ(peer_.Run("r.ramp_breaks('ramp'), r.sizes_after_gaps('ramp')"), "(0, [])");
  peer_.Run("r.link.shutdown(socket.SHUT_RDWR)");
  EXPECT_TRUE(window.WaitForText("log", "служебных данных"));

  StartAgain("netpublish", {"/q"});
  EXPECT_TRUE(WaitFor([&] { return !window.Text("log"); }));
  StartAgain("netpublish", {});
  EXPECT_TRUE(window.WaitForText("description", "Стенд 8"));
  StartAgain("netpublish", {"/k"});
  ASSERT_EQ(window.process().WaitForExit(), 0);

  const QByteArray file = ReadFile(pathctl::ConfigPath("netpublish00.cfg"));
  EXPECT_EQ(file.size(), 732);
  EXPECT_TRUE(file.startsWith("netpublish.exe"));
  EXPECT_EQ(file.mid(kSelectionOffset, 5), QByteArray("\1\1\1\1\0", 5));
  EXPECT_TRUE(window_.emplace("netpublish").WaitForText("description", "Стенд 8"));
}

TEST_F(Netpublish, AReceiverThatStopsReadingDelaysNeitherNineOthersNorTheExit) {
  RemoteWindow& window = StartFast(100'000, "0.1 с");
  peer_.Run("stuck = socket.socket(); stuck.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1)");
  peer_.Run("open('/proc/sys/net/ipv4/tcp_wmem', 'w').write('4096 16384 131072')");
  peer_.Run("all = [Receiver('10.9.0.1') for _ in range(9)]; stuck.connect(('10.9.0.1', PORT))");
  EXPECT_TRUE(window.WaitForText("log", "присоединился", 10));
  ASSERT_TRUE(peer_.Sees("min(r.seconds('ramp') for r in all) > 3"));
  EXPECT_EQ(peer_.Run("sum(r.ramp_breaks('ramp', 3) for r in all)"), "0");
  window.process().Signal(SIGTERM);
  EXPECT_EQ(window.process().WaitForExit(), 0);
}

TEST_F(Netpublish, ReceiversThatComeAtAnyTimeGetTheSamePackedBlocks) {
  Start({.inputs = {Ramp()}, .channels = {{"ramp"}}});
  peer_.Run("all = [(time.sleep(0.15), Receiver('10.9.0.1'))[1] for _ in range(3)]");
  peer_.Run("def common(): return len(set.intersection(*({b.end for b in r.blocks['ramp']} for r in all)))");
  EXPECT_TRUE(peer_.Sees("common() > 20"));
  EXPECT_EQ(peer_.Run("sum(r.ramp_breaks('ramp') + len(r.sizes_after_gaps('ramp')) for r in all)"), "0");
}

TEST_F(Netpublish, OneComputerCannotLockTheOthersOut) {
  Start({.inputs = {Ramp()}, .channels = {{"ramp"}}});
  const ExtraAddress other("10.9.0.2");
  peer_.Run("hog = [connect('10.9.0.1') for _ in range(15)]");
  peer_.Run("r = Receiver('10.9.0.1', '10.9.0.2')");
  EXPECT_TRUE(peer_.Sees("r.seconds('ramp') > 0"));
}

TEST_F(Netpublish, AReceiverWhoseComputerHasCrashedGetsItsPlaceAgainWhenItIsBack) {
  Start({.inputs = {Ramp()}, .channels = {{"ramp"}}});
  peer_.Run("ten = [Receiver('10.9.0.1', f'127.0.0.{k}') for k in range(2, 12)]");
  ASSERT_TRUE(peer_.Sees("all(r.blocks for r in ten)"));
  peer_.Run("crash(ten[0].link); start = time.monotonic(); back = []");
  EXPECT_TRUE(
      peer_.Sees("back.append(Receiver('10.9.0.1', '127.0.0.2')) or time.sleep(0.5) or "
                 "any(r.blocks for r in back)"));
  EXPECT_LT(peer_.Number("time.monotonic() - start"), 40);
  EXPECT_EQ(peer_.Run("any(r.closed for r in ten[1:])"), "False");
}

TEST_F(Netpublish, APauseOfTheModulesIsNeitherSentNorToldAsALoss) {
  Start({.rate_hz = 100'000, .inputs = {Ramp()}, .channels = {{"ramp"}}});
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.seconds('ramp') > 0.5"));
  client_->Stop();
  RunEventsFor(2s);
  peer_.Run("before = r.seconds('ramp')");
  client_->Start();
  ASSERT_TRUE(peer_.Sees("r.seconds('ramp') > before + 0.5"));
  EXPECT_EQ(peer_.Run("r.blocks['ramp'][-1].end > r.seconds('ramp') + 1"), "True");
  EXPECT_LT(peer_.Number("max(r.sizes_after_gaps('ramp'))"), 50'000);
  EXPECT_LT(peer_.Number("np.isnan(r.samples('ramp')).sum()"), 10);
}

TEST_F(Netpublish, GoesOnInANewTimeAlsoInThatOfAnotherServer) {
  RemoteWindow& window = Start({.inputs = {Ramp()}, .channels = {{"ramp"}}});
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.blocks"));
  client_->WaitUntil(0, 1.2);
  peer_.Run("old = len(r.blocks['ramp'])");
  const std::uint32_t zeros = client_->TimeZeros();
  client_->SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 3);
  ASSERT_TRUE(WaitFor([&] { return client_->TimeZeros() != zeros; }));
  client_->WaitUntil(0, 1.9);
  EXPECT_LT(peer_.Number("min(b.end - len(b.samples) / 25000 for b in r.blocks['ramp'][old:])"), 0.5);

  window.process().Signal(SIGSTOP);
  ::kill(static_cast<pid_t>(ProcessesInHome("acqserver").at(0)), SIGKILL);
  ASSERT_TRUE(WaitFor([&] { return client_->NumFileUsed(0) == dataport::UseCode::kServerLost; }));
  client_.emplace().WaitSeconds(0, 0.1);
  window.process().Signal(SIGCONT);
  peer_.Run("old = r.seconds('ramp')");
  EXPECT_TRUE(peer_.Sees("r.seconds('ramp') > old + 1"));
  EXPECT_EQ(peer_.Run("r.closed"), "False");
}

TEST_F(Netpublish, ALongPeriodGoesOutInSeveralBlocksAndOnlyAGapMakesAFullOne) {
  RemoteWindow& window = StartFast(100'000, "1 с");
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.seconds('ramp') > 3"));
  EXPECT_EQ(peer_.Run("r.ramp_breaks('ramp'), max(len(b.samples) for b in r.blocks['ramp'])"), "(0, 49999)");

  window.process().Signal(SIGSTOP);
  client_->WaitSeconds(0, 1.5);
  window.process().Signal(SIGCONT);
  ASSERT_TRUE(peer_.Sees("r.sizes_after_gaps('ramp')"));
  EXPECT_EQ(peer_.Run("r.sizes_after_gaps('ramp')[0]"), "50000");
}

TEST_F(Netpublish, NothingIsLostAt250Kilohertz) {
  StartFast(250'000, "0.2 с");
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.seconds('ramp') > 3"));
  EXPECT_EQ(peer_.Run("r.ramp_breaks('ramp'), r.sizes_after_gaps('ramp')"), "(0, [])");
}

TEST_F(Netpublish, SendsNewInputsAndTheTickedChannelsAlsoAfterTheListAndTheProgramHaveChanged) {
  const RigModule kept{.serial = 1, .inputs = {Dc(1), Dc(2)}, .channels = {{"a"}, {"b"}}};
  const RigModule leaves{.serial = 2, .inputs = {Dc(3)}, .channels = {{"c"}}};
  const RigModule is_new{.serial = 3, .inputs = {Dc(4)}, .channels = {{"d"}}};
  RemoteWindow& window = Start(kept);
  rig_->Rewrite({leaves, kept});
  client_->WaitForChannel("c");
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("sorted(r.names) == ['a', 'b', 'c']"));
  Panel panel;
  ASSERT_TRUE(panel.Attach(window.process().Id()));
  const platform::Message settings = panel.RequestSettings(77);
  ASSERT_EQ(panel.SendSettings(QByteArray(settings.data).replace(kSelectionOffset, 3, QByteArray("\0\1\1", 3))), 1);
  ASSERT_TRUE(peer_.Sees("r.names == ['b', 'c']"));
  StartAgain("netpublish", {"/k"});
  ASSERT_EQ(window.process().WaitForExit(), 0);

  client_->SetChannelStatus(-1, 0);
  rig_->Rewrite(leaves);
  ASSERT_TRUE(WaitFor([&] { return client_->QuanChan() == 1; }));
  rig_->Rewrite({leaves, kept, is_new});
  ASSERT_TRUE(WaitFor([&] { return client_->QuanChan() == 4 && client_->Commentary(0) == "c"; }));
  window_.emplace("netpublish");
  peer_.Run("r = Receiver('10.9.0.1')");
  EXPECT_TRUE(peer_.Sees("r.names == ['c', 'b', 'd']"));
}

TEST_F(Netpublish, SendsWhatItsSettingsFileDidNotKnowYet) {
  QByteArray one_unticked = QByteArray("netpublish.exe").leftJustified(732, '\0');
  one_unticked[528] = 1;
  WriteFile(pathctl::ConfigPath("netpublish00.cfg"), one_unticked);
  Start({.inputs = {Dc(1), Dc(2)}, .channels = {{"a"}, {"b"}}});
  peer_.Run("r = Receiver('10.9.0.1')");
  EXPECT_TRUE(peer_.Sees("r.names == ['b']"));
}

TEST_F(Netpublish, SendsWhatAnOldSettingsFileChoseAlsoWhenItWasClosedInARecord) {
  QByteArray third_of_four = QByteArray("netpublish.exe").leftJustified(732, '\0');
  third_of_four[528] = 4;
  third_of_four[kSelectionOffset + 2] = 1;
  WriteFile(pathctl::ConfigPath("netpublish00.cfg"), third_of_four);
  address_.emplace("10.9.0.1");
  rig_.emplace(RigModule{.inputs = {Dc(1), Dc(2), Dc(3), Dc(4)}, .channels = {{"a"}, {"b"}, {"c"}, {"d"}}});
  client_.emplace().WaitForChannel("d");
  const LaggingRecord record(*client_);
  ASSERT_TRUE(WaitFor([&] { return client_->IsFileGPS() == 2; }));
  window_.emplace("netpublish");
  ASSERT_TRUE(window_->WaitForText("description", "10.9.0.1"));
  window_->process().Signal(SIGTERM);
  ASSERT_EQ(window_->process().WaitForExit(), 0);
  client_->PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
  client_->WaitForChannel("d");
  window_.emplace("netpublish");
  peer_.Run("r = Receiver('10.9.0.1')");
  EXPECT_TRUE(peer_.Sees("r.names == ['c']")) << qPrintable(peer_.Run("r.names"));
}

TEST_F(Netpublish, ThePanelMeansTheLiveChannelsAlsoWhileARecordPlays) {
  RemoteWindow& window = Start({.inputs = {Dc(1), Dc(2), Dc(3), Dc(4)}, .channels = {{"a"}, {"b"}, {"c"}, {"d"}}});
  Panel panel;
  ASSERT_TRUE(panel.Attach(window.process().Id()));
  const auto send = [&](const char* selected) {
    const QByteArray block = panel.RequestSettings().data;
    ASSERT_EQ(panel.SendSettings(QByteArray(block).replace(kSelectionOffset, 4, selected, 4)), 1);
  };
  const auto leave = [&] {
    client_->PointAllInfo().ReaderMode = server::PlaybackMode::kLeave;
    client_->WaitForChannel("d");
  };
  send("\0\1\0\1");
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.names == ['b', 'd']"));

  QByteArray own;
  {
    const LaggingRecord record(*client_);
    ASSERT_TRUE(peer_.Sees("r.names == ['Tone2']"));
    own = panel.RequestSettings().data;
    EXPECT_EQ(own.mid(kSelectionOffset, 4), QByteArray("\0\1\0\1", 4));
    leave();
  }
  ASSERT_TRUE(peer_.Sees("r.names == ['b', 'd']"));
  ASSERT_EQ(panel.SendSettings(own), 1);
  EXPECT_EQ(panel.RequestSettings().data, own);

  rig_->UnplugAll();
  client_->WaitForChannel("Demo 1");
  RunEventsFor(2s);
  rig_->Rewrite({{.inputs = {Dc(1), Dc(2), Dc(3), Dc(4)}, .channels = {{"a"}, {"b"}, {"c"}, {"d"}}}});
  client_->WaitForChannel("d");
  ASSERT_TRUE(peer_.Sees("r.names == ['b', 'd']"));
  const LaggingRecord record(*client_);
  ASSERT_TRUE(peer_.Sees("r.names == ['Tone2']")) << qPrintable(peer_.Run("r.names"));
  send("\1\0\1\0");
  EXPECT_TRUE(peer_.Sees("r.names == ['Tone1']"));
  leave();
  EXPECT_TRUE(peer_.Sees("r.names == ['a', 'c']")) << qPrintable(peer_.Run("r.names"));
}

TEST_F(Netpublish, TheUserWhoClosesItIsToldOfAFailedSave) {
  const Desktop desktop;
  QDir().mkpath(pathctl::ConfigPath("netpublish00.cfg"));
  RemoteWindow& window = Start({.inputs = {Dc(0)}});
  ASSERT_TRUE(window.WaitForText("description", "10.9.0.1"));
  desktop.Focus(window.process().Id());
  desktop.Press("ctrl+q");
  EXPECT_TRUE(window.WaitForText("qt_msgbox_label", "netpublish00.cfg"));
  desktop.Press("space");
  EXPECT_EQ(window.process().WaitForExit(), 0);
}

TEST_F(Netpublish, SamplesKeepTheirNameWhileAChannelBeforeThemComesAndGoesAndWhenTheirsTurnsToAnother) {
  RemoteWindow& window = Start({.inputs = {Dc(0)}, .channels = {{"input"}}});
  auto first = std::make_unique<Publisher>("first", 1000);
  Publisher twin("twin", 1000), second("second", 1000);
  for (Publisher* publisher : {&twin, &second}) ASSERT_EQ(publisher->SetID(0, 77), 0);
  Panel panel;
  ASSERT_TRUE(panel.Attach(window.process().Id()));
  const platform::Message settings = panel.RequestSettings(77);
  EXPECT_EQ(settings.lparam, 3);
  EXPECT_EQ(settings.data[300], 77);
  ASSERT_EQ(panel.SendSettings(QByteArray(settings.data).replace(kSelectionOffset, 4, "\1\1\1\1")), 1);

  peer_.Run("r = Receiver('10.9.0.1')");
  std::int64_t written = 0;
  float value = 2;
  const auto publish_until = [&](const QString& condition) {
    return WaitFor([&] {
      const auto due = static_cast<std::int64_t>(client_->CurrentTime(0) * 1000) - written;
      if (due > 0) {
        if (first) first->Append(std::vector<float>(due, 1));
        second.Append(std::vector<float>(due, value));
        twin.Append(std::vector<float>(due, 3));
        written += due;
      }
      return peer_.Run(condition) == "True";
    });
  };
  ASSERT_TRUE(publish_until("r.names == ['input', 'first', 'twin', 'second'] and r.seconds('first') > 0"));
  first.reset();
  ASSERT_TRUE(publish_until("r.names == ['input', 'twin', 'second']"));
  first = std::make_unique<Publisher>("third", 1000);
  first->Skip(written);
  ASSERT_TRUE(publish_until("r.names == ['input', 'third', 'twin', 'second'] and r.seconds('third') > 0"));
  second.VrtChnInfo(0, "turned to another input", "mV", 1000, 10'000, 1, 1);
  value = 4;
  ASSERT_TRUE(publish_until("r.seconds('turned to another input') > 0.5"));
  EXPECT_EQ(peer_.Run("[set(r.samples(name).tolist()) for name in ('first', 'second')], r.sizes_after_gaps('second')"),
            "([{1.0}, {2.0}], [])");

  window.Press("Параметры");
  window.Press("check_all");
  window.Press("Сохранить");
  EXPECT_TRUE(peer_.Sees("r.names == [] and r.status_length == 16"));
}

TEST_F(Netpublish, AChannelIsSentWhateverTimeTheFirstOneHasAndItsPausesAreNoLoss) {
  const ExtraAddress address("10.9.0.1");
  const Rig no_modules{std::vector<RigModule>()};
  Client& client = client_.emplace();
  Publisher first("an hour ahead", 1000);
  Publisher second("in time", 1000);
  first.Skip(3'600'000);
  first.Append(std::vector<float>(100));
  client.WaitForChannel("in time");
  AwaitNoNetpublish();
  RemoteWindow sender("netpublish", {"/v"});
  peer_.Run("r = Receiver('10.9.0.1')");
  const auto append_until = [&](const QString& condition) {
    return WaitFor([&] {
      second.Append(std::vector<float>(100));
      return peer_.Run(condition) == "True";
    });
  };
  EXPECT_TRUE(append_until("r.seconds('in time') > 1"));
  second.Skip(600'000);
  EXPECT_TRUE(append_until("r.blocks['in time'][-1].end > 600"));
  peer_.Run("r.link.shutdown(socket.SHUT_RDWR)");
  ASSERT_TRUE(sender.WaitForText("log", "служебных данных"));
  EXPECT_FALSE(sender.Text("log")->contains("Пропущено"));
}

TEST_F(Netpublish, AnotherInterfaceDropsTheReceiversAndAnswersTheSearches) {
  const ExtraAddress other("10.9.0.2");
  RemoteWindow& window = Start({.inputs = {Dc(0), Dc(0)}}, {"lab"});
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.names"));
  EXPECT_EQ(window.Text("interfaces"), "Все адреса");
  window.Choose("interfaces", "10.9.0.2");
  EXPECT_TRUE(peer_.Sees("r.closed"));
  EXPECT_EQ(peer_.Run("discover('10.9.0.1')"), "('10.9.0.2', 25000.0, 2, 'lab')");
  EXPECT_NE(peer_.Number("socket.socket().connect_ex(('10.9.0.1', PORT))"), 0);

  Panel panel;
  ASSERT_TRUE(panel.Attach(window.process().Id()));
  panel.Send({platform::WM_CLOSE});
  EXPECT_FALSE(window.Text("log"));
  peer_.Run("r = Receiver('10.9.0.2')");
  EXPECT_TRUE(peer_.Sees("r.blocks"));
  client_.reset();
  EXPECT_EQ(window.process().WaitForExit(), 0) << "it ends with its server";
  EXPECT_EQ(ReadFile(pathctl::ConfigPath("netpublish00.cfg")).mid(kSelectionOffset, 3), QByteArray("\1\1\0", 3));
  EXPECT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
}

TEST_F(Netpublish, InADryRunTheServersCopyDoesNotTakeThePlaceOfOneThatIsEnding) {
  const ExtraAddress address("10.9.0.1");
  const Rig no_modules{std::vector<RigModule>()};
  const Client client;
  AwaitNoNetpublish();
  const platform::Window ending("Пepeдaтчик cигнaлoв");
  StartAgain("netpublish", {"/q"});
}

TEST_F(Netpublish, TheNextServerHasOneThoughTheLastServersWasStillEnding) {
  address_.emplace("10.9.0.1");
  rig_.emplace(RigModule{.inputs = {Dc(1)}, .channels = {{"level"}}});
  client_.emplace().WaitSeconds(0, 0.1);
  AwaitNoNetpublish();
  // As outside a test, where "/q" alone starts one.
  const QString program = platform::InstallFolder() + "netpublish";
  Process last("/usr/bin/env", {"-u", "QELORA_DRY_RUN", program, "/q"});
  peer_.Run("r = Receiver('10.9.0.1')");
  ASSERT_TRUE(peer_.Sees("r.blocks"));

  // It ends between the next server's start and its readiness. That one's own copy would find it still there, and end:
  // this folder has none.
  const QString script =
      "#!/bin/sh\nkill -CONT %1\nwhile grep -q . /proc/%1/environ; do sleep 0.01; done\nexec %2acqserver";
  const QString server =
      WriteFile(ScratchPath("acqserver"), script.arg(last.Id()).arg(platform::InstallFolder()).toUtf8());
  QFile::setPermissions(server, QFile::ReadOwner | QFile::ExeOwner);
  platform::RegistryKey(platform::Hive::kLocalMachine).Write("InstallLocation", ScratchPath(""));
  last.Signal(SIGSTOP);
  ::kill(static_cast<pid_t>(ProcessesInHome("acqserver").at(0)), SIGKILL);
  const Client next;
  EXPECT_EQ(last.WaitForExit(), 0);
  peer_.Run("r = Receiver('10.9.0.1')");
  EXPECT_TRUE(peer_.Sees("r.blocks"));
}

TEST_F(Netpublish, ReceiversReachItAtTheNewAddressOfItsComputer) {
  RemoteWindow& window = Start({.inputs = {Dc(0)}});
  ASSERT_TRUE(window.WaitForText("interfaces", "10.9.0.1"));
  address_.emplace("10.9.0.2");
  peer_.Run("r = Receiver('10.9.0.2')");
  EXPECT_TRUE(peer_.Sees("r.blocks"));
  EXPECT_TRUE(window.WaitForText("interfaces", "10.9.0.2"));

  // A cable that is pulled takes the chosen address away for a while.
  std::optional<ExtraAddress> wireless("10.9.0.3");
  ASSERT_TRUE(window.WaitForText("interfaces", "Все адреса"));
  window.Choose("interfaces", "10.9.0.2");
  address_.reset();
  ASSERT_TRUE(window.WaitForText("interfaces", "10.9.0.3"));
  address_.emplace("10.9.0.2");
  ASSERT_TRUE(window.WaitForText("interfaces", "10.9.0.2"));
  peer_.Run("r = Receiver('10.9.0.2')");
  ASSERT_TRUE(peer_.Sees("r.blocks"));

  // When another one goes and comes again, it stays with the chosen one alone.
  wireless.reset();
  RunEventsFor(1s);
  wireless.emplace("10.9.0.3");
  RunEventsFor(1s);
  EXPECT_EQ(peer_.Run("r.closed"), "False");
  EXPECT_EQ(window.Text("interfaces"), "10.9.0.2");
  EXPECT_NE(peer_.Number("socket.socket().connect_ex(('10.9.0.3', PORT))"), 0);

  // So it does when it starts before the other one is there.
  StartAgain("netpublish", {"/k"});
  ASSERT_EQ(window.process().WaitForExit(), 0);
  wireless.reset();
  ASSERT_TRUE(window_.emplace("netpublish").WaitForText("interfaces", "10.9.0.2"));
  wireless.emplace("10.9.0.3");
  RunEventsFor(1s);
  EXPECT_EQ(window_->Text("interfaces"), "10.9.0.2");

  // All of them may be chosen also while they only stand in for it.
  const ExtraAddress third("10.9.0.4");
  address_.reset();
  ASSERT_TRUE(window_->WaitForText("interfaces", "Все адреса"));
  window_->Choose("interfaces", "Все адреса");
  address_.emplace("10.9.0.2");
  RunEventsFor(1s);
  EXPECT_EQ(window_->Text("interfaces"), "Все адреса");
}

TEST_F(Netpublish, StaysWithTheAddressThatItsSettingsNamedByItsPlace) {
  std::optional<ExtraAddress> first("10.9.0.2");
  QByteArray third_of_three = QByteArray("netpublish.exe").leftJustified(732, '\0');
  third_of_three[304] = 3;
  WriteFile(pathctl::ConfigPath("netpublish00.cfg"), third_of_three);
  const auto start_again = [&] {
    StartAgain("netpublish", {"/k"});
    ASSERT_EQ(window_->process().WaitForExit(), 0);
    window_.emplace("netpublish");
  };
  // While nothing stands there, another one only stands in for it.
  ASSERT_TRUE(Start({.inputs = {Dc(0)}}).WaitForText("interfaces", "10.9.0.1"));
  const ExtraAddress third("10.9.0.3");
  start_again();
  ASSERT_TRUE(window_->WaitForText("interfaces", "10.9.0.3"));
  first.reset();
  const ExtraAddress fourth("10.9.0.4");
  start_again();
  EXPECT_TRUE(window_->WaitForText("interfaces", "10.9.0.3"));
}

TEST_F(Netpublish, TheCopyThatStartsTheServerStaysAsItIs) {
  const ExtraAddress address("10.9.0.1");
  const Rig rig({.inputs = {Dc(0)}, .channels = {{"input"}}});
  RemoteWindow window("netpublish", {"/z-"});
  // A server that nobody else uses ends after 2 s, and takes this program along.
  ASSERT_TRUE(WaitFor([] { return !ProcessesInHome("acqserver").isEmpty(); }));
  Client client;
  ASSERT_TRUE(window.WaitForText("description", " ip:10.9.0.1"));
  client.WaitSeconds(0, 1);
  EXPECT_EQ(ProcessesInHome("netpublish").size(), 1);
  EXPECT_TRUE(window.Text("log"));
}

}  // namespace
}  // namespace qelora::test
