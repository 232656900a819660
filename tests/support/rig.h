#pragma once

#include <QString>
#include <QStringList>
#include <optional>
#include <span>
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

/// The analogue filter b(s) / a(s), with s in rad/s and the highest power first.
struct RigSection {
  std::vector<double> b;
  std::vector<double> a;
};
using RigFilter = std::vector<RigSection>;

RigSection Lag(double time_constant_s);
/// A gain of 1 that rises to `height` at `hz`, with a Q of 10.
RigSection Resonance(double hz, double height = 5);
RigSection LowPass(double hz, double q);

/// A plant behind a DAC output, a digital line or a PWM channel.
QString Loop(int output, double gain, double delay_s, const RigFilter& filter);
QString LineLoop(int line, double gain = 1, double delay_s = 0, const RigFilter& filter = {});
QString PwmLoop(int channel, double gain = 1, double delay_s = 0, const RigFilter& filter = {});

/// Plays a file of float32 volts, such as one from `WriteSamples`.
QString File(const QString& path, bool loop = false);
/// Writes float32 values to a scratch file, and returns its path.
QString WriteSamples(const QString& name, std::span<const float> samples);

/// A term that sounds only in bursts, or dies away. The two may be nested.
QString Gated(const QString& term, double start_s, std::optional<double> length_s = {},
              std::optional<double> period_s = {});
QString Decaying(const QString& term, double decay_s);

/// An input of several terms.
QString Sum(const QStringList& terms);

/// The sensor at an input.
struct RigChannel {
  QString name = {};
  QString unit = "mV";
  double sensitivity = 0.001;  ///< Volts per unit.
};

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
  std::vector<RigChannel> channels = {};
  QString trace = {};  ///< A path such as `ScratchPath("trace")`; support/trace.h reads what is written there.
};

/// The standard shaker, as in examples/rig.json but for the table's suspension: one output, and three sensors of
/// `kShakerVoltsPerG`. The table gives `g_per_volt`, 2 ms late, and five times that at 500 Hz. The fixture on it has a
/// like resonance at 1200 Hz, and the specimen on it is a low-pass of Q 10 at 180 Hz. It has a trace. A `Rig::Rewrite`
/// with another gain acts in mid-run.
RigModule StandardShaker(double g_per_volt = 10);
inline constexpr double kShakerVoltsPerG = 0.1;
/// Its inputs 0, 1 and 2.
inline constexpr char kShakerTable[] = "Стол";
inline constexpr char kShakerFixture[] = "Оснастка";
inline constexpr char kShakerSpecimen[] = "Изделие";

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
