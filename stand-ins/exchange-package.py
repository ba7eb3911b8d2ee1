"""Another program's view of the file in which a doctor's records travel.

    python3 exchange-package.py write FILE FOLDER < PASSWORD
    python3 exchange-package.py read FILE FOLDER < PASSWORD

It shares nothing with the application's own writer and reader, which the tests check against it.
"""
import gzip
import os
import struct
import sys
import unicodedata
from pathlib import Path

from cryptography.hazmat.primitives.ciphers.aead import AESGCM
from cryptography.hazmat.primitives.kdf.scrypt import Scrypt


def cipher(password, log_n, r, p, salt):
    key = Scrypt(salt=salt, length=32, n=2**log_n, r=r, p=p).derive(
        unicodedata.normalize("NFKC", password).encode()
    )
    return AESGCM(key)


def read(file, folder, password):
    data = file.read_bytes()
    magic, version, log_n, r, p, salt, iv = struct.unpack(">4s4B16s12s", data[:36])
    assert (magic, version) == (b"VNX1", 1), "not a package"
    # The tag is the last 16 bytes, where AESGCM expects it.
    stream = gzip.decompress(cipher(password, log_n, r, p, salt).decrypt(iv, data[36:], None))
    at = 0
    while stream[at] == 1:
        (length,) = struct.unpack(">H", stream[at + 1 : at + 3])
        name = stream[at + 3 : at + 3 + length].decode()
        (size,) = struct.unpack(">Q", stream[at + 3 + length : at + 11 + length])
        at += 11 + length
        target = folder / name
        target.parent.mkdir(parents=True, exist_ok=True)
        target.write_bytes(stream[at : at + size])
        at += size
    assert stream[at] == 0 and at + 1 == len(stream), "bad end"


def write(file, folder, password):
    stream = b""
    for path in sorted(folder.rglob("*")):
        if path.is_file():
            name, body = path.relative_to(folder).as_posix().encode(), path.read_bytes()
            stream += struct.pack(">BH", 1, len(name)) + name + struct.pack(">Q", len(body)) + body
    salt, iv = os.urandom(16), os.urandom(12)
    text = cipher(password, 14, 8, 2, salt).encrypt(iv, gzip.compress(stream + b"\0"), None)
    file.write_bytes(struct.pack(">4s4B16s12s", b"VNX1", 1, 14, 8, 2, salt, iv) + text)


if __name__ == "__main__":
    action, file, folder = sys.argv[1:]
    {"read": read, "write": write}[action](Path(file), Path(folder), sys.stdin.read())
