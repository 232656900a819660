#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

/// What a simulated input is made of; docs/formats/rig.md has the details.
namespace qelora::simulator {

struct Sine {
  double hz = 0;
  double peak_v = 0;
  double degrees = 0;
};

struct Square {
  double hz = 0;
  double peak_v = 0;
  double degrees = 0;
};

/// White and Gaussian. Terms with one seed are one and the same noise.
struct Noise {
  double rms_v = 0;
  std::uint64_t seed = 0;
  double delay_s = 0;
};

struct Dc {
  double volts = 0;
};

/// The converter's count n mod 32768 at sample n.
struct Ramp {};

/// One value for each sample.
struct Recording {
  std::shared_ptr<const std::vector<float>> volts;  ///< Never empty.
  bool repeats = false;
};

/// The analogue filter (b2 s² + b1 s + b0) / (s² + a1 s + a0), or (b1 s + b0) / (s + a0), or b0, with s in rad/s.
struct Section {
  int order = 0;
  std::array<double, 3> b{};  ///< By the power of s.
  std::array<double, 2> a{};

  bool operator==(const Section&) const = default;
};

/// Something that the module itself drives.
struct LoopSource {
  enum class Kind { kOutput, kLine, kPwm };
  Kind kind = Kind::kOutput;
  int number = 0;

  bool operator==(const LoopSource&) const = default;
};

/// The source, delayed, filtered and amplified.
struct Loop {
  LoopSource source;
  double gain = 1;
  double delay_s = 0;
  std::vector<Section> filter = {};
};

inline constexpr double kLongestDelayS = 2;

using Shape = std::variant<Sine, Square, Noise, Dc, Ramp, Recording, Loop>;

/// Open from `start_s` + k * `period_s` for `length_s`.
struct Gate {
  static constexpr double kForever = std::numeric_limits<double>::infinity();

  double start_s = 0;
  double length_s = kForever;
  double period_s = kForever;
};

struct Term {
  Term(std::convertible_to<Shape> auto kind) : shape(std::move(kind)) {}

  Shape shape;
  std::optional<Gate> gate;
  std::optional<double> decay_s;
};

/// The sum of its terms.
using Input = std::vector<Term>;

}  // namespace qelora::simulator
