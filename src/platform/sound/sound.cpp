#include "platform/sound/sound.h"

#include <alsa/asoundlib.h>

namespace qelora::platform {
namespace {

constexpr char kDevice[] = "default";
constexpr double kInputBufferS = 0.5;
constexpr int kWaitMs = 50;

SoundHandle OpenDevice(snd_pcm_stream_t direction) {
  snd_pcm_t* device = nullptr;
  if (snd_pcm_open(&device, kDevice, direction, SND_PCM_NONBLOCK) < 0) return nullptr;
  return SoundHandle(device);
}

SoundHandle OpenDevice(snd_pcm_stream_t direction, SoundFormat format, double buffer_s) {
  if (format.rate_hz <= 0 || format.channels <= 0) return nullptr;
  SoundHandle device = OpenDevice(direction);
  constexpr int kResample = 1;
  if (!device || snd_pcm_set_params(device.get(), SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED, format.channels,
                                    format.rate_hz, kResample, static_cast<unsigned>(buffer_s * 1e6)) < 0) {
    return nullptr;
  }
  return device;
}

/// Reads or writes all whole frames of `samples`, and restarts a device that has run dry or over.
template <typename Sample, typename Call>
bool Transfer(snd_pcm_t* device, std::span<Sample> samples, std::size_t channels, const std::stop_token& stop,
              Call call) {
  while (samples.size() >= channels) {
    if (stop.stop_requested()) return false;
    const snd_pcm_sframes_t frames = call(device, samples.data(), samples.size() / channels);
    if (frames > 0) {
      samples = samples.subspan(frames * channels);
    } else if (frames == 0 || frames == -EAGAIN) {
      snd_pcm_wait(device, kWaitMs);
    } else if (snd_pcm_recover(device, static_cast<int>(frames), /*silent=*/1) < 0) {
      return false;
    }
  }
  return true;
}

}  // namespace

void SoundCloser::operator()(_snd_pcm* device) const {
  snd_pcm_close(device);
}

std::optional<QString> SoundOutputName() {
  snd_pcm_t* opened = nullptr;
  const int error = snd_pcm_open(&opened, kDevice, SND_PCM_STREAM_PLAYBACK, SND_PCM_NONBLOCK);
  if (error == -ENOENT || error == -ENODEV || error == -ENXIO) return std::nullopt;
  const SoundHandle device(opened);
  snd_pcm_info_t* info = nullptr;
  snd_pcm_info_alloca(&info);
  const QString name = device && snd_pcm_info(device.get(), info) == 0 ? snd_pcm_info_get_name(info) : "";
  return name.isEmpty() ? kDevice : name;
}

std::optional<SoundOutput> SoundOutput::Open(SoundFormat format, double buffer_s) {
  SoundHandle device = OpenDevice(SND_PCM_STREAM_PLAYBACK, format, buffer_s);
  if (!device) return std::nullopt;
  return SoundOutput(std::move(device), format.channels);
}

bool SoundOutput::Write(std::span<const std::int16_t> samples, const std::stop_token& stop) {
  return Transfer(device_.get(), samples, channels_, stop, snd_pcm_writei);
}

void SoundOutput::Drain() {
  snd_pcm_nonblock(device_.get(), 0);
  snd_pcm_drain(device_.get());
  snd_pcm_nonblock(device_.get(), 1);
  snd_pcm_prepare(device_.get());
}

std::optional<SoundInput> SoundInput::Open(SoundFormat format) {
  SoundHandle device = OpenDevice(SND_PCM_STREAM_CAPTURE, format, kInputBufferS);
  if (!device) return std::nullopt;
  return SoundInput(std::move(device), format.channels);
}

bool SoundInput::Read(std::span<std::int16_t> samples, const std::stop_token& stop) {
  const auto read = [](snd_pcm_t* device, std::int16_t* frames, snd_pcm_uframes_t count) {
    // By itself a card starts only at a read as long as its whole buffer.
    if (snd_pcm_state(device) == SND_PCM_STATE_PREPARED) snd_pcm_start(device);
    return snd_pcm_readi(device, frames, count);
  };
  return Transfer(device_.get(), samples, channels_, stop, read);
}

}  // namespace qelora::platform
