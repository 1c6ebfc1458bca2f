"""Measures what the installed agent costs a machine while it has nothing to do, beside a monitoring
agent that does nothing either (the package zabbix-agent).

    python3 bench/idle.py build/release [SECONDS]
"""

import os
import subprocess
import sys
import tempfile
import time
from dataclasses import dataclass
from pathlib import Path

SOURCE = Path(__file__).resolve().parent.parent
sys.path.insert(0, str(SOURCE / "tests"))

from installed import installed, running  # noqa: E402

SETTLING = 65  # seconds: every minute the agent gives back what it doesn't need


@dataclass
class Cost:
    memory: int  # KiB; of what processes share, each has its part
    wakes: int
    ticks: int


def processes_below(process):
    children = [child for task in Path(f"/proc/{process}/task").iterdir()
                for child in (task / "children").read_text().split()]
    return [process, *(below for child in children for below in processes_below(int(child)))]


def field(path, name):
    return sum(int(line.split()[1]) for line in path.read_text().splitlines()
               if line.startswith(name + ":"))


def cost(process):
    total = Cost(0, 0, 0)
    for below in processes_below(process):
        folder = Path(f"/proc/{below}")
        total.memory += field(folder / "smaps_rollup", "Pss")
        total.wakes += sum(field(task / "status", "voluntary_ctxt_switches")
                           for task in (folder / "task").iterdir())
        total.ticks += sum(map(int, (folder / "stat").read_text().rpartition(")")[2].split()[11:13]))
    return total


def main(build, seconds=30):
    with tempfile.TemporaryDirectory() as folder, installed(build) as (machine, appliance):
        settings = Path(folder) / "agent.conf"
        settings.write_text(f"Server=127.0.0.1\nListenIP=127.0.0.1\nListenPort=20050\n"
                            f"LogFile={folder}/log\n"
                            f"PidFile={folder}/pid\nAllowRoot=1\n")
        appliance.wait("thinHarlenStatsUpdate")
        with running("zabbix_agentd", "-f", "-c", settings, stdout=subprocess.DEVNULL) as other:
            time.sleep(SETTLING)
            measured = {"harlen-client": machine.supervisor, "zabbix_agentd": other.pid}
            before = {name: cost(process) for name, process in measured.items()}
            time.sleep(seconds)
            for name, process in measured.items():
                after = cost(process)
                share = (after.ticks - before[name].ticks) / os.sysconf("SC_CLK_TCK") / seconds
                print(f"{name}: {after.memory} KiB, "
                      f"{(after.wakes - before[name].wakes) / seconds:.1f} wake-ups a second, "
                      f"{share:.2%} of a processor")


if __name__ == "__main__":
    main(Path(sys.argv[1]).resolve(), *map(int, sys.argv[2:]))
