"""Both ends of the network data link. Runs each line of its input, and answers "=value" or "!error"."""

import collections
import ctypes
import socket
import struct
import sys
import threading
import time
import zlib

import numpy as np

PORT = 1801
CHANNELS, STATUS, DATA = 0x65656565, 0x74747474, 0xBABABABA
PACKED = {CHANNELS: 0x56565656, STATUS: 0x47474747, DATA: 0xABABABAB}
RAW = {packed: raw for raw, packed in PACKED.items()}
RAMP = 32768

Block = collections.namedtuple('Block', 'type end samples')


def wait(condition):
    deadline = time.monotonic() + 60
    while not condition() and time.monotonic() < deadline:
        time.sleep(0.02)
    return bool(condition())


def background(work):
    def until_hang_up():
        try:
            work()
        except OSError:
            pass
    threading.Thread(target=until_hang_up, daemon=True).start()


def message(kind, payload):
    return struct.pack('<iI', 8 + len(payload), kind) + payload


def packed(raw):
    return message(PACKED[struct.unpack_from('<I', raw, 4)[0]], zlib.compress(raw[8:]))


def stamp(seconds):
    return struct.pack('<qH6x', int(seconds), int(seconds % 1 * 1000))


def description(names, rate=25000, group='rack'):
    records = b''.join(struct.pack('<200s40s5f', name.encode(), b'mV', rate, 1, 1e7, 1, 1) for name in names)
    texts = b'peer\0' + (group.encode() + b'\0') * len(names)
    return message(CHANNELS, struct.pack('<i', len(names)) + stamp(time.time()) + records + texts)


def status(ids):
    items = b''.join(struct.pack('<ii64x', 0, id) for id in ids)
    return message(STATUS, struct.pack('<i', len(ids)) + items + struct.pack('<I', 0x12345678))


def block(channel, end, start, samples, count=None):
    head = struct.pack('<id', channel, end) + stamp(start) + struct.pack('<i', count or len(samples))
    return message(DATA, head + np.asarray(samples, '<f4').tobytes() + bytes(4 * min(5, 50000 - len(samples))))


def discover(address):
    """The address that answers a search, and the rate, the channels and the description that it tells."""
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as asker:
        asker.settimeout(60)
        asker.sendto(struct.pack('<iIfi', 16, 0x87654321, 1, 0), (address, PORT))
        answer, (source, _) = asker.recvfrom(999)
    assert struct.unpack_from('<iI', answer) == (len(answer), 0x87654321)
    return (source, *struct.unpack_from('<fi', answer, 8), answer[16:-1].decode())


def announce(source, text='lab'):
    """An answer from that address to whoever may be searching."""
    ports = [int(line.split()[1][-4:], 16) for line in open('/proc/net/udp').readlines()[1:]]
    answer = struct.pack('<iIfi', 17 + len(text), 0x87654321, 25000, 1) + text.encode() + b'\0'
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as sender:
        sender.bind((source, 0))
        for port in ports:
            sender.sendto(answer, ('127.0.0.1', port))


def connect(address, source=''):
    sockets = []

    def attempt():
        try:
            sockets or sockets.append(socket.create_connection((address, PORT), source_address=(source, 0)))
        except ConnectionRefusedError:
            pass
        return sockets
    wait(attempt)
    sockets[0].sendall(struct.pack('<iIi', 12, 0xABABABAB, 0))
    return sockets[0]


def crash(link):
    """From now on the link takes and answers nothing, as when its computer has crashed."""
    drop_all = ctypes.create_string_buffer(struct.pack('HBBI', 6, 0, 0, 0))
    so_attach_filter = 26
    link.setsockopt(socket.SOL_SOCKET, so_attach_filter, struct.pack('HP', 1, ctypes.addressof(drop_all)))


def drain(address):
    """A receiver that only counts its bytes, in the list that is returned."""
    link, room, total = connect(address), bytearray(1 << 20), [0]

    def read():
        while size := link.recv_into(room):
            total[0] += size
    background(read)
    return total


class Receiver:
    """Keeps all that comes; the blocks under the names that the latest description gave to their indexes."""

    def __init__(self, address, source=''):
        self.link = connect(address, source)
        self.names, self.rates, self.blocks = [], {}, collections.defaultdict(list)
        self.sender = self.status_length = None
        self.closed = False
        background(self.read)

    def read(self):
        stream = self.link.makefile('rb')
        try:
            while head := stream.read(8):
                length, kind = struct.unpack('<iI', head)
                payload = stream.read(length - 8)
                self.take(kind, zlib.decompress(payload) if kind in RAW else payload)
        finally:
            self.closed = True

    def take(self, kind, payload):
        count = struct.unpack_from('<i', payload)[0]
        if RAW.get(kind, kind) == CHANNELS:
            records = [struct.unpack_from('<200s40sf', payload, 20 + 260 * k) for k in range(count)]
            self.names = [record[0].rstrip(b'\0').decode() for record in records]
            self.rates.update(zip(self.names, (record[2] for record in records)))
            self.sender = payload[20 + 260 * count:].split(b'\0')[0].decode()
        elif RAW.get(kind, kind) == STATUS:
            self.status_length = 8 + len(payload)
        else:
            channel, end, size = struct.unpack_from('<id16xi', payload)
            assert len(payload) == 32 + 4 * min(size + 5, 50000)
            self.blocks[self.names[channel]].append(Block(kind, end, np.frombuffer(payload, '<f4', size, 32)))

    def samples(self, name):
        return np.concatenate([[]] + [each.samples for each in self.blocks[name]])

    def seconds(self, name):
        return sum(len(each.samples) for each in self.blocks[name]) / self.rates.get(name, 1)

    def sizes_after_gaps(self, name):
        """Of the blocks whose size does not match their step in time."""
        blocks = list(self.blocks[name])
        return [len(b.samples) for a, b in zip(blocks, blocks[1:])
                if round((b.end - a.end) * self.rates[name]) != len(b.samples)]

    def ramp_breaks(self, name, seconds=1e9):
        """In the first so many seconds."""
        steps = np.diff(self.samples(name)[:int(seconds * self.rates[name])])
        steps /= np.median(steps)
        return int(np.sum((abs(steps - 1) > 0.1) & (abs(steps + RAMP - 1) > 200)))


def ramp_of_file(path):
    """The number of a recorded `Sender.stream` channel; -1 unless it is unbroken."""
    samples = np.fromfile(path, '<f4')
    number = samples[0] // RAMP
    return int(number) if np.array_equal(samples, number * RAMP + (samples[0] + np.arange(len(samples))) % RAMP) else -1


class Sender:
    """Listens on 127.0.0.`host`, for a server that started at `start`. Its stream waits at the time `horizon`."""

    def __init__(self, host, start):
        self.host, self.start, self.horizon = host, start, float('inf')
        self.listener = socket.create_server((f'127.0.0.{host}', PORT))
        self.listener.settimeout(60)

    def accept(self):
        self.link = self.listener.accept()[0]
        self.link.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        assert self.link.recv(12, socket.MSG_WAITALL) == struct.pack('<iIi', 12, 0xABABABAB, 0)

    def send(self, data, piece=1 << 30):
        for first in range(0, len(data), piece):
            self.link.sendall(data[first:first + piece])

    def leave(self):
        self.link.shutdown(socket.SHUT_RDWR)

    def stream(self, channels, rate=25000, group='rack'):
        """Serves the next receiver in real time. Channel k is named "host.k"; with the number n = 16 * host + k its
        identity is n, and its sample i is n * RAMP + i % RAMP."""
        numbers = [16 * self.host + k for k in range(channels)]

        def serve():
            self.accept()
            self.send(packed(description([f'{self.host}.{k}' for k in range(channels)], rate, group)) + status(numbers))
            tenth = int((time.time() - self.start) * 10) + 1
            # All blocks of a tenth are one array that is filled again, so that the peer is never the slow end.
            size = rate // 10
            blocks = np.stack([np.frombuffer(block(k, 0, self.start, np.zeros(size)), '<f4') for k in range(channels)])
            ends, samples = blocks[:, 3:5].view('<f8'), blocks[:, 10:10 + size]
            offsets = np.array(numbers, '<f4')[:, None] * RAMP
            ramp = np.arange(RAMP + size, dtype='<f4') % RAMP
            while True:
                time.sleep(max(0, self.start + (tenth + 1) / 10 - time.time()))
                wait(lambda: tenth / 10 < self.horizon)
                np.add(offsets, ramp[tenth * size % RAMP:][:size], out=samples)
                tenth += 1
                ends[:] = tenth / 10
                self.link.sendall(blocks)
        background(serve)
        return self

    def babble(self, channels, rate=1000):
        """Serves one receiver after another over a bad line: messages stutter, come twice, come damaged as well, and the
        line ends at any byte. `sent` has the samples that went out whole, and NaN for others."""
        random = np.random.default_rng(self.host)
        self.sent = np.full((channels, 1000 * rate), np.nan, '<f4')
        numbers = [16 * self.host + k for k in range(channels)]

        def talk():
            self.accept()
            self.send(packed(description([f'{self.host}.{k}' for k in range(channels)], rate)) + status(numbers))
            end = int(time.time() - self.start) * rate  # It begins with up to a second that it may have sent before.
            while True:
                time.sleep(random.choice([0.01, 0.1, 0.1, 0.5]))
                first, end = end, int((time.time() - self.start) * rate)
                for k, number in enumerate(numbers):
                    samples = number * RAMP + np.arange(first, end) % RAMP
                    raw = block(k, end / rate, self.start, samples)
                    damaged = bytearray(packed(raw))
                    damaged[random.integers(8, len(damaged))] ^= 1 << random.integers(8)
                    messages = [raw, packed(raw), damaged][random.integers(2):random.integers(2, 4)]
                    for place in random.permutation(len(messages)):
                        data = messages[place]
                        if random.random() < 0.01:
                            self.send(data[:random.integers(len(data))])
                            return self.leave()
                        if data is not damaged:
                            self.sent[k, first:end] = samples
                        self.send(data, int(random.choice([7, 99, 1 << 30])))

        background(lambda: [talk() for _ in iter(int, 1)])
        return self

    def faults(self, channel, path):
        """How many samples of a file, which begins at time 0, are not those that were sent."""
        got = np.fromfile(path, '<f4')
        sent = self.sent[channel, :len(got)]
        return int(np.sum((got != sent) & ~(np.isnan(got) & np.isnan(sent))))


for line in sys.stdin:
    try:
        try:
            code = compile(line, 'line', 'eval')
        except SyntaxError:
            code = compile(line, 'line', 'exec')
        print('=' + str(eval(code)), flush=True)
    except Exception as error:
        print('!' + repr(error), flush=True)
