#include <algorithm>
#include <cmath>

#include "link_test.h"
#include "recording/writer/tests/records.h"
#include "support/wire.h"

namespace qelora::test {
namespace {

constexpr char kVelocity[] = "Фильтр 1";

/// A module on the Ethernet that measures 1 V peak at 1000 rad/s.
RigModule Accelerometer() {
  return OnEthernet({.type = 14, .inputs = {Sine(159.155, 1), Dc(0), Dc(0), Dc(0)}}, OwnAddress(), R"("open": false)");
}

/// A filter starts with a slow swing about zero. It is all that the tone leaves in the decade of 25 Hz.
void WaitUntilSettled(Client& client, int channel) {
  constexpr int kDecade = 3;
  constexpr int kFiveSeconds = 125;
  ASSERT_TRUE(WaitFor(
      [&] {
        return std::ranges::all_of(client.ReadNext(channel, kFiveSeconds, kDecade),
                                   [](float mm_per_s) { return std::abs(mm_per_s) < 0.5; });
      },
      2 * kPatience));
}

class MeasuringChain : public LinkTest {};

TEST_F(MeasuringChain, ASensorsVelocityIsReadFromTheRecordOfAnotherComputer) {
  const Rig rig(Accelerometer());
  RemoteWindow wizard("ethsetup");
  wizard.Type("count", "1");
  wizard.Press("count_label");
  wizard.Type("address0", OwnAddress());
  wizard.Press("only_checked");
  wizard.Press("Активировать");
  Client client;
  const int sensor = client.WaitForChannel("Sig_1_1");

  RemoteWindow hub("devhub");
  hub.OpenContextMenu("Sig_1_1");
  hub.Press("Свойства");
  hub.Choose("unit", "g");
  hub.Type("sense", "0.1");
  hub.Press("ok");
  ASSERT_TRUE(WaitFor([&] { return client.Conversion(sensor) == "g"; }));

  RemoteWindow filters("Filtration");
  filters.Choose("mode", "Инт. 1");
  ASSERT_TRUE(WaitFor([&] { return client.Conversion(client.WaitForChannel(kVelocity)) == "мм/с"; }));

  OtherComputer other;
  AwaitNoNetpublish();
  RemoteWindow sender("netpublish");
  ASSERT_TRUE(sender.WaitForText("description", OtherComputer::kOurAddress));
  other.Visit([&] {
    const Rig no_modules{std::vector<RigModule>()};
    const RemoteWindow receiver(OtherComputer::kRunner, other.Command("netfetch", {OtherComputer::kOurAddress}));
    Client far_client;
    const int velocity = far_client.WaitForChannel(kVelocity);
    WaitUntilSettled(far_client, velocity);

    RemoteWindow recorder(OtherComputer::kRunner, other.Command("writer"));
    recorder.Press("check_all");  // At first only the modules' channels are ticked.
    recorder.Type("duration", "10");
    recorder.Type("preamble", "0");
    recorder.Press("record");
    const QString record =
        writer::WaitForRecords(1).front() + QString("sig%1.anp").arg(velocity + 1, 4, 10, QChar('0'));

    RemoteWindow viewer(OtherComputer::kRunner, other.Command("recbrowse", {record}));
    viewer.Press("Статистика");
    // The fourth figure of the second column, which follows that of the times.
    const QString rms = viewer.CopyTable("statistics").replace(',', '.').section('\n', 3, 3).section('\t', 1, 1);
    EXPECT_NEAR(rms.toDouble(), 69.34, 0.001 * 69.34);
  });
}

}  // namespace
}  // namespace qelora::test
