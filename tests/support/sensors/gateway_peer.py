"""An Ethernet gateway with smart sensors, on loopback. It shares no code with the suite.

Arguments: the client that starts the server, "listens" or "calls", the number of sensors, their rate in Hz.
Each line of its input is answered with one line:
  links    how many pairs of connections it has had     requests   how many requests it has got
  writes   the writes since it was last asked           cut        drops the connections
  jam S    for S seconds no packet passes
  lie      gives its next reply the count 0xFFFF
  mute     from now on says nothing about an address without a sensor
  slow     from now on takes 0.6 s for each reply
  ignored  how many requests it has left unanswered
  flood S  for S seconds another host says all the time that it is one more gateway, by datagrams under many addresses and
           by connections that it leaves open, also after that
  calm     closes them
  second   tells of a second gateway, of serial number 5678
  usurp    another host says that it is this gateway, by a datagram and a pair of connections, and from now on listens
  usurped  how many connections that has got
"""
import math
import select
import socket
import struct
import subprocess
import sys
import threading
import time

GROUP, DISCOVERY_PORT, PORT, LOOPBACK = '239.192.71.76', 7176, 5000, '127.0.0.1'


def hello_of(identifier, host=LOOPBACK):
    return b'QDCP' + struct.pack('>HHIII4sHH', 0, 20, 0xAB, identifier, 25, socket.inet_aton(host), PORT, 0)


HELLO, SECOND_HELLO = hello_of(0x1234), hello_of(0x5678)
SEPARATOR = bytes(8)
SETTINGS_AT = 76 + 68 + 16


def structure(kind, body):
    return struct.pack('<II', 8 + len(body) | kind << 12 | 1 << 22, 0) + body


def swapped(data):
    return bytes(data[i ^ 1] for i in range(len(data)))


def table_crc(data):
    crc = 0xFFFF
    for byte in data:
        crc ^= byte
        for _ in range(8):
            crc = crc >> 1 ^ (0xA001 if crc & 1 else 0)
    return struct.pack('>H', crc)


class Sensor:
    def __init__(self, node, rate):
        self.node, self.rate, self.start, self.sent = node, rate, None, 0
        self.serial = struct.pack('<Q', 0x0102030405060700 + node)
        self.values = bytearray(
            structure(208, struct.pack('<ff8s32s5f', 0, rate, b'g', b'Gate', 0, 10, 1, 0, 0.001)) +
            structure(396, struct.pack('<I8s44xi', 1, self.serial, node)) + 2 * SEPARATOR +
            structure(100, bytes(range(32))) + SEPARATOR)
        fields = b''.join(struct.pack('<H46s', 0x8000 | 1 << 5 | 4, b'word %d' % i) for i in range(16))
        self.descriptions = 2 * SEPARATOR + structure(100, struct.pack('<12s48s', b'Words', b'') + fields) + SEPARATOR
        samples = [math.sin(2 * math.pi * 50 * n / rate) for n in range(rate // 50)] if node == 2 else range(32768)
        self.period = b''.join(struct.pack('<BBHff', 0x80 | node, 0, 8, *samples[n:n + 2])
                               for n in range(0, len(samples), 2))

    def frames(self):
        """The frames that are due, two samples in each."""
        due = int((time.monotonic() - self.start) * self.rate / 2) * 12 - self.sent if self.start else 0
        frames = b''
        while len(frames) < due:
            at = (self.sent + len(frames)) % len(self.period)
            frames += self.period[at:at + due - len(frames)]
        self.sent += due
        return frames

    def write(self, at, data):
        self.values[at:at + len(data)] = data
        if at != SETTINGS_AT + 4 or len(data) != 4:
            return '%d:%s' % (at // 2, data.hex())
        whole = self.values[SETTINGS_AT:SETTINGS_AT + 40]
        return 'commit' if data == b'\3\0' + table_crc(self.serial + whole[:6] + whole[8:]) else 'bad commit'


class Flood(threading.Thread):
    """Another host. Every second connection is only half there."""
    HOST = '127.0.0.9'

    def __init__(self, seconds):
        super().__init__(daemon=True)
        self.end, self.lines = time.monotonic() + seconds, []
        self.start()

    def run(self):
        datagrams = [socket.socket(type=socket.SOCK_DGRAM) for _ in range(100)]
        for n, forged in enumerate(datagrams):
            forged.bind(('127.0.1.%d' % (n + 1), 0))
        identifier, port = 0x10000, 10000
        while time.monotonic() < self.end:
            for identifier in range(identifier, identifier + 1000):
                hello = hello_of(identifier)
                datagrams[identifier % 100].sendto(hello, (LOOPBACK, DISCOVERY_PORT))
            if len(self.lines) < 800:
                port += 2
                self.connect(DISCOVERY_PORT, port, hello)
                if port % 4:
                    self.connect(DISCOVERY_PORT + 1, port + 1, b'')

    def connect(self, to, port, greeting):
        try:
            line = socket.create_connection((LOOPBACK, to), 1, (self.HOST, port))
            self.lines.append(line)
            line.sendall(greeting)
        except OSError:
            pass


class Usurper:
    HOST = '127.0.0.8'

    def __init__(self):
        self.listeners = [socket.create_server((self.HOST, PORT + i)) for i in (0, 1)]
        self.pair = [socket.create_connection((LOOPBACK, DISCOVERY_PORT + i), 1, (self.HOST, 9000 + i)) for i in (0, 1)]
        self.pair[0].sendall(HELLO)
        datagram = socket.socket(type=socket.SOCK_DGRAM)
        datagram.bind((self.HOST, 0))
        datagram.sendto(hello_of(0x1234, self.HOST), (LOOPBACK, DISCOVERY_PORT))

    def connections(self):
        dialled, _, _ = select.select(self.listeners, [], [], 0)
        asked = select.select(self.pair[:1], [], [], 0)[0] and self.pair[0].recv(1, socket.MSG_PEEK)
        return len(dialled) + len(asked)


class Gateway:
    def __init__(self, calls, sensors):
        self.calls, self.sensors = calls, sensors
        self.pair, self.links, self.requests, self.writes, self.lie = [], 0, 0, [], False
        self.mute, self.slow, self.ignored = False, False, 0
        self.received = self.unsent = b''
        self.has_second = False
        self.listeners = [socket.create_server((LOOPBACK, PORT + i)) for i in (0, 1)]
        self.discovery = socket.socket(type=socket.SOCK_DGRAM)
        self.discovery.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        self.discovery.bind((GROUP, DISCOVERY_PORT))
        self.discovery.setsockopt(socket.IPPROTO_IP, socket.IP_ADD_MEMBERSHIP,
                                  socket.inet_aton(GROUP) + socket.inet_aton(LOOPBACK))

    def link(self, pair):
        self.pair, self.received, self.unsent = pair, b'', b''
        self.links += bool(pair)
        for line in pair:
            line.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        for sensor in self.sensors.values():
            sensor.start, sensor.sent = None, 0

    def call(self):
        try:
            self.link([socket.create_connection((LOOPBACK, DISCOVERY_PORT + i), None, (LOOPBACK, 6000 + 2 * self.links + i))
                       for i in (0, 1)])
            self.send_in_pieces(HELLO)
        except OSError:
            time.sleep(0.05)

    def send_in_pieces(self, data):
        for piece in data[:3], data[3:9], data[9:]:
            self.pair[0].sendall(piece)
            time.sleep(0.002)

    def answer(self, request):
        self.requests += 1
        node, function, start, count = struct.unpack('>BBHH', request[6:12])
        sensor = self.sensors.get(node)
        if function == 16:
            self.writes.append(sensor.write(2 * start, swapped(request[13:])))
            return request[6:12]
        area = b'' if not sensor else sensor.values if function == 3 else sensor.descriptions
        data = swapped(area[2 * start:2 * (start + count)])
        if sensor and count == 16:  # The identity is the last that a master reads of a new sensor.
            sensor.start = sensor.start or time.monotonic()
        length, self.lie = 0xFFFF if self.lie else len(data), False
        return struct.pack('>BBH', node, function, length) + data

    def serve_requests(self):
        data = self.pair[0].recv(4096)
        if not data:
            raise ConnectionResetError
        self.received += data
        while len(self.received) >= (size := 6 + int.from_bytes(self.received[4:6], 'big')):
            request, self.received = self.received[:size], self.received[size:]
            if self.mute and request[6] not in self.sensors:
                self.ignored += 1
                continue
            time.sleep(0.6 * self.slow)
            reply = self.answer(request)
            self.send_in_pieces(request[:4] + struct.pack('>H', len(reply)) + reply)

    def stream(self):
        self.unsent += b''.join(sensor.frames() for sensor in self.sensors.values())
        self.pair[1].sendall(self.unsent[:-5])
        self.unsent = self.unsent[-5:]

    def obey(self, command):
        if command == 'cut':
            self.link([])
        self.lie |= command == 'lie'
        if command.startswith('jam'):
            subprocess.Popen('ip link set lo down; sleep %s; ip link set lo up' % command.split()[1], shell=True)
        self.mute |= command == 'mute'
        self.slow |= command == 'slow'
        if command.startswith('flood'):
            self.flood = Flood(float(command.split()[1]))
        if command == 'second':
            self.has_second = True
            self.discovery.sendto(SECOND_HELLO, (LOOPBACK, DISCOVERY_PORT))
        if command == 'usurp':
            self.usurper = Usurper()
        if command == 'usurped':
            return self.usurper.connections()
        if command == 'calm':
            for line in self.flood.lines:
                line.close()
        if command == 'writes':
            writes, self.writes = self.writes, []
            return ' '.join(writes) or 'none'
        return {'links': self.links, 'requests': self.requests, 'ignored': self.ignored}.get(command, 'done')

    def turn(self):
        if self.calls and not self.pair:
            self.call()
        ready = select.select([sys.stdin, self.discovery, self.listeners[0]] + self.pair[:1], [], [], 0.005)[0]
        if self.discovery in ready:
            question, asker = self.discovery.recvfrom(100)
            if question == b'QDCP\0\1\0\0' and not self.calls:
                self.discovery.sendto(HELLO, asker)
            if question == b'QDCP\0\1\0\0' and self.has_second:
                self.discovery.sendto(SECOND_HELLO, asker)
        try:
            if self.pair and self.pair[0] in ready:
                self.serve_requests()
            if self.pair:
                self.stream()
        except OSError:
            self.link([])
        if self.listeners[0] in ready:
            self.link([listener.accept()[0] for listener in self.listeners])
        if sys.stdin in ready:
            print(self.obey(input()), flush=True)


def main(client_path, role, count, rate):
    gateway = Gateway(role == 'calls', {node: Sensor(node, int(rate)) for node in range(2, 2 + int(count))})
    client = subprocess.Popen(client_path, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
    print('connect', file=client.stdin, flush=True)
    print('ready' if client.stdout.readline().strip() == '0' else 'no server', flush=True)
    while True:
        gateway.turn()


main(*sys.argv[1:])
