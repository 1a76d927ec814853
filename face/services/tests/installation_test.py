"""Installs the project into an empty folder and tries the services that people find there."""
import os
import re
import subprocess
import sys
import tempfile

from service_runner import ServiceTest, main


class Installation(ServiceTest):
    @classmethod
    def setUpClass(cls):
        place = tempfile.TemporaryDirectory()
        cls.addClassCleanup(place.cleanup)
        cls.programs = os.path.join(place.name, "bin")
        subprocess.run([os.environ["CMAKE"], "--install", cls.program, "--prefix", place.name],
                       stdout=subprocess.DEVNULL, check=True)

    def start_installed(self, name):
        """With the settings that came along, but for the port."""
        self.service = os.path.join(self.programs, name)
        path = os.path.join(os.path.dirname(os.path.realpath(self.service)), "websocket.ini")
        with open(path) as file:
            settings = file.read()
        with open(path, "w") as file:
            file.write(re.sub(r"(?m)^ServerPort=.*", f"ServerPort={self.port}", settings))
        self.launch()
        return self.client()

    def test_finds_faces(self):
        self.assertEqual(self.start_installed("facematchsvc").ask("fr_init_al_ws"), ["0"])

    def test_opens_cameras(self):
        self.assertEqual(self.start_installed("duocapsvc").ask("fcd_init_capture_ws"), ["0"])


if __name__ == "__main__":
    main(sys.argv)
