#include <QStringEncoder>
#include <stdexcept>

#include "platform/registry.h"
#include "platform/serial/ports.h"
#include "support/home.h"
#include "support/modbus_slave/modbus_slave.h"
#include "support/speed_target.h"
#include "support/ua_client/ua_client.h"

namespace qelora {
namespace {

constexpr std::uint16_t kPort = 14840;
constexpr std::chrono::seconds kMeasuringTime{10};
constexpr char kSimulatingNode[] = R"(protocol="3" simulate="1")";

/// The real program with one node "N" of the Long tags "T0", "T1" and so on.
class Gate {
 public:
  Gate(const QString& node, int tags) {
    QString text = "<node name=\"N\" " + node + ">\r\n";
    for (int i = 0; i < tags; ++i)
      text += QString("<tag name=\"N.T%1\" type=\"3\" register=\"3\" address=\"%1\">\r\n").arg(i);
    const platform::RegistryKey registry(platform::Hive::kLocalMachine);
    registry.Write("opcLastCfg", test::WriteFile(test::ScratchPath("bench.qxoc"),
                                                 QStringEncoder(QStringEncoder::Utf16LE).encode(text)));
    registry.Write("opcAlwaysLoadLast", "1");
    registry.Write("opcPort", QString::number(kPort));
    program_.emplace("opcgate");
  }

  /// A client whose `kept.nodes` are the first so many tags, once they are there.
  static test::UaClient Connect(int tags) {
    test::UaClient client(kPort);
    client.Run(QString("kept.nodes = Array.from({length: %1}, (_, i) => ({nodeId: tag('N.T' + i)}));"
                       "await until(async () => (await session.read(kept.nodes.at(-1))).statusCode.isGood())")
                   .arg(tags));
    return client;
  }

  double PercentOfACore() const {
    const double before = test::CpuSeconds(program_->Id());
    test::RunEventsFor(kMeasuringTime);
    return 100 * (test::CpuSeconds(program_->Id()) - before) / kMeasuringTime.count();
  }

  double Megabytes() const { return test::ResidentMegabytes(program_->Id()); }

 private:
  std::optional<test::Process> program_;
};

double NumberFrom(const QString& answer) {
  bool is_number = false;
  const double number = answer.toDouble(&is_number);
  if (!is_number) throw std::runtime_error(answer.toStdString());
  return number;
}

/// Percent of a core, and megabytes.
std::pair<double, double> UnderSubscription() {
  const Gate gate(kSimulatingNode, 10'000);
  test::UaClient client = Gate::Connect(10'000);
  NumberFrom(client.Run(R"(
      const subscription = await subscribe();
      kept.count = 0;
      subscription.on("received_notifications", ({notificationData}) => { kept.count += notificationData[0].monitoredItems.length; });
      await subscription.monitorItems(kept.nodes, {samplingInterval: 100, queueSize: 1}, ua.TimestampsToReturn.Both);
      return kept.count = 0;)"));
  const double percent = gate.PercentOfACore();
  // A million changes were made meanwhile. The two timers are not in step, so a few are sampled twice or never.
  if (NumberFrom(client.Run("return kept.count")) < 800'000) throw std::runtime_error("the changes did not all come");
  return {percent, gate.Megabytes()};
}

const bench::SpeedTarget kSubscription("opcgate: 10,000 simulated tags at 100 ms, % of a core", 15,
                                       [] { return UnderSubscription().first; });
const bench::SpeedTarget kMemory("opcgate: 10,000 simulated tags at 100 ms, MB resident", 80,
                                 [] { return UnderSubscription().second; });

const bench::SpeedTarget kRead("opcgate: a Read of 1,000 tags on loopback, ms", 1.5, [] {
  const Gate gate(kSimulatingNode, 1000);
  return NumberFrom(Gate::Connect(1000).Run(R"(
      const times = [];
      for (let i = 0; i < 41; ++i) {
        await session.read(kept.nodes);
        times.push(relay.receivedAt - relay.sentAt);
      }
      return times.sort((a, b) => a - b)[20];)"));
});

const bench::SpeedTarget kPolling("opcgate: one polled device and no client, % of a core", 0.6, [] {
  test::ModbusSlave slave(1);
  platform::RegistryKey(platform::Hive::kLocalMachine, platform::kSerialPortsKey).Write("COM3", slave.Device());
  const Gate gate(R"(protocol="1" port="COM3" speed="9600" slave="1")", 10);
  if (!test::WaitFor([&] { return slave.Requests().size() > 10; }))
    throw std::runtime_error("the device is not polled");
  return gate.PercentOfACore();
});

}  // namespace
}  // namespace qelora
