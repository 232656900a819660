#pragma once

#include <QString>
#include <QStringList>
#include <vector>

namespace qelora::test {

/// Terms of a simulated input, in volts; docs/formats/rig.md says what they mean.
QString Sine(double hz, double peak_v, double degrees = 0);
QString Square(double hz, double peak_v, double degrees = 0);
/// Terms with one seed are the same noise.
QString Noise(double rms_v, int seed, double delay_s = 0);
QString Dc(double volts);
QString Ramp();
/// Needs a module with `dac_outputs`.
QString Loop(int output = 0, double gain = 1, double delay_s = 0);
/// An input of several terms.
QString Sum(const QStringList& terms);

/// One simulated module of a `Rig`.
struct RigModule {
  int type = 15;
  int serial = 4242;
  double rate_hz = 25'000;
  int bits = 16;
  QStringList inputs = {};
  int dac_outputs = 0;
  double dac_rate_hz = 100'000;
  int dac_bits = 16;
  QString more_keys = {};  ///< As JSON members: R"("range": 5, "time_codes": {})".
};

/// Simulated modules for the current home: writes a rig file there and names it in QELORA_RIG. Make it before anything
/// connects, and let the test's target say `RUNS qxhost`.
///
///   test::Rig rig({.inputs = {test::Sine(1000, 1), test::Sum({test::Dc(0.5), test::Noise(0.01, 7)})}});
class Rig {
 public:
  explicit Rig(const RigModule& module) : Rig(std::vector{module}) {}
  explicit Rig(const std::vector<RigModule>& modules);
  /// Prints what the host found wrong with the file, for the reader of a failed test.
  ~Rig();

  /// The host takes these up a moment later: wait for the effect. Changed inputs go on in the running stream; a module
  /// that is missing, or otherwise changed, is unplugged.
  void Rewrite(const RigModule& module) const { Rewrite(std::vector{module}); }
  void Rewrite(const std::vector<RigModule>& modules) const;
  void UnplugAll() const { Rewrite(std::vector<RigModule>()); }
  void RewriteText(const QByteArray& json) const;

 private:
  const QString path_;
};

/// The text of a rig file.
QByteArray RigText(const std::vector<RigModule>& modules);

}  // namespace qelora::test
