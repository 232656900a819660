#include "viewer/recbrowse/shell/main_frame.h"

#include <QCloseEvent>
#include <QMdiSubWindow>
#include <QMimeData>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QScreen>
#include <QStatusBar>
#include <algorithm>

#include "frame/about_box.h"
#include "frame/message_box.h"
#include "platform/folders.h"
#include "viewer/recbrowse/shell/document_files.h"
#include "viewer/recbrowse/shell/import_dialog.h"
#include "viewer/recbrowse/shell/report_page.h"
#include "viewer/recbrowse/view/progress_dialog.h"

namespace qelora::recbrowse {
namespace {

constexpr QSize kFrameSize(1100, 720);
constexpr QSize kChildSize(700, 500);

CRecbrowseView* ViewIn(const QMdiSubWindow* child) {
  return child ? qobject_cast<CRecbrowseView*>(child->widget()) : nullptr;
}

QMdiSubWindow* ChildOf(const CRecbrowseView& view) {
  return static_cast<QMdiSubWindow*>(view.parentWidget());
}

}  // namespace

CMainFrame::CMainFrame() {
  setWindowTitle("recbrowse");
  setCentralWidget(area_);
  setAcceptDrops(true);
  resize(kFrameSize.boundedTo(screen()->availableSize() * 0.9));
  statusBar();
  AddCommands();
  frame::AddAboutBox(*this, "О Программе",
                     QString("\"recbrowse\" версия %1.0\n\n").arg(platform::SuiteVersion()) +
                         "Предназначена для просмотра записанных сигналов в различных форматах.");
  connect(area_, &QMdiArea::subWindowActivated, this, &CMainFrame::UpdateTitles);
  UpdateCommands();
}

// The documents use the archive's client, so they go first, and unheard.
CMainFrame::~CMainFrame() {
  area_->disconnect(this);
  for (QMdiSubWindow* child : area_->subWindowList()) {
    child->removeEventFilter(this);
    child->disconnect(this);
    if (ArchiveLink* link = ViewIn(child)->Document()->Archive()) link->disconnect(this);
  }
  delete area_;
}

CRecbrowseView& CMainFrame::NewDocument() {
  return AddView(std::make_shared<CRecbrowseDoc>(QString("Результат%1").arg(++new_documents_)));
}

CRecbrowseView* CMainFrame::OpenDocument(const QString& path) {
  const QString own_path = DocumentPath(path);
  std::shared_ptr<CRecbrowseDoc> outdated;
  for (CRecbrowseView* view : Views()) {
    if (view->Document()->Path() != own_path) continue;
    area_->setActiveSubWindow(ChildOf(*view));
    // What was edited here would be lost by reading the file again.
    if (view->Document()->IsModified() || !view->Document()->HasChangedFile()) return view;
    outdated = view->Document();
  }
  std::shared_ptr<CRecbrowseDoc> document = OpenDocumentFile(this, own_path);
  if (!document) return nullptr;
  const bool is_whole = document->Data().is_whole;
  CRecbrowseView& view = AddView(std::move(document));
  statusBar()->showMessage(is_whole ? QString() : "Показаны только числа: в строках файла есть и тексты.");
  if (outdated) CloseDocument(*outdated);
  return &view;
}

CRecbrowseView* CMainFrame::ActiveView() const {
  if (CRecbrowseView* view = ViewIn(area_->currentSubWindow())) return view;
  return ViewIn(area_->subWindowList(QMdiArea::StackingOrder).value(area_->subWindowList().size() - 1));
}

std::vector<CRecbrowseView*> CMainFrame::Views() const {
  std::vector<CRecbrowseView*> views;
  for (const QMdiSubWindow* child : area_->subWindowList()) {
    if (CRecbrowseView* view = ViewIn(child)) views.push_back(view);
  }
  return views;
}

std::vector<CRecbrowseView*> CMainFrame::ViewsOf(const CRecbrowseDoc& document) const {
  std::vector<CRecbrowseView*> views = Views();
  std::erase_if(views, [&](const CRecbrowseView* view) { return view->Document().get() != &document; });
  return views;
}

CRecbrowseView& CMainFrame::AddView(std::shared_ptr<CRecbrowseDoc> document) {
  const CRecbrowseView* previous = ActiveView();
  const bool maximised = !previous || ChildOf(*previous)->isMaximized();
  connect(document.get(), &CRecbrowseDoc::TitleChanged, this, &CMainFrame::UpdateTitles, Qt::UniqueConnection);
  auto* view = new CRecbrowseView(std::move(document));
  QMdiSubWindow* child = area_->addSubWindow(view);
  child->resize(kChildSize);
  child->installEventFilter(this);
  connect(child, &QObject::destroyed, this, &CMainFrame::UpdateTitles, Qt::QueuedConnection);
  maximised ? child->showMaximized() : child->show();
  area_->setActiveSubWindow(child);
  UpdateTitles();
  return *view;
}

void CMainFrame::UpdateTitles() {
  for (CRecbrowseView* view : Views()) {
    const std::vector<CRecbrowseView*> siblings = ViewsOf(*view->Document());
    const QString number = QString(":%1").arg(std::ranges::find(siblings, view) - siblings.begin() + 1);
    view->setWindowTitle(view->Document()->Title() + (siblings.size() > 1 ? number : QString()));
  }
  UpdateCommands();
}

void CMainFrame::CloseDocument(const CRecbrowseDoc& document) {
  for (const CRecbrowseView* view : ViewsOf(document)) delete ChildOf(*view);
  UpdateTitles();
}

bool CMainFrame::MayDiscardAll() {
  return std::ranges::all_of(Views(), [this](CRecbrowseView* view) {
    return view != ViewsOf(*view->Document()).front() || MayDiscard(*view);
  });
}

/// A request of the system to end is not kept waiting by a question.
void CMainFrame::closeEvent(QCloseEvent* event) {
  event->setAccepted(!event->spontaneous() || MayDiscardAll());
  // The application looks for the closed window too early, while a question is still open.
  if (event->isAccepted()) QCoreApplication::exit(0);
}

bool CMainFrame::eventFilter(QObject* watched, QEvent* event) {
  CRecbrowseView* view = event->type() == QEvent::Close ? ViewIn(qobject_cast<QMdiSubWindow*>(watched)) : nullptr;
  if (view && ViewsOf(*view->Document()).size() == 1 && !MayDiscard(*view)) {
    event->ignore();
    return true;
  }
  return QMainWindow::eventFilter(watched, event);
}

void CMainFrame::dragEnterEvent(QDragEnterEvent* event) {
  if (event->mimeData()->hasUrls()) event->acceptProposedAction();
}

void CMainFrame::dropEvent(QDropEvent* event) {
  // Later, so that the program from which they are dragged does not wait for a long load.
  QTimer::singleShot(0, this, [this, urls = event->mimeData()->urls()] {
    for (const QUrl& url : urls) {
      if (url.isLocalFile()) OpenDocument(url.toLocalFile());
    }
  });
}

void CMainFrame::ArrangeIcons() {
  QPoint corner(0, area_->viewport()->height());
  for (QMdiSubWindow* child : area_->subWindowList()) {
    if (!child->isMinimized()) continue;
    if (corner.x() > 0 && corner.x() + child->width() > area_->viewport()->width()) {
      corner = {0, corner.y() - child->height()};
    }
    child->move(corner.x(), corner.y() - child->height());
    corner.rx() += child->width();
  }
}

void CMainFrame::Import() {
  std::optional<ImportChoice> choice;
  if (CImportDlg dialog(archive_, intervals_, this); dialog.exec() == QDialog::Accepted) choice = dialog.Choice();
  if (!choice) return;
  CRecbrowseDoc& document = *NewDocument().Document();
  ArchiveLink& link = document.LinkToArchive(archive_, *choice);
  connect(&link, &ArchiveLink::Started, this, [this, &link] { ShowTransfer(link); });
  connect(&link, &ArchiveLink::Progressed, this, [this](const QString& text) {
    if (text != statusBar()->currentMessage()) statusBar()->showMessage(text);
  });
  connect(&link, &ArchiveLink::Finished, this,
          [this, &document](const QString& error, bool abandoned) { OnTransferFinished(document, error, abandoned); });
  link.StartArchiveImport();
}

void CMainFrame::ShowTransfer(ArchiveLink& link) {
  auto* dialog = new CProgressDlg(this);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  dialog->SetText({});
  connect(&link, &ArchiveLink::Progressed, dialog, [dialog](const QString& text, int percent) {
    dialog->SetText(text);
    dialog->SetPosition(percent);
  });
  connect(&link, &ArchiveLink::Finished, dialog, &QDialog::accept);
  connect(dialog, &CProgressDlg::Cancelled, &link, &ArchiveLink::Cancel);
  dialog->open();
}

void CMainFrame::OnTransferFinished(const CRecbrowseDoc& document, const QString& error, bool abandoned) {
  if (!error.isEmpty() || abandoned) statusBar()->clearMessage();
  // Later: the link is still at work, and its dialog still open.
  if (abandoned) QTimer::singleShot(0, &document, [this, &document] { CloseDocument(document); });
  if (error.isEmpty()) return;
  QTimer::singleShot(0, this, [this, error] { frame::NewMessageBox(QMessageBox::Critical, this, error)->open(); });
}

QPrinter& CMainFrame::Printer() {
  if (!printer_) {
    printer_ = std::make_unique<QPrinter>(QPrinter::HighResolution);
    SetUpPrinter(*printer_);
  }
  return *printer_;
}

void CMainFrame::Print() {
  const QStringList description = ActiveView()->Description();
  const QImage picture = ActiveView()->Picture();
  if (QPrintDialog(&Printer(), this).exec() == QDialog::Accepted && !PrintReport(Printer(), description, picture)) {
    frame::NewMessageBox(QMessageBox::Critical, this, kCannotPrintText)->open();
  }
}

void CMainFrame::Preview() {
  QPrintPreviewDialog dialog(&Printer(), this);
  dialog.resize(size());
  connect(&dialog, &QPrintPreviewDialog::paintRequested, this,
          [&dialog, description = ActiveView()->Description(), picture = ActiveView()->Picture()](QPrinter* printer) {
            if (PrintReport(*printer, description, picture)) return;
            frame::NewMessageBox(QMessageBox::Critical, dialog.parentWidget(), kCannotPrintText)->open();
          });
  dialog.exec();
}

}  // namespace qelora::recbrowse
