"""Prints a track-set file, read with nothing but `struct`."""
import struct
import sys

with open(sys.argv[1], "rb") as file:
    def take(layout):
        return struct.unpack("<" + layout, file.read(struct.calcsize("<" + layout)))

    def array(layout):
        count, again = take("ii")
        assert count == again
        return [take(layout) for _ in range(count)]

    def entries(layout):
        return sorted(take(layout) for _ in range(take("i")[0]))

    print("header", *take("iii"))
    frames = array("i")
    assert take("i") == (len(frames),)
    for (frame,) in frames:
        print("frame", frame, array("Iffi"))
    print("handles", [(hex(handle), track) for handle, track in entries("II")])
    print("tracks", entries("Iiii"))
    print("next %#x %d %d" % take("IIi"))
    assert not file.read()
