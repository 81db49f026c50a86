# "performance": one sample of what /proc says.

import os
import re
import shutil
import time
from pathlib import Path


def sample_performance(body):
    require(Path('/proc/stat').exists(), '此系统不提供性能数据（缺少 /proc）')
    began, (busy_before, all_before), traffic_before = time.monotonic(), processor_ticks(), traffic()
    time.sleep(0.5)
    seconds, (busy, ticks), traffic_now = time.monotonic() - began, processor_ticks(), traffic()
    busy, ticks = busy - busy_before, ticks - all_before
    memory = {name: int(size) * 1024 for name, size in re.findall(r'(\w+):\s+(\d+) kB', proc('meminfo'))}

    def usage(total, free):
        return {'totalBytes': memory.get(total, 0), 'usedBytes': memory.get(total, 0) - memory.get(free, 0)}

    def interface(name):
        received, sent = traffic_now[name]
        received_before, sent_before = traffic_before.get(name, (received, sent))
        return {
            'name': name,
            'receivedBytes': received,
            'sentBytes': sent,
            'receiveBytesPerSecond': max(0, round((received - received_before) / seconds)),
            'sendBytesPerSecond': max(0, round((sent - sent_before) / seconds)),
        }

    return {'ok': True, 'performance': {
        'sampledAt': int(time.time()),
        'cores': os.cpu_count(),
        'cpuPercent': round(100 * busy / ticks, 1) if ticks > 0 else None,
        'loadAverage': list(os.getloadavg()),
        'uptimeSeconds': int(float(proc('uptime').split()[0])),
        'memory': usage('MemTotal', 'MemAvailable' if 'MemAvailable' in memory else 'MemFree'),
        'swap': usage('SwapTotal', 'SwapFree'),
        'disks': disks(),
        'network': [interface(name) for name, counts in traffic_now.items() if any(counts)],
    }}


def processor_ticks():
    """Busy ticks and all ticks since the start. The guests' are counted in the user's already."""
    ticks = [int(count) for count in proc('stat').split()[1:9]]
    idle = ticks[3] + ticks[4]
    return sum(ticks) - idle, sum(ticks)


def traffic():
    """Bytes received and sent by each interface, but for the loopback and the containers' own ends."""
    rows = (line.replace(':', ' ').split() for line in proc('net/dev').splitlines()[2:])
    return {row[0]: (int(row[1]), int(row[9])) for row in rows if not re.match(r'lo$|veth', row[0])}


def disks():
    """Each real disk once, under the first folder where it is mounted."""
    folders = {}
    for line in proc('mounts').splitlines():
        device, folder, kind = line.split()[:3]
        folder = re.sub(r'\\([0-7]{3})', lambda code: chr(int(code.group(1), 8)), folder)
        real = device.startswith('/dev/') and kind != 'squashfs'
        if (real or folder == '/' and kind != 'rootfs') and os.path.isdir(folder):
            folders.setdefault(device, folder)
    sizes = ((folder, shutil.disk_usage(folder)) for folder in folders.values())
    return [{'path': folder, 'usedBytes': size.used, 'totalBytes': size.total} for folder, size in sizes]


def proc(name):
    return decoded(Path('/proc', name).read_bytes())
