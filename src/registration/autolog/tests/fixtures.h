#pragma once

#include <gmock/gmock.h>

#include <QDir>
#include <QDirIterator>
#include <ctime>

#include "platform/bytes.h"
#include "platform/files.h"
#include "support/home.h"
#include "support/process.h"

namespace qelora::autolog {

/// What the scripts of `CardFixture::MakeFiles` may use. The files' time is 1:13:20 on 15 November 2023 in Moscow.
inline constexpr char kCardScript[] = R"(
import numpy as np, os, struct, sys
os.chdir(sys.argv[1])
def put(name, *pieces, time=1700000000):
    with open(name, 'wb') as file:
        for piece in pieces: file.write(piece if isinstance(piece, bytes) else piece.tobytes())
    os.utime(name, (time, time))
def header(channels, code=0, divider=0, start=1700000000, step=2.0**-12, us=0, gain=0):
    head = bytearray(b'\x55\x55' + bytes(510))
    struct.pack_into('<H2xH', head, 36, channels, gain)
    struct.pack_into('<II', head, 70, start, us)
    struct.pack_into('<HH', head, 186, code, divider)
    struct.pack_into('<f', head, 320, step)
    struct.pack_into('<32f', head, 336, *[step] * 16, *[1] * 16)
    return bytes(head)
def sensor(tag, name, unit, sense=1, shift=0, reference=1):
    return struct.pack('<i16s8x128s16s4f', 188, tag, name.encode('cp1251'), unit.encode('cp1251'), sense, shift, reference, 1)
def configure(channels, sense):
    put('info.adc'); put('config.par', b'')
    put('calibr.cfg', ''.join(f'Ось {n + 1}\r\ng\r\n{sense}\r\n0\r\n0.001\r\n' for n in range(channels)).encode('cp1251'))
def crc(data, value=227):
    for byte in data:
        value ^= byte
        for _ in range(8): value = (value << 1 ^ (0x31 if value & 0x80 else 0)) & 0xFF
    return value
def timed(frames, first=300, time=1700000000, rate=1000):
    words = np.arange(frames, dtype='<i4') << 8
    for second, at in enumerate(range(first, frames - 20, rate)):
        packet = struct.pack('<Bi4x', 1, time + second)
        words[at:at + 20] |= [nibble for byte in packet + bytes([crc(packet)]) for nibble in (byte & 15, byte >> 4)]
        words[at] |= 0x40
    return words
)";

/// A folder for a card's files, in the zone of Moscow.
class CardFixture : public testing::Test {
 protected:
  CardFixture() {
    qputenv("TZ", "Europe/Moscow");
    ::tzset();
    QDir().mkpath(card_);
  }
  ~CardFixture() override {
    zone_.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone_);
    ::tzset();
  }

  void MakeFiles(const QString& script) const { test::RunPython(kCardScript + script, {card_}); }

  /// Relative to the folder of all recordings, in order.
  QStringList Outputs(const QString& pattern = "*") const {
    QStringList paths;
    for (QDirIterator it(output_, {pattern}, QDir::Files, QDirIterator::Subdirectories); it.hasNext();) {
      paths << it.next().mid(output_.size());
    }
    paths.sort();
    return paths;
  }
  QStringList Lines(const QString& output) const {
    return platform::ReadTextLines(output_ + output).value_or(QStringList());
  }
  std::vector<float> Samples(const QString& output) const {
    return platform::VectorFromBytes<float>(test::ReadFile(output_ + output));
  }

  const QByteArray zone_ = qgetenv("TZ");
  const QString card_ = test::ScratchPath("card") + '/';
  const QString output_ = test::ScratchPath("records") + '/';
};

}  // namespace qelora::autolog
