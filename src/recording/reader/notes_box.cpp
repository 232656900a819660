#include "recording/reader/notes_box.h"

#include <QFileInfo>
#include <QGridLayout>
#include <QLabel>

#include "frame/controls.h"
#include "frame/message_box.h"
#include "recording/common/icons.h"
#include "recording/common/notes.h"
#include "recording/reader/action_button.h"

namespace qelora::reader {
namespace {

using recording::NoteKind;
using recording::Symbol;

constexpr int kTextLines = 5;
constexpr int kListFrameWidth = 30;  // With the arrow.
constexpr char kNoNotes[] = "Комментарии не найдены";

/// The list is enabled when there are notes.
void FillList(QComboBox& list, const QStringList& notes) {
  list.clear();
  list.addItems(notes.empty() ? QStringList{kNoNotes} : notes);
  list.setEnabled(!notes.empty());
}

}  // namespace

NotesBox::NotesBox(QWidget* parent) : QWidget(parent) {
  frame::Named(text_notes_, "text_notes", "Выберите тексторый комментарий");
  text_->setObjectName("note");
  text_->setTabChangesFocus(true);
  text_->setMaximumHeight(kTextLines * fontMetrics().lineSpacing());
  save_->setObjectName("save_note");
  frame::Named(voice_notes_, "voice_notes", "Выберите голосовой комментарий");
  SetVoicePlaying(false);
  LayOut();

  connect(text_notes_, &QComboBox::activated, this, &NotesBox::ChooseTextNote);
  connect(save_, &QPushButton::clicked, this, &NotesBox::SaveTextNote);
  connect(save_, &QPushButton::clicked, this, &NotesBox::ButtonUsed);
  connect(&play_voice_, &QAction::triggered, this, &NotesBox::PlayOrStopVoice);
  connect(&voice_, &recording::VoicePlayer::Finished, this, [this] { SetVoicePlaying(false); });
}

void NotesBox::ShowFolder(const QString& folder) {
  if (HasUnsavedText()) return;
  folder_ = folder;
  FillList(*text_notes_, ListNotes(folder, NoteKind::kText));
  text_->clear();
  text_->setEnabled(text_notes_->isEnabled());
  save_->setEnabled(text_notes_->isEnabled());
  if (text_notes_->isEnabled()) LoadTextNote();

  FillList(*voice_notes_, ListNotes(folder, NoteKind::kVoice));
  SetVoicePlaying(voice_playing_);
}

bool NotesBox::MayLeaveNote() {
  if (!HasUnsavedText()) return true;
  const auto answer = frame::AskToSave(this, text_note_);
  if (answer == QMessageBox::Save) SaveTextNote();
  if (answer == QMessageBox::Discard) text_->document()->setModified(false);
  return !HasUnsavedText();
}

void NotesBox::SaveEditedNote() {
  if (HasUnsavedText()) SaveTextNote();
}

void NotesBox::LayOut() {
  auto* cells = new QGridLayout(this);
  cells->setContentsMargins({});
  cells->setColumnStretch(1, 1);
  cells->setColumnMinimumWidth(1, fontMetrics().horizontalAdvance(kNoNotes) + kListFrameWidth);
  cells->addWidget(new QLabel("Текстовые комментарии:"), 0, 0);
  cells->addWidget(text_notes_, 0, 1);
  cells->addWidget(save_, 0, 2);
  cells->addWidget(text_, 1, 0, 1, 3);
  cells->addWidget(new QLabel("Голосовые комментарии:"), 2, 0);
  cells->addWidget(voice_notes_, 2, 1);
  cells->addWidget(ActionButton("play_voice", play_voice_), 2, 2, Qt::AlignLeft);
}

void NotesBox::ChooseTextNote() {
  if (MayLeaveNote()) return LoadTextNote();
  text_notes_->setCurrentText(QFileInfo(text_note_).fileName());
}

void NotesBox::LoadTextNote() {
  text_note_ = folder_ + text_notes_->currentText();
  const std::optional<QString> text = recording::ReadTextNote(text_note_);
  if (text) text_->setPlainText(*text);
  // The text of another note must not replace one that could not be read.
  text_->setEnabled(text.has_value());
  save_->setEnabled(text.has_value());
}

void NotesBox::SaveTextNote() {
  if (recording::WriteTextNote(text_note_, text_->toPlainText())) {
    text_->document()->setModified(false);
  } else {
    emit Failed("Не удалось записать комментарий " + text_note_);
  }
}

void NotesBox::PlayOrStopVoice() {
  emit ButtonUsed();
  if (voice_playing_) return voice_.Stop();
  const QString path = folder_ + voice_notes_->currentText();
  SetVoicePlaying(voice_.Play(path));
  if (!voice_playing_) emit Failed("Не удалось воспроизвести комментарий " + path);
}

void NotesBox::SetVoicePlaying(bool playing) {
  voice_playing_ = playing;
  play_voice_.setEnabled(playing || voice_notes_->isEnabled());
  if (playing) {
    SetLook(play_voice_, SymbolIcon(Symbol::kStop), "Нажмите для остановки воспроизведения голосового комментария");
  } else {
    SetLook(play_voice_, SymbolIcon(Symbol::kPlay), "Нажмите для воспроизведения голосового комментария");
  }
}

}  // namespace qelora::reader
