"""Prints the id of the process at the other end of a connected Unix socket.

The socket is standard input, or the descriptor whose number is given.
"""

import os
import socket
import struct
import sys

SOL_LOCAL = 0  # macOS
LOCAL_PEERPID = 2

descriptor = int(sys.argv[1]) if len(sys.argv) > 1 else 0
# The flag belongs to the connection, not to this process: whoever handed it over would block with it.
os.set_blocking(descriptor, False)

with socket.socket(fileno=os.dup(descriptor)) as connection:
    if sys.platform == "darwin":
        pid = connection.getsockopt(SOL_LOCAL, LOCAL_PEERPID)
    else:
        credentials = connection.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, struct.calcsize("3i"))
        pid = struct.unpack("3i", credentials)[0]

if pid <= 0:
    sys.exit(1)
print(pid)
