#pragma once

#include <QAction>
#include <QComboBox>
#include <QPlainTextEdit>
#include <QPushButton>

#include "recording/common/voice.h"

namespace qelora::reader {

/// A record's text notes, which can be edited, and its voice notes.
class NotesBox : public QWidget {
  Q_OBJECT

 public:
  explicit NotesBox(QWidget* parent = nullptr);

  /// Lists the notes of a folder that ends in "/", and shows the first. An edited note stays instead, with its folder.
  void ShowFolder(const QString& folder);
  /// Offers to save an edited note. False when the user would rather go on with it, and after a failure.
  [[nodiscard]] bool MayLeaveNote();
  /// For a program that ends without a chance to ask.
  void SaveEditedNote();

 signals:
  /// One of the box's buttons has done its work.
  void ButtonUsed();
  void Failed(const QString& text);

 private:
  void LayOut();
  bool HasUnsavedText() const { return text_->document()->isModified(); }
  void ChooseTextNote();
  void LoadTextNote();
  void SaveTextNote();
  void PlayOrStopVoice();
  void SetVoicePlaying(bool playing);

  QString folder_;
  QString text_note_;  ///< The path of the one on show.
  QComboBox* text_notes_ = new QComboBox;
  QPlainTextEdit* text_ = new QPlainTextEdit;
  QPushButton* save_ = new QPushButton("Сохранить комментарий");
  QComboBox* voice_notes_ = new QComboBox;
  QAction play_voice_;

  bool voice_playing_ = false;
  recording::VoicePlayer voice_;
};

}  // namespace qelora::reader
