#include <gtest/gtest.h>

#include <QDialogButtonBox>
#include <QFileInfo>
#include <QPushButton>
#include <QTreeView>

#include "recording/common/folder_dialog.h"
#include "recording/common/folder_edit.h"
#include "recording/common/notes.h"
#include "recording/common/progress_ctrl_ex.h"
#include "recording/common/voice.h"
#include "support/home.h"
#include "support/process.h"
#include "support/sound.h"
#include "support/wait.h"

namespace qelora::recording {
namespace {

TEST(ProgressBar, DrawsItsCaptionAndTellsTheTrayItsState) {
  using State = CProgressCtrlEx::TrayState;
  CProgressCtrlEx bar;
  const QImage bare = bar.grab().toImage();
  bar.SetCaption("Идет запись");
  EXPECT_NE(bar.grab().toImage(), bare);

  bar.SetPos(50);
  EXPECT_EQ(bar.StateInTray(), State::kNormal);
  bar.SetPaused();
  EXPECT_EQ(bar.StateInTray(), State::kPaused);
  EXPECT_EQ(bar.value(), 50);
  bar.SetPos(50);
  EXPECT_EQ(bar.StateInTray(), State::kNormal);
  bar.SetRange(0);
  EXPECT_EQ(bar.StateInTray(), State::kNoProgress);
}

TEST(FolderDialog, TheButtonTakesAFolderThatADoubleClickHasEntered) {
  const test::Home home;
  const QString folder = QFileInfo(test::ScratchPath("signals/entered/1.anp")).path();
  FolderDialog dialog(nullptr, QFileInfo(test::ScratchPath("signals/last/1.anp")).path());
  dialog.show();
  auto& files = *dialog.findChild<QTreeView*>("treeView");
  const auto first = [&] { return files.model()->index(0, 0, files.rootIndex()); };
  ASSERT_TRUE(test::WaitFor([&] { return first().data() == "entered"; }));
  emit files.activated(first());
  dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
  EXPECT_EQ(dialog.result(), QDialog::Accepted);
  EXPECT_EQ(QDir::cleanPath(dialog.selectedFiles().value(0)), folder);
}

TEST(CompactPath, DropsComponentsAfterTheRootButNeverTheLast) {
  const QFontMetrics metrics{QFont()};
  const QString path = "/laboratory/vibration/signals/s260101_120000/";
  for (const QString& fitting : {path, QString("/.../signals/s260101_120000/")}) {
    EXPECT_EQ(CompactPath(path, metrics.horizontalAdvance(fitting), metrics), fitting);
  }
  EXPECT_EQ(CompactPath(path, 1, metrics), "/.../s260101_120000/");
}

TEST(Notes, AreNumberedByKindAndReadInEitherEncoding) {
  const QString old_note = test::WriteFile(test::ScratchPath("record/INF1.TXT"), "\xE4\xE0\r\n");
  const QString folder = QFileInfo(old_note).path();
  EXPECT_EQ(ReadTextNote(old_note), "да\n");
  EXPECT_EQ(NextNotePath(folder, NoteKind::kVoice), folder + "/inf1.wav");
  ASSERT_TRUE(WriteTextNote(NextNotePath(folder, NoteKind::kText), "да\nнет"));
  EXPECT_EQ(test::ReadFile(folder + "/inf2.txt"), "\xEF\xBB\xBFда\r\nнет");
  EXPECT_EQ(ListNotes(folder, NoteKind::kText), (QStringList{"INF1.TXT", "inf2.txt"}));
}

TEST(Voice, WhatTheMicrophoneHearsIsAWaveFileAndPlaysBack) {
  QByteArray speech;
  for (int i = 0; i < 8820; ++i) speech += static_cast<char>(i % 251);
  const test::FileSound sound(speech);
  const QString path = test::ScratchPath("inf1.wav");
  VoiceRecorder recorder;
  ASSERT_TRUE(recorder.Start(path));
  ASSERT_TRUE(test::WaitFor([&] { return QFileInfo(path).size() > speech.size(); }));
  recorder.Stop();
  EXPECT_FALSE(recorder.Start(path)) << "a note is never overwritten";
  const QString frames = test::RunPython(
      "import sys, wave; w = wave.open(sys.argv[1]); print(w.readframes(w.getnframes()).hex())", {path});
  EXPECT_TRUE(QByteArray::fromHex(frames.toLatin1()).startsWith(speech));

  const QString eight_bit = test::ScratchPath("inf2.wav");
  test::RunPython(
      "import sys, wave; w = wave.open(sys.argv[1], 'w'); w.setparams((1, 1, 11025, 0, 'NONE', ''));"
      "w.writeframes(bytes([128, 129, 0])); w.close()",
      {eight_bit});
  for (const auto& [note, samples] : {std::pair{path, speech}, {eight_bit, QByteArray::fromHex("000000010080")}}) {
    VoicePlayer player;
    bool finished = false;
    QObject::connect(&player, &VoicePlayer::Finished, &player, [&] { finished = true; });
    ASSERT_TRUE(player.Play(note));
    ASSERT_TRUE(test::WaitFor([&] { return finished; }));
    EXPECT_TRUE(test::ReadFile(sound.PlayedPath()).startsWith(samples));
  }
  EXPECT_FALSE(VoicePlayer().Play(test::WriteFile(path, "RIFF....WAVEdata")));
}

}  // namespace
}  // namespace qelora::recording
