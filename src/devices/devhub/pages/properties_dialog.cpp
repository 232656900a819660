#include "devices/devhub/pages/properties_dialog.h"

#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QKeyEvent>
#include <QTabBar>
#include <QTabWidget>
#include <QToolBar>

#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/pages/channel_tab.h"
#include "devices/devhub/pages/common_tab.h"
#include "devices/devhub/pages/dig_port_tab.h"
#include "devices/devhub/pages/frequency_tab.h"
#include "devices/devhub/pages/ip_address_tab.h"
#include "devices/devhub/pages/recorder_tab.h"
#include "devices/devhub/pages/sensor_tabs.h"
#include "devices/devhub/pages/sync_tab.h"
#include "devices/devhub/views/pictures.h"
#include "devices/devhub/vinto/device.h"
#include "frame/controls.h"
#include "frame/message_box.h"

namespace qelora::devhub {
namespace {

constexpr QSize kLeastPagesSize(520, 370);
constexpr int kCalibrationPage = 0x111;

}  // namespace

CPropertiesDlg::CPropertiesDlg(object& node, QWidget* parent)
    : QDialog(parent), node_(node), tabs_(frame::Named(new QTabWidget, "pages")), clipboard_bar_(new QToolBar) {
  setWindowTitle("Свойства: " + node.Title());
  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->addWidget(tabs_);
  layout->addLayout(ButtonRow(*this, {clipboard_bar_}));
  clipboard_bar_->setVisible(node.kind == Kind::kInput);

  if (node.module) FillDevicePages();
  if (node.kind == Kind::kInput) FillChannelPage();
  if (node.sensor) FillVintoPages();
  if (node.interface) FillVintoAUPages();
  tabs_->setFixedSize(
      kLeastPagesSize.expandedTo(tabs_->minimumSizeHint()).expandedTo({tabs_->tabBar()->sizeHint().width(), 0}));
}

CPropertiesDlg::~CPropertiesDlg() {
  RevertPages();  // When the program ends under it.
}

void CPropertiesDlg::AddPage(CTab* page) {
  pages_.push_back(page);
  tabs_->addTab(page, page->windowTitle().replace('&', "&&"));
}

void CPropertiesDlg::FillDevicePages() {
  converter::device& module = *node_.module;
  AddPage(new CCommonTab(node_));
  AddPage(new CFrequencyTab(module));
  if (module.digital_lines() > 0) AddPage(new CDigPortTab(module));
  if (const auto network = module.read_network()) AddPage(new CIpAddressTab(module, *network));
  if (const CSyncTab::Abilities abilities(module); abilities.Any()) AddPage(new CSyncTab(module, abilities));
}

void CPropertiesDlg::FillChannelPage() {
  auto* page = new CChannelTab(*node_.channel);
  AddPage(page);
  page->setFocus();
  clipboard_bar_->setIconSize({16, 16});
  clipboard_bar_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  QAction* const copy = clipboard_bar_->addAction(Picture("copy"), "Копировать", QKeySequence::Copy, page,
                                                  &CChannelTab::CopyChannelToClipboard);
  QAction* const paste = clipboard_bar_->addAction(Picture("paste"), "Вставить", QKeySequence::Paste, page,
                                                   &CChannelTab::PasteChannelFromClipboard);
  clipboard_bar_->widgetForAction(copy)->setObjectName("copy");
  clipboard_bar_->widgetForAction(paste)->setObjectName("paste");
  // The page is locked for a module that describes its sensor itself.
  const auto update_paste_button = [paste, takes_edits = page->isEnabled()] {
    paste->setEnabled(takes_edits && IsChannelOnClipboard());
  };
  connect(QApplication::clipboard(), &QClipboard::dataChanged, paste, update_paste_button);
  update_paste_button();
}

void CPropertiesDlg::FillVintoPages() {
  AddPage(new CCommonTab(node_));
  SetWaiting(true);
  node_.sensor->request_config([this](vinto::config config) {
    QMetaObject::invokeMethod(this, [this, config = std::move(config)] { AddSensorPages(config); });
  });
}

void CPropertiesDlg::FillVintoAUPages() {
  AddPage(new CCommonTab(node_));
  AddPage(new CVintoAUTab(*node_.interface));
}

void CPropertiesDlg::AddSensorPages(const vinto::config& config) {
  if (pages_.empty()) return;  // It was on its way when the dialog closed.
  has_sensor_config_ = true;
  for (const vinto::page& page : config) {
    AddPage(page.identifier == kCalibrationPage ? static_cast<CTab*>(new CCalibrationTab(page)) : new CVintoTab(page));
  }
  SetWaiting(false);
}

void CPropertiesDlg::SetWaiting(bool waiting) {
  waiting ? setCursor(Qt::WaitCursor) : unsetCursor();
}

void CPropertiesDlg::accept() {
  const auto refuse = [this](CTab* page, const QString& text) {
    tabs_->setCurrentWidget(page);
    frame::NewMessageBox(QMessageBox::Warning, this, text)->open();
  };
  for (CTab* page : pages_) {
    if (const auto objection = page->Check()) {
      refuse(page, objection->text);
      return objection->field->setFocus();
    }
  }
  for (CTab* page : pages_) {
    if (const QString failure = page->Apply(); !failure.isEmpty()) return refuse(page, failure);
  }
  Settle();
  if (has_sensor_config_) node_.sensor->request_write();
  QDialog::accept();
}

void CPropertiesDlg::reject() {
  RevertPages();
  QDialog::reject();
}

void CPropertiesDlg::RevertPages() {
  for (CTab* page : pages_) page->Revert();
  Settle();
}

void CPropertiesDlg::Settle() {
  if (node_.sensor && !pages_.empty()) node_.sensor->cancel_request();
  pages_.clear();
}

void CPropertiesDlg::keyPressEvent(QKeyEvent* event) {
  if (!IsEnter(*event)) return QDialog::keyPressEvent(event);
  if (tabs_->currentWidget() && tabs_->currentWidget()->isAncestorOf(focusWidget())) accept();
}

}  // namespace qelora::devhub
