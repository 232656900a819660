#pragma once

#include <QObject>
#include <QPointer>
#include <QRect>
#include <QWidget>
#include <vector>

namespace qelora::frame {

/// Keeps the children of a resizable widget in place, for what Qt's layouts cannot do: panes that share an area by
/// fractions and are split and removed while the program runs. Give the children their geometry, add them, and call
/// `CommitLayout`; from then on it follows the owner's size.
class CAutoScaleXY : public QObject {
 public:
  /// Edges of a pane that stay on the edges of the pane area.
  enum Anchor { kLeft = 1, kTop = 2, kRight = 4, kBottom = 8 };

  enum class Kind {
    kFixed,     ///< stays where it is
    kBottom,    ///< follows the bottom edge; with `kRight` it also stretches to the right
    kRight,     ///< follows the right edge; with `kBottom` it also stretches downward
    kCorner,    ///< follows the bottom right corner
    kPane,      ///< keeps its share of the pane area, which it widens
    kAreaOnly,  ///< widens the pane area and is never moved
  };

  explicit CAutoScaleXY(QWidget* owner);

  void Add(QWidget* child, Kind kind, int anchors = 0);
  void AddPane(QWidget* child, int anchors) { Add(child, Kind::kPane, anchors); }
  void CommitLayout();

  /// Rearranges for a new size of the owner.
  void OnSize(int width, int height);

  /// Divides a pane's height between it and one or two new panes of full width, which are shown.
  bool SplitPane(QWidget* pane, QWidget* added, QWidget* second_added = nullptr);
  /// Hides a pane and gives its place to a neighbour; both must have full width. Without a neighbour only the bottom
  /// pane can go, and the others stretch. The last pane always stays.
  bool RemovePane(QWidget* pane, QWidget* neighbour = nullptr);
  /// Gives all panes one height and spreads the gaps. They must all have full width.
  bool ArrangePanesEvenly();
  bool AllPanesFullWidth() const;

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  struct Follower {
    QPointer<QWidget> widget;
    Kind kind;
    int anchors;
  };

  struct Pane {
    QPointer<QWidget> widget;
    int anchors = 0;
    QRect rect;
    QRectF share;  ///< `rect` in fractions of the area

    bool IsFullWidth() const { return widget && (anchors & kLeft) && (anchors & kRight); }
  };

  std::vector<Pane>::iterator Find(const QWidget* widget);
  QRectF ShareOf(const QRect& rect, int area_height) const;
  void PlacePane(Pane& pane, QRect rect) const;
  void PlaceAndKeepShare(Pane& pane, const QRect& rect) const;
  void PlaceByShare(Pane& pane) const;
  QRect FullWidthRow(int top, int height) const;
  void StretchPanesToBottom();

  QWidget* owner_;
  QSize size_;
  QRect area_;
  std::vector<Follower> followers_;
  std::vector<Pane> panes_;
};

}  // namespace qelora::frame
