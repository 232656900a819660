#pragma once

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <optional>

#include "frame/editable_table.h"
#include "generators/common/control/shaker_info.h"
#include "generators/common/control/templates.h"
#include "support/input.h"
#include "support/instrument/running_dialog.h"
#include "support/rig.h"
#include "support/wait.h"

namespace qelora::test {

/// A shaker program's main window in the test's process, on the real server.
template <typename Window>
class ShakerWindowTest : public testing::Test {
 protected:
  /// With the shipped shaker.
  void Open(const std::vector<RigModule>& modules = {StandardShaker()}) {
    ASSERT_TRUE(shaker::CopyTemplate(shaker::kShakerFile));
    OpenBare(modules);
  }
  void OpenBare(const std::vector<RigModule>& modules) {
    rig_.emplace(modules);
    window_.emplace();
  }

  void Press(const QString& name) { Control<QAbstractButton>(*window_, name).click(); }
  frame::CListCtrlEx& Table(const QString& name) { return Control<frame::CListCtrlEx>(*window_, name); }
  void Choose(const QString& table, int row, int column, const QString& entry) {
    frame::CListCtrlEx& list = Table(table);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.item(row, column)).center());
    ASSERT_TRUE(MenuEntries().contains(entry));
    ASSERT_TRUE(ChooseMenuEntry(static_cast<int>(MenuEntries().indexOf(entry))));
  }
  /// The rows since the last call, each with its clause.
  std::vector<std::string> News() {
    std::vector<std::string> rows;
    for (frame::CListCtrlEx& list = Table("journal"); seen_ < list.rowCount(); ++seen_) {
      rows.push_back((list.Text(seen_, 3) + ' ' + list.Text(seen_, 4)).trimmed().toStdString());
    }
    return rows;
  }
  bool WaitForEnd() {
    return WaitFor([&] { return !window_->IsRunning(); });
  }

  std::optional<Rig> rig_;
  std::optional<RunningDialog<Window>> window_;
  int seen_ = 0;
};

}  // namespace qelora::test
