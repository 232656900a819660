#include <gtest/gtest.h>

#include <QColorDialog>
#include <QTest>

#include "graphs/stripchart/parameters_dialog.h"
#include "support/instrument/running_dialog.h"
#include "support/typed_numbers.h"

namespace qelora::stripchart {
namespace {

/// Channel 1 is out of service, and channels 3 and 4 have one name.
class ParametersTest : public testing::Test {
 protected:
  void Open(int row_count, int channel_count = 5, Settings settings = {}) {
    std::vector<frame::ChannelInfo> list;
    for (int i = 0; i < channel_count; ++i)
      list.push_back({.id = 100 + i, .name = "C" + QString::number(std::min(i, 3))});
    const frame::ChannelList channels(list);
    settings.rows.count = row_count;
    Validate(settings, channels);
    dialog.emplace(
        settings, channels, [](int channel) { return channel != 1; }, nullptr);
    dialog->show();
  }

  template <typename Widget = QWidget>
  Widget& Find(const char* name) {
    return test::Control<Widget>(*dialog, name);
  }
  frame::CListCtrlEx& table() { return Find<frame::CListCtrlEx>("rows"); }
  const Rows& rows() const { return dialog->settings().rows; }

  void ClickCell(int item, int column) {
    QTest::mouseClick(table().viewport(), Qt::LeftButton, {},
                      table().visualItemRect(table().item(item, column)).center());
  }

  void Pick(int item, int column, int choice) {
    ClickCell(item, column);
    auto* list = qobject_cast<QComboBox*>(table().indexWidget(table().currentIndex()));
    ASSERT_TRUE(list);
    test::Choose(*list, choice);
  }

  std::optional<ParametersDialog> dialog;
};

TEST_F(ParametersTest, AnItemEditsItsOwnRowPastAHiddenOne) {
  Open(3);
  ASSERT_EQ(table().rowCount(), 2);
  EXPECT_EQ(table().Text(1, ParametersDialog::kChannel), "C2");
  Pick(1, ParametersDialog::kChannel, 4);
  Pick(1, ParametersDialog::kKind, 12);
  ClickCell(1, ParametersDialog::kColour);
  auto* colours = dialog->findChild<QColorDialog*>();
  ASSERT_TRUE(colours);
  colours->setCurrentColor({1, 2, 3});
  colours->accept();

  EXPECT_EQ(rows().channel_ids[2], 104);
  EXPECT_EQ(rows().kinds[2], Kind::kPhase);
  EXPECT_EQ(rows().colours[2], 0x030201);
  EXPECT_EQ(table().Text(1, ParametersDialog::kKind), "Фаза   50.00Гц");
  EXPECT_EQ(rows().channel_ids[1], 101);
  EXPECT_EQ(rows().kinds[1], Kind::kRms);

  Find<QSpinBox>("count").setValue(1);
  EXPECT_EQ(rows().count, 2);
  EXPECT_EQ(rows().channel_ids[1], 101);
}

TEST_F(ParametersTest, TakesAWholeNumberOrNothingOfIt) {
  Open(1);
  test::ExpectTypedNumbers(0, 1e6, [&](const QString& text) {
    dialog->show();  // Enter closes it.
    test::Type(Find("reference"), text);
    return dialog->settings().reference_hz;
  });
}

TEST_F(ParametersTest, NewRowsContinueTheLastWithinTheLimits) {
  Open(1, 300);
  Pick(0, ParametersDialog::kChannel, 7);
  Pick(0, ParametersDialog::kKind, 3);
  Find<QSpinBox>("count").setValue(300);
  EXPECT_EQ(Find<QSpinBox>("count").value(), 240);
  EXPECT_EQ(rows().channel_ids[239], 100 + 246);
  EXPECT_EQ(rows().kinds[239], Kind::kPeakToPeak);
  Find<QSpinBox>("count").setValue(0);
  EXPECT_EQ(rows().count, 1);

  test::Click(Find("arrange"));
  EXPECT_EQ(rows().count, 239);
  EXPECT_EQ(Find<QSpinBox>("count").value(), 238);
  EXPECT_EQ(rows().channels[238], 238);
}

TEST_F(ParametersTest, TheIntervalAndTheWindowAreBroughtIntoTheirLimits) {
  const struct {
    int unit;
    const char *interval, *window;
    double expected_interval, expected_window;
  } cases[] = {
      {0, "0.05", "0", 0.1, 1}, {1, "0,05", "3", 0.05, 3}, {2, "0", "1", 0.01, 1}, {0, "2e4", "9e9", 1e4, 5e5}};
  for (const auto& [unit, interval, window, expected_interval, expected_window] : cases) {
    Open(1);
    test::Choose(Find<QComboBox>("time_unit"), unit);
    Find<QLineEdit>("interval").setText(interval);
    Find<QComboBox>("window").setEditText(window);
    test::Click(Find("apply"));
    EXPECT_EQ(dialog->settings().interval, expected_interval);
    EXPECT_EQ(dialog->settings().window, expected_window);
  }
}

TEST_F(ParametersTest, DurationsThatWereLeftAloneKeepTheirDigits) {
  Settings settings;
  settings.time_unit = TimeUnit::kMinutes;
  settings.interval = 0.0125;
  settings.window = 100.0 / 3;
  Open(1, 5, settings);
  test::Click(Find("apply"));
  EXPECT_EQ(dialog->settings().interval, 0.0125);
  EXPECT_EQ(dialog->settings().window, 100.0 / 3);
}

}  // namespace
}  // namespace qelora::stripchart
