"""A module on the network, with four inputs that count, and that cuts all it writes into odd pieces.

Arguments: address, command port, identity word, length of the greeting, first lost frame, count of lost frames.
It prints "ready", "mask N" for each start of the ADC, "stop" for each stop since, and "cut" when a connection ends
unanswered behind the greeting, or in a card's file, which never ends here.

Each port has room for one connection, and refuses the next until it has noticed the end of the last.
"""

import itertools
import socket
import struct
import sys
import threading
import time

address = sys.argv[1]
port, identity, greeting_length, first_lost, lost = map(int, sys.argv[2:])
is_tezo = identity < 5
started = threading.Event()


def tell(line):
    """At once, so that no other thread's line gets between the text and its end."""
    sys.stdout.write(line + "\n")
    sys.stdout.flush()


def write(link, data):
    for size in itertools.cycle((1, 7, 333, 1021, 3)):
        if not data:
            return
        link.sendall(data[:size])
        data = data[size:]


def commands(link):
    heard = False
    while len(request := link.recv(1024, socket.MSG_WAITALL)) == 1024:
        heard = True
        code, _, adc_action = struct.unpack_from("<3H", request)
        answer = bytearray(request)
        struct.pack_into("<5H", answer, 8, 1, 0, 0, 4, 0)
        struct.pack_into("<2I", answer, 300, 77, identity)
        write(link, answer)
        while code == 272:
            link.sendall(struct.pack("<2HI", 273, 0, 504).ljust(1024, b"f"))
        if code == 18 and adc_action == 1:
            tell(f"mask {struct.unpack_from('<I', request, 20)[0]}")
            started.set()
        if code == 18 and adc_action == 0xFFFF and started.is_set():
            tell("stop")
    if not heard:
        raise ConnectionError


def samples(link):
    started.wait()
    words = 504 if is_tezo else 480
    counter = itertools.cycle(range(1, 30001))
    for number in range(0 if is_tezo else 1, first_lost + lost + 20):
        values = list(itertools.islice(counter, words))
        if not first_lost <= number < first_lost + lost:
            write(link, struct.pack(f"<{words}h", *values).ljust(1016, b"\0") + struct.pack("<Q", number))
    link.recv(1)


def serve(listener, talk):
    while True:
        with listener.accept()[0] as link:
            place = listener.getsockname()
            listener.close()
            link.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            try:
                write(link, struct.pack("<I", greeting_length) + b"g" * greeting_length)
                talk(link)
            except ConnectionError:
                tell("cut")
        time.sleep(0.05)
        listener = socket.create_server(place)


offsets = (0, 512, 1536) if is_tezo else (0, 1, 2)
for offset, talk in zip(offsets, (commands, samples, lambda link: link.recv(1))):
    threading.Thread(target=serve, args=(socket.create_server((address, port + offset)), talk), daemon=True).start()
tell("ready")
sys.stdin.read()
