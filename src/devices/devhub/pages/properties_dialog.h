#pragma once

#include <QDialog>
#include <vector>

#include "devices/devhub/model/object.h"
#include "devices/devhub/pages/tab.h"
#include "devices/devhub/vinto/config.h"

class QTabWidget;
class QToolBar;

namespace qelora::devhub {

/// The pages of one node, which must outlive it. Unless it is accepted, it puts back all that its pages have changed.
class CPropertiesDlg : public QDialog {
 public:
  explicit CPropertiesDlg(object& node, QWidget* parent = nullptr);
  ~CPropertiesDlg() override;

  /// It stays open when a page objects to a field, or cannot write the module.
  void accept() override;
  void reject() override;

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  void AddPage(CTab* page);
  void FillDevicePages();
  void FillChannelPage();
  void FillVintoPages();
  void FillVintoAUPages();
  void AddSensorPages(const vinto::config& config);
  void SetWaiting(bool waiting);
  void RevertPages();
  /// From then on the pages are neither applied nor reverted.
  void Settle();

  object& node_;
  QTabWidget* const tabs_;
  QToolBar* const clipboard_bar_;
  std::vector<CTab*> pages_;
  bool has_sensor_config_ = false;
};

}  // namespace qelora::devhub
