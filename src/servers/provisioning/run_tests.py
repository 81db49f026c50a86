"""Runs the tests of this folder, its classes side by side: they spend their time starting programs."""

import subprocess
import sys
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

FOLDER = Path(__file__).parent


def class_names(suite):
    if isinstance(suite, unittest.TestCase):
        return {suite.id().rpartition('.')[0]}
    return set().union(*map(class_names, suite))


def run(name):
    command = [sys.executable, '-B', '-m', 'unittest', name]
    result = subprocess.run(command, cwd=FOLDER, capture_output=True, text=True)
    print(f'{name}: ' + (result.stderr if result.returncode else ' '.join(result.stderr.splitlines()[-3:])))
    return result.returncode


loader = unittest.TestLoader()
names = sorted(class_names(loader.discover(str(FOLDER))))
if loader.errors or not names:
    sys.exit('\n'.join(loader.errors) or 'No tests were found')
with ThreadPoolExecutor(len(names)) as pool:
    sys.exit(any(list(pool.map(run, names))))
