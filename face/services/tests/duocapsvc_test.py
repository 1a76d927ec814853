"""Tries the dual-camera service with simulated cameras."""
import base64
import os
import socket
import sys
import time

from service_runner import ServiceTest, main


class DuoCaptureService(ServiceTest):
    def setUp(self):
        super().setUp()
        self.control = os.path.join(self.folder.name, "control")
        self.start(os.environ["SIMULATED_CAMERA"], "--camera", "1E4E:0109@1", "--camera",
                   "1E4E:0110@2", "--size", "640x480", "--control", self.control, "--")

    def next_frames(self, client, count):
        """How many of the next frames came from each camera."""
        cameras = {"1": 0, "2": 0}
        for _ in range(count):
            command, camera, picture = client.receive()
            self.assertEqual(command, "fcd_camera_data_ws")
            self.assertTrue(base64.b64decode(picture).startswith(b"\xff\xd8"))
            cameras[camera] += 1
        return cameras

    def ask(self, client, *fields):
        """An answer may come behind frames."""
        client.send(*fields)
        while True:
            answer = client.receive()
            if answer[0] == fields[0]:
                return answer[1:]

    def test_sends_frames_to_those_who_opened_the_cameras(self):
        viewer, other = self.client(), self.client()
        self.assertEqual(len(self.ask(viewer, "fcd_list_camera_device_ws")), 3)
        self.assertEqual(self.ask(viewer, "fcd_open_camera_ws", 0, 7), ["-1"])
        self.assertEqual(self.ask(viewer, "fcd_init_capture_ws"), ["0"])
        self.assertEqual(self.ask(viewer, "fcd_open_camera_ws", 0, 1), ["0"])
        frames = self.next_frames(viewer, 40)
        self.assertGreater(min(frames.values()), 5)

        self.assertEqual(self.ask(other, "fcd_open_camera_ws", 1, -1), ["-2"])
        self.assertEqual(self.ask(other, "fcd_open_camera_ws", 0, 1), ["0"])
        self.assertEqual(self.ask(viewer, "fcd_close_camera_ws"), ["0"])
        self.next_frames(other, 10)
        self.assertEqual(self.ask(other, "fcd_uninit_capture_ws"), ["0"])
        self.assertEqual(self.ask(other, "fcd_open_camera_ws", 1, -1), ["0"])  # free again
        self.assertEqual(self.next_frames(other, 5), {"1": 5, "2": 0})
        self.assertEqual(self.ask(other, "fcd_init_capture_ws"), ["0"])  # begins anew
        self.assertEqual(self.ask(viewer, "fcd_open_camera_ws", 0, -1), ["0"])

    def test_waits_for_the_first_picture(self):
        def tell(order):
            with socket.socket(socket.AF_UNIX) as control:
                control.connect(self.control)
                control.sendall(order)
                control.shutdown(socket.SHUT_WR)
                control.recv(100)
        client = self.client()
        tell(b"stall")
        client.send("fcd_open_camera_ws", 0, -1)
        time.sleep(1.5)
        tell(b"resume")
        self.assertEqual(client.receive(), ["fcd_open_camera_ws", "0"])
        self.next_frames(client, 3)

    def test_has_no_liveness_check(self):
        client = self.client()
        for command in (("fcd_start_capture_picture_m_ws", 2, 5), ("fcd_stop_capture_force_ws",)):
            self.assertEqual(client.ask(*command), ["-101"])
        self.assertEqual(client.ask("fcd_unknown_ws"), ["-3"])


if __name__ == "__main__":
    main(sys.argv)
