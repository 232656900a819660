#pragma once

#include <gmock/gmock.h>

#include <QMessageBox>
#include <QScrollBar>
#include <QTest>

#include "support/home.h"
#include "support/input.h"
#include "support/instrument/running_dialog.h"
#include "support/process.h"
#include "viewer/recbrowse/shell/main_frame.h"

namespace qelora::recbrowse {

/// The real main window, and what a user does with the document in front.
class Viewer : public testing::Test {
 protected:
  void SetUp() override { Restart(); }
  void Restart() { frame_.emplace().show(); }

  /// A signal pair whose samples a numpy expression gives. Returns the header's path.
  static QString Pair(const QString& name, const QByteArray& keys, const QString& samples) {
    test::RunPython("import sys, numpy as np\n(" + samples + ").tofile(sys.argv[1])",
                    {test::ScratchPath(name + ".ana")});
    return test::WriteFile(test::ScratchPath(name + ".anp"), "tone\nCONVERT g\n" + keys + '\n');
  }
  static QString Table(const QString& name, const QByteArray& text) {
    return test::WriteFile(test::ScratchPath(name), text);
  }

  CRecbrowseView& Open(const QString& path) {
    if (!frame_->OpenDocument(path)) throw std::runtime_error("cannot open " + path.toStdString());
    return View();
  }
  CRecbrowseView& View() { return *frame_->ActiveView(); }
  const ResultData& Data() { return View().Document()->Data(); }
  std::vector<float> Values(int column) {
    std::vector<float> values(Data().Length(column));
    if (!values.empty()) Data().FindColumn(column)->values.Read(0, values);
    return values;
  }

  QAction& Command(const char* name) { return test::Control<QAction>(*frame_, name); }
  /// Waits for a message box, closes it, and returns its text.
  QString TakeMessage() {
    if (!test::WaitFor([&] { return frame_->findChild<QMessageBox*>(); })) return {};
    return std::unique_ptr<QMessageBox>(frame_->findChild<QMessageBox*>())->text();
  }

  // Each of these turns to its tab.
  glchart::CGlchartCtrl& Chart() { return OnTab<glchart::CGlchartCtrl>(CRecbrowseView::kGraphTab, "chart"); }
  CellGrid& Grid() { return OnTab<CellGrid>(CRecbrowseView::kTableTab, "table"); }
  CellGrid& Figures() { return OnTab<CellGrid>(CRecbrowseView::kStatisticsTab, "statistics"); }

  double Figure(int row, int column) { return Figures().Text({row, column}).toDouble(); }

  static void ClickCell(CellGrid& grid, Cell cell, Qt::KeyboardModifiers modifiers = {}) {
    QTest::mouseClick(grid.viewport(), Qt::LeftButton, modifiers, grid.CellRect(cell).center());
  }
  /// Chooses an entry of the widget's own menu or of one below it, if it has that entry.
  static void ChooseEntry(QWidget& widget, QPoint position, const QString& text,
                          QContextMenuEvent::Reason reason = QContextMenuEvent::Mouse) {
    QContextMenuEvent request(reason, position, widget.mapToGlobal(position));
    QApplication::sendEvent(&widget, &request);
    QMenu* menu = test::OpenMenu();
    ASSERT_TRUE(menu);
    menu->close();
    const QList<QAction*> entries = menu->findChildren<QAction*>();
    const auto entry = std::ranges::find(entries, text, &QAction::text);
    ASSERT_NE(entry, entries.end()) << text.toStdString();
    (*entry)->trigger();
  }
  static void ChooseAt(CellGrid& grid, Cell cell, const QString& text) {
    ChooseEntry(*grid.viewport(), grid.CellRect(cell).center(), text);
  }
  void ApplyFormula(int column, const QString& formula) {
    Grid().Select({0, column}, {0, column});
    test::Type(test::Control(View(), "formula"), formula);
  }

  std::optional<CMainFrame> frame_;

 private:
  template <typename Widget>
  Widget& OnTab(int tab, const char* name) {
    View().setCurrentIndex(tab);
    QApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
    return test::Control<Widget>(View(), name);
  }
};

}  // namespace qelora::recbrowse
