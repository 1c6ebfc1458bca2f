"""The connection on which an agent asks for its next build."""

import io
import json
import tarfile
from hashlib import sha256
from pathlib import Path

from frames import Malformed


class Upgrade:
    BEGINNING = "asksForBuild"
    ACTIONS = "build", "line", "install"

    def __init__(self, say, happened):
        self._say = say
        self._happened = happened
        self._request = None  # the agent's, for an installer

    async def read(self, reader):
        line = await self._read_line(reader)
        if line == "need update":  # as agents ask an appliance before 25.1
            self._request = None
            return "needsUpdate", {"update_token": await self._read_line(reader),
                                   "platform": await self._read_line(reader)}
        if line == "need update v2":
            self._request = json.loads(await self._read_line(reader))
            return "needsUpdate", self._request
        if line in ("good", "leaving"):
            return line, {}
        raise Malformed(f"{line!r}")

    async def _read_line(self, reader):
        return (await reader.readuntil(b"\n"))[:-1].decode()

    def receive(self, message):
        event, details = message
        self._happened(event, **details)

    def build(self, installer):
        """Sends the build that a file installs, as the one that the agent should have."""
        content = Path(installer).read_bytes()
        archive = io.BytesIO(content[content.index(b"\x1f\x8b"):])  # behind a script
        with tarfile.open(fileobj=archive, mode="r|gz") as files:
            build = next(file for file in files if file.name == "./build")
            self.line("".join(f"{line.partition('=')[2]};" for line
                              in files.extractfile(build).read().decode().splitlines()))

    def line(self, text):
        """Sends a line, such as the build that the agent should have: 25.1;r2;d2;|winNT-64=r2"""
        self._say(f"{text}\n".encode())

    def install(self, file, filename="", args=(), behavior=0, length=None):
        """Answers a request for an installer with a file. With length=NUMBER it holds the rest
        back."""
        content, name = Path(file).read_bytes(), filename or Path(file).name
        if self._request is None:
            self._say(f"{name}\n{len(content)}\n{' '.join(args)}\n".encode())
        else:
            self.line(json.dumps({"filename": name, "filesize": len(content), "args": args,
                                  "execution_behavior": int(behavior)}))
            if self._request.get("cached_hash") == "sha256:" + sha256(content).hexdigest():
                return self.line("not modified")
        self.line("data follows")
        self._say(content[:length and int(length)])
