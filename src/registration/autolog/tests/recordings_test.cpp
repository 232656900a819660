// Twenty recordings of five recorders, from their cards to the programs that show them.

#include "formats/signal_header.h"
#include "recording/reader/record.h"
#include "registration/autolog/tests/emulated_card.h"
#include "viewer/recbrowse/data/signal_file.h"
#include "viewer/recbrowse/data/signal_table.h"

namespace qelora::autolog {
namespace {

/// Writes a recorder's files as docs/formats/recorder-files.md has them, and beside them the truth: for each recording
/// a folder with the samples of each channel, and its start, rate and unit. Nothing here knows how they are converted.
constexpr char kRecorderScript[] = R"(
truth = sys.argv[2]
rows = []
def record(name, type, rate, start_us, seconds, cuts=(), code=0, divider=0, channels=2, coded=None, damaged=(), false=(), file_time=None):
    """A recording of so many seconds in parts that end at `cuts`. `coded` is the first second of time codes."""
    frames = round(seconds * rate)
    wide = type in (16, 17, 19)
    n = np.arange(frames, dtype=np.int64)
    counts = np.stack([(n * 977 + c * 50021 + len(rows) * 7919) % 60000 - 30000 for c in range(channels)], 1)
    if wide: counts = counts * 100 + 7 * (n % 13)[:, None]
    step = 2.0**-20 if wide else 2.0**-12
    words = (counts << 8).astype('<i4') if wide else counts.astype('<i2')
    flat = words.reshape(-1)
    for second in range(-(-start_us // 10**6), (start_us + int(seconds * 1e6)) // 10**6):
        at = round((second - start_us / 1e6) * rate) * channels
        if coded is None or second - start_us // 10**6 < coded or at + 20 > flat.size: continue
        packet = struct.pack('<Bi4x', 1, second + (second in false))
        nibbles = [nibble for byte in packet + bytes([crc(packet)]) for nibble in (byte & 15, byte >> 4)]
        if second in damaged: nibbles[5] ^= 6
        flat[at:at + 20] |= nibbles
        flat[at] |= 0x40
    edges = [0, *(round(cut * rate) for cut in cuts), frames]
    for part, (begin, end) in enumerate(zip(edges, edges[1:])):
        part_us = start_us + int(begin / rate * 1e6)
        extension = f'{part:03}' if part else 'DAT'
        put(f'{name}.{extension}', header(channels, code, divider, part_us // 10**6, step, us=part_us % 10**6), words[begin:end],
            time=file_time or part_us // 10**6 + 1)
    folder = os.path.join(truth, name); os.makedirs(folder)
    for c in range(channels):
        # Of 0.05 V for a unit, less the sensor's zero of 1.5.
        physical = (counts[:, c] * 256 if wide else counts[:, c]) * step / 0.05 - 1.5
        physical.astype('<f8').tofile(os.path.join(folder, f'{c + 1}'))
    rows.append(f'{name} {start_us} {rate!r} {frames} {channels}')
def finish():
    put('info.adc'); put('config.par', b'')
    put('calibr.cfg', ''.join(f'Точка {n + 1}\r\nм/с2\r\n0.05\r\n1.5\r\n1e-6\r\n' for n in range(4)).encode('cp1251'))
    open(os.path.join(truth, 'list'), 'w').write('\n'.join(rows))
midnight = 1704056400  # in Moscow
)";

/// Prints what is wrong with the signal files of the recordings above: a line for each fault.
constexpr char kJudgeScript[] = R"(
import datetime, glob, numpy as np, os, sys
truth, records = sys.argv[1:]
zone = datetime.timezone(datetime.timedelta(hours=3))
found = []
for path in glob.glob(records + '/**/sig0001.anp', recursive=True):
    channels = []
    for header in sorted(glob.glob(os.path.dirname(path) + '/sig*.anp')):
        lines = open(header, encoding='cp1251').read().splitlines()
        keys = dict(line.split(' ', 1) for line in lines[1:] if ' ' in line)
        day, month, year = map(int, keys['DATE'].split('-'))
        hour, minute, second = keys['START'].split(':')
        start = datetime.datetime(year, month, day, int(hour), int(minute), tzinfo=zone).timestamp() + float(second)
        channels.append((lines[0], keys['CONVERT'], float(keys['FRQ']), start, np.fromfile(header[:-1] + 'a', '<f4')))
    found.append((channels[0][3], channels))
found.sort(key=lambda each: each[0])
for line in open(truth + '/list').read().splitlines():
    name, start_us, rate, frames, count = line.split()
    start, rate, frames, count = int(start_us) / 1e6, float(rate), int(frames), int(count)
    samples = [np.fromfile(f'{truth}/{name}/{c + 1}') for c in range(count)]
    done = 0
    while done < frames:
        wanted = start + done / rate
        part = next((channels for at, channels in found if abs(at - wanted) < 1 / rate + 2e-6), None)
        if part is None: print(name, 'has no part that starts at', wanted, 'after', done, 'frames'); break
        found = [each for each in found if each[1] is not part]
        size = len(part[0][4])
        if len(part) != count: print(name, 'has', len(part), 'channels')
        for c, (title, unit, frq, _, values) in enumerate(part):
            if title != f'Точка {c + 1}' or unit != 'м/с2': print(name, 'is called', title, unit)
            if abs(frq / rate - 1) > 1e-6: print(name, 'has the rate', frq)
            if len(values) != size or size == 0: print(name, 'has channels of', size, 'and', len(values)); break
            if not np.allclose(values, samples[c][done:done + size], rtol=1e-6, atol=1e-5): print(name, c, 'has false samples after', done)
        if size == 0: break
        done += size
for start, _ in found: print('a record too many starts at', start)
)";

class TwentyRecordings : public EmulatedCard {
 protected:
  /// The files of one recorder, four of them recordings.
  void TakeCard(int type, const QString& script) {
    QDir(card_).removeRecursively();
    QDir().mkpath(card_);
    QDir(truth_).removeRecursively();
    QDir().mkpath(truth_);
    QDir(output_).removeRecursively();
    test::RunPython(kCardScript + (kRecorderScript + script) + "\nfinish()", {card_, truth_});
    Copy(type, ".");
    EXPECT_THAT(reports_, testing::IsEmpty()) << type;
    EXPECT_EQ(test::RunPython(kJudgeScript, {truth_, output_}).toStdString(), "") << type;
    for (const QString& header : Outputs("*.anp")) ExpectToBeShown(output_ + header);
  }

  /// As it is in the header and the samples, which have been judged by then.
  static void ExpectToBeShown(const QString& header_path) {
    const formats::SignalHeader header = formats::SignalHeader::Read(header_path).value();
    const QString samples_path = header_path.chopped(3) + "ana";
    const auto samples = platform::VectorFromBytes<float>(test::ReadFile(samples_path));
    const auto table = recbrowse::ImportSignalFile(header_path, [](int) {});
    ASSERT_TRUE(table) << qPrintable(header_path);
    const recbrowse::Column& column = *table->FindColumn(recbrowse::kSignalColumn);
    EXPECT_EQ(column.name, header.Name());
    ASSERT_EQ(column.values.Size(), samples.size());
    EXPECT_EQ(column.values[0], samples[0]);
    EXPECT_EQ(column.values[samples.size() - 1], samples.back());
    const QString start =
        header.Start()->toString("dd-MM-yyyy HH:mm:ss") + QString::asprintf(".%06d", header.StartMicroseconds());
    EXPECT_EQ(table->info_lines.value(1), "Начало: " + start);

    const reader::Record record = reader::ListRecord(QFileInfo(header_path).path());
    const auto channel = std::ranges::find(record, samples_path, &reader::RecordedChannel::samples_path);
    ASSERT_NE(channel, record.end());
    EXPECT_EQ(channel->name, header.Name());
    EXPECT_NEAR(channel->duration_s, samples.size() / header.Number("FRQ").value(), 1e-3);
  }

  const QString truth_ = test::ScratchPath("truth");
};

TEST_F(TwentyRecordings, KeepEachSampleNameAndStart) {
  // 16 bits and no time codes: a start is known to the second. The clock of the first card's files is dead.
  TakeCard(14, R"(
for name, start, seconds, cuts in (('A', 1700000000, 5, ()), ('B', 1700001000, 9, (3.2, 6.5)), ('C', midnight - 3, 7, (4,)), ('D', midnight + 100, 1, ())):
    record(name, 14, 2500, start * 10**6, seconds, cuts, code=4, channels=3, file_time=1700000000)
)");
  TakeCard(15, R"(
for name, start, seconds, cuts in (('A', 1700000000, 5, ()), ('B', 1700001000, 90, (30.3, 60.1)), ('C', midnight - 3, 7, (4,)), ('D', midnight + 100, 1, ())):
    record(name, 15, 1e6 / 3000, start * 10**6, seconds, cuts, divider=3000)
)");
  // The codes come late, are damaged, or name a wrong second.
  TakeCard(16, R"(
rate = 14.88e6 / 256 / 12
record('A', 16, rate, 1700000000_300000, 40, coded=31, divider=12)
record('B', 16, rate, 1700001000_730000, 30, (9.9, 20.3), coded=0, damaged=(1700001001, 1700001011, 1700001022), false=(1700001003,), divider=12)
record('C', 16, rate, midnight * 10**6 - 3_400000, 20, (3, 12), coded=0, damaged=(midnight,), divider=12)
record('D', 16, rate, (midnight + 100) * 10**6, 5, divider=12, channels=1)
)");
  TakeCard(17, R"(
rate = 1e5 / 300
record('A', 17, rate, 1700000000_010000, 100, coded=1, divider=300, channels=4)
record('B', 17, rate, 1700001000_730000, 100, (33.3, 70), coded=0, damaged={*range(1700001034, 1700001200)} - {1700001080}, false=(1700001080,), divider=300)
record('C', 17, rate, midnight * 10**6 - 3_400000, 20, (3, 12), coded=2, divider=300)
record('D', 17, rate, (midnight + 100) * 10**6, 200, (100,), divider=300)
)");
  // With microseconds in the header.
  TakeCard(19, R"(
record('A', 19, 50, 1700000000_123456, 100, divider=5, channels=1)
record('B', 19, 50, 1700001000_740000, 100, (33.3, 70), coded=0, divider=5, channels=1)
record('C', 19, 50, midnight * 10**6 - 3_400000, 20, (3, 12), coded=0, damaged=(midnight - 3,), divider=5)
record('D', 19, 1000, (midnight + 100) * 10**6 + 5, 20, (10,), divider=1)
)");
}

}  // namespace
}  // namespace qelora::autolog
