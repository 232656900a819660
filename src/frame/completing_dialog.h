#pragma once

#include <QFileDialog>
#include <functional>

namespace qelora::frame {

/// A file dialog that saves under the name that `complete` makes of the typed one. The default suffix leaves a name
/// with a dot as it is, and the question before overwriting must be about the file that will be written.
class CompletingDialog : public QFileDialog {
 public:
  using Completion = std::function<QString(const QString& name)>;

  CompletingDialog(QWidget* parent, const QString& title, const QString& folder, const QString& filter)
      : QFileDialog(parent, title, folder, filter) {}

  void SetCompletion(Completion complete) { complete_ = std::move(complete); }

 protected:
  void accept() override;

 private:
  Completion complete_;
};

}  // namespace qelora::frame
