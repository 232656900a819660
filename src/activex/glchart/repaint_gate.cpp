#include "activex/glchart/repaint_gate.h"

#include <chrono>

namespace qelora::glchart {
namespace {

constexpr int kBusyPercent = 80;
constexpr std::chrono::milliseconds kDelayWhenBusy(100);

}  // namespace

RepaintGate::RepaintGate(std::function<int()> load_percent, std::function<void()> repaint)
    : load_percent_(std::move(load_percent)), repaint_(std::move(repaint)) {
  delay_.setSingleShot(true);
  delay_.callOnTimeout(repaint_);
}

void RepaintGate::Request() {
  if (load_percent_() < kBusyPercent) {
    repaint_();
  } else if (!delay_.isActive()) {
    delay_.start(kDelayWhenBusy);
  }
}

}  // namespace qelora::glchart
