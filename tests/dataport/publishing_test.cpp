#include <gmock/gmock.h>

#include <QSignalSpy>
#include <atomic>
#include <csignal>
#include <numeric>
#include <thread>

#include "platform/bytes.h"
#include "platform/machine.h"
#include "platform/program.h"
#include "server/dataport/channel_cursor.h"
#include "server/shared/shared_state.h"
#include "support/client/client.h"
#include "support/home.h"
#include "support/process.h"
#include "support/rig.h"
#include "support/suspend.h"

namespace qelora::dataport {
namespace {

using test::WaitFor;
using testing::ElementsAre;

std::vector<float> Ramp(int first, int size) {
  std::vector<float> samples(size);
  std::iota(samples.begin(), samples.end(), static_cast<float>(first));
  return samples;
}

QString SaveFloats(const QString& name, std::span<const float> values) {
  return test::WriteFile(test::ScratchPath(name), platform::BytesOf(values).toByteArray());
}

class Publishing : public testing::Test {
 protected:
  test::Rig rig_{{.inputs = {test::Dc(0)}, .dac_outputs = 1}};
  test::Client client_;
};

TEST_F(Publishing, AnotherProcessReadsEverySampleAndItsDecimation) {
  constexpr int kSamples = 20 * 2048;
  test::Process writer("client_peer");
  writer.WriteLine("ramp counter 20 2048");
  ASSERT_EQ(writer.ReadLine(), "0");
  const int channel = client_.WaitForChannel("counter");
  EXPECT_EQ(client_.ReadAt(channel, kSamples / 1000.0, kSamples), Ramp(0, kSamples));
  EXPECT_EQ(client_.GroupName(channel), "Программа client_peer");

  test::Publisher publisher("chirp", 1000);
  std::vector<float> chirp(kSamples);
  for (int n = 0; n < kSamples; ++n) chirp[n] = static_cast<float>(std::sin(1e-5 * n * n));
  for (int first = 0; first < kSamples; first += 2048) publisher.Append(std::span(chirp).subspan(first, 2048));
  const std::vector<float> decade = client_.ReadAt(client_.WaitForChannel("chirp"), kSamples / 1000.0, 4096 - 20, 1);
  const auto error = test::PythonNumbers(
      "import sys, numpy, scipy.signal\n"
      "taps = scipy.signal.remez(173, [0, 0.0365, 0.0595, 0.5], [1, 0], weight=[1, 100], fs=1)\n"
      "signal, decade = (numpy.fromfile(name, 'f4').astype(float) for name in sys.argv[1:])\n"
      "print(abs(numpy.convolve(signal, taps / taps.sum(), 'valid')[::10][:len(decade)] - decade).max())",
      {SaveFloats("signal", chirp), SaveFloats("decade", decade)});
  EXPECT_LT(error.at(0), 1e-6);
}

TEST_F(Publishing, SkippedSamplesReadAsNanAndThoseBeforeTimeZeroAreDropped) {
  test::Publisher publisher("gaps", 1000);
  const int channel = client_.WaitForChannel("gaps");
  publisher.Skip(-2);
  publisher.Append(Ramp(1, 4));
  publisher.Skip(2);
  client_.WaitUntil(channel, publisher.Append(std::vector{5.0f, INFINITY}));
  EXPECT_EQ(client_.CurrentSample(channel), 6);
  std::vector<float> block(6);
  EXPECT_EQ(client_.GetSamples(channel, 0, 6, block), 1);
  EXPECT_THAT(block, ElementsAre(3, 4, testing::IsNan(), testing::IsNan(), 5, INFINITY));
  EXPECT_EQ(client_.GetSamples(channel, 0, 6, std::span(block).first(2)), 0) << "infinity is no gap";
}

TEST_F(Publishing, StalledServerCostsNoSampleAndBlocksNoWriter) {
  test::Publisher publisher("stall", 1000);
  const int channel = client_.WaitForChannel("stall");
  const qint64 server = test::ProcessesInHome("acqserver").at(0);
  {
    const auto state = server::SharedState::Open();
    const auto lock = state->LockTables();  // The server must not be caught holding it.
    EXPECT_TRUE(test::Suspend(server));
    ASSERT_TRUE(WaitFor([&] { return test::ReadFile(QString("/proc/%1/stat").arg(server)).contains(") T "); }));
  }
  publisher.Append(Ramp(0, 1000));
  publisher.Append(Ramp(1000, 1000));
  EXPECT_EQ(publisher.PutDataNet(0, 3, Ramp(2000, 1000)), 0);
  ::kill(server, SIGCONT);
  EXPECT_EQ(client_.ReadAt(channel, 3, 3000), Ramp(0, 3000));
  EXPECT_NEAR(client_.ReadAt(channel, 3, 280, 1).front(), 86, 0.01);
  EXPECT_EQ(client_.CurrentTime(channel), 3);
}

TEST_F(Publishing, ThreadsWriteUnharmedWhileTheListChanges) {
  constexpr int kThreads = 4;
  constexpr int kBlocks = 12;
  test::Publisher publisher("first", 1000);
  ASSERT_EQ(publisher.AddVirtualChannel(1, kThreads - 1), 0);
  std::atomic<int> running = kThreads;
  std::vector<std::jthread> threads;
  for (int number = 0; number < kThreads; ++number) {
    ASSERT_EQ(publisher.VrtChnInfo(number, QString::number(number), "mV", 1000, 1, 1, 1), 0);
    threads.emplace_back([&, number] {
      for (int block = 0; block < kBlocks; ++block) {
        EXPECT_EQ(publisher.PutData(number, block + 1, Ramp(number + block * 1000, 1000)), 0);
      }
      --running;
    });
  }
  while (running > 0) {  // The output's echo comes and goes in front of the published channels.
    client_.SetChanDac(0);
    client_.RemChanDac(0);
  }
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 1 + kThreads; }));
  for (int number = 0; number < kThreads; ++number) {
    EXPECT_EQ(client_.ReadAt(publisher.IdChanVirt(number), kBlocks, kBlocks * 1000), Ramp(number, kBlocks * 1000));
  }
}

TEST_F(Publishing, WhatIsReadTogetherBelongsToOneList) {
  const test::Publisher publisher("published", 1000);
  client_.WaitForChannel("published");
  std::atomic<bool> changes = true;
  std::jthread reader([&] {
    while (changes) {
      EXPECT_TRUE(publisher.ReadList([&] {
        const std::optional<int> index = publisher.FindChannelByName("published");
        return index == publisher.IdChanVirt(0);
      }));
    }
  });
  for (int change = 0; change < 5; ++change) {  // The output's echo comes and goes in front of the published channel.
    client_.SetChanDac(0);
    client_.RemChanDac(0);
  }
  changes = false;
}

TEST_F(Publishing, KilledWriterLosesItsChannelsAndItsOutput) {
  test::Process writer("client_peer");
  writer.WriteLine("ramp doomed 1 10\ndac 0");
  ASSERT_EQ(writer.ReadLine(), "0");
  ASSERT_EQ(writer.ReadLine(), "0");
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 3; }));
  EXPECT_EQ(client_.IsFreeChanDac(0), 1);
  writer.Kill();
  EXPECT_TRUE(WaitFor([&] { return client_.QuanChan() == 1; }));
  EXPECT_EQ(client_.IsFreeChanDac(0), 0);
}

TEST_F(Publishing, LiveCopiesOfAProgramNeverShareAnIdentity) {
  const auto id_of = [&](const char* name) { return client_.ChannelId(client_.WaitForChannel(name)).value(); };
  std::optional<test::Publisher> second(std::in_place, "second", 1000);
  const test::Publisher third("third", 1000);
  const int second_id = id_of("second");
  second.reset();
  const test::Publisher successor("successor", 1000);
  EXPECT_EQ(id_of("successor"), second_id);
  EXPECT_EQ(id_of("third"), second_id + 256);

  const auto crc = test::PythonNumbers(
      "import sys\n"
      "crc = 0xFFFF\n"
      "for byte in sys.argv[1].lower().encode('cp1251', 'replace'):\n"
      "  for bit in range(8): crc = crc >> 1 ^ (0xA001 if (crc ^ byte >> bit) & 1 else 0)\n"
      "print(crc)",
      {platform::ComputerName() + platform::ProgramPath()});
  EXPECT_EQ(static_cast<std::uint32_t>(second_id), crc.at(0) * 65536 + 2 * 256);
}

TEST_F(Publishing, AChosenChannelIsFoundAgainAndNeverItsTwin) {
  constexpr int kId = 77;
  const auto publish = [&](const char* name) {
    auto publisher = std::make_unique<test::Publisher>(name, 1000);
    publisher->SetID(0, kId);
    client_.WaitForChannel(name);
    return publisher;
  };
  auto chosen = publish("chosen");
  const ChannelRef early_ref = client_.Ref(client_.WaitForChannel("chosen")).value();
  const auto twin = publish("twin");
  const ChannelRef ref = client_.Ref(client_.WaitForChannel("chosen")).value();
  const ChannelRef twin_ref = client_.Ref(client_.WaitForChannel("twin")).value();
  const ChannelRef input = client_.Ref(0).value();

  ASSERT_EQ(client_.SetChanDac(0), 0) << "Its echo shifts the list.";
  EXPECT_EQ(client_.Locate(ref), 2);
  EXPECT_EQ(client_.Locate(twin_ref), 3);
  EXPECT_EQ(client_.Locate({kId}), 2) << "of a choice from a file, the first";
  chosen->SetID(0, kId + 1);
  EXPECT_EQ(client_.Locate(ref), 2) << "under whatever identity";
  EXPECT_TRUE(ChannelCursor(client_, 0, ref).FollowItself());

  chosen.reset();
  client_.WaitForNoChannel("chosen");
  EXPECT_EQ(client_.Locate(ref), std::nullopt);
  EXPECT_EQ(client_.Locate(early_ref), std::nullopt) << "for one who did not see the twin come, as it was held up";
  EXPECT_EQ(server::SharedState::Open()->ledger().channel_numbers[client_.QuanChan()], 0)
      << "A reader that is still at the list's former end sees that its channel has left.";
  chosen = publish("started again");
  EXPECT_EQ(client_.Locate(ref), client_.FindChannelByName("started again"));
  EXPECT_EQ(client_.Locate(early_ref), client_.FindChannelByName("started again"));
  EXPECT_EQ(client_.Locate(twin_ref), client_.FindChannelByName("twin"));
  EXPECT_EQ(client_.Locate(input), 0);
}

TEST_F(Publishing, AReaderThatLooksWhileTheListIsRebuiltFindsTheSuccessor) {
  const auto state = server::SharedState::Open();
  std::optional<test::Publisher> chosen(std::in_place, "first run", 1000);
  ChannelCursor reader(client_, client_.WaitForChannel("first run"));
  // The server has numbered the successor, and not yet written the list in which that follows.
  state->ledger().last_channel_number.Add(1);
  EXPECT_TRUE(reader.Follow());
  state->ledger().last_channel_number.Add(-1);
  chosen.reset();
  client_.WaitForNoChannel("first run");
  chosen.emplace("second run", 1000);
  const int successor = client_.WaitForChannel("second run");
  EXPECT_TRUE(reader.Follow());
  EXPECT_EQ(reader.index(), successor);
}

TEST_F(Publishing, AReaderTakesNoNeighboursIdentityWhileTheListShifts) {
  constexpr int kId = 77;
  CDataportCtrl shifting;
  ASSERT_EQ(shifting.ConnectVrtCh(1), 0);
  test::Publisher chosen("chosen", 1000);
  const test::Publisher next("next", 1000);
  ASSERT_EQ(chosen.SetID(0, kId), 0);
  ChannelCursor reader(client_, client_.WaitForChannel("chosen"));
  std::atomic<int> strangers = 0;
  const std::jthread reading([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) strangers += reader.Follow() && reader.ref()->id != kId;
  });
  for (int shift = 0; shift < 100; ++shift) {
    ASSERT_EQ(shifting.AddVirtualChannel(0, 1), 0);
    ASSERT_EQ(shifting.DeleteVirtualChannel(0, 1), 0);
  }
  EXPECT_EQ(strangers, 0);
}

TEST_F(Publishing, AResultGoesByTheClockOfItsSourceWhereverBothMoveInTheList) {
  rig_.Rewrite({{.inputs = {test::Dc(0)}, .dac_outputs = 1}, {.serial = 7, .inputs = {test::Dc(0)}}});
  ASSERT_TRUE(WaitFor([&] { return client_.QuanChan() == 2; }));
  test::Publisher result("result", 1000), result_of_that("result of that", 1000), other("other", 1000);
  const auto index_of = [&](const char* name) { return client_.WaitForChannel(name); };
  result.SetSource(0, client_.Ref(1)->number);
  result_of_that.SetSource(0, client_.Ref(index_of("result"))->number);

  const auto state = server::SharedState::Open();
  for (const bool has_moved : {false, true}) {
    if (has_moved) {
      ASSERT_EQ(client_.SetChanDac(0), 0) << "Its echo shifts the list.";
    }
    constexpr double kChangedS = 100;
    state->ledger().earlier_drifts[0].until_s = kChangedS;
    state->ledger().drift_changes = 1;
    state->ledger().drifted_ms[1] = 500;
    for (const char* name : {"result", "result of that"}) {
      EXPECT_EQ(client_.ClockLag(index_of(name), 0, kChangedS + 0.1), 0.5) << name;
      EXPECT_EQ(client_.ClockLag(index_of(name), 0, kChangedS), 0) << name;
      EXPECT_EQ(client_.ClockLag(index_of(name), 1, kChangedS + 0.1), 0) << name;
    }
    for (const int lead : {0, 1}) EXPECT_EQ(client_.ClockLag(index_of("other"), lead, kChangedS + 0.1), 0);
  }

  auto& time_zero_s = state->ledger().time_zero_uptime_s;
  time_zero_s = time_zero_s - 300;  // The modules' clocks have lost so much.
  const int result_index = index_of("result");
  EXPECT_TRUE(WaitFor([&] { return client_.StartTimeByClock(result_index) - client_.StartTimeByClock() > 250; }));
}

TEST_F(Publishing, NothingButNanForLongerThanAPauseMeansThatThereIsNoSignal) {
  const QSignalSpy changes(&client_, &CDataportCtrl::Modify);
  const auto count = [&] { return changes.count(QVariantList{server::kSignalChanged}); };
  int expected = 0;
  for (const int rate_hz : {1, 10, 1000}) {
    SCOPED_TRACE(rate_hz);
    const QString name = QString("result at %1 Hz").arg(rate_hz);
    test::Publisher result(name, rate_hz);
    const int index = client_.WaitForChannel(name);
    const auto publish = [&](float value, int blocks) {
      const std::vector<float> block(std::max(rate_hz / 10, 1), value);
      for (int i = 0; i < blocks; ++i) result.Append(block);
    };
    publish(1, 1);
    publish(NAN, 2);
    EXPECT_FALSE(client_.IsValueless(index));
    publish(1, 1);
    publish(NAN, 25);
    const test::Publisher moves_the_list("other", 1);
    EXPECT_TRUE(client_.IsValueless(index));
    EXPECT_TRUE(WaitFor([&] { return count() == expected + 1; }));
    publish(1, 1);
    EXPECT_FALSE(client_.IsValueless(index));
    EXPECT_TRUE(WaitFor([&] { return count() == expected + 2; }));
    expected += 2;
  }
}

TEST_F(Publishing, DescriptionReachesReadersAndOnlyAChangeIsAnnounced) {
  CDataportCtrl port;
  ASSERT_EQ(port.ConnectVrtCh(1), 0);
  EXPECT_EQ(client_.Commentary(1), "Виртуальный канал 1");
  EXPECT_EQ(client_.Frequency(1), 25'000);
  EXPECT_EQ(client_.MaxLevel(1), client_.MaxLevel(0));

  const QSignalSpy changes(&client_, &CDataportCtrl::Modify);
  const QSignalSpy marker(&client_, &CDataportCtrl::StartFile);
  for (const char* unit : {"м/с", "м/с", "g"})
    EXPECT_EQ(port.VrtChnInfo(0, QString(500, 'n'), unit, 50, -20, 0.5, 2), 0);
  for (const int id : {77, 77}) port.SetID(0, id);
  port.TalkAbout(3, 0);
  ASSERT_TRUE(WaitFor([&] { return !marker.isEmpty(); }));
  EXPECT_EQ(changes.count(QVariantList{2}), 3);
  port.SetGroupName(0, "Стенд");
  port.SetStatus(0, ChannelKind{106});

  const test::Publisher rebuilds_the_list("other", 1);
  EXPECT_EQ(client_.FindChannelById(77), 1);
  EXPECT_EQ(client_.Commentary(1), QString(399, 'n'));
  EXPECT_EQ(client_.Conversion(1) + client_.GroupName(1), "gСтенд");
  EXPECT_EQ(client_.Kind(1), ChannelKind::kModbus);
  EXPECT_THAT((std::array{client_.Frequency(1), client_.MaxLevel(1), client_.MinLevel(1), client_.Reference(1)}),
              ElementsAre(50, 20, 0.5, 2));
  EXPECT_EQ(port.VrtChnInfo(0, "undeclared step", "g", 50, 20, 0, 2), 0);
  EXPECT_FLOAT_EQ(client_.MinLevel(1), 2e-5f);

  const std::vector<float> block(125'001);
  EXPECT_EQ(port.PutData(0, 1, block), -109);
  EXPECT_EQ(port.PutDataNet(0, 1, block), -9);
  EXPECT_EQ(port.PutData(1, 1, block), -105);
  EXPECT_EQ(port.PutData(0, 0, block), -11);
  EXPECT_EQ(client_.PutData(0, 1, block), -12);
  EXPECT_EQ(port.SetGroupName(1, ""), -9);
  EXPECT_EQ(CDataportCtrl().ConnectVrtCh(270), -5);
}

TEST_F(Publishing, NamesStayOneCellOfOneLine) {
  CDataportCtrl port;
  ASSERT_EQ(port.ConnectVrtCh(1), 0);
  ASSERT_EQ(port.VrtChnInfo(0, "A\tB\nC\u202ED", "m\rs", 50, 1, 1, 1), 0);
  ASSERT_EQ(port.SetGroupName(0, "D\nE"), 0);
  EXPECT_EQ(client_.Commentary(1) + client_.Conversion(1) + client_.GroupName(1), "A B C Dm sD E")
      << "nor does one turn the value after it";
}

TEST_F(Publishing, DeletingAndAddingRenumbersTheRestWithTheirSamples) {
  CDataportCtrl port;
  ASSERT_EQ(port.ConnectVrtCh(5), 0);
  int first_id = 0;
  port.IdChanVirt(0, &first_id);
  for (int number = 0; number < 5; ++number) {
    port.VrtChnInfo(number, QString::number(number), "mV", 1, 1, 1, 1);
    ASSERT_EQ(port.PutData(number, 1, Ramp(number, 1)), 0);
  }
  EXPECT_EQ(port.DeleteVirtualChannel(4, 2), -5);
  EXPECT_EQ(port.AddVirtualChannel(6, 1), -6);
  ASSERT_EQ(port.DeleteVirtualChannel(1, 2), 0);
  EXPECT_EQ(client_.QuanChan(), 4);
  ASSERT_EQ(port.AddVirtualChannel(2, 1), 0);

  for (const auto& [number, former] : {std::pair{0, 0}, {1, 3}, {3, 4}}) {
    const int channel = port.IdChanVirt(number);
    EXPECT_EQ(channel, 1 + number);
    EXPECT_EQ(client_.Commentary(channel), QString::number(former));
    EXPECT_EQ(client_.ChannelId(channel), first_id + number);
    EXPECT_THAT(client_.ReadAt(channel, 1, 1), ElementsAre(former));
  }
  ASSERT_EQ(port.AddVirtualChannel(3, 268), 0) << "one more than the table has room for";
  EXPECT_EQ(port.PutData(270, 2, Ramp(0, 1)), -105) << "that number must not name the channel that moved up";
  EXPECT_EQ(port.DisconnectVrtCh(), 0);
  EXPECT_EQ(client_.QuanChan(), 1);
}

TEST_F(Publishing, PulsesKeepTheirTimesAndRestartWhenTheRingIsFull) {
  test::Publisher publisher("pulses", 1000);
  const int channel = client_.WaitForChannel("pulses");
  EXPECT_EQ(publisher.PutPulse(0, 1, Ramp(0, 1)), -10);
  ASSERT_EQ(publisher.SetStatus(0, ChannelKind::kPulse), 0);
  const auto last = [&] {
    std::tuple<double, int, int> pulse;
    client_.GetInfLast(channel, &std::get<0>(pulse), &std::get<1>(pulse), &std::get<2>(pulse));
    return pulse;
  };

  publisher.PutPulse(0, 1.5, Ramp(0, 100'000));
  publisher.PutPulse(0, 2.5, Ramp(7, 140'000));
  EXPECT_EQ(last(), std::tuple(2.5, 140'000, 1));
  EXPECT_EQ(client_.CurrentTime(channel), 2.5);
  EXPECT_EQ(client_.GetInfIndex(channel, nullptr, nullptr, 2), -13);
  publisher.PutPulse(0, 3.5, Ramp(0, 10'001));
  EXPECT_EQ(last(), std::tuple(3.5, 10'001, 0));
  EXPECT_EQ(client_.GetInfIndex(channel, nullptr, nullptr, 2), -12);
  std::vector<float> samples(140'000);
  EXPECT_EQ(client_.GetPulse(channel, 1, samples), 0);
  EXPECT_EQ(samples, Ramp(7, 140'000));

  // More pulses than the last lap had, and then more than the table holds.
  for (int pulse = 1; pulse < 12'500; ++pulse) publisher.PutPulse(0, 4, Ramp(pulse, 1));
  EXPECT_EQ(client_.GetPulse(channel, 12'499, samples), 0);
  EXPECT_EQ(samples[0], 12'499);
  publisher.PutPulse(0, 5, Ramp(0, 2));
  EXPECT_EQ(last(), std::tuple(5.0, 2, 0));
  publisher.PutPulse(0, 6, Ramp(0, 10'001));
  EXPECT_EQ(client_.GetPulse(channel, 2, samples), -12) << "it has been written over";
  EXPECT_EQ(client_.GetPulse(channel, 3, samples), 0);
  EXPECT_EQ(publisher.PutPulse(0, 6, Ramp(0, 250'001)), -11);
}

}  // namespace
}  // namespace qelora::dataport
