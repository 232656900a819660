#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "analysis/common/options.h"
#include "dsp/window.h"
#include "frame/channel_list.h"
#include "frame/settings_block.h"

/// What the analysers' validators share.
namespace qelora::analysis {

// A code that is none becomes the nearest one.
inline void LimitChoice(Integration& code) {
  frame::Limit(code, Integration::kSecondDerivative, Integration::kDoubleIntegral);
}
inline void LimitChoice(Averaging& code) {
  frame::Limit(code, Averaging::kLinear, Averaging::kExponential);
}
inline void LimitChoice(YScale& code) {
  frame::Limit(code, YScale::kLinear, YScale::kDecibel);
}
inline void LimitChoice(Transform& code) {
  frame::Limit(code, Transform::kFast, Transform::kDiscrete);
}

/// An unknown window is none. A stored block may name the Kaiser window, which no list offers.
inline void LimitChoice(dsp::WindowKind& code) {
  if (code < dsp::WindowKind::kRectangular || code > dsp::WindowKind::kKaiser) code = dsp::WindowKind::kRectangular;
}

/// The window of a remote command: the nearest one that the dialogs list.
inline dsp::WindowKind ListedWindow(int code) {
  return std::clamp(dsp::WindowKind{code}, dsp::WindowKind::kRectangular, dsp::WindowKind::kBlackmanStandard);
}

/// Makes each 0 or 1.
inline void LimitSwitches(std::initializer_list<std::int32_t*> switches) {
  for (std::int32_t* on : switches) *on = *on != 0;
}

}  // namespace qelora::analysis
