#pragma once

#include <vector>

#include "dsp/iir/polynom.h"

namespace qelora::dsp {

/// What an elliptic low-pass has to meet. Only the ratio of the two edges matters.
struct EllipticLimits {
  double pass_edge;
  double stop_edge;
  double ripple_db;
  double attenuation_db;
};

/// The analogue elliptic filter of the lowest order that meets `limits`, with its pass band ending
/// (for a high-pass: starting) at 1 rad/s. It is returned as factors of first and second order,
/// ready to become sections; there are none when the order would be above 20.
std::vector<PolynomPair> EllipticPrototype(bool high_pass, const EllipticLimits& limits);

}  // namespace qelora::dsp
