#include <QDir>
#include <QSignalSpy>
#include <algorithm>
#include <csignal>

#include "link_test.h"
#include "platform/registry.h"
#include "recording/writer/tests/records.h"
#include "support/instrument/hosted_program.h"
#include "support/instrument/lagging_record.h"
#include "support/journal.h"

namespace qelora::test {
namespace {

constexpr int kRateHz = 25'000;

/// On a server without modules.
class Netfetch : public LinkTest {
 protected:
  void SetUp() override {
    LinkTest::SetUp();
    if (IsSkipped()) return;
    client_.emplace().WaitSeconds(0, 0.1);
    peer_.Run(QString::asprintf("start = %.3f", client_->GetStartTime()));
  }

  /// Whether the channel of a streaming peer has all its samples between those times.
  bool IsUnbroken(int host, int channel, double from_s, double to_s) {
    const int number = 16 * host + channel;
    const int index = client_->FindChannelById(number).value();
    const auto first = dataport::SampleAtTime(from_s, kRateHz);
    const auto size = static_cast<int>(dataport::SampleAtTime(to_s, kRateHz) - first);
    const std::vector<float> samples = client_->ReadAt(index, double(first + size) / kRateHz, size);
    return CountWrongSamples(samples, number, first) == 0 &&
           client_->Commentary(index) == QString("%1.%2").arg(host).arg(channel);
  }

  /// The time of a peer's channel, once it has samples.
  double AwaitFlow(int host, int channel = 0) {
    std::optional<int> index;
    EXPECT_TRUE(WaitFor(
        [&] { return (index = client_->FindChannelById(16 * host + channel)) && client_->CurrentTime(*index) > 0; }));
    return client_->CurrentTime(index.value());
  }

  std::optional<Client> client_;
  LinkPeer peer_;
};

TEST_F(Netfetch, BlocksLandBitForBitAndBadOnesHarmNobody) {
  peer_.Run("s = Sender(2, start - 5); other = Sender(3, start).stream(1)");
  RemoteWindow fetch("netfetch", {"127.0.0.2", "127.0.0.3"});
  peer_.Run("s.accept(); x = np.random.default_rng(1).normal(size=200000).astype('<f4')");
  const double other_from_s = AwaitFlow(3);
  peer_.Run("early = lambda end: block(0, end, start - 5, x[:10])");
  peer_.Run("s.send(description(['noise']) + packed(status([7])) + early(2) + early(2))");
  EXPECT_TRUE(Tells(fetch, "127.0.0.2", "Ожидание получения данных... 3 секунд"));
  peer_.Run("time.sleep(1); s.send(early(3) + message(0x12345678, bytes(216)))");
  EXPECT_TRUE(fetch.WaitForText("log", "Соединение установлено"));
  const QString messages = fetch.Text("log").value();
  EXPECT_TRUE(messages.count("Ожидание") == 1 && !messages.contains("Ошибка")) << qPrintable(messages);
  peer_.Run("b = [block(0, 14 + 2 * k, start - 5, x[50000 * k:][:50000]) for k in range(4)]");
  peer_.Run("s.send(b[0] + message(0x77777777, b'?') + packed(b[1])); s.send(b[2] + packed(b[3]), 977)");
  const int noise = client_->WaitForChannel("noise");
  const QString path = WriteSamples("read", client_->ReadAt(noise, 15, 200'000));
  EXPECT_EQ(peer_.Run("open('" + path + "', 'rb').read() == x.tobytes()"), "True");
  EXPECT_EQ(client_->CurrentTime(noise), 15);
  EXPECT_EQ(client_->GroupName(noise), "peer(127.0.0.2);rack");
  EXPECT_EQ(client_->ChannelId(noise), 7);
  EXPECT_TRUE(
      WaitFor([] { return CountInJournal("Потеряны данные каналов передатчика peer (адрес (127.0.0.2))") == 1; }));
  EXPECT_TRUE(Tells(fetch, "127.0.0.2", "Получен неизвестный пакет"));

  // A text is logged only when it is not the last one, so a greeting stands between them.
  int bad_messages = 0;
  for (const QString bad :
       {"block(0, 22, start, x[:10], count=100000)", "message(PACKED[DATA], zlib.compress(bytes(1 << 24)))",
        "description(['a', 'b'], float('nan'))", "struct.pack('<i', 3)"}) {
    peer_.Run("s.send(message(0x12345678, bytes(216)) + " + bad + ')');
    EXPECT_TRUE(fetch.WaitForText("log", "Ошибка в принятых данных", ++bad_messages)) << qPrintable(bad);
  }
  EXPECT_TRUE(WaitFor([&] { return client_->GetStatus(noise) == 5; }));
  EXPECT_EQ(client_->QuanChan(), 2);
  EXPECT_EQ(client_->CurrentTime(noise), 15);
  const double other_to_s = AwaitFlow(3) + 0.2;
  EXPECT_TRUE(IsUnbroken(3, 0, std::max(other_from_s, other_to_s - 5), other_to_s));

  peer_.Run("s.accept(); s.send(message(0x55555555, b''))");
  EXPECT_TRUE(fetch.WaitForText("log", "по ардесу [(127.0.0.2)] данных устаревшая"));
  client_->WaitForNoChannel("noise");
}

TEST_F(Netfetch, AChannelKeepsItsOwnPastWhenItsNamesakeLeavesOrChangesPlaces) {
  peer_.Run("s = Sender(2, start)");
  RemoteWindow fetch("netfetch", {"127.0.0.2"});
  // Each sample is the identity of its channel.
  peer_.Run("ids = lambda *ids, end: b''.join(block(k, end, start, [id] * 25000) for k, id in enumerate(ids))");
  peer_.Run("s.accept(); s.send(description(['x'] * 3) + status([12, 13, 14]) + ids(12, 13, 14, end=1))");
  ASSERT_TRUE(WaitFor([&] { return client_->CurrentTime(client_->FindChannelById(14).value_or(-1)) == 1; }));
  peer_.Run("s.send(description(['x', 'x']))");
  RunEventsFor(std::chrono::milliseconds(200));
  peer_.Run("s.send(status([14, 13]) + ids(14, 13, end=2))");
  for (const int id : {13, 14}) {
    ASSERT_TRUE(WaitFor([&] { return client_->CurrentTime(client_->FindChannelById(id).value_or(-1)) == 2; })) << id;
    EXPECT_THAT(client_->ReadAt(client_->FindChannelById(id).value(), 2, 2 * kRateHz), testing::Each(id));
  }
  EXPECT_EQ(client_->QuanChan(), 2);
  EXPECT_EQ(client_->FindChannelById(14), 0);

  peer_.Run("s.send(description(['renamed', 'x']) + status([14, 13]) + ids(14, 13, end=3))");
  const int renamed = client_->WaitForChannel("renamed");
  ASSERT_TRUE(WaitFor([&] { return client_->CurrentTime(renamed) == 3; }));
  EXPECT_THAT(client_->ReadAt(renamed, 3, 3 * kRateHz), testing::Each(14));
}

TEST_F(Netfetch, AHostileSenderHoldsUpNeitherTheWindowNorTheOthers) {
  peer_.Run("s = Sender(2, start); other = Sender(3, start).stream(1)");
  RemoteWindow fetch("netfetch", {"127.0.0.2", "127.0.0.3"});
  peer_.Run("s.accept(); s.send(packed(description(['x'], group=';' * 95000)) + status([1]))");
  client_->WaitForChannel("x");
  const double from_s = AwaitFlow(3);

  // Two messages of 8 bytes, each of which is a fault of its own.
  const double megabytes = ResidentMegabytes(fetch.process().Id());
  peer_.Run("flood = (message(0x77777777, b'') + message(PACKED[DATA], b'')) * 50000; sent = []");
  peer_.Run("background(lambda: [sent.append(s.send(flood)) for _ in iter(int, 1)])");
  EXPECT_TRUE(peer_.Sees("len(sent) > 9"));
  EXPECT_TRUE(fetch.Text("senders"));
  EXPECT_LT(ResidentMegabytes(fetch.process().Id()), megabytes + 10);

  // Whoever knows the port may answer a search, also without a name.
  peer_.Run("for k in range(2000): announce(f'127.9.{k // 250}.{k % 250 + 1}', 'lab' * (k % 2))");
  EXPECT_TRUE(WaitFor([&] {
    peer_.Run("announce('127.9.0.1', 'the last')");
    return fetch.Text("senders")->contains("the last");
  }));
  EXPECT_LT(fetch.Text("senders")->count('\n'), 300);
  const double to_s = AwaitFlow(3);
  EXPECT_TRUE(IsUnbroken(3, 0, std::max(from_s, to_s - 5), to_s));
}

TEST_F(Netfetch, ABadLineNeitherLosesNorFalsifiesNorRepeatsWhatCameWhole) {
  QStringList addresses;
  for (int host = 2; host < 8; ++host) {
    peer_.Run(QString("s%1 = Sender(%1, start).babble(3)").arg(host));
    addresses << QString("127.0.0.%1").arg(host);
  }
  const RemoteWindow fetch("netfetch", addresses);
  std::map<int, double> reached_s;
  const auto follow = [&] {
    for (int id = 32; id < 128; ++id) {
      const std::optional<int> index = client_->FindChannelById(id);
      const double now_s = index ? client_->CurrentTime(*index) : 0;
      if (!index || client_->ChannelId(*index) != id) continue;
      EXPECT_GE(now_s, reached_s[id]) << id;
      reached_s[id] = now_s;
    }
    return reached_s.size() == 18;
  };
  ASSERT_TRUE(WaitFor(follow));
  for (const double to_s = client_->WorkingTime() + 18; client_->WorkingTime() < to_s; follow()) {
    RunEventsFor(std::chrono::milliseconds(5));
  }
  EXPECT_EQ(reached_s.size(), 18);
  for (const auto& [id, end_s] : reached_s) {
    const int size = static_cast<int>(std::lround(end_s * 1000));
    const QString path = WriteSamples("read", client_->ReadAt(client_->FindChannelById(id).value(), end_s, size));
    EXPECT_EQ(peer_.Run(QString("s%1.faults(%2, '%3')").arg(id / 16).arg(id % 16).arg(path)), "0") << id;
  }
}

TEST_F(Netfetch, ItsChannelsAreThereAgainAfterAServerThatWasKilledInARecord) {
  peer_.Run("Sender(2, start).stream(1)");
  RemoteWindow fetch("netfetch", {"127.0.0.2"});
  AwaitFlow(2);
  const QSignalSpy told(&*client_, &Client::FileMode);
  const LaggingRecord record(*client_);
  ASSERT_TRUE(WaitFor([&] { return !told.empty(); }));
  ASSERT_TRUE(fetch.Text("senders")) << "by now it has been told as well";
  fetch.process().Signal(SIGSTOP);
  ::kill(static_cast<pid_t>(ProcessesInHome("acqserver").at(0)), SIGKILL);
  ASSERT_TRUE(WaitFor([&] { return client_->NumFileUsed(0) == dataport::UseCode::kServerLost; }));
  client_.emplace();
  fetch.process().Signal(SIGCONT);
  AwaitFlow(2);
}

TEST_F(Netfetch, ARowShowsNoSpeedWhileItsSenderIsSilent) {
  peer_.Run("s = Sender(2, start).stream(1)");
  RemoteWindow fetch("netfetch", {"127.0.0.2"});
  peer_.Run(QString("s.horizon = %1").arg(AwaitFlow(2)));
  EXPECT_TRUE(fetch.WaitForText("senders", "peer\t127.0.0.2\t1\t0\t"));
  peer_.Run("s.horizon = float('inf')");
  EXPECT_TRUE(fetch.WaitForText("senders", "peer\t127.0.0.2\t1\t0.7"));
}

TEST_F(Netfetch, SixteenSendersAreRecordedAndComeAndGoWithoutHarmToEachOther) {
  peer_.Run("senders = {host: Sender(host, start).stream(16) for host in range(2, 18)}");
  QStringList addresses;
  for (int host = 2; host <= 18; ++host) addresses << QString("127.0.0.%1").arg(host);
  RemoteWindow fetch("netfetch", addresses);
  for (int host = 2; host < 18; ++host) AwaitFlow(host, 15);
  ASSERT_EQ(client_->QuanChan(), 256);
  // A record begins on a whole second, which every channel must have.
  const double whole_second_s = client_->WorkingTime() + 1.5;
  for (int channel = 0; channel < 256; ++channel) client_->WaitUntil(channel, whole_second_s);

  WriteFile(pathctl::ConfigPath("writer.cfg"), "<Writer><Duration>2</Duration><Preamble>0</Preamble></Writer>");
  QDir folder;
  {
    Process writer("writer", {"autostart"});
    ASSERT_TRUE(WaitFor([&] {
      folder = pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal);
      const QFileInfoList files = folder.entryInfoList({"sig*.ana"});
      return std::ranges::count_if(files, [](const QFileInfo& file) {
               return file.size() == 2 * kRateHz * qint64{sizeof(float)};
             }) == 256;
    }));
    // An orderly end would wait for 512 files to reach the disk, which on a busy one takes minutes.
    writer.Signal(SIGKILL);
  }
  EXPECT_EQ(peer_.Run("[ramp_of_file('" + folder.path() +
                      "/sig%04d.ana' % (k + 1)) for k in range(256)] == list(range(32, 288))"),
            "True");

  // The watcher is told of each change, and must never find another channel under the identity that it follows.
  int confusions = 0;
  QObject::connect(&*client_, &Client::Modify, [&] {
    const std::optional<int> index = client_->FindChannelById(16 * 10);
    confusions += !index;
  });
  // However slow the check is, the others stay within a ring of it, so that it sees every sample.
  double checked_s = 0;
  const auto let_others_run_from = [&](double time_s) {
    checked_s = time_s;
    peer_.Run(QString("for host in {*range(2, 18)} - {5}: senders[host].horizon = %1").arg(time_s + 8));
  };
  let_others_run_from(client_->WorkingTime());
  const auto check_others = [&] {
    const double to_s = std::clamp(AwaitFlow(2) + 0.2, checked_s + 0.2, checked_s + 7.9);
    for (int number = 32; number < 288; ++number) {
      if (number / 16 != 5) {
        EXPECT_TRUE(IsUnbroken(number / 16, number % 16, checked_s, to_s)) << number;
      }
    }
    let_others_run_from(to_s);
  };
  // It listens only now, since a connection that stays silent is given up after a minute.
  peer_.Run("Sender(18, start).stream(16)");
  EXPECT_TRUE(Tells(fetch, "127.0.0.18", "Ошибка обработки данных acqserver -5 канала"));
  EXPECT_EQ(client_->QuanChan(), 256);
  StartAgain("netfetch", {"-127.0.0.18"});
  check_others();

  peer_.Run("senders[5].leave()");
  EXPECT_TRUE(Tells(fetch, "127.0.0.5", "Соединение с [(127.0.0.5)] закрыто"));
  peer_.Run("senders[5].accept(); senders[5].send(description([]) + block(0, 1, start, [9]))");
  ASSERT_TRUE(WaitFor([&] { return client_->QuanChan() == 240; }));
  check_others();
  peer_.Run("senders[5].leave(); senders[5].stream(16)");
  const double back_s = AwaitFlow(5, 15);
  EXPECT_EQ(client_->FindChannelByName("5.0"), 48);
  EXPECT_TRUE(IsUnbroken(5, 15, back_s, back_s + 0.2));
  check_others();
  EXPECT_EQ(confusions, 0);
}

TEST_F(Netfetch, ARecordAndTheNextOneHaveTheChannelsOfASenderThatWasStartedAgain) {
  peer_.Run("s = Sender(2, start).stream(1)");
  const Process fetch("netfetch", {"127.0.0.2"});
  client_->WaitUntil(0, AwaitFlow(2) + 1);
  HostedProgram writer("writer");
  const auto send = [&](int code, double value = 0) { writer.SetParam(code, value); };
  constexpr int kPreamble = 1, kDuration = 2, kStop = 127, kStart = 255, kAlive = 255;
  send(kPreamble, 0);
  send(kDuration, 1000);
  writer.NextResult(kAlive);  // While it starts, commands wait, and with them the record's begin.
  send(kStart);
  client_->WaitSeconds(0, 2);

  peer_.Run("s.leave()");
  ASSERT_TRUE(WaitFor([&] { return client_->GetStatus(0) == 5; }));
  send(kDuration, 999);  // Any change of a setting also tells what the next record holds.
  peer_.Run("time.sleep(2); s.stream(1)");
  client_->WaitSeconds(0, 0.1);  // Over the gap.
  client_->WaitSeconds(0, 3);
  send(kStart);
  client_->WaitSeconds(0, 2);
  send(kStop);
  const QStringList folders = writer::WaitForRecords(2);
  for (const auto& [folder, least_s] : {std::pair(folders[0], 3.5), {folders[1], 0.5}}) {
    const std::vector<float> samples = writer::Samples(folder + "sig0001.ana");
    const int missing = std::ranges::count_if(samples, [](float sample) { return std::isnan(sample); });
    ASSERT_GT(std::ssize(samples) - missing, least_s * kRateHz);
    const auto first = static_cast<std::int64_t>(samples.front()) % 32'768;
    EXPECT_EQ(CountWrongSamples(samples, 32, first), missing);
  }
}

TEST_F(Netfetch, TheListComesFromTheUserSecondStartsThePanelAndItsFile) {
  const ExtraAddress address("10.9.0.1");
  platform::RegistryKey(platform::Hive::kCurrentUser).Write("DemoSender", "10.7.0.1");
  std::optional<RemoteWindow> fetch(std::in_place, "netfetch");
  EXPECT_TRUE(fetch->WaitForText("address", "10.9.0."));
  fetch->Type("address", "127.0.0.9");
  fetch->Press("Добавить");
  StartAgain("netfetch", {"127.0.0.2", "127.0.0.3", "10.6.0.1"});
  StartAgain("netfetch", {"-127.0.0.3"});
  fetch->Press("Обновить");
  EXPECT_TRUE(fetch->WaitForText("senders", "Демо сервер Qelora в Интернет\t10.7.0.1\t4\t~0.31 М\t0\n"));
  EXPECT_TRUE(Tells(*fetch, "127.0.0.2", "[(127.0.0.2)] ошибка 10061 Попытка соединения отклонена"));
  EXPECT_TRUE(Tells(*fetch, "10.6.0.1", "ошибка 11011 Не удалось выполнить пинг"));
  fetch->OpenContextMenu("10.7.0.1");
  fetch->Press("Подключиться");
  fetch->Press("Нет");

  Panel panel;
  ASSERT_TRUE(panel.Attach(fetch->process().Id()));
  const QByteArray head = QByteArray("netfetch.exe").leftJustified(304, '\0');
  const auto block = [&](QByteArray entries) { return head + entries.replace(' ', '\0'); };
  EXPECT_EQ(panel.RequestSettings().data, block("127.0.0.2 10.6.0.1 "));
  EXPECT_EQ(panel.SendSettings(block("-127.0.0.4 127.0.0.5 ")), 1);
  EXPECT_EQ(panel.SendSettings(block("127.0.0.6 ").replace(0, 1, "N")), 1);
  EXPECT_EQ(fetch->Text("senders").value().count('\n'), 7);
  StartAgain("netfetch", {"/q"});
  EXPECT_TRUE(WaitFor([&] { return !fetch->Text("senders"); }));
  StartAgain("netfetch", {"/k"});
  ASSERT_EQ(fetch->process().WaitForExit(), 0);
  EXPECT_TRUE(panel.WaitForMessage(frame::WM_PANEL_WINDOW));
  const QString file = pathctl::ConfigPath("netfetch00.cfg");
  EXPECT_EQ(ReadFile(file), block("127.0.0.2 10.6.0.1 127.0.0.5 "));

  for (const auto& [argument, rows] : {std::pair{"-z", 1}, {"/x", 4}}) {
    fetch.emplace("netfetch", QStringList{argument});
    EXPECT_TRUE(fetch->WaitForText("senders", "\n", rows));
    EXPECT_EQ(fetch->Text("senders").value().count('\n'), rows);
    fetch->process().Signal(SIGTERM);
    EXPECT_EQ(fetch->process().WaitForExit(), 0);
    EXPECT_EQ(ReadFile(file), block("127.0.0.2 10.6.0.1 127.0.0.5 "));
  }
}

}  // namespace
}  // namespace qelora::test
