// The walk, the polls and the parameter exchange, on a clock that the test moves.

#include "formats/board_frame.h"
#include "gateways/mbbridge/tests/tables.h"
#include "scenario.h"
#include "simulator/sensors/simulated_board.h"

namespace qelora::mbbridge {
namespace {

using namespace std::chrono_literals;
using formats::MapState;
using formats::ModbusFunction;
using formats::ModbusStatus;
using testing::ElementsAre;

simulator::SmartSensorSpec SensorSpec(int node, float rate_hz = 10, double clock_offset_s = 0) {
  return {.node = node,
          .serial = 99,
          .clock_offset_s = clock_offset_s,
          .channels = {{.name = "c", .unit = "V", .rate_hz = rate_hz, .signal = {}}}};
}

/// A link whose requests stay in the entry's queue.
class ClosedLink : public InterfaceLink {
  bool IsFree() const override { return false; }
  void Send(const SensorTransfer&) override {}
  std::optional<SensorTransfer> TakeReply() override { return std::nullopt; }
};

class EngineParts : public testing::Test, protected Tables {
 protected:
  EngineParts() { interfaces[0].link = std::make_unique<ClosedLink>(); }

  static SensorTransfer Ask(simulator::SmartSensor& sensor, SensorTransfer transfer) {
    char frame[300];
    const QByteArray reply = sensor.Answer(
        {frame, formats::BuildModbusRequest(transfer, frame, formats::ModbusForm::kRtu)}, formats::RtuCarrier::kSerial);
    if (!formats::ParseRtuReply(reply, formats::RtuCarrier::kSerial, transfer))
      transfer.status = ModbusStatus::kNoReply;
    return transfer;
  }

  static QString Summary(const formats::ModbusTransfer& request) {
    return QString("%1/%2 %3+%4")
        .arg(request.node)
        .arg(int(request.function))
        .arg(request.start_register)
        .arg(request.register_count);
  }

  QStringList Walk(simulator::SmartSensor& sensor, int node, int interface = 0) {
    QStringList requests;
    for (std::optional next = HeaderRead(node, 0); next;
         next = replies.ProcessSensorReply(interface, Ask(sensor, *next))) {
      requests << Summary(*next);
    }
    return requests;
  }

  /// Lets the sensor answer all that waits for interface 0, and returns the writes among it.
  QStringList Answer(simulator::SmartSensor& sensor) {
    QStringList writes;
    for (auto& requests = interfaces[0].requests; !requests.empty(); requests.pop_front()) {
      const SensorTransfer reply = Ask(sensor, requests.front());
      reply.map_transfer ? service.MapTransferStep(0, reply) : void(writes << Summary(reply));
    }
    return writes;
  }

  void Request(MapState state, int node) {
    map.channel = -1;
    map.node = node;
    map.state = state;
    service.FollowState();
  }

  /// Reads the sensor at node 2, gives it that address, and returns the writes for it. The address may be that of
  /// another one which has not been found yet.
  QStringList Move(simulator::SmartSensor& sensor, int node, simulator::SmartSensor* other = nullptr) {
    Request(MapState::kReadRequested, 2);
    Answer(sensor);
    Store(&map.values[76 + 64], node);
    Store(&map.values[8], 5.0f);  // The channel's present value is no change.
    Request(MapState::kWriteRequested, 2);
    if (interfaces[0].requests.empty()) return {};
    EXPECT_EQ(Summary(interfaces[0].requests.front()), QString("%1/3 0+4").arg(node)) << "is somebody there?";
    Answer(other ? *other : sensor);
    service.FollowState();
    return Answer(sensor);
  }

  InterfaceBoards boards{nullptr, interfaces, map, sensors, clock, {}};
  MapService service{map, interfaces, boards, sensors, exchange, log, clock};
};

TEST_F(EngineParts, TheWalkEndsAtTheIdentityButSetsTheClockOfNodeOne) {
  simulator::SmartSensor other(SensorSpec(3, 10, 100), clock);
  EXPECT_THAT(Walk(other, 3), ElementsAre("3/3 0+4", "3/3 0+38", "3/3 38+4", "3/3 38+16"));
  for (const int offset_s : {9, 11, -11}) {
    simulator::SmartSensor first(SensorSpec(1, 10, offset_s), clock);
    EXPECT_EQ(Walk(first, 1).last(), offset_s == 9 ? "1/3 72+14" : "1/16 72+14");
    EXPECT_EQ(Walk(first, 1).last(), "1/3 72+14");
  }
  EXPECT_EQ(exchange.Live()->size(), 2u);
  EXPECT_EQ(SensorLogText().count("Найден новый датчик"), 2);
  EXPECT_EQ(map.identities[2].node, 0);
}

TEST_F(EngineParts, AStepWhoseReplyGotLostIsRepeatedTenTimesAndThenAskedForInPlaceOfAProbe) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  const auto lose = [&](SensorTransfer request, ModbusStatus status) {
    request.status = status;
    request.reply_function = 0x83;
    const auto next = replies.ProcessSensorReply(0, request);
    return next ? Summary(*next) : QString();
  };
  const auto probe = [&] {
    const auto request = sensors.Probe({0, 2});
    return request ? Summary(*request) : QString();
  };
  replies.ProcessSensorReply(0, Ask(sensor, HeaderRead(2, 0)));
  EXPECT_EQ(lose(StructureRead(2, 0, 38), ModbusStatus::kNoReply), "2/3 0+38");
  EXPECT_EQ(lose(HeaderRead(2, 0), ModbusStatus::kNoReply), "") << "no answer to a probe is none lost";
  EXPECT_EQ(probe(), "2/3 0+4");

  // With the last a gateway refuses in the sensor's place.
  for (const ModbusStatus loss : {ModbusStatus::kBadCrc, ModbusStatus::kWrongFunction}) {
    Walk(sensor, 2);
    for (int times = 0; times < 10; ++times) EXPECT_EQ(lose(StructureRead(2, 38, 16), loss), "2/3 38+16");
    EXPECT_EQ(lose(StructureRead(2, 38, 16), loss), "");
    EXPECT_EQ(probe(), "2/3 38+4");
    replies.ProcessSensorReply(0, Ask(sensor, HeaderRead(2, 38)));
    EXPECT_EQ(probe(), "");
  }
}

TEST_F(EngineParts, NoSensorIsLostBecauseTheProgramStoodStill) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  Walk(sensor, 2);
  sensors.DropSilentSensors(clock.Now());
  clock.Advance(60s);
  sensors.DropSilentSensors(clock.Now());
  EXPECT_TRUE(sensors.Find({0, 2}));
  for (int tick = 0; tick < 41; ++tick) {
    clock.Advance(500ms);
    sensors.DropSilentSensors(clock.Now());
  }
  EXPECT_FALSE(sensors.Find({0, 2}));
}

TEST_F(EngineParts, ASampleThatEqualsTheRateCostsNoOtherWhereverItStands) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  for (const std::vector<std::vector<float>>& blocks :
       {std::vector<std::vector<float>>{{8}, {9, 10}, {11}}, {{9, 10}, {11}}, {{9, 10}, {11, 12}}, {{9, 10}, {}}}) {
    Walk(sensor, 2);
    std::vector<float> given;
    for (const std::vector<float>& samples : blocks) {
      SensorTransfer reply = sensors.SchedulePoll(0, clock.Now()).value();
      reply.status = ModbusStatus::kGood;
      reply.data_length = static_cast<int>(samples.size() * sizeof(float));
      std::ranges::copy(std::as_bytes(std::span(samples)), reinterpret_cast<std::byte*>(reply.data.data()));
      replies.ProcessSensorReply(0, reply);
      given.insert(given.end(), samples.begin(), samples.end());
      clock.Advance(200ms);
    }
    SampleBatch batch;
    exchange.Live()->at(0).ring->Take(batch);
    EXPECT_EQ(batch.samples, given);
  }
}

TEST_F(EngineParts, ASlowSensorIsLostOnlyWhenItMissesItsPolls) {
  for (const float rate_hz : {0.1f, 0.04f, 0.005f}) {
    simulator::SmartSensor sensor(SensorSpec(2, rate_hz), clock);
    Walk(sensor, 2);
    const auto run = [&](bool answers) {
      const Time begin = clock.Now();
      for (; clock.Now() < begin + 600s && sensors.Find({0, 2}); clock.Advance(500ms)) {
        if (const std::optional poll = sensors.SchedulePoll(0, clock.Now()); poll && answers) {
          replies.ProcessSensorReply(0, Ask(sensor, *poll));
        }
        sensors.DropSilentSensors(clock.Now());
      }
      return std::chrono::duration<double>(clock.Now() - begin).count();
    };
    EXPECT_EQ(run(true), 600) << rate_hz;
    EXPECT_LE(run(false), 21 + 2 / rate_hz) << rate_hz;
  }
}

TEST_F(EngineParts, ASensorThatWasExchangedIsNotTakenForTheFormerOne) {
  simulator::SmartSensor former(SensorSpec(2), clock);
  simulator::SmartSensorSpec other_spec = SensorSpec(2);
  other_spec.channels[0].unit = "C";
  simulator::SmartSensor other(other_spec, clock);
  Walk(former, 2);
  const auto answer_for = [&](simulator::SmartSensor& sensor, Time::duration duration) {
    QStringList asked;
    for (const Time end = clock.Now() + duration; clock.Now() < end; clock.Advance(10ms)) {
      for (std::optional next = sensors.SchedulePoll(0, clock.Now()); next;
           next = replies.ProcessSensorReply(0, Ask(sensor, *next))) {
        asked << Summary(*next);
      }
    }
    return asked;
  };
  answer_for(former, 1s);
  clock.Advance(3s);
  EXPECT_THAT(answer_for(former, 50ms), ElementsAre("2/4 4+2", "2/3 0+38", "2/3 38+16"));
  const auto ring = exchange.Live()->at(0).ring;
  SampleBatch batch;
  ring->Take(batch);
  clock.Advance(3s);
  answer_for(other, 50ms);
  EXPECT_STREQ(exchange.Live()->at(0).record.unit, "C");
  ring->Take(batch);
  EXPECT_THAT(batch.samples, testing::IsEmpty());

  // Behind a gateway it sends unasked.
  const auto take_from_stream = [&] {
    replies.ProcessStream(0, QByteArray::fromHex("82 00 0800 0000803f 0000803f"));
    exchange.Live()->at(0).ring->Take(batch);
    return batch.samples.size();
  };
  take_from_stream();
  clock.Advance(3s);
  EXPECT_EQ(take_from_stream(), 0u);
  ASSERT_EQ(interfaces[0].requests.size(), 1u);
  for (std::optional next = interfaces[0].requests.front(); next;) {
    next = replies.ProcessSensorReply(0, Ask(other, *next));
  }
  EXPECT_EQ(take_from_stream(), 4u) << "it is the same, so what it gave meanwhile counts too";
}

TEST_F(EngineParts, AnExchangeIsAlsoSeenByALaterChannelAndBySerialNumberAlone) {
  simulator::SmartSensorSpec spec = SensorSpec(2);
  spec.channels.push_back({.name = "d", .unit = "V", .rate_hz = 10, .signal = {}});
  simulator::SmartSensor former(spec, clock);
  simulator::SmartSensorSpec other_serial = spec;
  other_serial.serial = 100;
  spec.channels[1].unit = "C";
  for (const simulator::SmartSensorSpec& other_spec : {spec, other_serial}) {
    Walk(former, 2);
    const auto ring = exchange.Live()->at(1).ring;
    clock.Advance(3s);
    simulator::SmartSensor other(other_spec, clock);
    for (std::optional next = sensors.SchedulePoll(0, clock.Now()); next;) {
      next = replies.ProcessSensorReply(0, Ask(other, *next));
    }
    EXPECT_STREQ(exchange.Live()->at(1).record.unit, other_spec.channels[1].unit.toStdString().c_str());
    EXPECT_EQ(sensors.Find({0, 2})->identity->serial_low, other_spec.serial);
    SampleBatch batch;
    ring->Take(batch);
    EXPECT_THAT(batch.samples, testing::IsEmpty());
  }
}

TEST_F(EngineParts, ASensorIsRecognisedAlsoBehindASlowGatewayThatLosesReplies) {
  simulator::SmartSensorSpec spec = SensorSpec(2);
  spec.channels.resize(6, spec.channels.front());
  simulator::SmartSensor sensor(spec, clock);
  Walk(sensor, 2);
  const auto ring = exchange.Live()->at(0).ring;
  clock.Advance(3s);
  SampleBatch batch;
  std::optional<SensorTransfer> sent;
  for (int ms = 0; ms < 12'000 && batch.samples.empty(); ms += 10, clock.Advance(10ms)) {
    replies.ProcessStream(0, QByteArray::fromHex("82 00 0800 0000803f 0000803f"));
    if (ms % 600 == 0) {
      if (sent) {
        SensorTransfer reply = Ask(sensor, *sent);
        if (ms % 1800 == 0) reply.status = ModbusStatus::kNoReply;
        if (const auto next = replies.ProcessSensorReply(0, reply)) interfaces[0].EnqueueRequest(*next);
      }
      sent.reset();
      if (auto& requests = interfaces[0].requests; !requests.empty()) {
        sent = requests.front();
        requests.pop_front();
      }
    }
    ring->Take(batch);
  }
  EXPECT_THAT(batch.samples, testing::Not(testing::IsEmpty()));
}

TEST_F(EngineParts, ASensorIsRecognisedAlsoOnASlowLineThatComesRoundToItInOver2Seconds) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  Walk(sensor, 2);
  clock.Advance(3s);
  SampleBatch batch;
  std::optional<SensorTransfer> question;
  for (int round = 0; round < 10 && batch.samples.empty(); ++round) {
    const auto next = replies.ProcessSensorReply(0, Ask(sensor, sensors.SchedulePoll(0, clock.Now()).value()));
    if (next) question = next;
    clock.Advance(1200ms);
    if (question) question = replies.ProcessSensorReply(0, Ask(sensor, *question));
    exchange.Live()->at(0).ring->Take(batch);
    clock.Advance(1100ms);
  }
  EXPECT_THAT(batch.samples, testing::Not(testing::IsEmpty()));
}

TEST_F(EngineParts, SensorsThatFallSilentLeaveTheLineToTheOthers) {
  constexpr int kHealthy = 2, kLastSilent = 11;
  simulator::SmartSensor healthy(SensorSpec(kHealthy), clock);
  Walk(healthy, kHealthy);
  for (int node = kHealthy + 1; node <= kLastSilent; ++node) {
    simulator::SmartSensor silent(SensorSpec(node), clock);
    Walk(silent, node);
  }
  int values = 0;
  std::set<int> patiently_asked;
  for (const Time end = clock.Now() + 15s; clock.Now() < end;) {
    std::optional poll = sensors.SchedulePoll(0, clock.Now());
    if (poll && poll->node == kHealthy) {
      clock.Advance(10ms);
      replies.ProcessSensorReply(0, Ask(healthy, *poll));
      ++values;
    } else if (poll) {
      clock.Advance(poll->is_patient ? 300ms : 21ms);
      if (poll->is_patient) patiently_asked.insert(poll->node);
      poll->status = ModbusStatus::kNoReply;
      replies.ProcessSensorReply(0, *poll);
    } else {
      clock.Advance(1ms);
    }
  }
  EXPECT_GT(values, 45);
  EXPECT_EQ(patiently_asked.size(), kLastSilent - kHealthy);
}

TEST_F(EngineParts, ASensorThatAnswersLateIsSoonHeardAgainAfterALoss) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  Walk(sensor, 2);
  int times_patient = 0;
  for (const Time end = clock.Now() + 5s; clock.Now() < end; clock.Advance(10ms)) {
    std::optional poll = sensors.SchedulePoll(0, clock.Now());
    if (!poll) continue;
    times_patient += poll->is_patient;
    poll->status = ModbusStatus::kNoReply;
    replies.ProcessSensorReply(0, *poll);
  }
  EXPECT_GE(times_patient, 3);
}

TEST_F(EngineParts, AChainWithoutEndOrProgressIsLeft) {
  for (const auto& [header, steps] : {std::pair(0u, 16'384), std::pair(0x5001u, 1), std::pair(0x5FFEu, 33)}) {
    int taken = 0;
    for (std::optional next = HeaderRead(5, 0); next && taken < 20'000; ++taken) {
      next->status = ModbusStatus::kGood;
      next->data_length = 8;
      next->data[0] = static_cast<std::uint16_t>(header);
      next = replies.ProcessSensorReply(0, *next);
    }
    EXPECT_EQ(taken, steps);
  }
}

TEST_F(EngineParts, EachKindOfBoardHasItsPollIntervalAndABadRateHasNone) {
  const struct {
    int interface;
    float rate_hz;
    double interval_s;
  } cases[] = {{0, 0.5, 2},       {0, 100, 0.01},  {1, 0.5, 0.5},        {1, 10, 0.2},
               {1, 50, 1 / 11.0}, {1, 1000, 0.05}, {1, 20'000, 1 / 11.0}};
  for (const auto& [interface, rate_hz, interval_s] : cases) {
    simulator::SmartSensor sensor(SensorSpec(2, rate_hz), clock);
    Walk(sensor, 2, interface);
    for (int look = 0; look < 2; ++look) {
      const SensorTransfer poll = sensors.SchedulePoll(interface, clock.Now()).value();
      EXPECT_EQ(Summary(poll), "2/4 4+4");
      replies.ProcessSensorReply(interface, Ask(sensor, poll));
    }
    EXPECT_FALSE(sensors.SchedulePoll(interface, clock.Now()));
    EXPECT_NEAR(std::chrono::duration<double>(sensors.NextPollTime(interface) - clock.Now()).count(), interval_s, 1e-6);
    EXPECT_EQ(Summary(sensors.SchedulePoll(interface, clock.Now() + 2s).value()), "2/4 4+2");
    // It has no memory from which a slower poll could fetch the values between.
    EXPECT_NEAR(std::chrono::duration<double>(sensors.NextPollTime(interface) - clock.Now()).count(), 2 + 1 / rate_hz,
                1e-6);
  }
  for (const float rate_hz : {0.0f, NAN, INFINITY}) {
    simulator::SmartSensor sensor(SensorSpec(2, rate_hz), clock);
    Walk(sensor, 2);
    EXPECT_EQ(sensors.NextPollTime(0), Time::max());
    EXPECT_EQ(exchange.Live()->size(), 1u);
  }
  EXPECT_EQ(SensorLogText().count("Недопустимая частота"), 1);
}

TEST_F(EngineParts, StreamFramesCarryValuesIntegersAndMarksAndAnOverrunIsLoggedOnce) {
  simulator::SmartSensor sensor(SensorSpec(5), clock);
  Walk(sensor, 5);
  const QByteArray bytes = QByteArray::fromHex(
      "05 00 0800 0000803f 0000803f  85 04 0400 feff 0300 0900 0900  85 05 0400 10000000 00000000 "
      "85 00 ffff 0000803f 00000040  85 00 08");
  EXPECT_EQ(replies.ProcessStream(0, bytes).size(), 3);
  SampleBatch batch;
  SampleRing& ring = *exchange.Live()->front().ring;
  ring.Take(batch);
  EXPECT_THAT(batch.samples, ElementsAre(-2, 3, 1, 2));
  EXPECT_EQ(std::pair(batch.mark.value().time_s, batch.mark->samples_after), std::pair(16u, std::int64_t{2}));

  for (const int frames : {25'000, 25'000, 1, 25'000}) {
    replies.ProcessStream(0, bytes.sliced(36, 12).repeated(frames));
    ring.Take(batch);
    EXPECT_EQ(batch.lost + std::ssize(batch.samples), 2 * frames);
  }
  EXPECT_EQ(SensorLogText().count("Переполнен буфер"), 2);
}

TEST_F(EngineParts, ASilentReadIsRepeatedAndGivenUpAndADoubledReplyCountsOnce) {
  Request(MapState::kReadRequested, 2);
  for (int second = 0; second < 30 && map.state == MapState::kReadingValues; second += 3) {
    clock.Advance(3s);
    service.FollowState();
  }
  EXPECT_EQ(std::tuple(map.state, map.done, interfaces[0].requests.size()), std::tuple(MapState::kIdle, 0, 10u));

  simulator::SmartSensor sensor(SensorSpec(2), clock);
  Request(MapState::kReadRequested, 2);
  Answer(sensor);
  const simulator::SensorAreas areas = simulator::BuildSensorAreas(SensorSpec(2));
  EXPECT_EQ(std::pair(map.state, map.done), std::pair(MapState::kIdle, 1));
  EXPECT_EQ(map.Values().size(), areas.values.size());
  EXPECT_EQ(map.Descriptions().toByteArray(), areas.descriptions);

  // A request that comes during a read is neither overwritten nor answered with that read's areas.
  Request(MapState::kReadRequested, 2);
  Request(MapState::kReadRequested, 3);
  Answer(sensor);
  EXPECT_EQ(std::tuple(map.state, map.done, map.node), std::tuple(MapState::kReadRequested, 0, 3));
}

TEST_F(EngineParts, ANewAddressIsCommittedAtBothNodesAndOnlyWithTheSensorsIdentity) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  EXPECT_TRUE(Move(sensor, 9).isEmpty());
  EXPECT_EQ(SensorLogText().count("серийный номер датчика неизвестен"), 1);

  Walk(sensor, 2);
  sensors.Find({0, 2})->identity->serial_high = 1;
  EXPECT_EQ(Move(sensor, 9).size(), 3);
  EXPECT_EQ(Ask(sensor, HeaderRead(2, 0)).status, ModbusStatus::kGood) << "it took a wrong CRC";
  clock.Advance(7s);
  service.ForwardWrites();
  interfaces[0].requests.clear();

  Walk(sensor, 2);
  EXPECT_THAT(Move(sensor, 9), ElementsAre("2/16 40+1", "2/16 70+2", "2/16 40+2"));
  EXPECT_EQ(Ask(sensor, HeaderRead(9, 0)).status, ModbusStatus::kGood);
  for (const auto& [time, writes] : {std::pair(999ms, QStringList()), std::pair(1ms, QStringList{"9/16 40+2"})}) {
    clock.Advance(time);
    service.ForwardWrites();
    service.FollowState();
    EXPECT_EQ(Answer(sensor), writes);
    EXPECT_EQ(map.state, MapState::kWriteRequested);
  }
  clock.Advance(6s);
  service.FollowState();
  EXPECT_TRUE(Answer(sensor).isEmpty());
  EXPECT_EQ(map.done, 1) << "it is read back where it now is";
  EXPECT_THAT(interfaces[0].nodes_to_probe, ElementsAre(9))
      << "it is found there before another one can get the address";
}

TEST_F(EngineParts, ASensorGetsNoAddressWhereItWouldBeLost) {
  simulator::SmartSensor sensor(SensorSpec(2), clock);
  simulator::SmartSensor neighbour(SensorSpec(3), clock);
  Walk(sensor, 2);
  Walk(neighbour, 3);
  for (const int node : {0, 3, 64}) {
    EXPECT_THAT(Move(sensor, node), testing::IsEmpty()) << node;
    EXPECT_EQ(map.state, MapState::kReadRequested) << "so that the other program sees the old one";
  }
  simulator::SmartSensor not_found_yet(SensorSpec(5), clock);
  EXPECT_THAT(Move(sensor, 5, &not_found_yet), testing::IsEmpty());
  EXPECT_EQ(SensorLogText().count("недопустим или занят"), 4);
  clock.Advance(3s);
  EXPECT_EQ(Move(sensor, 3).size(), 3) << "the neighbour has left";
}

TEST_F(EngineParts, ASensorTakesNeitherTheAddressOfOthersEventsNorThatOfAController) {
  simulator::SmartSensorSpec controller = SensorSpec(1), counter = SensorSpec(8);
  controller.channels.clear();
  counter.event_channels = 1;
  for (const simulator::SmartSensorSpec& spec : {controller, SensorSpec(2), SensorSpec(4), counter}) {
    simulator::SmartSensor sensor(spec, clock);
    Walk(sensor, spec.node);
  }
  for (const auto& [from, to, may] : {std::tuple(2, 1, false),
                                      {2, 3, true},
                                      {2, 7, true},
                                      {2, 9, false},
                                      {2, 10, true},
                                      {8, 3, false},
                                      {8, 5, true},
                                      {8, 7, true},
                                      {8, 9, true}}) {
    EXPECT_EQ(sensors.MayMove(*sensors.Find({0, from}), to, clock.Now()), may) << from << " to " << to;
  }

  // One that is unplugged while it is being read leaves its address free.
  simulator::SmartSensor blinking(SensorSpec(12), clock);
  for (std::optional next = replies.ProcessSensorReply(0, Ask(blinking, HeaderRead(12, 0))); next;) {
    next->status = ModbusStatus::kNoReply;
    next = replies.ProcessSensorReply(0, *next);
  }
  EXPECT_TRUE(sensors.MayMove(*sensors.Find({0, 2}), 12, clock.Now()));
}

/// Flips a bit of the samples in the next frame that it is told to damage.
struct NoisySpiBoard : drivers::SpiBoard {
  drivers::BoardStatus Write(QByteArrayView bytes) override { return board->Write(bytes); }
  drivers::BoardStatus Read(std::span<char> buffer) override {
    const drivers::BoardStatus status = board->Read(buffer);
    buffer[offsetof(formats::BoardFrame, data) + 4] ^= std::exchange(damages, false);
    return status;
  }
  void SetReset(bool asserted) override { resets += asserted ? '1' : '0'; }
  std::optional<bool> IsReady() override { return board->IsReady(); }

  std::unique_ptr<drivers::SpiBoard> board;
  bool damages = false;
  std::string resets;
};

TEST(SpiBoard, ADamagedFrameGivesAResetPulseAndNoData) {
  simulator::BoardSpec spec;
  spec.info.kind = drivers::BoardKind::kSpi;
  spec.sensors = {SensorSpec(2)};
  const auto board = std::make_shared<simulator::SimulatedBoard>(spec, platform::SystemClock());
  auto owner = std::make_unique<NoisySpiBoard>();
  NoisySpiBoard& noisy = *owner;
  noisy.board = board->OpenSpi();
  const BoardExchange exchange = SpiExchange(std::move(owner), platform::SystemClock());

  for (const auto& [damages, resets] : {std::pair(false, "10"), std::pair(true, "1010"), std::pair(false, "1010")}) {
    noisy.damages = damages;
    SensorTransfer poll{{2, ModbusFunction::kReadInputRegisters, 4, 4}};
    EXPECT_TRUE(exchange(poll, {}));
    EXPECT_EQ(poll.status, damages ? ModbusStatus::kNoReply : ModbusStatus::kGood);
    EXPECT_EQ(poll.data_length, damages ? 0 : 8);
    EXPECT_EQ(noisy.resets, resets);
  }
  board->is_plugged = false;
  SensorTransfer probe = HeaderRead(2, 0);
  EXPECT_FALSE(exchange(probe, {}));
}

/// One SPI board, whose first answer comes damaged.
struct NoisyBus : drivers::BoardBus {
  explicit NoisyBus(const simulator::BoardSpec& spec)
      : board(std::make_shared<simulator::SimulatedBoard>(spec, platform::SystemClock())) {}

  std::vector<drivers::BoardInfo> List() override { return {board->spec().info}; }
  bool TakeChange() override { return std::exchange(has_change, false); }
  std::unique_ptr<drivers::SerialBoard> OpenSerial(const drivers::BoardInfo&) override { return nullptr; }
  std::unique_ptr<drivers::SpiBoard> OpenSpi(const drivers::BoardInfo&) override {
    auto noisy = std::make_unique<NoisySpiBoard>();
    noisy->board = board->OpenSpi();
    noisy->damages = true;
    return noisy;
  }

  const std::shared_ptr<simulator::SimulatedBoard> board;
  bool has_change = false;
};

TEST(SpiBoard, ShowsItsControllerAlsoWhenASensorHasAnsweredBeforeIt) {
  simulator::BoardSpec spec;
  spec.info.kind = drivers::BoardKind::kSpi;
  spec.sensors = {SensorSpec(1), SensorSpec(2)};
  NoisyBus bus(spec);
  const SensorMappings mappings = SensorMappings::Open();
  ChannelExchange exchange;
  const Engine engine(mappings, {&bus, [] { return std::vector<LocalAddress>(); }}, exchange, platform::SystemClock());
  const auto& identities = mappings.sensors.As<formats::SensorMap>()->identities;
  ASSERT_TRUE(test::WaitFor([&] { return identities[0].node == 2; }));
  bus.has_change = true;  // So the probes start from 1 again.
  EXPECT_TRUE(test::WaitFor([&] { return identities[1].node == 1; }));
}

}  // namespace
}  // namespace qelora::mbbridge
