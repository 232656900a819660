#include "frame/help_window.h"

#include <gmock/gmock.h>

#include <QScrollBar>
#include <QTextBrowser>
#include <QTextDocumentFragment>
#include <QTextFrame>
#include <QTextTable>
#include <QToolBar>

#include "support/home.h"
#include "support/input.h"

namespace qelora::frame {
namespace {

TEST(HelpWindow, FollowsLinksToHeadingsAndBack) {
  const QString tail = QString("text\n\n").repeated(200);
  const QString page =
      test::WriteFile(test::ScratchPath("programs/meter.md"), "# Meter\n\n[rig](../formats/rig.md#the-noise-of-2)\n");
  test::WriteFile(test::ScratchPath("formats/rig.md"),
                  ("# Rig\n\n|a|b|\n|---|---|\n|1|2|\n\n" + tail + "## The *noise* of 2\n\n" + tail).toUtf8());
  HelpWindow window(nullptr);
  ASSERT_TRUE(window.Open(page));
  window.show();
  ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
  EXPECT_THAT(window.windowTitle().toStdString(), testing::HasSubstr("meter"));

  auto* browser = window.findChild<QTextBrowser*>();
  browser->setSource(browser->document()->find("rig").charFormat().anchorHref());
  EXPECT_THAT(window.windowTitle().toStdString(), testing::HasSubstr("rig"));
  EXPECT_EQ(browser->cursorForPosition({1, browser->cursorRect().center().y()}).block().text(), "The noise of 2");
  EXPECT_LT(browser->cursorRect().top(), 5);
  const auto tables = browser->document()->rootFrame()->childFrames();
  ASSERT_EQ(tables.size(), 1);
  EXPECT_EQ(qobject_cast<QTextTable*>(tables.first())->cellAt(1, 1).firstCursorPosition().block().text(), "2");

  window.findChild<QToolBar*>()->actions().first()->trigger();
  EXPECT_THAT(window.windowTitle().toStdString(), testing::HasSubstr("meter"));
  EXPECT_FALSE(window.Open(test::ScratchPath("none.md")));

  QTest::keyClick(browser, Qt::Key_Escape);
  EXPECT_FALSE(window.isVisible());
}

}  // namespace
}  // namespace qelora::frame
