#include "frame/auto_scale.h"

#include <QResizeEvent>
#include <algorithm>

namespace qelora::frame {
namespace {

/// Truncates, but does not lose a pixel to the rounding of a fraction that was exact.
int Pixels(double fraction, int extent) {
  return static_cast<int>(fraction * extent + 1e-6);
}

}  // namespace

CAutoScaleXY::CAutoScaleXY(QWidget* owner) : owner_(owner), size_(owner->size()) {}

void CAutoScaleXY::Add(QWidget* child, Kind kind, int anchors) {
  if (kind == Kind::kPane || kind == Kind::kAreaOnly) area_ |= child->geometry();
  if (kind == Kind::kPane) {
    panes_.push_back({child, anchors, {}, {}});
  } else if (kind != Kind::kFixed && kind != Kind::kAreaOnly) {
    followers_.push_back({child, kind, anchors});
  }
}

void CAutoScaleXY::CommitLayout() {
  size_ = owner_->size();
  for (Pane& pane : panes_) {
    if (pane.widget) PlaceAndKeepShare(pane, pane.widget->geometry());
  }
  owner_->installEventFilter(this);
}

bool CAutoScaleXY::eventFilter(QObject*, QEvent* event) {
  if (event->type() == QEvent::Resize) OnSize(owner_->width(), owner_->height());
  return false;
}

void CAutoScaleXY::OnSize(int width, int height) {
  const int dx = width - size_.width();
  const int dy = height - size_.height();
  size_ = {width, height};

  for (const auto& [widget, kind, anchors] : followers_) {
    if (!widget) continue;
    const bool moves_right = kind != Kind::kBottom;
    const bool moves_down = kind != Kind::kRight;
    widget->setGeometry(widget->geometry().adjusted(moves_right ? dx : 0, moves_down ? dy : 0,
                                                    moves_right || (anchors & kRight) ? dx : 0,
                                                    moves_down || (anchors & kBottom) ? dy : 0));
  }
  area_.adjust(0, 0, dx, dy);
  for (Pane& pane : panes_) PlaceByShare(pane);
}

bool CAutoScaleXY::SplitPane(QWidget* pane, QWidget* added, QWidget* second_added) {
  const auto split = Find(pane);
  if (split == panes_.end() || !added || added == second_added || Find(added) != panes_.end() ||
      Find(second_added) != panes_.end()) {
    return false;
  }
  std::vector<Pane> parts{{added, kLeft | kRight, {}, {}}};
  if (second_added) parts.push_back({second_added, kLeft | kRight, {}, {}});
  parts.back().anchors |= split->anchors & kBottom;
  split->anchors &= ~kBottom;

  const QRect whole = split->rect;
  const int count = static_cast<int>(parts.size()) + 1;
  const int height = whole.height() / count;
  PlaceAndKeepShare(*split, {whole.x(), whole.y(), whole.width(), height});
  for (int i = 1; i < count; ++i) {
    Pane& part = parts[i - 1];
    PlaceAndKeepShare(part, FullWidthRow(whole.y() + i * height + std::min(i, whole.height() % count), height));
    part.widget->show();
  }
  panes_.insert(panes_.end(), parts.begin(), parts.end());
  return true;
}

bool CAutoScaleXY::RemovePane(QWidget* pane, QWidget* neighbour) {
  const auto removed = Find(pane);
  if (panes_.size() < 2 || removed == panes_.end()) return false;
  if (neighbour) {
    const auto heir = Find(neighbour);
    if (heir == panes_.end() || heir == removed || !heir->IsFullWidth() || !removed->IsFullWidth()) return false;
    heir->anchors |= removed->anchors & (kTop | kBottom);
    PlaceAndKeepShare(*heir, heir->rect | removed->rect);
  } else if (removed->rect.bottom() < area_.bottom() || !AllPanesFullWidth()) {
    return false;
  }
  pane->hide();
  panes_.erase(removed);
  if (!neighbour) StretchPanesToBottom();
  return true;
}

bool CAutoScaleXY::ArrangePanesEvenly() {
  if (!AllPanesFullWidth()) return false;
  const int count = static_cast<int>(panes_.size());
  if (count < 2) return true;

  std::ranges::stable_sort(panes_, {}, [](const Pane& pane) { return pane.rect.top(); });
  int filled = 0;
  for (const Pane& pane : panes_) filled += pane.rect.height();
  const int height = filled / count;
  const int gap = (area_.height() - filled) / (count - 1);
  const int leftover = area_.height() - (count - 1) * gap - count * height;
  for (int i = 0; i < count; ++i) {
    PlaceAndKeepShare(panes_[i], FullWidthRow(area_.top() + i * (height + gap) + std::min(i, leftover), height));
  }
  return true;
}

bool CAutoScaleXY::AllPanesFullWidth() const {
  return std::ranges::all_of(panes_, &Pane::IsFullWidth);
}

std::vector<CAutoScaleXY::Pane>::iterator CAutoScaleXY::Find(const QWidget* widget) {
  return std::ranges::find_if(panes_, [widget](const Pane& pane) { return widget && pane.widget == widget; });
}

QRectF CAutoScaleXY::ShareOf(const QRect& rect, int area_height) const {
  const double width = std::max(area_.width(), 1);
  const double height = std::max(area_height, 1);
  return {(rect.x() - area_.x()) / width, (rect.y() - area_.y()) / height, rect.width() / width,
          rect.height() / height};
}

void CAutoScaleXY::PlacePane(Pane& pane, QRect rect) const {
  if (pane.anchors & kLeft) rect.setLeft(area_.left());
  if (pane.anchors & kTop) rect.setTop(area_.top());
  if (pane.anchors & kRight) rect.setRight(area_.right());
  if (pane.anchors & kBottom) rect.setBottom(area_.bottom());
  pane.rect = rect;
  if (pane.widget) pane.widget->setGeometry(rect);
}

void CAutoScaleXY::PlaceAndKeepShare(Pane& pane, const QRect& rect) const {
  PlacePane(pane, rect);
  pane.share = ShareOf(pane.rect, area_.height());
}

void CAutoScaleXY::PlaceByShare(Pane& pane) const {
  const QRectF& share = pane.share;
  PlacePane(pane, {area_.x() + Pixels(share.x(), area_.width()), area_.y() + Pixels(share.y(), area_.height()),
                   Pixels(share.width(), area_.width()), Pixels(share.height(), area_.height())});
}

QRect CAutoScaleXY::FullWidthRow(int top, int height) const {
  return {area_.x(), top, area_.width(), height};
}

void CAutoScaleXY::StretchPanesToBottom() {
  Pane& lowest = *std::ranges::max_element(panes_, {}, [](const Pane& pane) { return pane.rect.bottom(); });
  lowest.anchors |= kBottom;
  const int used_height = lowest.rect.bottom() + 1 - area_.top();
  for (Pane& pane : panes_) {
    pane.share = ShareOf(pane.rect, used_height);
    PlaceByShare(pane);
  }
}

}  // namespace qelora::frame
