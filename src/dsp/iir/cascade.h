#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace qelora::dsp {

/// One section of first or second order:
/// y[n] = b0 x[n] + b1 x[n-1] + b2 x[n-2] - a1 y[n-1] - a2 y[n-2].
struct Biquad {
  double b0 = 1;
  double b1 = 0;
  double b2 = 0;
  double a1 = 0;
  double a2 = 0;
};

/// Sections in series, with their memory: the kernel of every recursive filter here. Unlike one
/// recursion of the full order it stays exact with corners near 0 Hz or the Nyquist frequency.
class Cascade {
 public:
  /// Starts at rest. With no sections it copies its input.
  explicit Cascade(std::span<const Biquad> sections = {});

  /// Puts the sections of another cascade, with their memory, after its own.
  void Append(const Cascade& next);
  /// Back to rest, for a signal that begins anew after a gap.
  void Reset();
  /// Puts the filter in the state in which a constant would have left it, and returns what it makes of that.
  double BeginAt(double level);
  /// The number of sections.
  std::size_t size() const { return stages_.size(); }

  /// Filters the next block. `out` is at least as long as `in`, and may be the same. Arithmetic is
  /// in double precision in both forms.
  void Process(std::span<const double> in, std::span<double> out);
  void Process(std::span<const float> in, std::span<float> out);

  /// A filter and its next block.
  struct Channel {
    Cascade* filter;
    std::span<double> samples;
  };
  static constexpr std::size_t kChannelsTogether = 8;

  /// Filters each block in place, with the results of `Process`. Up to kChannelsTogether neighbours whose blocks and
  /// filters are equally long run side by side, which is several times faster. No filter or block may come twice.
  static void ProcessTogether(std::span<const Channel> channels);

  /// A section and the two delays of its transposed direct form.
  struct Stage {
    Biquad taps;
    double delay1 = 0;
    double delay2 = 0;
  };

 private:
  /// A longer cascade goes through the lanes in parts.
  static constexpr std::size_t kStagesInLanes = 16;

  void ProcessChunk(std::span<double> samples);
  static void ProcessInLanes(std::span<const Channel> group, std::size_t first_stage);

  std::vector<Stage> stages_;
};

}  // namespace qelora::dsp
