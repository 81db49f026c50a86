#!/bin/sh
# Installs Python 3.10 or newer with venv on a Linux host, and proves that it can build an environment.
#
# The shell reads this script from its standard input. A command that read from there too would eat the
# rest of it, and the script would end well without its check: so every command gets an input of its own.
set -eu

fail() {
  echo "$1" >&2
  exit 1
}

has() {
  command -v "$1" >/dev/null 2>&1
}

if [ "$(id -u)" = 0 ]; then
  prefix=
elif has sudo && sudo -n true </dev/null 2>/dev/null; then
  prefix='sudo -n'
else
  fail 'Python installation requires root or passwordless sudo'
fi

as_root() {
  $prefix "$@" </dev/null
}

if has apt-get; then
  # sudo drops the environment, so the variable is set behind it.
  as_root env DEBIAN_FRONTEND=noninteractive apt-get update
  as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y python3 python3-venv
elif has dnf; then
  as_root dnf install -y python3 python3-pip
elif has yum; then
  as_root yum install -y python3 python3-pip
elif has apk; then
  as_root apk add python3 py3-pip
elif has pacman; then
  as_root pacman -S --needed --noconfirm python python-pip
elif has zypper; then
  as_root zypper --non-interactive install python3 python3-pip
else
  fail 'Unsupported package manager; install Python 3.10+ with venv manually'
fi

# -I: a file in the home folder may have the name of a module.
python3 -I -c '
import json, sys, tempfile

if sys.version_info < (3, 10):
    sys.exit("Repository Python is older than 3.10; install a supported Python before retrying")

import venv

with tempfile.TemporaryDirectory(prefix="vantle-python-check-") as folder:
    venv.create(folder, with_pip=True)
print(json.dumps({"ok": True, "message": "Python 3 / venv verified"}))
' </dev/null
