"""The four modules in one interpreter."""

import unittest

import harness
import PyFenraExport
import PyFenraProcess
import PyVantrace
import PyVesk

NAMES = ["PyFenraProcess", "PyFenraExport", "PyVesk", "PyVantrace"]
USE_ALL = """
import sys, warnings
warnings.simplefilter("error")
for name in sys.argv[1:]:
    globals()[name] = __import__(name)
print(PyFenraProcess.FenraProcess().points(), PyFenraExport.FenraExport().points(),
      PyVesk.VeskReader().get_properties())
"""


class Modules(harness.TestCase):
    def test_import_in_any_order(self):
        for first in range(len(NAMES)):
            order = NAMES[first:] + NAMES[:first]
            self.assertEqual(harness.run_python(USE_ALL, *order), "[] [] {}\n")

    def test_numpy_scalars_work_whatever_was_imported(self):
        for module, call in (
            ("PyVantrace", "set_global_log_level(numpy.int16(4))"),
            ("PyFenraExport", "FenraExport().camera_name(numpy.uint8(0))"),
            ("PyFenraExport", "FenraExport().index_from_timecode([*map(numpy.int8, range(4)),"
             " numpy.float32(0.5)])"),
            ("PyFenraExport", "FenraExport().export_c3d('/', numpy.bool_(True), numpy.int64(0))"),
            ("PyVesk", "VeskReader().get_frame_header(numpy.int64(0))"),
        ):  # fmt: skip
            for others in ("", "PyVesk, PyFenraProcess, "):
                with self.subTest(call, others=others):
                    harness.run_python(f"import numpy, {others}{module}\n{module}.{call}")

    def test_vesk_needs_numpy(self):
        code = """
import os, sys
sys.modules["numpy"], sys.stderr = None, open(os.devnull, "w")
try:
    import PyVesk
except ImportError as error:
    print(error)
"""
        self.assertEqual(harness.run_python(code), "numpy.core.multiarray failed to import\n")

    def test_one_log_level_serves_all(self):
        self.addCleanup(PyVantrace.set_global_log_level, 4)
        for level, errors, details in ((0, 0, 0), (2, 2, 0), (5, 2, 1)):
            self.assertIsNone(PyVantrace.set_global_log_level(level))
            with harness.captured(harness.STDERR) as log:
                for project in (PyFenraProcess.FenraProcess(), PyFenraExport.FenraExport()):
                    project.export_c3d(self.folder / "none.c3d", False, False)
                PyVesk.VeskReader().read_burn_in(0)
            self.assertEqual(log.text.count("Export C3D | Could not determine"), errors)
            self.assertEqual(log.text.count("FenraQuarnelCache not created."), details)
        for level in ("3", 3.0, None):
            self.assertArgumentError(PyVantrace.set_global_log_level, level)

    def test_help_shows_python_signatures_only(self):
        text = PyFenraProcess.FenraProcess.export_c3d.__doc__
        for expected in ("(str)filename", "-> bool", "to a c3d file.", "to c3d file."):
            self.assertIn(expected, text)
        self.assertNotIn("C++", text)
        self.assertFalse(hasattr(PyFenraExport.FenraExport, "track"))

    def test_a_daemon_thread_may_be_in_a_call_at_exit(self):
        code = """
import threading, time, PyFenraExport
def work(project):
    while True:
        project.frame_rate()
for _ in range(4):
    threading.Thread(target=work, args=[PyFenraExport.FenraExport()], daemon=True).start()
time.sleep(0.05)
"""
        harness.run_python(code)


if __name__ == "__main__":
    unittest.main()
