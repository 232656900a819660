#pragma once

#include <QRandomGenerator>
#include <QStringList>
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "child.h"
#include "meter.h"
#include "support/client/client.h"
#include "support/rig.h"

namespace qelora::drill {

/// A small stand in the current home: meters of steady signals and of each other's results, programs that take outputs,
/// and modules that come and go. Every method throws when a program crashes, hangs or leaves something behind.
class MeterStand {
 public:
  explicit MeterStand(QRandomGenerator& random);

  /// Inflicts a random fault, and says which. The next may follow at any time.
  QString Harm();
  /// Watches all values meanwhile, and starts the meters that are missing as soon as they have something to measure.
  void GoOnFor(std::chrono::milliseconds duration);
  /// Plugs everything in, and waits until each value is there and right.
  void Recover();
  /// Closes all programs. The server and the host must then end by themselves and leave the runtime folder empty.
  void ShutDown();

  /// What has been shown or published since the last call that the rig does not give.
  QStringList TakeFalseValues();

 private:
  QString HarmMeter();
  QString HarmGenerator();
  QString HarmModule();
  QString HarmService();

  void PlugModules();
  /// All programs end with their server. Another one takes its place.
  void ReplaceServer();
  void CloseAll();

  void StartMeters();
  void LookFor(std::chrono::milliseconds duration);
  [[nodiscard]] bool LookUntil(const std::function<bool()>& condition, std::chrono::milliseconds timeout);

  QRandomGenerator& random_;
  test::Rig rig_;
  std::vector<bool> is_plugged_;
  std::optional<test::Client> client_;
  std::deque<Meter> meters_;
  /// Those that run.
  std::map<QString, std::unique_ptr<Child>> generators_;
};

}  // namespace qelora::drill
