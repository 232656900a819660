#pragma once

#include <QStringList>

#include "support/process.h"

namespace qelora::recbrowse {

/// An archive server and proxy on port 1802 of one address. It prints a line for each request before it answers:
/// the length, the server asked through it, and for data the name, start, duration, format bits and averaging time.
/// A sample's value is its time from the start of its channel. The channel's name says how it is delivered; "hole" has
/// nothing for any other start than its own.
inline constexpr char kArchivePeer[] = R"py(
import socket, struct, sys, threading, time
RECORD = struct.Struct('<200sq4d8f40sIId')
START = 1700000000
CHANNELS = {'год': (2000000, 1), 'split': (3, 1000), 'stall': (3, 1000), 'drop': (3, 1000), 'empty': (3, 1000),
            'many': (3, 1000), 'hole': (3, 1000), 'long': (3, 1000), 'dense': (500, 1000), 'no rate': (3, 0)}

def record(name, start, duration, rate, bits=0x120, interval=0):
    return RECORD.pack(name.encode('cp1251'), start, duration, rate, 1, 0, *[1] * 8, b'g' * 40, bits, 0, interval)

def message(code, body):
    return struct.pack('<iI', len(body) + 8, code) + body

def block(values):
    return message(0x40aaaa04, struct.pack('<IHH%df' % len(values), 0, len(values), 0, *values))

def data(peer, request, label):
    assert struct.unpack_from('<4i', request, 8) == (0, -1, 0, 0)
    name, start, duration, rate, *_, bits, _, interval = RECORD.unpack_from(request, 24)
    name = name.rstrip(b'\0').decode('cp1251')
    print(label, name, start - START, '%g' % duration, hex(bits), '%g' % interval, flush=True)
    step = interval if bits >> 9 else 1 / rate
    count = {'empty': 0, 'hole': 3000 * (start == START), 'many': 10000001}.get(name, int(duration / step + 1e-6))
    reply = message(0x30aaaa03, struct.pack('<qq', 0, count) + record(name, start, duration, rate, bits, interval))
    size = 100 if name == 'dense' else 1200
    values = [start - START + i * step for i in range(count if name != 'many' else 0)]
    blocks = [block(values[i:i + size]) for i in range(0, len(values), size)]
    if name in ('stall', 'drop'): blocks = blocks[:1]
    if name == 'long': blocks = [struct.pack('<iII', (16 << 20) + 1, 0x40aaaa04, 0)]
    reply += message(0x12345678, b'unknown') + block([]) + b''.join(blocks)
    piece = 701 if name == 'split' else len(reply)
    for i in range(0, len(reply), piece):
        peer.sendall(reply[i:i + piece])
        time.sleep(0.002)
    return name != 'drop'

def serve(peer):
    peer.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    with peer, peer.makefile('rb') as stream:
        while head := stream.read(4):
            request = head + stream.read(struct.unpack('<i', head)[0] - 4)
            label = str(len(request))
            if struct.unpack_from('<I', request, 4)[0] == 0x50bbbb05:
                label += '>' + socket.inet_ntoa(request[12:16])
                request = request[16:]
            code = struct.unpack_from('<I', request, 4)[0]
            if code == 0x30bbbb03:
                if not data(peer, request, label): return
                continue
            print(label, {0: 'probe', 0x20bbbb02: 'list'}[code], flush=True)
            records = b''.join(record(name, START, *shape) for name, shape in CHANNELS.items())
            if code: peer.sendall(message(0x20aaaa02, request[8:12] + struct.pack('<i', len(CHANNELS) + 2) + records))

threading.excepthook = lambda failure: failure.exc_type is ConnectionResetError or print(failure, flush=True)
listener = socket.create_server((sys.argv[1], 1802))
print('ready', flush=True)
while True: threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
)py";

class ArchivePeer : public test::Process {
 public:
  explicit ArchivePeer(const QString& address) : Process(test::kPython, {"-X", "utf8", "-c", kArchivePeer, address}) {
    if (ReadLine() != "ready") throw std::runtime_error("the archive's peer does not listen");
  }
};

}  // namespace qelora::recbrowse
