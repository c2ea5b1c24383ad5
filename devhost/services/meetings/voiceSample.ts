/**
 * Builds two seconds of 16 kHz mono sound from a formula and writes the 44-byte header by hand in
 * front of the 16-bit samples.
 */
const RATE = 16_000

/** A few hummed tones as a WAV file, in place of a voice. */
export function voiceSample(voice: number): Buffer {
  const samples = Array.from({ length: RATE * 2 }, (_, at) => {
    const time = at / RATE
    // Climbs by 12 % of the base each third of a second: voice 1 goes from 220 to 352 Hz.
    const pitch = 110 * (voice + 1) * (1 + Math.floor(time * 3) * 0.12)
    // The second factor falls to zero at each step, which hides the jump in pitch.
    return Math.sin(2 * Math.PI * pitch * time) * Math.abs(Math.sin(Math.PI * 3 * time)) * 0.3
  })
  const file = Buffer.alloc(44 + samples.length * 2)
  file.write('RIFF', 0)
  file.writeUInt32LE(file.length - 8, 4)
  file.write('WAVEfmt ', 8)
  file.writeUInt32LE(16, 16)
  file.writeUInt16LE(1, 20)
  file.writeUInt16LE(1, 22)
  file.writeUInt32LE(RATE, 24)
  file.writeUInt32LE(RATE * 2, 28)
  file.writeUInt16LE(2, 32)
  file.writeUInt16LE(16, 34)
  file.write('data', 36)
  file.writeUInt32LE(samples.length * 2, 40)
  for (const [at, sample] of samples.entries()) file.writeInt16LE(Math.round(sample * 32767), 44 + at * 2)
  return file
}
