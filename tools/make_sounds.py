#!/usr/bin/env python3
"""Writes the alert sounds of data/sounds/. Each is a few struck notes; a new sound is a new row of SOUNDS."""
import math
import pathlib
import struct
import wave

RATE = 16000
PEAK = 0.5  # of full scale: an alert should not startle

# A timbre is its partials: (multiple of the pitch, loudness, how many times faster than the note it dies away).
SOFT = [(1, 1, 1), (2, 0.2, 2)]
BELL = [(1, 1, 1), (2, 0.4, 1.5), (2.76, 0.25, 2.5), (5.4, 0.08, 4)]
WOOD = [(1, 1, 1), (3.9, 0.3, 3)]

# name: (timbre, seconds that a note sounds, [(start in seconds, pitch in Hz)])
SOUNDS = {
    "Default": (SOFT, 0.45, [(0, 659.3), (0.11, 880.0)]),
    "Bell": (BELL, 0.9, [(0, 784.0)]),
    "Chime": (BELL, 0.55, [(0, 523.3), (0.1, 659.3), (0.2, 784.0)]),
    "Knock": (WOOD, 0.12, [(0, 220.0), (0.15, 220.0)]),
    "Farewell": (SOFT, 0.45, [(0, 659.3), (0.14, 440.0)]),
}


def note(timbre, seconds, pitch):
    for i in range(int(seconds * RATE)):
        t = i / RATE
        edges = min(1, t / 0.004) * min(1, (seconds - t) / 0.02)  # or both ends would click
        yield edges * sum(
            loudness * math.exp(-5 * decay * t / seconds) * math.sin(math.tau * multiple * pitch * t)
            for multiple, loudness, decay in timbre
        )


directory = pathlib.Path(__file__).resolve().parent.parent / "data" / "sounds"
for name, (timbre, seconds, notes) in SOUNDS.items():
    mix = [0.0] * (int((notes[-1][0] + seconds) * RATE) + 1)
    for start, pitch in notes:
        for i, sample in enumerate(note(timbre, seconds, pitch), int(start * RATE)):
            mix[i] += sample
    scale = PEAK * 32767 / max(map(abs, mix))
    with wave.open(str(directory / f"{name}.wav"), "wb") as file:
        file.setparams((1, 2, RATE, 0, "NONE", ""))
        file.writeframes(struct.pack(f"<{len(mix)}h", *(round(sample * scale) for sample in mix)))
