#pragma once

#include <QPlainTextEdit>
#include <QPushButton>
#include <QWidget>

#include "recording/common/folder_edit.h"
#include "recording/common/voice.h"

namespace qelora::writer {

/// The comment box with its time stamps and the voice buttons. What its buttons save goes into the folder that `folder`
/// shows.
class NotesBox : public QWidget {
  Q_OBJECT

 public:
  explicit NotesBox(const recording::FolderEdit& folder, QWidget* parent = nullptr);

  void SaveTextNote(const QString& folder);
  void ClearText();
  bool HasUnsavedText() const;
  /// Offers to save an unsaved text in `folder`. False when the user would rather go on with it, and after a failure.
  [[nodiscard]] bool MayLeaveText(const QString& folder);

  /// Does nothing while a note is being recorded.
  void StartVoiceNote();
  void StopVoiceNote();
  /// Enables the voice start button.
  void AllowVoice(bool allowed);

 signals:
  void Failed(const QString& text);
  void TextEdited();
  /// The box was saved or emptied, or holds a time stamp alone.
  void NothingUnsaved();

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void OnTextChanged();
  void StampNewText();
  void AppendTimeStamp();
  /// Neither time stamps nor what is left of them are a comment.
  bool IsBlank() const;
  void UpdateVoiceButtons();

  const recording::FolderEdit& folder_;
  QPlainTextEdit* comment_;
  QPushButton* save_;
  QPushButton* voice_start_;
  QPushButton* voice_stop_;
  qsizetype text_length_ = 0;

  bool voice_allowed_ = true;
  bool voice_running_ = false;
  recording::VoiceRecorder voice_;
};

}  // namespace qelora::writer
