#include <libusb-1.0/libusb.h>

#include <array>
#include <bit>

#include "drivers/boards/ftdi_chip.h"

namespace qelora::drivers {
namespace {

constexpr int kSerialLatencyMs = 1;
constexpr int kSerialChunkBytes = 4096;
/// The FT232R takes EEPROM writes only while its latency timer has this value.
constexpr int kEepromUnlockLatency = 0x77;

/// The EEPROM of an FT232R: settings, three strings, the user's area, and a checksum.
struct Eeprom {
  std::array<std::uint16_t, 64> words = {};

  std::uint16_t Checksum() const {
    std::uint16_t sum = 0xAAAA;
    for (const std::uint16_t word : std::span(words).first(words.size() - 1))
      sum = std::rotl<std::uint16_t>(sum ^ word, 1);
    return sum;
  }

  /// The index of the first of the user's words: behind the serial string and the two plug-and-play words after it.
  std::size_t UserArea() const {
    constexpr std::size_t kSerialStringPlace = 9;
    const std::uint16_t place = words[kSerialStringPlace];
    return ((place & 0x7F) + (place >> 8)) / 2 + 2;
  }

  bool HoldsUserWord() const { return words.back() == Checksum() && UserArea() + 2 < words.size(); }
};

class FtdiSerialBoard : public SerialBoard {
 public:
  explicit FtdiSerialBoard(FtdiChip chip) : chip_(std::move(chip)) {}

  std::optional<std::uint32_t> ReadUserWord() override {
    const std::optional<Eeprom> eeprom = ReadEeprom();
    if (!eeprom) return std::nullopt;
    return eeprom->words[eeprom->UserArea()] | std::uint32_t{eeprom->words[eeprom->UserArea() + 1]} << 16;
  }

  bool WriteUserWord(std::uint32_t word) override {
    std::optional<Eeprom> eeprom = ReadEeprom();
    if (!eeprom) return false;
    eeprom->words[eeprom->UserArea()] = static_cast<std::uint16_t>(word);
    eeprom->words[eeprom->UserArea() + 1] = static_cast<std::uint16_t>(word >> 16);
    eeprom->words.back() = eeprom->Checksum();

    bool written = ftdi_set_latency_timer(chip_.get(), kEepromUnlockLatency) == 0;
    for (std::uint16_t index = 0; written && index < eeprom->words.size(); ++index) {
      written = libusb_control_transfer(chip_->usb_dev, FTDI_DEVICE_OUT_REQTYPE, SIO_WRITE_EEPROM_REQUEST,
                                        eeprom->words[index], index, nullptr, 0, chip_->usb_write_timeout) == 0;
    }
    ftdi_set_latency_timer(chip_.get(), kSerialLatencyMs);
    return written && ReadUserWord() == word;
  }

  bool SetLine(int baud, bool odd_parity) override {
    return ftdi_set_baudrate(chip_.get(), baud) == 0 &&
           ftdi_set_line_property(chip_.get(), BITS_8, STOP_BIT_1, odd_parity ? ODD : NONE) == 0;
  }

  BoardStatus Write(QByteArrayView bytes) override { return WriteToChip(chip_.get(), bytes); }

  std::optional<std::size_t> Read(std::span<char> buffer, std::chrono::milliseconds timeout) override {
    return ReadFromChip(chip_.get(), buffer, timeout);
  }

  void DiscardInput() override { ftdi_tciflush(chip_.get()); }

  void Recover() override {
    ftdi_tcioflush(chip_.get());
    ftdi_usb_reset(chip_.get());
  }

 private:
  /// Empty unless it is sound, so that an EEPROM of another layout is never written.
  std::optional<Eeprom> ReadEeprom() const {
    Eeprom eeprom;
    for (int index = 0; index < std::ssize(eeprom.words); ++index) {
      if (ftdi_read_eeprom_location(chip_.get(), index, &eeprom.words[index]) != 0) return std::nullopt;
    }
    return eeprom.HoldsUserWord() ? std::optional(eeprom) : std::nullopt;
  }

  FtdiChip chip_;
};

}  // namespace

std::unique_ptr<SerialBoard> MakeFtdiSerialBoard(FtdiChip chip) {
  if (ftdi_set_latency_timer(chip.get(), kSerialLatencyMs) != 0 ||
      ftdi_read_data_set_chunksize(chip.get(), kSerialChunkBytes) != 0 ||
      ftdi_write_data_set_chunksize(chip.get(), kSerialChunkBytes) != 0) {
    return nullptr;
  }
  return std::make_unique<FtdiSerialBoard>(std::move(chip));
}

}  // namespace qelora::drivers
