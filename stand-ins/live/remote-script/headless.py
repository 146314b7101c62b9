"""Starts the stand-in for Live with the same arguments; see ../README.md."""

import os
import sys
from pathlib import Path

here = Path(__file__).resolve()
program = here.parent.parent / "main.ts"
own = here.parents[3] / "node_modules" / ".bin" / "node"
node = os.environ.get("KESTRIN_NODE") or (str(own) if own.exists() else None)
if not node:
    sys.exit("Vantoro isn't installed yet: run npm install in its folder first")
arguments = [node, str(program), *sys.argv[1:]]
if os.name == "nt":
    # Windows can't replace a running program: this one stays and passes the end on.
    import subprocess

    sys.exit(subprocess.run(arguments).returncode)
os.execv(node, arguments)
