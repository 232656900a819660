#pragma once

#include <QWizard>

#include "devices/devhub/model/object.h"

namespace qelora::devhub {

/// Shows a module and asks how it is to be used. Neither answer does anything, and only Cancel is offered.
class CStartPage : public QWizardPage {
 public:
  explicit CStartPage(const object& node);
};

/// An empty page, for taking over an older module's settings.
class CReusePage : public QWizardPage {
 public:
  CReusePage() { setTitle("ЧО?"); }
};

/// The setup wizard. It has pages only for a converter module with a serial number, and is not to be shown without.
class CWizardSheet : public QWizard {
 public:
  explicit CWizardSheet(const object& node, QWidget* parent = nullptr);
};

}  // namespace qelora::devhub
