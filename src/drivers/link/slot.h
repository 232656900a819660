#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <optional>
#include <thread>
#include <vector>

#include "drivers/link/link_socket.h"
#include "drivers/link/monitor.h"
#include "drivers/link/profile.h"
#include "drivers/link/results.h"
#include "drivers/link/stop_keeper.h"

/// What the Ethernet and the Bluetooth library share.
namespace qelora::drivers::link {

using Timeout = std::chrono::milliseconds;

/// The time-outs of all slots of one library. The first open of any of them replaces both.
class Timeouts {
 public:
  void Set(Timeout open, Timeout command);

  Timeout Open() const { return open_; }
  Timeout Command() const { return command_; }

 private:
  std::atomic<Timeout> open_{};
  std::atomic<Timeout> command_{};
};

/// What a slot needs of its owner. All of it must outlive the slot's close.
struct Context {
  int type;
  const Timeouts& timeouts;
  const platform::Clock& clock;
  /// Called on any thread, with no lock held, when `GetReady` may give something new.
  std::function<void()> on_state_change = [] {};
  StopKeeper* stop_keeper = nullptr;
};

/// The link to one module, from its open to its close; the next open makes a new object. Any thread may call.
///
/// An operation takes its arguments from the caller's block, leaves its results there and returns a `result`, which the
/// block's `status` also gets. A time-out below 1 ms means the library's. The block's `selector` chooses the stream.
class Slot {
 public:
  using Info = qxadc::DeviceInfoBlock;

  /// The block's `form_marker` that asks `GetData` for the module's own words and time stamp.
  static constexpr std::uint32_t kExtendedForm = 0x1F1E0A00;

  /// The most derived class must `Close` first: the workers call its hooks.
  virtual ~Slot() = default;

  // --- The link's life

  /// Waits until the link is up or has failed. Call it once, and `Close` also after a failure.
  virtual StatusWord Open() = 0;
  /// Gives the operation under way so long to end.
  void Finish(Timeout t);
  /// Stops the module, clears these of its digital lines and ends the link: whatever waits for it fails now, and so
  /// does all that comes later. False when outputs may have stayed on, as no answer came to the stop.
  bool Close(std::uint32_t lines = 0);
  /// The same without the link's end, for the computer's sleep. Until `Wake` the module is left alone, and whatever
  /// would need it is refused.
  void Sleep(std::uint32_t lines);
  void Wake();
  qxadc::LinkState GetReady() const;
  /// While a process has exclusive access, the watchdog keeps quiet.
  void SetExclusive(bool on);
  /// Tells which digital lines a program has switched on and still controls. Called with the state locked.
  void FollowHeldLines(std::function<std::uint32_t()> held_lines);
  /// See `qxadc::Module::GiveUpAnswer`. The whole operation fails.
  void GiveUpAnswer();

  // --- These never wait for the module, and also serve after the close

  const platform::Clock& clock() const { return context_.clock; }
  Timeout CommandTimeout() const { return context_.timeouts.Command(); }
  Traits GetTraits() const;
  Info Block() const;
  const qxadc::SharedMemory& Buffer(qxadc::Side side) const;
  /// Since the ADC's last start.
  std::uint64_t LostBlocks() const;
  platform::Clock::SteadyTime AdcToldAt() const { return adc_told_at_; }
  /// False while `PutInfo` would keep the settings to itself.
  virtual bool SendsSettings() const { return true; }

  // --- The block

  StatusWord GetData(Info& caller) const;
  /// The caller's block becomes the slot's, but for the module's constants and what its streams keep up to date.
  StatusWord PutData(Info& caller);
  StatusWord GetInfo(Timeout t, Info& caller);
  StatusWord PutInfo(Timeout t, Info& caller, Put put = Put::kAsChange);
  /// Asks for the module's two status words, which take the place of the caller's `flag`.
  StatusWord Flag(Timeout t, Info& caller);
  /// Forgets the device text, the start time and that the streams run. Nothing is sent.
  StatusWord StopDSP();

  // --- Streams

  /// Uses only so many words of a ring, from its start.
  StatusWord BufferSize(Info& caller);
  StatusWord Start(Timeout t, Info& caller);
  /// Stopping the ADC stops the DAC too.
  StatusWord Stop(Timeout t, Info& caller);

  // --- Commands

  StatusWord GetDigInput(Timeout t, Info& caller);
  StatusWord SetDigOutput(Timeout t, Info& caller);
  StatusWord SetDigOutEnable(Timeout t, Info& caller);
  /// Raw frames: as many whole pieces of 512 bytes as the buffer holds. `user_data_size` gets the bytes done.
  StatusWord SendCommand(Timeout t, Info& caller, std::span<const std::uint8_t> bytes);
  StatusWord ReceiveCommand(Timeout t, Info& caller, std::span<std::uint8_t> bytes);
  /// The serial port, which few families have. See `SetupCommand` for the arguments.
  virtual StatusWord ConfigUART(Timeout /*t*/, Info& /*caller*/) { return qxadc::kNotSupported; }
  /// `user_data_size` gets the count of bytes that came.
  virtual StatusWord ReadUART(Timeout /*t*/, Info& /*caller*/, std::span<std::uint8_t> /*bytes*/) {
    return qxadc::kNotSupported;
  }

 protected:
  enum class Phase { kNew, kConnecting, kInitialising, kOpen, kClosed };
  /// Why an exchange failed, as the result codes count it.
  enum class Fault { kNone, kNotIdle, kNoAnswer };

  /// What a module may be doing until it has answered a stop of both streams.
  enum class Run {
    kNone,
    kOfItsOwn,  ///< A recorder that nobody here has started. It does not tell whether it is recording.
    kForSomebodyGone,
    kForUs,
  };

  static constexpr std::size_t kMostRawFrames = 4096;

  struct State {
    Phase phase = Phase::kNew;
    bool command_link_up = false;
    bool renews_command_link = false;  ///< What is sent meanwhile would be lost.
    bool adc_link_up = false;
    bool dac_link_up = false;
    bool is_reconnecting = false;
    bool is_exclusive = false;
    bool is_asleep = false;
    int identity_error = 0;
    StatusWord link_status = 0;  ///< Why the command link was last lost.

    Info block{};
    Traits traits;
    ParameterBlock parameters{};  ///< The last that was built or received; the digital commands carry it.
    ParameterBlock reply{};       ///< The last that was taken into the block.

    bool turn_is_taken = false;
    bool is_given_up = false;           ///< What that operation waits for.
    int answers_due = 0;                ///< Also after the caller has given up: the answer belongs to nobody else.
    bool settings_have_failed = false;  ///< For want of the answer that is still due.
    std::optional<qxadc::CardCommand> answer;
    qxadc::CommandCode awaited_code{};          ///< Of the last request.
    platform::Clock::SteadyTime asked_at{};     ///< The same.
    platform::Clock::SteadyTime overdue_at{};   ///< Of the first request whose answer is due.
    std::deque<qxadc::CardCommand> raw_frames;  ///< That came unasked, for `ReceiveCommand`.
    platform::Clock::SteadyTime last_answer{};

    RingWriter adc_writer;
    std::uint64_t adc_frames = 0;  ///< Since the start.
    int frames_to_drain = 0;
    bool dac_is_sending = false;
    std::uint64_t dac_words_sent = 0;  ///< Since the start.
    Run run = Run::kForSomebodyGone;   ///< So a first connection may find it.
    bool dac_may_play = false;
    std::function<std::uint32_t()> held_lines = [] { return 0u; };
  };

  /// The profile must outlive the slot.
  Slot(const Profile& profile, Context context);

  // --- Hooks that are called with the state locked

  /// What the family's request has or lacks beyond its layout.
  virtual void AdjustRequest(const Info& /*block*/, ParameterBlock& /*request*/) const {}
  virtual void TakeReply(const ParameterBlock& reply, Info& block) const = 0;
  /// The identification values that no profile holds.
  virtual void SetStartValues(const ParameterBlock& reply, Info& block, Traits& traits) const = 0;
  /// After `PutInfo` has taken the settings that all families have.
  virtual void AdjustSettings(const Info& before, const Info& caller, Info& block) const;
  /// The same for `PutData`.
  virtual void AdjustData(const Info& before, Info& block) const = 0;
  virtual bool CountsChange(const Info& /*caller*/) const { return true; }
  virtual void AfterFailedDigInput(Info& /*block*/) const {}
  /// Whether a card's file is on its way. The module may take no command before its end.
  virtual bool SendsFile() const { return false; }
  /// Also when the stop then fails for want of a link.
  virtual void BeforeStop(qxadc::Side /*side*/) {}

  // --- Hooks that are called in turn, and may use the module

  /// The connection that takes requests, and a request as it crosses that.
  virtual LinkSocket& CommandSocket() = 0;
  virtual QByteArray OnWire(const qxadc::CardCommand& request) const = 0;
  /// Puts the information reply in the place of its request.
  virtual StatusWord QueryState(qxadc::CardCommand& frame, Timeout t) = 0;
  virtual StatusWord SendNewSettings(Timeout t);
  virtual StatusWord StartAdc(Timeout t);
  virtual StatusWord StartDac(Timeout t);
  virtual StatusWord StopAdc(Timeout t) = 0;
  virtual StatusWord StopDac(Timeout t);
  /// What came for the caller's last raw command is not wanted any more.
  virtual void BeginRawCommand(qxadc::CommandCode /*code*/) {}
  virtual StatusWord SendRaw(const qxadc::CardCommand& frame, Timeout t) = 0;
  virtual StatusWord ReceiveRaw(qxadc::CardCommand& frame, Timeout t) = 0;
  virtual bool ReceivesPastFailure() const { return false; }
  /// For a DAC that would wait for ever with a frame that the module does not take.
  virtual void DropDacLink() {}
  /// Makes the connection anew for a module that sends a file, which ends that. The streams go on. A failure loses the
  /// link.
  virtual void RenewCommandLink() {}
  /// When the workers have ended.
  virtual void AfterClose() {}

  // --- For operations

  /// Does `work` with the time-out in force, when the link is up and no other operation is under way.
  StatusWord InTurn(Timeout t, Info& caller, const std::function<StatusWord(Timeout)>& work);
  /// Writes one request. A failure has aborted the link, and no answer is due any more.
  bool SendFrame(const qxadc::CardCommand& frame, Timeout t);
  /// The answer takes the request's place. It may take `answer_time`, where that is not `t`.
  Fault Exchange(qxadc::CardCommand& frame, Timeout t, std::optional<Timeout> answer_time = {});
  /// `base` is what the fault's number is added to.
  static StatusWord ResultOf(Fault fault, StatusWord base = result::kNoTurn);
  StatusWord SendParameterBlock(Action adc, Action dac, Timeout t, StatusWord base);
  /// Nobody gets the rest of it.
  void EndFile();
  /// Has the keeper stop a module that may run or has lines on, or is to get these on now.
  void LeaveStop(std::uint32_t lines = 0);
  StatusWord TakeRawFrame(qxadc::CardCommand& frame, Timeout t);
  /// Its frames are dropped from now on.
  void HaltAdc();
  void HaltAdc(State& state) const;
  /// Stops both streams, waits for their ends, and withdraws the stop. `last_base` is for that last command.
  StatusWord StopBoth(Timeout t, StatusWord last_base);
  /// For a DAC that the module has stopped.
  void AwaitDacIdle(Timeout t);
  static bool IsAdcIdle(const State& state) { return state.frames_to_drain == 0; }
  static bool IsDacIdle(const State& state) { return !state.dac_is_sending; }

  // --- For workers

  /// Whether a watchdog has to keep quiet.
  bool LeavesModuleAlone() const;
  /// Since the close nothing works any more, but the module's last stop needs the connection.
  bool HasClosed() const;
  /// Not after the close, which joins it.
  void StartWorker(std::function<void()> work);
  std::stop_token Closing() const { return closing_.get_token(); }
  /// Each is false when the slot has closed; the waits also when the time ran out.
  bool Pause(platform::Clock::Duration duration) const;
  bool Await(const std::function<bool(State&)>& condition, std::optional<Timeout> t = {}) const;
  /// For the making of a link, which may wait for a module that takes a connection and says nothing. What is not made
  /// while the result lives and the time lasts is aborted.
  std::jthread LimitAttempt(LinkSocket& socket) const;
  /// A change that `GetReady` shows.
  void Announce(const std::function<void(State&)>& change);
  void EnterPhase(Phase phase);
  /// Waits for the links of both streams, and ends the opening. False when the time ran out.
  bool FinishOpening();
  /// Also ends the streams, and fails the exchange under way.
  void LoseCommandLink(StatusWord link_status);

  /// These have the state locked. The first stamps the block.
  ParameterBlock BuildInformationRequest(State& state) const;
  ParameterBlock BuildParameterBlock(State& state, Action adc, Action dac) const;
  /// The module has answered a stop of both streams, if it was to get one.
  static void NoteStopped(State& state) {
    if (MayStream(state)) state.run = Run::kNone;
    state.dac_may_play = false;
  }
  /// What every connection takes from the module's first reply, and what only the slot's first one does.
  void Identify(State& state, const ParameterBlock& reply, bool is_first);
  /// What the module gets then, command by command: the stop of what may run since the last connection, and its
  /// settings.
  std::vector<qxadc::CardCommand> FirstCommands();
  /// It counts as a change if a start or other settings have failed for want of it: they may succeed now.
  void TakeAnswer(State& state, const qxadc::CardCommand& frame) const;
  static bool HasRoomForRawFrame(const State& state) { return state.raw_frames.size() < kMostRawFrames; }
  /// Writes a frame into the ADC ring. False when it was dropped for a long gap.
  bool KeepAdcFrame(State& state, std::uint64_t number, std::span<const std::int16_t> words);
  /// Takes note of a dropped frame. True when that is a change to tell of.
  static bool Drain(State& state, bool is_zero_frame);
  /// Fills the start of `words` with the next frame of the DAC ring.
  void TakeDacFrame(State& state, std::span<std::int16_t> words);

  /// All codes, switches and digital words become 0, and the factors of so many inputs 1.
  static void ResetChannels(int inputs, Info& block);

  const Profile& profile_;
  const Context context_;
  Monitor<State> state_;

 private:
  static bool MayStream(const State& state) { return state.run >= Run::kForSomebodyGone; }
  static bool IsOn(const State& state) { return MayStream(state) || state.block.digital_output != 0; }
  void DropStop() const;
  void DropStopUnlessOn() const;
  /// When no operation can begin any more. A module plays on what it holds, and nobody else could stop it. False when
  /// outputs may have stayed on.
  bool SwitchModuleOff(std::uint32_t lines);
  /// For a recorder: waits until it is started or turns out to stream for somebody gone.
  void StopForgottenStream();
  /// For a request that has been sent. It is sent once more if a file holds it up.
  void AwaitAnswer(const qxadc::CardCommand& frame, const std::function<bool(const State&)>& is_over,
                   platform::Clock::SteadyTime deadline);
  Timeout Resolve(Timeout t) const { return t > Timeout::zero() ? t : context_.timeouts.Command(); }
  /// Does `work` with the state locked, if the slot is open.
  StatusWord WhileOpen(Info& caller, const std::function<StatusWord(State&)>& work) const;
  void Stamp(Info& block) const;
  ParameterBlock MakeParameterBlock(const State& state, Action adc, Action dac) const;
  void ApplyDeviceReply(State& state, const ParameterBlock& reply) const;
  void SetFirstValues(State& state, const ParameterBlock& reply) const;
  StatusWord MergeSettings(Info& caller, Info& block) const;
  void TakeSizes(Info& caller, Info& block) const;
  StatusWord ExchangeDigitalWord(Timeout t, Info& caller, Command code, std::uint32_t ParameterBlock::*on_wire,
                                 std::uint32_t Info::*in_block);
  /// Calls `move` with the offset of each whole piece.
  StatusWord MovePieces(Timeout t, Info& caller, std::size_t bytes, bool goes_past_failure,
                        const std::function<StatusWord(std::size_t, Timeout)>& move);

  std::atomic<platform::Clock::SteadyTime> adc_told_at_;
  const qxadc::SharedMemory adc_ring_;
  const qxadc::SharedMemory dac_ring_;
  std::stop_source closing_;
  std::once_flag closed_;
  std::mutex workers_mutex_;
  std::vector<std::jthread> workers_;
};

}  // namespace qelora::drivers::link
