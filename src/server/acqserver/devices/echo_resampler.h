#pragma once

#include <cstdint>
#include <span>

namespace qelora::acqserver {

/// Brings a DAC's samples to the rate of the ADC beside it, without a filter.
class EchoResampler {
 public:
  /// A `factor` above 0 keeps every factor-th sample, and one below 0 repeats each -factor times. With 0 the outputs
  /// are interpolated linearly, `ratio` inputs apart.
  EchoResampler(int factor, double ratio) : factor_(factor), ratio_(ratio) {}

  /// Gives the next inputs, which must stay valid until `Pull` has come back empty.
  void Push(std::span<const float> inputs) { inputs_ = inputs; }

  /// The part of `room` that was filled with the next outputs.
  std::span<const float> Pull(std::span<float> room);

 private:
  /// Where the next output lies, counted in inputs from the first one ever.
  double Position() const;
  float Input(std::int64_t index) const { return index < passed_ ? last_ : inputs_[index - passed_]; }

  int factor_;
  double ratio_;
  std::span<const float> inputs_;
  std::int64_t passed_ = 0;  ///< Inputs before `inputs_`.
  float last_ = 0;           ///< The last of those.
  std::int64_t made_ = 0;
};

}  // namespace qelora::acqserver
