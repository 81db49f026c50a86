"""Serves a test's connector, whose `app` takes a path and a credential and gives a status and a record."""

import importlib.util
import json
import os
import py_compile
from http.server import BaseHTTPRequestHandler
from socketserver import TCPServer


def run(target, host, port):
    name, attribute = target.split(':')
    # A cached copy that is never checked: as one is, when its file is replaced by one of equal size and time.
    module = importlib.util.find_spec(name)
    if not os.path.exists(module.cached):
        py_compile.compile(module.origin, invalidation_mode=py_compile.PycInvalidationMode.UNCHECKED_HASH)
    app = getattr(importlib.import_module(name), attribute)

    class Handler(BaseHTTPRequestHandler):
        def do_GET(self):
            status, record = app(self.path, self.headers['Authorization'])
            self.send_response(status)
            self.end_headers()
            self.wfile.write(json.dumps(record).encode())

    TCPServer.allow_reuse_address = True
    TCPServer((host, port), Handler).serve_forever()
