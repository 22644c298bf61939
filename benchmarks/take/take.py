"""Records takes of the capture example's performer, and processes them as that example does.

take.py record FOLDER FRAMES...
take.py process FOLDER FRAMES
"""

import sys
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[2] / "examples"))
import capture_session
import PyVantrace
from capture_file import Take, write_capture  # capture_session knows where it is


def record(folder, lengths):
    """The same motion, to and fro, fills all lengths, so that their frames are equally hard."""
    from head_rig import Rig  # Only rendering needs OpenCV, which loads slowly.

    rig, turn = Rig(), min(lengths) - 1
    capture_session.record_rom(rig, folder)

    def record_channel(camera):
        pictures = [rig.render(camera, frame)[0] for frame in range(turn + 1)]
        for frames in lengths:
            take = Take(channel=camera.channel, frames=frames, qp=20)
            write_capture(folder / f"take{frames}_{camera.channel}.vesk", take,
                          lambda i: pictures[turn - abs(turn - i % (2 * turn))])

    with ThreadPoolExecutor() as pool:
        list(pool.map(record_channel, rig.cameras))


if __name__ == "__main__":
    action, folder, lengths = sys.argv[1], Path(sys.argv[2]), [int(n) for n in sys.argv[3:]]
    PyVantrace.set_global_log_level(capture_session.WARNINGS)
    if action == "record":
        record(folder, lengths)
    else:
        captures = sorted(folder.glob(f"take{lengths[0]}_*.vesk"))
        capture_session.process(captures, folder / "rom.fenra", folder)
