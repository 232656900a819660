#pragma once

#include <QFileDialog>
#include <functional>

namespace qelora::frame {

/// The endings in a file dialog's filter, each with its point; none for "*".
QStringList OfferedEndings(const QString& filter);

/// A file dialog that completes the name to save under. The default suffix leaves one with a dot as it is, and the
/// question before overwriting must be about the file that will be written. Such a question holds the dialog open, also
/// where it is not modal.
class CompletingDialog : public QFileDialog {
 public:
  using Completion = std::function<QString(const QString& name)>;

  using QFileDialog::QFileDialog;

  /// Without one the name gets the default suffix, unless it has an ending that the dialog offers. Among "Все файлы" it
  /// may have any other.
  void SetCompletion(Completion complete) { complete_ = std::move(complete); }

 protected:
  void accept() override;
  void done(int result) override;

 private:
  QString WithOfferedEnding(const QString& name) const;

  Completion complete_;
  /// Also once its question is answered but that of another dialog, which was opened later, is not.
  bool is_accepting_ = false;
};

}  // namespace qelora::frame
