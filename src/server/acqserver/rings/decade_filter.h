#pragma once

#include <array>
#include <cstddef>

namespace qelora::acqserver {

inline constexpr std::size_t kDecadeFilterLength = 173;

/// The low-pass between one decade and the next. In fractions of its input rate it is flat within 0.1 dB up to 0.035
/// and 86 dB down from 0.06. It is symmetric, so it delays by 86 input samples, and its taps sum to 1:
/// scipy.signal.remez(173, [0, 0.0365, 0.0595, 0.5], [1, 0], weight=[1, 100], fs=1), divided by its sum.
inline constexpr std::array<float, kDecadeFilterLength> kDecadeFilter = [] {
  constexpr float kUpToCentre[kDecadeFilterLength / 2 + 1] = {
      -2.43613945e-05f, -1.11951225e-05f, -8.19151999e-06f, 8.26756038e-07f,  1.78379060e-05f,  4.45628973e-05f,
      8.21811950e-05f,  1.30952230e-04f,  1.89942707e-04f,  2.56736279e-04f,  3.27331799e-04f,  3.96130831e-04f,
      4.56189683e-04f,  4.99612339e-04f,  5.18212730e-04f,  5.04265710e-04f,  4.51474487e-04f,  3.55895847e-04f,
      2.16909086e-04f,  3.79027012e-05f,  -1.73232977e-04f, -4.04066876e-04f, -6.37912470e-04f, -8.54754122e-04f,
      -1.03258410e-03f, -1.14927790e-03f, -1.18450919e-03f, -1.12222548e-03f, -9.52820641e-04f, -6.74939882e-04f,
      -2.97137884e-04f, 1.61653210e-04f,  6.72185538e-04f,  1.19622934e-03f,  1.68880362e-03f,  2.10145689e-03f,
      2.38627831e-03f,  2.50043343e-03f,  2.41081092e-03f,  2.09839253e-03f,  1.56184943e-03f,  8.19966288e-04f,
      -8.75155828e-05f, -1.10087201e-03f, -2.14332758e-03f, -3.12593794e-03f, -3.95414823e-03f, -4.53565229e-03f,
      -4.78895219e-03f, -4.65197666e-03f, -4.08991663e-03f, -3.10151698e-03f, -1.72308805e-03f, -2.96961618e-05f,
      1.86705183e-03f,  3.82451002e-03f,  5.67792766e-03f,  7.25220140e-03f,  8.37577614e-03f,  8.89577374e-03f,
      8.69310299e-03f,  7.69638526e-03f,  5.89336811e-03f,  3.33870521e-03f,  1.57161068e-04f,  -3.45842431e-03f,
      -7.25463496e-03f, -1.09303255e-02f, -1.41541839e-02f, -1.65859932e-02f, -1.79002522e-02f, -1.78104889e-02f,
      -1.60924932e-02f, -1.26046804e-02f, -7.30390156e-03f, -2.55325289e-04f, 8.36465145e-03f,  1.82729646e-02f,
      2.90919169e-02f,  4.03681282e-02f,  5.15972818e-02f,  6.22530986e-02f,  7.18186910e-02f,  7.98180513e-02f,
      8.58456322e-02f,  8.95918200e-02f,  9.08625783e-02f,
  };
  std::array<float, kDecadeFilterLength> taps{};
  for (std::size_t i = 0; i < std::size(kUpToCentre); ++i) taps[i] = taps[taps.size() - 1 - i] = kUpToCentre[i];
  return taps;
}();

}  // namespace qelora::acqserver
