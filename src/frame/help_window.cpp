#include "frame/help_window.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QScrollBar>
#include <QShortcut>
#include <QTextBlock>
#include <QTextBrowser>
#include <QTextFrame>
#include <QTextTable>
#include <QToolBar>
#include <QUrl>
#include <QVBoxLayout>

namespace qelora::frame {
namespace {

constexpr QSize kUsualSize(800, 700);
constexpr int kPageMargin = 16;
constexpr int kCellPadding = 4;

/// What a link to a heading calls it.
QString AnchorOf(QString heading) {
  static const QRegularExpression punctuation("[^\\w -]", QRegularExpression::UseUnicodePropertiesOption);
  return heading.toLower().remove(punctuation).replace(' ', '-');
}

}  // namespace

HelpWindow::HelpWindow(QWidget* parent) : QWidget(parent, Qt::Window), browser_(new QTextBrowser) {
  setAttribute(Qt::WA_DeleteOnClose);
  resize(kUsualSize);
  new QShortcut(Qt::Key_Escape, this, this, &QWidget::close);
  browser_->setOpenExternalLinks(true);
  connect(browser_, &QTextBrowser::sourceChanged, this, [this](const QUrl& page) {
    setWindowTitle(QFileInfo(page.path()).completeBaseName() + " - Справка");
    FitPage();
    if (page.hasFragment()) ScrollToHeading(page.fragment());
  });

  auto* bar = new QToolBar;
  const auto add_step = [&](const char* text, auto step, auto availability) {
    QAction* action = bar->addAction(text, browser_, step);
    action->setEnabled(false);
    connect(browser_, availability, action, &QAction::setEnabled);
  };
  add_step("Назад", &QTextBrowser::backward, &QTextBrowser::backwardAvailable);
  add_step("Вперед", &QTextBrowser::forward, &QTextBrowser::forwardAvailable);

  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(bar);
  column->addWidget(browser_);
}

bool HelpWindow::Open(const QString& page) {
  if (!QFileInfo(page).isReadable()) return false;
  browser_->setSource(QUrl::fromLocalFile(page));
  return true;
}

void HelpWindow::FitPage() {
  QTextDocument* document = browser_->document();
  document->setDocumentMargin(kPageMargin);
  for (QTextFrame* frame : document->rootFrame()->childFrames()) {
    auto* table = qobject_cast<QTextTable*>(frame);
    if (!table) continue;
    QTextTableFormat format = table->format();
    format.setBorderCollapse(true);
    format.setBorderStyle(QTextFrameFormat::BorderStyle_Solid);
    format.setBorderBrush(palette().mid());
    format.setCellPadding(kCellPadding);
    table->setFormat(format);
  }
  // A table that grows may leave the end of the page without a place, which nobody could scroll to.
  document->markContentsDirty(0, document->characterCount());
}

void HelpWindow::ScrollToHeading(const QString& anchor) {
  for (QTextBlock block = browser_->document()->begin(); block.isValid(); block = block.next()) {
    if (block.blockFormat().headingLevel() == 0 || AnchorOf(block.text()) != anchor) continue;
    browser_->setTextCursor(QTextCursor(block));
    QScrollBar* bar = browser_->verticalScrollBar();
    bar->setValue(bar->value() + browser_->cursorRect().top());
    return;
  }
}

}  // namespace qelora::frame
