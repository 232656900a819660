#include "drivers/boards/usb_board_bus.h"

#include <libusb-1.0/libusb.h>

#include <algorithm>
#include <utility>

#include "drivers/boards/ftdi_chip.h"
#include "qxadc/usb_ids.h"

namespace qelora::drivers {
namespace {

// The device's release number tells the chip.
constexpr int kFt232rRelease = 0x0600;
constexpr int kFt232hRelease = 0x0900;

BoardKind KindOfDevice(libusb_device* device) {
  libusb_device_descriptor descriptor{};
  libusb_get_device_descriptor(device, &descriptor);
  if (descriptor.bcdDevice == kFt232rRelease) return BoardKind::kRs485;
  return descriptor.bcdDevice == kFt232hRelease ? BoardKind::kSpi : BoardKind::kOther;
}

/// Each board has a handle of its own, so that its thread shares nothing with the bus.
FtdiChip OpenChip(const BoardInfo& board, BoardKind kind) {
  FtdiChip chip(board.kind == kind ? ftdi_new() : nullptr, &ftdi_free);
  if (chip && ftdi_usb_open_bus_addr(chip.get(), board.location >> 8, board.location & 0xFF) != 0) chip.reset();
  return chip;
}

class UsbBoardBus : public BoardBus {
 public:
  explicit UsbBoardBus(FtdiChip library) : library_(std::move(library)) {
    const auto note_change = [](libusb_context*, libusb_device*, libusb_hotplug_event, void* changed) {
      *static_cast<bool*>(changed) = true;
      return 0;
    };
    libusb_hotplug_register_callback(
        library_->usb_ctx, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT, 0, qxadc::kUsbVendor,
        qxadc::kBoardProduct, LIBUSB_HOTPLUG_MATCH_ANY, note_change, &changed_, nullptr);
  }

  std::vector<BoardInfo> List() override {
    ftdi_device_list* devices = nullptr;
    ftdi_usb_find_all(library_.get(), &devices, qxadc::kUsbVendor, qxadc::kBoardProduct);
    std::vector<BoardInfo> boards;
    for (const ftdi_device_list* item = devices; item; item = item->next) {
      if (auto board = Describe(item->dev)) boards.push_back(std::move(*board));
    }
    ftdi_list_free(&devices);
    return listed_ = std::move(boards);
  }

  bool TakeChange() override {
    timeval no_wait{};
    libusb_handle_events_timeout(library_->usb_ctx, &no_wait);
    return std::exchange(changed_, false);
  }

  std::unique_ptr<SerialBoard> OpenSerial(const BoardInfo& board) override {
    FtdiChip chip = OpenChip(board, BoardKind::kRs485);
    return chip ? MakeFtdiSerialBoard(std::move(chip)) : nullptr;
  }

  std::unique_ptr<SpiBoard> OpenSpi(const BoardInfo& board) override {
    FtdiChip chip = OpenChip(board, BoardKind::kSpi);
    return chip ? MakeFtdiSpiBoard(std::move(chip)) : nullptr;
  }

 private:
  /// Empty for a board that does not tell its name, or may not be asked: the next list tries again.
  std::optional<BoardInfo> Describe(libusb_device* device) {
    const int location = libusb_get_bus_number(device) << 8 | libusb_get_device_address(device);
    if (const auto known = std::ranges::find(listed_, location, &BoardInfo::location); known != listed_.end()) {
      return *known;
    }
    char description[64] = {};
    char serial[16] = {};
    if (ftdi_usb_get_strings(library_.get(), device, nullptr, 0, description, sizeof description, serial,
                             sizeof serial) != 0) {
      return std::nullopt;
    }
    return BoardInfo{KindOfDevice(device), QString::fromLatin1(description), QString::fromLatin1(serial), location};
  }

  bool changed_ = false;
  std::vector<BoardInfo> listed_;
  FtdiChip library_;
};

}  // namespace

std::unique_ptr<BoardBus> OpenUsbBoardBus() {
  FtdiChip library(ftdi_new(), &ftdi_free);
  return library ? std::make_unique<UsbBoardBus>(std::move(library)) : nullptr;
}

}  // namespace qelora::drivers
