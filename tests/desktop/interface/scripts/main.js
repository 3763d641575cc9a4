// Watches the program for a moment, then asks it to end. The test waits for that.
import { frames_wanted } from "./wish.js";

const socket = new WebSocket(`ws://${location.host}/ws/telemetry`);
let frames = 0;
socket.onmessage = ({ data }) => {
    if (JSON.parse(data).instrument === "piano" && ++frames === frames_wanted)
        fetch("/api/app/exit", { method: "POST" });
};
