#include "activex/chart/cursor_chase.h"

#include <chrono>

namespace qelora::chart {
namespace {

using namespace std::chrono_literals;

constexpr auto kPause = 300ms;
constexpr auto kPeriod = 50ms;
constexpr auto kQuickPeriod = 1ms;
constexpr int kFewPoints = 100;

}  // namespace

CursorChase::CursorChase(std::function<void(int x)> step) : step_(std::move(step)) {
  timer_.callOnTimeout([this] {
    timer_.setInterval(quick_ ? kQuickPeriod : kPeriod);
    step_(x_);
  });
}

void CursorChase::Start(int x, int points) {
  x_ = x;
  quick_ = points < kFewPoints;
  timer_.start(quick_ ? kQuickPeriod : kPause);
  step_(x_);
}

}  // namespace qelora::chart
