#include "recording/common/voice.h"

#include <QFile>
#include <array>
#include <chrono>

#include "platform/bytes.h"
#include "platform/files.h"
#include "platform/sound/sound.h"
#include "recording/common/wave_file.h"

namespace qelora::recording {
namespace {

constexpr platform::SoundFormat kNoteFormat{.rate_hz = 22050, .channels = 1};
constexpr int kPiecesPerSecond = 10;
constexpr qint64 kMostDataBytes = 0x7FFF'0000;

/// A device without a clock, such as a dummy, delivers at once and would fill the disk.
constexpr auto kLeastPieceTime = std::chrono::milliseconds(1000 / kPiecesPerSecond / 2);

bool WriteAt(QFile& file, qint64 offset, QByteArrayView bytes) {
  return file.seek(offset) && file.write(bytes.data(), bytes.size()) == bytes.size();
}

/// Returns when a stop is requested or something fails.
void RecordNote(platform::SoundInput& microphone, QFile& file, const std::stop_token& stop) {
  std::array<std::int16_t, kNoteFormat.rate_hz / kPiecesPerSecond> piece{};
  const QByteArrayView piece_bytes = platform::BytesOf(piece);
  for (qint64 data_bytes = sizeof piece; data_bytes < kMostDataBytes; data_bytes += sizeof piece) {
    const auto earliest_end = std::chrono::steady_clock::now() + kLeastPieceTime;
    if (!microphone.Read(piece, stop) || !WriteAt(file, file.size(), piece_bytes) ||
        !WriteAt(file, 0, WaveHeader(kNoteFormat, static_cast<std::uint32_t>(data_bytes)))) {
      return;
    }
    std::this_thread::sleep_until(earliest_end);
  }
}

}  // namespace

bool VoiceRecorder::Start(const QString& path) {
  Stop();
  std::optional<platform::SoundInput> microphone = platform::SoundInput::Open(kNoteFormat);
  auto file = std::make_unique<QFile>(path);
  if (!microphone || !file->open(QIODevice::WriteOnly | QIODevice::NewOnly | QIODevice::Unbuffered) ||
      !WriteAt(*file, 0, WaveHeader(kNoteFormat, 0))) {
    return false;
  }
  thread_ =
      std::jthread([this, microphone = std::move(*microphone), file = std::move(file)](std::stop_token stop) mutable {
        RecordNote(microphone, *file, stop);
        if (!stop.stop_requested()) emit Failed();
      });
  return true;
}

void VoiceRecorder::Stop() {
  thread_ = {};
}

bool VoicePlayer::Play(const QString& path) {
  Stop();
  const std::optional<QByteArray> bytes = platform::ReadWholeFile(path);
  std::optional<Wave> wave = bytes ? ParseWave(*bytes) : std::nullopt;
  if (!wave) return false;
  std::optional<platform::SoundOutput> output = platform::SoundOutput::Open(wave->format);
  if (!output) return false;
  thread_ = std::jthread(
      [this, output = std::move(output), samples = std::move(wave->samples)](std::stop_token stop) mutable {
        if (output->Write(samples, stop)) output->Drain();
        output.reset();
        emit Finished();
      });
  return true;
}

void VoicePlayer::Stop() {
  thread_ = {};
}

}  // namespace qelora::recording
