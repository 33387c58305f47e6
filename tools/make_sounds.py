"""Writes the sound files for events of the scanner: make_sounds.py FOLDER"""

import array
import math
import pathlib
import sys
import wave

RATE = 16000
# The tones of each sound file: frequency in hertz (0 is silence) and duration in seconds.
SOUNDS = {"multifeed.wav": [(880, 0.15), (0, 0.05), (660, 0.3)]}


def samples(tones):
    """Yields the samples of all tones. Each tone fades in and out, so that it doesn't click."""
    for frequency, seconds in tones:
        count = int(RATE * seconds)
        for i in range(count):
            fade = min(1, i / 200, (count - i) / 200)
            yield int(16000 * fade * math.sin(2 * math.pi * frequency * i / RATE))


def main(folder):
    folder.mkdir(parents=True, exist_ok=True)
    for name, tones in SOUNDS.items():
        with wave.open(str(folder / name), "wb") as file:
            file.setnchannels(1)
            file.setsampwidth(2)
            file.setframerate(RATE)
            file.writeframes(array.array("h", samples(tones)).tobytes())


if __name__ == "__main__":
    main(pathlib.Path(sys.argv[1]))
