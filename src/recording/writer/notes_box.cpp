#include "recording/writer/notes_box.h"

#include <QDateTime>
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QRegularExpression>
#include <utility>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "recording/common/icons.h"
#include "recording/common/notes.h"
#include "recording/writer/icon_button.h"

namespace qelora::writer {

using recording::NoteKind;
using recording::Symbol;

NotesBox::NotesBox(const recording::FolderEdit& folder, QWidget* parent)
    : QWidget(parent),
      folder_(folder),
      comment_(new QPlainTextEdit),
      save_(new QPushButton("Записать комментарий")),
      voice_start_(IconButton("voice_start", SymbolIcon(Symbol::kRecord), "Начать голосовой комментарий (Ctrl+F3)")),
      voice_stop_(IconButton("voice_stop", SymbolIcon(Symbol::kStop), "Закончить голосовой комментарий (Ctrl+F4)")) {
  frame::Named(comment_, "comment", "Текстовый комментарий к записи");
  comment_->setTabChangesFocus(true);
  comment_->installEventFilter(this);
  frame::Named(save_, "save_comment", "Сохранить комментарий в директории записи (Ctrl+F5)");
  save_->setEnabled(false);
  UpdateVoiceButtons();

  auto* buttons = new QHBoxLayout;
  buttons->addWidget(save_);
  buttons->addStretch();
  buttons->addWidget(new QLabel("Голосовой комментарий"));
  buttons->addWidget(voice_start_);
  buttons->addWidget(voice_stop_);
  auto* rows = new QVBoxLayout(this);
  rows->setContentsMargins({});
  rows->addWidget(comment_);
  rows->addLayout(buttons);

  connect(comment_, &QPlainTextEdit::textChanged, this, &NotesBox::OnTextChanged);
  connect(comment_, &QPlainTextEdit::modificationChanged, this, [this](bool is_modified) {
    if (!is_modified) emit NothingUnsaved();
  });
  connect(save_, &QPushButton::clicked, this, [this] { SaveTextNote(folder_.Folder()); });
  connect(voice_start_, &QPushButton::clicked, this, &NotesBox::StartVoiceNote);
  connect(voice_stop_, &QPushButton::clicked, this, &NotesBox::StopVoiceNote);
  connect(&voice_, &recording::VoiceRecorder::Failed, this, [this] {
    StopVoiceNote();
    emit Failed("Запись голосового комментария прервана");
  });
}

void NotesBox::SaveTextNote(const QString& folder) {
  const QString path = NextNotePath(folder, NoteKind::kText);
  if (recording::WriteTextNote(path, comment_->toPlainText())) {
    comment_->document()->setModified(false);
  } else {
    emit Failed("Не удалось записать комментарий " + path);
  }
}

bool NotesBox::HasUnsavedText() const {
  return comment_->document()->isModified() && !IsBlank();
}

bool NotesBox::MayLeaveText(const QString& folder) {
  if (!HasUnsavedText()) return true;
  const auto answer = frame::AskToSave(this, NextNotePath(folder, NoteKind::kText));
  if (answer == QMessageBox::Save) SaveTextNote(folder);
  if (answer == QMessageBox::Discard) comment_->document()->setModified(false);
  return !HasUnsavedText();
}

void NotesBox::ClearText() {
  comment_->clear();
  comment_->document()->setModified(false);
  if (comment_->hasFocus()) StampNewText();
}

void NotesBox::StartVoiceNote() {
  if (voice_running_) return;
  const QString path = NextNotePath(folder_.Folder(), NoteKind::kVoice);
  voice_running_ = voice_.Start(path);
  UpdateVoiceButtons();
  if (!voice_running_) emit Failed("Нет микрофона, или не удалось создать файл " + path);
}

void NotesBox::StopVoiceNote() {
  voice_.Stop();
  voice_running_ = false;
  UpdateVoiceButtons();
}

void NotesBox::AllowVoice(bool allowed) {
  voice_allowed_ = allowed;
  UpdateVoiceButtons();
}

bool NotesBox::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() == QEvent::FocusIn && comment_->document()->isEmpty()) StampNewText();
  return QWidget::eventFilter(watched, event);
}

void NotesBox::OnTextChanged() {
  const QString text = comment_->toPlainText();
  save_->setEnabled(!text.isEmpty());
  // Only a growing text is stamped: else a stamp could never be rubbed out.
  const bool has_grown = std::exchange(text_length_, text.size()) < text.size();
  if (has_grown && text.endsWith('\n')) AppendTimeStamp();
  HasUnsavedText() ? emit TextEdited() : emit NothingUnsaved();
}

void NotesBox::StampNewText() {
  AppendTimeStamp();
  comment_->document()->setModified(false);
}

void NotesBox::AppendTimeStamp() {
  comment_->moveCursor(QTextCursor::End);
  comment_->insertPlainText(QDateTime::currentDateTime().toString("[dd.MM.yyyy HH:mm:ss] "));
}

bool NotesBox::IsBlank() const {
  static const QRegularExpression kDigit("[0-9]");
  const QString stamp = "[00.00.0000 00:00:00]";
  return stamp.startsWith(comment_->toPlainText().replace(kDigit, "0").remove(stamp).trimmed());
}

void NotesBox::UpdateVoiceButtons() {
  voice_start_->setEnabled(voice_allowed_ && !voice_running_);
  voice_stop_->setEnabled(voice_running_);
}

}  // namespace qelora::writer
