#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <cmath>
#include <iostream>
#include <map>

#include "meter_stand.h"

namespace qelora::drill {
namespace {

/// After so many faults all is put right.
constexpr int kRecoveryPeriod = 12;

class MeterDrill : public testing::Test {
 public:
  void TestBody() override {
    QRandomGenerator random(qEnvironmentVariableIntValue("QELORA_DRILL_SEED"));
    const int faults = qEnvironmentVariableIntValue("QELORA_DRILL_FAULTS");
    MeterStand stand(random);
    QElapsedTimer clock;
    clock.start();
    const auto now_s = [&] { return static_cast<double>(clock.elapsed()) / 1000; };
    std::map<QString, int> tally;
    double slowest_recovery_s = 0;
    int false_values = 0;
    for (int number = 1; number <= faults; ++number) {
      const double start_s = now_s();
      const QString fault = stand.Harm();
      std::cout << number << " at " << start_s << " s: " << fault.toStdString() << std::endl;
      ++tally[fault];
      // Most follow soon, and some leave time to settle.
      stand.GoOnFor(std::chrono::milliseconds(std::lround(std::pow(10, 1.5 + 2 * random.generateDouble()))));
      if (number % kRecoveryPeriod == 0 || number == faults) {
        const double recovery_start_s = now_s();
        stand.Recover();
        slowest_recovery_s = std::max(slowest_recovery_s, now_s() - recovery_start_s);
      }
      for (const QString& value : stand.TakeFalseValues()) {
        std::cout << "FALSE by " << now_s() << " s: " << value.toStdString() << std::endl;
        ++false_values;
      }
    }
    stand.ShutDown();
    for (const auto& [what, count] : tally) std::cout << what.toStdString() << ": " << count << '\n';
    std::cout << faults << " faults in " << now_s() << " s, slowest recovery " << slowest_recovery_s << " s"
              << std::endl;
    EXPECT_EQ(false_values, 0);
  }
};

// Only scripts/drill runs it.
[[maybe_unused]] const bool kIsRegistered =
    qEnvironmentVariableIsSet("QELORA_DRILL_FAULTS") &&
    testing::RegisterTest("MeterDrill", "NoFaultMakesAValueFalse", nullptr, nullptr, __FILE__, __LINE__,
                          [] { return new MeterDrill; });

}  // namespace
}  // namespace qelora::drill
