#include "frame/auto_scale.h"

namespace qelora::frame {
namespace {

using Kind = CAutoScaleXY::Kind;
constexpr int kFullWidth = CAutoScaleXY::kLeft | CAutoScaleXY::kRight;

class AutoScale : public testing::Test {
 protected:
  AutoScale() { owner_.resize(400, 300); }

  QWidget* Add(const QRect& rect, Kind kind, int anchors = 0) {
    auto* child = new QWidget(&owner_);
    child->setGeometry(rect);
    scale_.Add(child, kind, anchors);
    return child;
  }
  QWidget* AddRow(int top, int height, int anchors = 0) {
    return Add({10, top, 300, height}, Kind::kPane, kFullWidth | anchors);
  }

  QWidget owner_;
  CAutoScaleXY scale_{&owner_};
};

TEST_F(AutoScale, ControlsFollowTheWindowAndComeBack) {
  const struct {
    QRect start;
    Kind kind;
    int anchors;
    QRect grown;
  } cases[] = {
      {{0, 0, 5, 5}, Kind::kFixed, 0, {0, 0, 5, 5}},
      {{10, 270, 50, 20}, Kind::kBottom, 0, {10, 370, 50, 20}},
      {{70, 270, 200, 20}, Kind::kBottom, CAutoScaleXY::kRight, {70, 370, 500, 20}},
      {{320, 10, 70, 20}, Kind::kRight, 0, {620, 10, 70, 20}},
      {{320, 40, 70, 200}, Kind::kRight, CAutoScaleXY::kBottom, {620, 40, 70, 300}},
      {{320, 270, 70, 20}, Kind::kCorner, 0, {620, 370, 70, 20}},
      {{10, 10, 100, 200}, Kind::kAreaOnly, 0, {10, 10, 100, 200}},
      {{110, 10, 200, 70}, Kind::kPane, 0, {210, 10, 400, 105}},
      {{110, 110, 200, 100}, Kind::kPane, 0, {210, 160, 400, 150}},
  };
  std::vector<QWidget*> children;
  for (const auto& c : cases) children.push_back(Add(c.start, c.kind, c.anchors));
  scale_.CommitLayout();
  owner_.show();

  owner_.resize(700, 400);
  for (std::size_t i = 0; i < children.size(); ++i) EXPECT_EQ(children[i]->geometry(), cases[i].grown) << i;
  owner_.resize(333, 217);
  owner_.resize(400, 300);
  for (std::size_t i = 0; i < children.size(); ++i) EXPECT_EQ(children[i]->geometry(), cases[i].start) << i;
}

TEST_F(AutoScale, SplitsAPaneInThreeAndJoinsItAgain) {
  QWidget* first = AddRow(20, 100, CAutoScaleXY::kTop | CAutoScaleXY::kBottom);
  scale_.CommitLayout();
  QWidget second(&owner_), third(&owner_);
  EXPECT_FALSE(scale_.RemovePane(first));
  EXPECT_FALSE(scale_.SplitPane(&second, &third));
  EXPECT_FALSE(scale_.SplitPane(first, first));

  ASSERT_TRUE(scale_.SplitPane(first, &second, &third));
  EXPECT_EQ(first->geometry(), QRect(10, 20, 300, 33));
  EXPECT_EQ(second.geometry(), QRect(10, 54, 300, 33));
  EXPECT_EQ(third.geometry(), QRect(10, 87, 300, 33));

  EXPECT_FALSE(scale_.RemovePane(&second)) << "only the bottom pane goes without a neighbour";
  ASSERT_TRUE(scale_.RemovePane(&third));
  EXPECT_TRUE(third.isHidden());
  EXPECT_EQ(first->geometry(), QRect(10, 20, 300, 49));
  EXPECT_EQ(second.geometry(), QRect(10, 70, 300, 50));

  ASSERT_TRUE(scale_.RemovePane(first, &second));
  EXPECT_EQ(second.geometry(), QRect(10, 20, 300, 100));
}

TEST_F(AutoScale, ArrangesPanesEvenly) {
  QWidget* bottom = AddRow(190, 50);
  QWidget* top = AddRow(10, 100);
  QWidget* middle = AddRow(120, 50);
  scale_.CommitLayout();

  ASSERT_TRUE(scale_.ArrangePanesEvenly());
  EXPECT_EQ(top->geometry(), QRect(10, 10, 300, 66));
  EXPECT_EQ(middle->geometry(), QRect(10, 92, 300, 66));
  EXPECT_EQ(bottom->geometry(), QRect(10, 174, 300, 66));

  delete middle;
  EXPECT_FALSE(scale_.ArrangePanesEvenly());
  scale_.OnSize(500, 300);
  EXPECT_EQ(top->width(), 400);
}

}  // namespace
}  // namespace qelora::frame
