"""Smart sensors at the far end of a serial line, as awkward as real ones. It shares no code with the suite.

Each argument is a sensor: "node:rate:kind", of which the kind is "block" or "value". Sample n of a sensor has the value
n, and is made n / rate seconds after the start. Blocks hold what was made since the last read, and up to 20,000 samples
wait for it.

It first prints the path of its device and the uptime at its start. Each line of its input is answered with one line:
  cut S      for S seconds no byte passes in either direction
  spoil P    from now on so many of a hundred replies come late, twice or damaged
  risked N   the samples of node N that left it in a reply that was not sound: "first-last ..."
"""
import os
import random
import select
import struct
import sys
import time
import tty

BYTE_S = 10 / 57600
MEMORY = 20000
PIECE = 8


def now():
    return time.clock_gettime(time.CLOCK_BOOTTIME)


def crc(data):
    value = 0xFFFF
    for byte in data:
        value ^= byte
        for _ in range(8):
            value = value >> 1 ^ (0xA001 if value & 1 else 0)
    return struct.pack('<H', value)


def structure(kind, body):
    return struct.pack('<II', 8 + len(body) | kind << 12 | 1 << 22, 0) + body


class Sensor:
    def __init__(self, node, rate, kind, start):
        self.rate, self.kind, self.start, self.taken, self.risked = float(rate), kind, start, 0, []
        name = b'%s %d' % (kind.encode(), int(node))
        self.values = (structure(208, struct.pack('<ff8s32s5f', 0, self.rate, b'n', name, 0, 1e6, 1, 0, 1)) +
                       structure(396, struct.pack('<6I', 0, 0, int(node), 1, 0, 0) + bytes(32) +
                                 struct.pack('<I', int(node))))

    def read(self, size):
        made = int((now() - self.start) * self.rate)
        if self.kind == 'value':
            return struct.pack('<ff', made, self.rate)[:size]
        first = max(self.taken, made - MEMORY)
        self.taken = min(made, first + size // 4)
        self.last_read = first, self.taken - 1
        return struct.pack('<%df' % (self.taken - first), *range(first, self.taken))


class Line:
    def __init__(self, sensors):
        self.far, near = os.openpty()
        tty.setraw(near)
        self.near, self.sensors = near, sensors
        self.cut_until, self.spoiled, self.received = 0, 0, b''

    def obey(self, command, argument):
        if command == 'cut':
            self.cut_until = now() + float(argument)
        if command == 'spoil':
            self.spoiled = float(argument) / 100
        if command == 'risked':
            return ' '.join('%d-%d' % read for read in self.sensors[int(argument)].risked) or 'none'
        return 'done'

    def serve_commands(self):
        while select.select([sys.stdin], [], [], 0)[0]:
            line = sys.stdin.readline()
            if not line:
                sys.exit()
            print(self.obey(*line.split()), flush=True)

    def send(self, data, times):
        """Whether all of it passed, and as fast as a master may expect."""
        is_whole, start = True, now()
        for at in range(0, len(data), PIECE):
            piece = data[at:at + PIECE]
            time.sleep(len(piece) * BYTE_S)
            self.serve_commands()
            if now() < self.cut_until:
                is_whole = False
            else:
                os.write(self.far, piece if at + PIECE < len(data) else piece + data * (times - 1))
        return is_whole and now() - start < len(data) * BYTE_S + 0.01

    def answer(self, request):
        node, function, start, count = struct.unpack('>BBHH', request[:6])
        sensor = self.sensors.get(node)
        if not sensor or function not in (3, 4):
            return
        is_poll = function == 4
        data = sensor.read(2 * count) if is_poll else sensor.values[2 * start:2 * (start + count)]
        reply = bytes([node, function, len(data)]) + bytes(data[i ^ 1] for i in range(len(data)))
        reply += crc(reply)
        fault = random.choice(['late', 'double', 'damaged']) if random.random() < self.spoiled else ''
        if fault == 'late':
            time.sleep(random.uniform(0, 0.4))
        if fault == 'damaged':
            at = random.randrange(len(reply))
            reply = reply[:at] + bytes([reply[at] ^ 1 << random.randrange(8)]) + reply[at + 1:]
        is_sound = self.send(reply, 2 if fault == 'double' else 1) and fault in ('', 'double')
        if is_poll and sensor.kind == 'block' and not is_sound and len(data):
            sensor.risked.append(sensor.last_read)

    def turn(self):
        self.serve_commands()
        if not select.select([self.far, sys.stdin], [], [], 0.02)[0]:
            self.received = b''  # What came before a silence is no beginning of a request.
            return
        if not select.select([self.far], [], [], 0)[0]:
            return
        data = os.read(self.far, 300)
        if now() < self.cut_until:
            return
        self.received += data
        while len(self.received) >= 8:
            if self.received[:8][-2:] == crc(self.received[:6]):
                request, self.received = self.received[:8], self.received[8:]
                time.sleep(8 * BYTE_S)
                self.answer(request)
            else:
                self.received = self.received[1:]


def main(sensors):
    start = now()
    line = Line({int(text.split(':')[0]): Sensor(*text.split(':'), start) for text in sensors})
    print(os.ttyname(line.near), repr(start), flush=True)
    while True:
        line.turn()


main(sys.argv[1:])
