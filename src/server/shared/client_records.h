#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "server/shared/channel_kind.h"
#include "server/shared/shared_word.h"

// The records of the server block that clients create and change.

namespace qelora::server {

inline constexpr int kMaxModules = 50;
inline constexpr int kMaxDacChannels = 100;
inline constexpr int kClientSlots = 200;
inline constexpr int kFirstClientSlot = 1;  ///< Slot 0 is never given out.

/// One DAC output's bookkeeping; record k serves DAC channel k.
struct DacReqS {
  SharedWord<std::int32_t> ReqCount;  ///< How many times clients have taken the output.
  std::int32_t count_at_last_start;
  SharedWord<std::int32_t> reopen;            ///< 1: the writer must fetch the module's output buffer again.
  SharedWord<std::int32_t> DacModule;         ///< Index in `ModuleDac`, -1 for none.
  SharedWord<std::int32_t> last_seen_module;  ///< `DacModule` as a client last saw it.
  std::int32_t DacOutput;
  std::int32_t list_index;  ///< 0 while nobody holds the output.
  std::int32_t ChanId;
};
static_assert(sizeof(DacReqS) == 32);
static_assert(offsetof(DacReqS, count_at_last_start) == 4);
static_assert(offsetof(DacReqS, reopen) == 8);
static_assert(offsetof(DacReqS, DacModule) == 12);
static_assert(offsetof(DacReqS, last_seen_module) == 16);
static_assert(offsetof(DacReqS, DacOutput) == 20);
static_assert(offsetof(DacReqS, list_index) == 24);
static_assert(offsetof(DacReqS, ChanId) == 28);

enum class SlotState : std::int32_t { kReserved = -1, kFree = 0, kConnected = 1 };
enum class ConnectKind : std::int32_t { kReader = 0, kDac = 1, kPublisher = 2 };

/// One connected dataport.
struct ClientSlotS {
  SharedWord<SlotState> state;  ///< Reserved while the client waits for the server to start.
  ConnectKind kind;
  std::uint32_t window;              ///< 0 for a client that polls for its events.
  SharedWord<std::int32_t> reading;  ///< 1 once the client is ready for the next block of playback.
  char16_t program_path[200];        ///< Lower case, ending in ".exe".
  SharedWord<std::int32_t> just_connected;
  // These four are indexed by DAC module.
  std::array<std::uint32_t, kMaxDacChannels> dac_buffer;  ///< Non-zero while the client has the buffer mapped.
  std::array<std::int32_t, kMaxDacChannels> dac_type;
  std::array<std::int32_t, kMaxDacChannels> dac_dsp;
  std::array<std::int32_t, kMaxDacChannels> dac_key;
  std::array<SharedWord<std::int32_t>, kMaxModules> module_opened;  ///< For the digital port or PWM.
  SharedWord<std::int32_t> pending_notice;                          ///< Without a window: kind * 256 + value.
  SharedWord<std::int32_t> activity;                                ///< Raised by every data call.
  SharedWord<std::int32_t> activity_baseline;                       ///< What the watchdog compares `activity` with.
  std::uint32_t ring_mapping;  ///< This and the next are non-zero while the client has the rings mapped.
  std::uint32_t ring_view;
  std::int32_t instance;  ///< From 1; no two connected slots of one program share it.
};
static_assert(sizeof(ClientSlotS) == 2244);
static_assert(offsetof(ClientSlotS, kind) == 4);
static_assert(offsetof(ClientSlotS, window) == 8);
static_assert(offsetof(ClientSlotS, reading) == 12);
static_assert(offsetof(ClientSlotS, program_path) == 16);
static_assert(offsetof(ClientSlotS, just_connected) == 416);
static_assert(offsetof(ClientSlotS, dac_buffer) == 420);
static_assert(offsetof(ClientSlotS, dac_type) == 820);
static_assert(offsetof(ClientSlotS, dac_dsp) == 1220);
static_assert(offsetof(ClientSlotS, dac_key) == 1620);
static_assert(offsetof(ClientSlotS, module_opened) == 2020);
static_assert(offsetof(ClientSlotS, pending_notice) == 2220);
static_assert(offsetof(ClientSlotS, activity) == 2224);
static_assert(offsetof(ClientSlotS, activity_baseline) == 2228);
static_assert(offsetof(ClientSlotS, ring_mapping) == 2232);
static_assert(offsetof(ClientSlotS, ring_view) == 2236);
static_assert(offsetof(ClientSlotS, instance) == 2240);

/// A channel that a client publishes. The server reorders the records, so they are used only under the owner's lock or
/// the table lock.
struct VirtChanS {
  std::uint32_t owner;      ///< The publisher's window (see SlotOfOwner); 0 marks a free record.
  std::int32_t number;      ///< Among the owner's channels, from 0.
  std::int32_t list_index;  ///< -1 until the server has listed it.
  char16_t unit[200];
  char16_t name[400];
  float rate_hz;
  float reference;
  float max_level;
  float min_level;
  std::int32_t id;
  char16_t group_name[200];
  ChannelKind kind;
  std::int32_t instance;  ///< The owner's.

  void Free() {
    owner = 0;
    group_name[0] = 0;
  }
};
static_assert(sizeof(VirtChanS) == 1640);
static_assert(offsetof(VirtChanS, number) == 4);
static_assert(offsetof(VirtChanS, list_index) == 8);
static_assert(offsetof(VirtChanS, unit) == 12);
static_assert(offsetof(VirtChanS, name) == 412);
static_assert(offsetof(VirtChanS, rate_hz) == 1212);
static_assert(offsetof(VirtChanS, reference) == 1216);
static_assert(offsetof(VirtChanS, max_level) == 1220);
static_assert(offsetof(VirtChanS, min_level) == 1224);
static_assert(offsetof(VirtChanS, id) == 1228);
static_assert(offsetof(VirtChanS, group_name) == 1232);
static_assert(offsetof(VirtChanS, kind) == 1632);
static_assert(offsetof(VirtChanS, instance) == 1636);

}  // namespace qelora::server
