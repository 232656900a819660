#include "activex/spectrogram/cell_axis.h"

#include <algorithm>
#include <cmath>

namespace qelora::activex {
namespace {

constexpr int kFewestStepsInView = 3;

}  // namespace

double CellAxis::Step() const {
  const double step = count > 1 ? (last - first) / (count - 1) : 0;
  return std::isnormal(step) && step > 0 ? step : 1;
}

double CellAxis::Extent() const {
  return std::max(0, count - 1) * Step();
}

double CellAxis::ViewSpan() const {
  return wanted_span > 0 ? std::min(wanted_span, Extent()) : Extent();
}

double CellAxis::ViewStart() const {
  return std::max(first, std::min(wanted_start, first + (Extent() - ViewSpan())));
}

CellWindow CellAxis::Window() const {
  const double begin = (ViewStart() - first) / Step();
  return {begin, begin + ViewSpan() / Step() + 1};
}

void CellAxis::Zoom(double factor, double anchor) {
  const double span = std::max(ViewSpan() * factor, kFewestStepsInView * Step());
  wanted_start = ViewStart() + anchor * (ViewSpan() - span);
  wanted_span = span < Extent() ? span : 0;
}

void CellAxis::Pan(double fraction) {
  wanted_start = ViewStart() + fraction * ViewSpan();
}

void CellAxis::Reveal(int cell) {
  wanted_start = std::clamp(ViewStart(), ValueOf(cell) - ViewSpan(), ValueOf(cell));
}

}  // namespace qelora::activex
