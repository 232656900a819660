#pragma once

#include "activex/lampctl/lampctl_ctrl.h"
#include "support/shaker/window_fixture.h"

namespace qelora::test {

/// A shock program's main window, open on the standard shaker, with the journal's first rows read.
template <typename Window>
class ShockWindowTest : public ShakerWindowTest<Window> {
 protected:
  void SetUp() override {
    this->Open();
    News();
  }

  /// With the row about a changed profile, which comes by the event loop.
  std::vector<std::string> News() {
    QCoreApplication::processEvents();
    return ShakerWindowTest<Window>::News();
  }
  float Value(const QString& name) { return Field(name).Value(); }
  /// As the field's entry box does.
  void Enter(const QString& name, float value) {
    activex::CLampctlCtrl& field = Field(name);
    ASSERT_TRUE(field.isVisible() && field.isEnabled()) << qPrintable(name);
    field.SetValue(value);
    emit field.Modify(field.Value());
  }

 private:
  activex::CLampctlCtrl& Field(const QString& name) { return Control<activex::CLampctlCtrl>(*this->window_, name); }
};

}  // namespace qelora::test
