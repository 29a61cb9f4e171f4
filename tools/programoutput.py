"""What the program prints while it opens files, for the scripts beside this one. Needs a display, or xvfb-run."""
import json, os, pathlib, shutil, signal, subprocess, tempfile, time

UNKNOWN = "nothing.is.called.so"  # its complaint is the last line


def patcher(*texts, lines=()):
    """The text of a patcher file with these boxes. A line joins two of them, by their places."""
    boxes = [{"box": {"id": f"obj-{i}", "zubclass": "newobj", "text": text, "patching_rect": [10, 10 + 30 * i, 90, 22]}}
             for i, text in enumerate(texts)]
    cords = [{"patchline": {"source": [f"obj-{a}", 0], "destination": [f"obj-{b}", 0]}} for a, b in lines]
    return json.dumps({"patcher": {"fileversion": 1, "classnamespace": "box", "boxes": boxes, "lines": cords}})


def output_of(program, files, prepare=lambda folder: [], rest=0):
    """What the program in a folder prints until all files are open, and in the seconds after that.

    It has no settings yet. `prepare` may put further files into a folder, and returns those to open.
    """
    binary = next(pathlib.Path(program).glob("*.app/Contents/Linux/zub")).resolve()
    folder = pathlib.Path(tempfile.mkdtemp())
    last = folder / "last.zubpat"
    last.write_text(patcher(UNKNOWN))
    command = [binary, *prepare(folder), *map(pathlib.Path.resolve, files), last]
    if not os.environ.get("DISPLAY"):
        command = ["xvfb-run", "-a", *command]
    output = folder / "output"
    with open(output, "w") as printed:
        running = subprocess.Popen(command, stdout=printed, stderr=subprocess.STDOUT, start_new_session=True,
                                   env={**os.environ, "HOME": str(folder), "XDG_CONFIG_HOME": ""})
        for _ in range(600):
            time.sleep(0.1)
            if f"{UNKNOWN}: " in output.read_text(errors="replace") or running.poll() is not None:
                break
        time.sleep(rest)
        ended = running.poll()
        text = output.read_text(errors="replace")
        if ended is None:
            os.killpg(running.pid, signal.SIGTERM)
        running.wait()
    shutil.rmtree(folder, ignore_errors=True)
    if ended is not None:
        text += f"\nthe program ended by itself: {ended}\n"
    return text

# Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
