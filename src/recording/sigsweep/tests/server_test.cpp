// The real program on its real port, judged by a client made of Python's socket and zlib.

#include <gtest/gtest.h>

#include "formats/folder_list.h"
#include "platform/folders.h"
#include "server/pathctl/suite_files.h"
#include "support/home.h"
#include "support/network.h"

namespace qelora::sigsweep {
namespace {

constexpr char kClient[] = R"py(
import contextlib, ctypes, fcntl, os, socket, struct, subprocess, sys, time, zlib
import numpy as np
program, list_path, root = sys.argv[1:]
socket.setdefaulttimeout(50)
run = root + 'запись/'
os.makedirs(run)

def write(path, data):
    with open(path, 'wb') as file: file.write(data)

def write_list(*lines):
    write(list_path, ('\ufeff' + ''.join(line + '\r\n' for line in lines)).encode())

def put(name, samples, folder=run, title='Канал', **keys):
    keys = {'COMMENT': '', 'ABSVOLT': 0.001, 'FRQ': ' 1000.000000', 'FORMAT': 'f2', **keys}
    lines = [title] + [f'{key} {value}' for key, value in keys.items() if value is not None]
    write(folder + name + '.anp', '\r\n'.join(lines).encode('cp1251'))
    write(folder + name + '.ana', samples.tobytes())

def start(*wrapper):
    return subprocess.Popen(['setpriv', '--pdeathsig', 'KILL', *wrapper, program])

def text(record, offset, size=40):
    return record[offset:offset + size].decode('utf-16le').split('\0')[0]

def outline(record):
    return np.frombuffer(record, '<f4', 200, 802).reshape(2, 100)

class Client:
    def __init__(self, host='127.0.0.1'):
        for attempt in range(2500):
            try: self.socket = socket.create_connection((host, 100)); break
            except ConnectionRefusedError: time.sleep(0.02)
        self.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.input = self.socket.makefile('rb')

    def send(self, command):
        'Returns when the server has taken the bytes, so that the next command is a receive of its own.'
        self.socket.sendall(command.encode('utf-16le') if isinstance(command, str) else command)
        port = ':%04X' % self.socket.getsockname()[1]
        def queued():
            rows = [line.split() for line in open('/proc/net/tcp')]
            return any(row[1].endswith(port) and int(row[4][:8], 16) for row in rows), \
                   any(row[2].endswith(port) and int(row[4][9:], 16) for row in rows)
        while queued()[0] or queued()[1]: time.sleep(0.002)

    def reply(self):
        length, = struct.unpack('<i', self.input.read(4))
        return zlib.decompress(self.input.read(length)) if length > 0 else length

    def ask(self, command):
        self.send(command)
        return self.reply()

    def is_ignored(self, command):
        self.send(command)
        return self.ask('GetScannerFile') == open(list_path, 'rb').read()

    def close(self):
        self.input.close()
        self.socket.close()

write_list('[n]' + run)
)py";

/// A second computer at 10.0.0.2, whose network is the current one inside `with far():`.
constexpr char kFarComputer[] = R"py(
libc = ctypes.CDLL(None)
CLONE_NEWNET = 0x40000000
near_network = os.open('/proc/self/ns/net', os.O_RDONLY)
assert libc.unshare(CLONE_NEWNET) == 0
far_network = os.open('/proc/self/ns/net', os.O_RDONLY)
assert libc.setns(near_network, 0) == 0

@contextlib.contextmanager
def far():
    assert libc.setns(far_network, 0) == 0
    yield
    assert libc.setns(near_network, 0) == 0

def shell(command): subprocess.run(command, shell=True, check=True)
with far(): shell(f'ip link add name far type veth peer name near netns /proc/{os.getpid()}/fd/{near_network} && '
                  'ip address add 10.0.0.2/24 dev far && ip link set far up')
shell('ip address add 10.0.0.1/24 dev near && ip link set near up')
)py";

class Scanner : public testing::Test {
 protected:
  void SetUp() override {
    if (!test::CanHaveOwnNetwork()) GTEST_SKIP() << test::kNoOwnNetwork;
  }

  /// A failed assertion of the script is printed with its line.
  static void Judge(const QString& script) {
    const QString path = test::WriteFile(test::ScratchPath("client.py"), kClient + script.toUtf8());
    const QString list = pathctl::ConfigPath(formats::kFolderListName);
    test::Process python("/usr/bin/unshare", test::InOwnNetwork({"env", "OPENBLAS_NUM_THREADS=1", test::kPython, path,
                                                                 platform::InstallFolder() + "sigsweep", list,
                                                                 test::ScratchPath("data/")}));
    EXPECT_EQ(python.WaitForExit(2 * test::kPatience), 0);
  }
};

TEST_F(Scanner, ServesTheListPreviewsAndSamples) {
  Judge(R"py(
ramp = np.arange(10000, dtype='<f4')
put('sig0001', ramp, CHANNEL='3\tTypeAdc 14\tNumberAdc 1\tSerial 77\tGroupName g', CONVERT='м/с2', DC=7)
put('sig0002', np.full(50, 1000, '<i2'), title='ADC 1 with a very long name', FORMAT='i', GAIN=0)
put('sig0003', np.full(150, 1000, '<i4'), FORMAT='i2', ABSVOLT=10, GAIN=1, SENSE=2, AMPL=5, DC=0.5)
noise = np.random.default_rng(1).standard_normal(7_000_050).astype('<f4')
put('sig0004', noise)
for name, keys in {'a': {'COMMENT': None}, 'b': {'FRQ': 0.5}, 'c': {'ABSVOLT': 0}, 'd': {'FORMAT': 'i1'},
                   'e': {'FORMAT': None}, 'busy': {}}.items(): put(name, ramp, **keys)
put('empty', ramp[:0])
recording = open(run + 'busy.ana', 'ab')
fcntl.lockf(recording, fcntl.LOCK_EX, 1, 1 << 62)
write_list('[n]' + run, '[n]/deleted/', '[n]/other/')
scanner = start()
client = Client()
assert client.ask('GetScannerFile\0junk') == open(list_path, 'rb').read()
assert client.is_ignored('GetNextFile')

client.send('GetFolderPreview_[n]' + run)
for _ in range(5): client.send('GetNextFile')
first, short, counts, long, end, end_again = [client.reply() for _ in range(6)]
assert len(first) == 2486 and first[:2] == b'\1\1' and end == end_again == 0
assert (text(first, 2, 400), text(first, 402, 400), first[1618:1622]) == (run, 'sig0001.ana', struct.pack('<I', 10000))
assert (outline(first) == [100 * np.arange(100) + 99, 100 * np.arange(100)]).all()
assert [text(first, at) for at in (1622, 1662, 1742, 1902, 2022, 2062, 2142, 2262, 2422)] == \
       ['Канал', '', '1000.000000', 'f2', '3', '14', '77', 'м/с2', '7']
assert short[1] == 0 and text(short, 1622) == 'ADC 1 with a very l' and (outline(short) == [1] * 50 + [0] * 50).all()
assert counts[1] == 0 and (outline(counts) == 1000.5).all()
blocks = noise[:7_000_000].reshape(100, -1)
assert (outline(long) == [blocks.max(1), blocks.min(1)]).all()

assert client.ask('GetFile_' + run + 'sig0004.ana') == noise.tobytes()
assert client.ask('GetFile_' + run + 'sig0003.ana') == np.full(150, 1000.5, '<f4').tobytes()
assert client.is_ignored('GetFile_' + run + 'a.ana') and client.ask(run + 'busy.ana') == 0
assert client.ask('GetFolderPreview_/deleted/') == 0
assert client.ask('GetScannerFile').decode() == f'\ufeff{run}\r\n/deleted/\r\n[n]/other/\r\n'
assert client.ask('ResetAllNew') == 0 and b'[n]' not in client.ask('GetScannerFile')
assert client.ask('GetFolderPreview_' + run) == first and client.ask('0') == 0 and client.ask('GetNextFile') == 0
client.send('ClearDataBaseFile')
assert client.ask('GetScannerFile') == 0 and not os.path.exists(list_path)
)py");
}

TEST_F(Scanner, ServesNothingOutsideTheListedFolders) {
  Judge(R"py(
secret = root + 'secret/'
os.makedirs(secret)
os.makedirs(run + 'below')
put('sig0001', np.ones(200, '<f4'), folder=secret)
put('sig0001', np.ones(200, '<f4'))
put('samples', np.ones(200, '<f4'))
put('header', np.ones(200, '<f4'))
def link_out(name, target):
    os.remove(run + name)
    os.symlink(secret + target, run + name)
link_out('samples.ana', 'sig0001.ana')
link_out('header.anp', 'sig0001.anp')
os.symlink(secret, run + 'door')
os.mkfifo(run + 'pipe')
noise = os.urandom(300_000)
for name, data in {'noise': noise, 'below/file': b'x', 'empty': b''}.items(): write(run + name, data)
os.chdir(secret)
scanner = start()
client = Client()
assert client.ask(run + 'noise') == noise
for path in ('/etc/passwd', '/etc/none', run + '../secret/sig0001.ana', run + 'samples.ana', run + 'door/sig0001.ana',
             run + 'door/../secret/sig0001.ana', run + 'below/file', run + 'below', run + 'pipe', list_path):
    assert client.ask(path) == 0, path
for folder in (secret, run + '../secret/', run + 'door/', ''):
    assert client.ask('GetFolderPreview_' + folder) == 0, folder
assert client.is_ignored(run + 'empty') and client.is_ignored(run + 'none') and client.is_ignored('00')
assert client.is_ignored('sig0001.ana')
assert text(client.ask('GetFolderPreview_' + run), 402) == 'sig0001.ana' and client.ask('GetNextFile') == 0
link_out('sig0001.ana', 'sig0001.ana')
assert client.ask('GetFile_' + run + 'sig0001.ana') == 0
)py");
}

TEST_F(Scanner, JudgesTheFileThatItOpenedAndFollowsNoFolderThatBecameALink) {
  Judge(R"py(
import threading
secret, moved = root + 'secret/', root + 'moved/'
for folder, value in {secret: 9, moved: 1, run: 1}.items():
    os.makedirs(folder, exist_ok=True)
    put('sig0001', np.full(200, value, '<f4'), folder=folder, title=str(value))
write_list(run, moved)
scanner = start()
client = Client()
own = open(run + 'sig0001.ana', 'rb').read()
assert client.ask(moved + 'sig0001.ana') == own
for there in ('secret', 'none'):
    assert client.ask(root + there + '/../moved/sig0001.ana') == 0, there

os.rename(moved, root + 'away')
os.symlink(secret, moved[:-1])
for command in (moved + 'sig0001.ana', moved + 'none', secret + 'sig0001.ana', 'GetFolderPreview_' + moved):
    assert client.ask(command) == 0, command

for kind in ('ana', 'anp'): os.symlink(secret + 'sig0001.' + kind, run + 'link' + kind)
def exchange():
    AT_FDCWD, RENAME_EXCHANGE, libc = -100, 2, ctypes.CDLL(None)
    while True:
        for kind in ('ana', 'anp'):
            libc.renameat2(AT_FDCWD, os.fsencode(run + 'link' + kind), AT_FDCWD, os.fsencode(run + 'sig0001.' + kind),
                           RENAME_EXCHANGE)
threading.Thread(target=exchange, daemon=True).start()
def ask(command):
    client.socket.sendall(command.encode('utf-16le'))
    return client.reply()
answers, previews = set(), set()
for attempt in range(5000):
    answers.add(ask(run + 'sig0001.ana'))
    if attempt % 5 == 0 and (record := ask('GetFolderPreview_' + run)):
        previews.add((text(record, 1622), outline(record).max()))
    if attempt >= 500 and len(answers) > 1 and previews: break
assert answers == {0, own} and previews == {('1', 1)}, previews
)py");
}

TEST_F(Scanner, OutlivesBadClientsAndSaysFarewell) {
  Judge(R"py(
write(run + 'large', os.urandom(12_000_000))
scanner = start()
client = Client()
assert client.is_ignored(b'\xff') and client.is_ignored(b'\x00\xd8\xfe\xff\x01' * 999)
assert Client().input.read(1) == b'' and client.ask('0') == 0
assert start().wait() == 0

client.send(run + 'large')
client.input.read(100)
client.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack('ii', 1, 0))
client.close()
for _ in range(20):
    client = Client()
    assert client.ask('0') == 0
    client.close()

client = Client()
assert client.ask('0') == 0
scanner.terminate()
assert client.input.read() == bytes(4) and scanner.wait() == 0
assert os.path.getsize(os.path.dirname(list_path) + '/signalscannerparams.cfg') == 814
)py");
}

TEST_F(Scanner, ForwardsToTheScannerOfAnotherComputer) {
  Judge(QString(kFarComputer) + R"py(
put('sig0001', np.ones(200, '<f4'))
put('sig0002', np.arange(200, dtype='<f4'))
far_list = open(list_path, 'rb').read()
os.makedirs(root + 'runtime', 0o700)
with far(): other = start('env', 'QELORA_RUNTIME=' + root + 'runtime')
Client('10.0.0.2').close()
scanner = start('env', 'QELORA_HOME=' + root + 'home')
client = Client()
assert client.ask('GetScannerFile') == 0
assert client.ask('Proxy:10.0.0.2_GetScannerFile') == client.ask('GetScannerFileProxy:10.0.0.2') == far_list
assert text(client.ask('Proxy:10.0.0.2_GetFolderPreview_' + run), 402) == 'sig0001.ana'
assert text(client.ask('Proxy:10.0.0.2_GetNextFile'), 402) == 'sig0002.ana'
client.send('Proxy:10.0.0.2_unknown')
assert client.ask('0') == 0
assert client.ask('Proxy:10.0.0.2_GetFile_' + run + 'sig0002.ana') == np.arange(200, dtype='<f4').tobytes()
assert client.ask('Proxy:10.0.0.2_/etc/passwd') == 0
# On loopback the echo request itself comes in before its reply. The scanner then refuses itself as a second client.
assert client.ask('Proxy:127.0.0.1_GetScannerFile') == 0
# No route, no host name, and a silent address, for which only "host unreachable" comes back.
assert [client.ask(f'Proxy:{host}_0') for host in ('10.9.9.9', '', '10.0.0.9')] == [-2, -2, -2]
other.terminate()
other.wait()
assert client.ask('Proxy:10.0.0.2_0') == -1
)py");
}

TEST_F(Scanner, GivesThePlaceOfAClientWhoseComputerHasVanishedToTheNext) {
  Judge(QString(kFarComputer) + R"py(
scanner = start()
with far(): vanished = Client('10.0.0.1')
assert vanished.ask('GetScannerFile')
shell('ip link set near down')
def is_admitted():
    client = Client()
    try: return client.ask('GetScannerFile')
    except (OSError, struct.error): return False
    finally: client.close()
assert not is_admitted()
end = time.monotonic() + 45
while not is_admitted(): assert time.monotonic() < end; time.sleep(0.5)
)py");
}

TEST_F(Scanner, ChecksWhatItRelays) {
  Judge(QString(kFarComputer) + R"py(
with far():
    peer = socket.create_server(('', 100))
    echoes = socket.socket(socket.AF_INET, socket.SOCK_RAW, socket.IPPROTO_ICMP)
scanner = start()
client = Client()
def forward():
    client.send('Proxy:10.0.0.2_a_b')
    connection = peer.accept()[0]
    assert connection.recv(100) == 'a_b'.encode('utf-16le')
    return connection

def block(packed): return struct.pack('<i', len(packed)) + packed
good = block(zlib.compress(b'payload'))
packer = zlib.compressobj()
megabyte = lambda: packer.compress(bytes(1 << 20)) + packer.flush(zlib.Z_FULL_FLUSH)
bomb = megabyte() + megabyte() * 1024 + b'\3\0' + struct.pack('>HH', (1025 << 20) % 65521, 1)
for answer, expected in [(good, b'payload'), (b'', 0), (struct.pack('<i', -2), -2), (b'\1\0', -1), (good[:-1], -1),
                         (struct.pack('<i', 2**31 - 1), -1), (block(b'garbage'), -1), (block(bomb), -1)]:
    with forward() as connection: connection.sendall(answer)
    assert client.reply() == expected, answer[:20]

request = echoes.recv(100)[20:]
assert request[:2] + request[4:] == struct.pack('>HHH', 0x800, scanner.pid & 0xFFFF, 1) + b'"Hello!" from Asio ping.'
with forward() as connection:
    assert client.ask('0') == 0
    connection.sendall(good)
    assert client.reply() == b'payload'
# Half a reply holds the next command back until its sender has left. It is passed on all the same.
with forward() as connection:
    connection.sendall(good[:5])
    time.sleep(0.05)
    client.send('Proxy:10.0.0.2_last')
    client.close()
    with peer.accept()[0] as last: assert last.recv(100) == 'last'.encode('utf-16le')
client = Client()
with forward() as connection:
    scanner.terminate()
    assert connection.recv(100) == bytes(4) and scanner.wait() == 0

# As a user without capabilities, who was given the port and the echo by the two settings of the user's page.
shell('echo 100 > /proc/sys/net/ipv4/ip_unprivileged_port_start; echo 0 0 > /proc/sys/net/ipv4/ping_group_range')
scanner = start('--bounding-set=-all')
client = Client()
assert client.ask('Proxy:10.9.9.9_0') == -2
with forward() as connection: connection.sendall(good)
assert client.reply() == b'payload'
)py");
}

}  // namespace
}  // namespace qelora::sigsweep
