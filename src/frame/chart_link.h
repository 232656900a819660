#pragma once

#include <QObject>
#include <QPointer>
#include <functional>
#include <initializer_list>
#include <vector>

namespace qelora::frame {

/// Keeps the visible X and the cursor of several `grid` or `glchart` charts together: after a click, the wheel, a
/// cursor key or the settings sheet on one, the others follow it. A window has it as a member:
///
///   frame::ChartLink<grid::CGridCtrl> link_{{upper_, lower_}};
template <typename Chart>
class ChartLink {
 public:
  explicit ChartLink(std::initializer_list<Chart*> charts = {}) {
    for (Chart* chart : charts) Add(*chart);
  }

  void Add(Chart& chart) {
    charts_.emplace_back(&chart);
    const auto follow = [this, &chart] { Follow(chart); };
    QObject::connect(&chart, &Chart::MouseDown, &connections_, follow);
    QObject::connect(&chart, &Chart::MouseUp, &connections_, follow);
    QObject::connect(&chart, &Chart::MouseWheel, &connections_, follow);
    if constexpr (requires { &Chart::Modify; }) QObject::connect(&chart, &Chart::Modify, &connections_, follow);
  }

  /// Says what else the charts share, such as the kind of X axis or the Y span. It is copied before the X view.
  void AlsoCopy(std::function<void(const Chart& source, Chart& other)> copy) { also_copy_ = std::move(copy); }
  /// Says what to do each time when all have followed.
  void AfterFollowing(std::function<void(Chart& source)> action) { after_following_ = std::move(action); }

  /// Makes the others follow `source` now, as after a change by the program.
  void Follow(Chart& source) {
    for (Chart* other : charts_) {
      if (!other || other == &source) continue;
      if (also_copy_) also_copy_(source, *other);
      CopyView(source, *other);
    }
    if (after_following_) after_following_(source);
  }

 private:
  static void CopyView(Chart& source, Chart& other) {
    const auto shown = source.ShownX();
    if (other.ShownX() != shown) other.ShowX(shown.from, shown.to);
    if (other.Px() != source.Px()) other.SetPx(source.Px());
  }

  std::vector<QPointer<Chart>> charts_;
  std::function<void(const Chart&, Chart&)> also_copy_;
  std::function<void(Chart&)> after_following_;
  /// They end with it.
  QObject connections_;
};

}  // namespace qelora::frame
