#pragma once

// The results of CDataportCtrl's methods. They are plain numbers, because programs show them to the user and because
// many methods return a count or an index that only a negative code interrupts. One number means different things in
// different methods, so each family has its own names.

namespace qelora::dataport {

/// What most methods test first, in this order. Methods that return a float give the same numbers.
struct Code {
  enum : int { kOk = 0, kNotConnected = -1, kNoServer = -2, kIndexNegative = -3, kIndexTooLarge = -4 };
};

/// Connect, ConnectDac and ConnectVrtCh.
struct ConnectCode {
  enum : int {
    kNoFreeSlot = -1,
    kServerNotStarted = -2,
    kServerTimedOut = -3,  ///< Also when a stopped process keeps a lock that connecting needs.
    kNoRoomForChannels = -5,
    kChannelsNotListed = -6,  ///< The channels exist, but the server took over 5 s to list them.
    kNoRings = -7,            ///< After this and the next the slot stays taken, and connecting may be tried again.
    kRingsUnusable = -8,
  };
};

/// Disconnect. The control is disconnected whatever the result.
struct DisconnectCode {
  enum : int { kSlotLost = -2, kNoServer = -3 };
};

/// NumFileUsed.
struct UseCode {
  enum : int {
    kServerLost = -1,
    kNotConnected = -2,
    kServerNotRunning = -3,
    kPlaybackBusy = -4,
    kIndexNegative = -5,
    kIndexTooLarge = -6,
  };
};

/// CurrentTime and the GetData family, after Code.
struct ReadCode {
  enum : int {
    kHasNan = 1,  ///< The samples were delivered, and one of them is NaN: it is missing.
    kNoSuchFile = -5,
    kNoRings = -6,
    kBadSize = -8,
    kDecadeNegative = -9,
    kDecadeTooLarge = -10,
    kNotWrittenYet = -11,
    kTimeNegative = -12,
    kNullBuffer = -13,
    kOverwritten = -14,
    kWrongVariantType = -15,
    kNullVariant = -16,
    kBadRate = -22,
  };
};

/// PutData and PutDataNet, after Code.
struct WriteCode {
  enum : int {
    kNoSuchDacChannel = -5,
    kNoDacBuffer = -6,
    kNoRings = -7,
    kEmptyBlock = -10,
    kTimeNotPositive = -11,
    kReadOnlyConnection = -12,
    kOutOfTime = -15,  ///< A DAC block comes too late, or more than half the output buffer early.
    kNoSuchChannel = -105,
    kBadRate = -106,
    kBlockTooLong = -109,
    kNotListed = -205,
    // PutDataNet's codes for the four above; it has one for kNoSuchChannel and kNotListed.
    kNetNoSuchChannel = -5,
    kNetBadRate = -6,
    kNetBlockTooLong = -9,
  };
};

/// The methods that take, identify and attenuate DAC channels, after Code.
struct DacCode {
  enum : int {
    kAttenuatorAbsent = 1,  ///< SetAttenuation while the output's module is gone, or has none to set.
    kNoSuchChannel = -5,
    kNoModule = -6,
    kNotDacConnection = -12,
    kNotAnswered = -20,
  };
};

/// What FrequencyDac answers in place of a rate.
struct DacRateCode {
  enum : int {
    kNoModule = 20000,
    kNotConnected = 20100,
    kNoServer = 20200,
    kReadOnlyConnection = 20300,
    kNotDacConnection = 20600,
    kNoSuchChannel = 20700,
  };
};

/// VrtChnInfo, SetGroupName, SetStatus, SetID, IdChanVirt and the pulse methods, after Code.
struct VirtualCode {
  enum : int {
    kValueNegative = -5,
    kNotListed = -5,
    kBeyondList = -6,
    kBadListIndex = -7,
    kNoRings = -7,
    kNoSuchChannel = -9,
    kNotPulseChannel = -10,
    kBadPulseSize = -11,
    kPulseBeyondWrap = -12,
    kPulseNotWrittenYet = -13,
  };
};

/// AddVirtualChannel.
struct AddChannelCode {
  enum : int { kIndexNegative = -4, kQuantityNegative = -5, kIndexTooLarge = -6 };
};

/// DeleteVirtualChannel.
struct DeleteChannelCode {
  enum : int {
    kIndexTooLarge = -3,
    kQuantityTooLarge = -4,
    kRangeTooLong = -5,
    kIndexNegative = -6,
    kQuantityNegative = -9,
  };
};

/// The getters of channel facts, after Code.
struct InfoCode {
  enum : int { kNotModuleChannel = -5, kDecadeNegative = -5, kDecadeTooLarge = -6 };
};

/// QuanPhChan.
struct ModuleCode {
  enum : int { kIndexNegative = -1, kBeyondTable = -2, kNoSuchModule = -3 };
};

/// The digital port and PWM methods, after Code.
struct DeviceCode {
  enum : int { kOpenFailed = -5, kCallFailed = -6, kNoPwm = -7 };
};

/// SetICP and GetICP, which use the same two numbers the other way round.
struct IcpCode {
  enum : int { kSetUnsupported = -2, kSetQueryFailed = -3, kGetQueryFailed = -2, kGetUnsupported = -3 };
};

}  // namespace qelora::dataport
