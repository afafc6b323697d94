/** Turns around the level and the upright axis, and how high it floats. */
export type Pose = readonly [pitch: number, yaw: number, lift: number]

const REST: Pose = [-0.055, 0.38, 0]
const PACE = 0.42
/** After a pause it goes on where it was. */
const LONGEST_STEP = 0.08

/** Each machine sways at its own time. */
export class Motion {
  pose: Pose = REST
  #clock: number

  constructor(seed: string) {
    this.#clock = phaseFrom(seed)
  }

  advance(seconds: number): void {
    this.#clock += PACE * Math.min(seconds, LONGEST_STEP)
    const [pitch, yaw] = this.pose
    const ease = 1 - 0.95 ** (60 * Math.min(seconds, LONGEST_STEP))
    this.pose = [
      pitch + (-0.055 + 0.035 * Math.cos(0.7 * this.#clock) - pitch) * ease,
      yaw + (0.38 + 0.2 * Math.sin(0.56 * this.#clock) - yaw) * ease,
      0.045 * Math.sin(0.9 * this.#clock),
    ]
  }

  rest(): void {
    this.pose = REST
  }
}

export function phaseFrom(seed: string): number {
  let hash = 0
  for (const character of seed) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) | 0
  return (Math.abs(hash) % 628) / 100
}
