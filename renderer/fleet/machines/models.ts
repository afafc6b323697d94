/*
 * Builds a machine out of simple solids, in code alone. Each model has a function that lists its
 * parts, so nothing is computed until machineMesh asks for that model, and then anew on each call.
 * A part is a run of whole corners, so flattening the list by one level gives one valid mesh,
 * which is then centred and scaled. Calls nest from the inside out: a part moved and then tilted
 * swings around the origin, while one tilted first is turned before it goes to its place. Positive
 * z is the front.
 */
import type { FleetMachineModel } from '../catalog.ts'
import { ball, box, fitted, moved, ring, rod, tilted, turned } from './mesh.ts'
import type { Mesh } from './mesh.ts'

/**
 * Length of the longest side of the box around a finished machine; the other sides follow in
 * proportion. Parts can therefore use any unit, but one that sticks out further shrinks all the
 * rest. In request-gate the widest part is 2.6 and the top is at 2.16, so the scale is 2.55 / 2.6,
 * about 0.98, and the height becomes about 2.12. Since the result is centred, its foot then lies
 * near y -1.06 and no longer at 0.
 */
const SIZE = 2.55

/**
 * Tone multiplies the light that falls on a part, and a glow left out counts as 0. In pictures.ts
 * the light of a corner is tone * (0.18 + 0.75 * facing) + glow, and a cell gets ink if 1.16 times
 * its light reaches its share of a pattern of sixteen steps. Here that gives 0.036 on a side
 * turned from the lamp, too little for any cell, and about 0.19 on one that faces it, enough for 3
 * cells in 16.
 */
const DARK = { tone: 0.2 }
/**
 * A middle tone that shows the form of a part: by the same sum it runs from 2 inked cells in 16 on
 * a side turned from the lamp to 11 on one that faces it, so it is neither empty nor solid. These
 * surfaces name no sides, round or bevel. A part that gets one by itself keeps the default form of
 * its solid, and spreading one into a shape leaves the measures beside it as they are.
 */
const BODY = { tone: 0.62 }
/**
 * The full tone, still without light of its own, so it has the widest range: 3 inked cells in 16
 * on a side turned from the lamp, and all of them once facing passes about 0.84. It has to be
 * named, because a part without any surface gets the tone 0.75 from addCorner and would look
 * duller than its neighbours.
 */
const LIGHT = { tone: 1 }
/**
 * Solid from every side. Even turned from the lamp it comes to 0.18 + 0.85 = 1.03, which is cut to
 * 1, and all 16 steps of the pattern are reached from about 0.81 on. With a glow below about 0.63
 * its far sides would begin to show gaps. The price is that such a part has no shading, so only
 * its outline tells its form, which suits small or thin parts.
 */
const LAMP = { tone: 1, glow: 0.85 }
/**
 * Glows, yet less than a lamp, so that lines of LAMP laid over it can still be told apart. It gets
 * 11 inked cells in 16 where it is turned from the lamp and becomes solid only at a facing of
 * about 0.8. The screen of macbook-pro, leaning back by 14 degrees, comes to a light of about 0.74
 * and so to 14 cells in 16, against 16 for the lines of text on it. More glow or tone would make
 * the two merge.
 */
const SCREEN = { tone: 0.4, glow: 0.5 }

/** How each machine is built, standing on the ground and looking forward. */
const PARTS: Record<FleetMachineModel, () => readonly Mesh[]> = {
  'command-core': () => [
    turned(
      [
        [0, 0],
        [1.3, 0],
        [1.3, 0.16],
        [1.12, 0.26],
        [0, 0.26],
      ],
      { sides: 6, ...BODY },
    ),
    turned(
      [
        [0, 0.26],
        [0.86, 0.26],
        [0.74, 0.46],
        [0, 0.46],
      ],
      { sides: 6, ...LIGHT },
    ),
    turned(
      [
        [0, 0.5],
        [0.62, 1.18],
        [0, 1.86],
      ],
      { sides: 6, ...LIGHT },
    ),
    moved(tilted(ring(0.98, 0.055, LAMP), 'z', 18), 0, 1.18),
    moved(tilted(ring(1.16, 0.03, BODY), 'z', -24), 0, 1.18),
    ...[0, 120, 240].map((angle) => tilted(moved(rod(0.05, 0.62, LIGHT), 1.05, 0.2), 'y', angle + 30)),
    ...[0, 120, 240].map((angle) => tilted(moved(ball(0.09, LAMP), 1.05, 0.88), 'y', angle + 30)),
  ],
  'compute-tower': () => [
    box(1.3, 0.12, 1.3, DARK),
    moved(box(1.12, 2.2, 1.12, { ...BODY, bevel: 0.05 }), 0, 0.12),
    moved(box(0.9, 0.08, 0.9, LIGHT), 0, 2.32),
    ...[0, 1, 2, 3, 4].flatMap((row) => [
      moved(box(0.86, 0.24, 0.06, DARK), 0, 0.34 + row * 0.37, 0.56),
      moved(box(0.44, 0.06, 0.05, LAMP), -0.14, 0.43 + row * 0.37, 0.6),
      moved(box(0.07, 0.07, 0.05, row % 2 === 0 ? LAMP : LIGHT), 0.3, 0.425 + row * 0.37, 0.6),
      moved(box(0.05, 0.05, 0.8, DARK), 0.57, 0.44 + row * 0.37),
    ]),
  ],
  'relay-obelisk': () => [
    box(1.2, 0.16, 1.2, BODY),
    moved(box(0.92, 0.14, 0.92, LIGHT), 0, 0.16),
    turned(
      [
        [0.46, 0.3],
        [0.26, 2.3],
        [0, 2.66],
      ],
      { sides: 4, ...BODY },
    ),
    moved(ring(0.62, 0.045, LAMP), 0, 1.72),
    moved(ring(0.5, 0.035, LIGHT), 0, 2.06),
    moved(ring(0.74, 0.035, LIGHT), 0, 1.36),
    moved(box(0.1, 0.7, 0.04, LAMP), 0, 0.5, 0.42),
  ],
  'terminal-dock': () => [
    box(1.9, 0.14, 1.5, { ...BODY, round: 0.14 }),
    tilted(moved(box(1.5, 0.06, 0.5, DARK), 0, 0.14, 0.44), 'x', 0),
    ...[0, 1, 2].map((row) => moved(box(1.36, 0.05, 0.1, LIGHT), 0, 0.18, 0.28 + row * 0.16)),
    moved(box(0.5, 0.24, 0.4, DARK), 0, 0.14, -0.3),
    moved(box(1.6, 1.2, 0.7, { ...BODY, bevel: 0.08 }), 0, 0.36, -0.3),
    moved(box(1.32, 0.92, 0.04, DARK), 0, 0.5, 0.06),
    moved(box(1.2, 0.8, 0.04, { tone: 0.2, glow: 0.1 }), 0, 0.56, 0.09),
    ...[0.78, 0.5, 0.9, 0.3].map((width, row) =>
      moved(box(width, 0.07, 0.03, LAMP), width / 2 - 0.5, 1.18 - row * 0.17, 0.13),
    ),
  ],
  'artifact-vault': () => [
    box(2, 0.14, 1.7, DARK),
    moved(box(1.9, 1.7, 1.5, { ...BODY, bevel: 0.1 }), 0, 0.14),
    moved(
      tilted(
        turned(
          [
            [0.72, 0],
            [0.72, 0.1],
            [0.6, 0.16],
            [0, 0.16],
          ],
          LIGHT,
        ),
        'x',
        90,
      ),
      0,
      1,
      0.74,
    ),
    moved(tilted(ring(0.72, 0.05, DARK), 'x', 90), 0, 1, 0.8),
    moved(tilted(ring(0.32, 0.05, LAMP), 'x', 90), 0, 1, 1.02),
    ...[0, 60, 120].map((angle) =>
      moved(tilted(moved(rod(0.035, 0.92, DARK), 0, -0.46), 'z', angle), 0, 1, 1.0),
    ),
    moved(tilted(rod(0.1, 0.2, LAMP), 'x', 90), 0, 1, 0.9),
  ],
  'browser-lens': () => [
    turned(
      [
        [0, 0],
        [0.8, 0],
        [0.8, 0.1],
        [0.3, 0.22],
        [0, 0.22],
      ],
      BODY,
    ),
    moved(rod(0.1, 0.5, LIGHT), 0, 0.2),
    moved(tilted(ring(0.92, 0.11, LIGHT), 'x', 82), 0, 1.5),
    moved(
      tilted(
        turned(
          [
            [0, -0.05],
            [0.84, 0],
            [0.5, 0.13],
            [0, 0.18],
          ],
          SCREEN,
        ),
        'x',
        82,
      ),
      0,
      1.5,
    ),
    moved(tilted(ring(0.5, 0.025, LAMP), 'x', 82), 0, 1.52, 0.16),
    moved(tilted(ring(1.12, 0.03, BODY), 'x', 82), 0, 1.5),
    moved(ball(0.09, LAMP), 0.8, 2.28),
  ],
  'watch-beacon': () => [
    turned(
      [
        [0, 0],
        [0.85, 0],
        [0.85, 0.14],
        [0.62, 0.2],
        [0, 0.2],
      ],
      BODY,
    ),
    turned(
      [
        [0.5, 0.2],
        [0.32, 1.7],
        [0, 1.7],
      ],
      LIGHT,
    ),
    ...[0.5, 0.95, 1.4].map((y) => moved(ring(0.5 - (y - 0.2) * 0.12, 0.05, DARK), 0, y)),
    turned(
      [
        [0, 1.7],
        [0.52, 1.7],
        [0.52, 1.8],
        [0, 1.8],
      ],
      BODY,
    ),
    turned(
      [
        [0.3, 1.8],
        [0.3, 2.2],
        [0, 2.2],
      ],
      { tone: 1, glow: 1 },
    ),
    turned(
      [
        [0, 2.2],
        [0.44, 2.2],
        [0, 2.56],
      ],
      BODY,
    ),
    moved(ring(0.5, 0.02, LIGHT), 0, 1.96),
    moved(ball(0.06, LAMP), 0, 2.6),
  ],
  'chrono-drum': () => [
    box(1.5, 0.14, 1.4, BODY),
    moved(box(0.2, 0.5, 1.1, DARK), -0.55, 0.14),
    moved(box(0.2, 0.5, 1.1, DARK), 0.55, 0.14),
    moved(
      tilted(
        turned(
          [
            [0, -0.6],
            [0.92, -0.6],
            [0.92, 0.5],
            [0.82, 0.6],
            [0, 0.6],
          ],
          BODY,
        ),
        'x',
        90,
      ),
      0,
      1.2,
    ),
    moved(
      tilted(
        turned(
          [
            [0, 0],
            [0.76, 0],
            [0.76, 0.03],
            [0, 0.03],
          ],
          DARK,
        ),
        'x',
        90,
      ),
      0,
      1.2,
      0.6,
    ),
    ...Array.from({ length: 12 }, (_, hour) =>
      moved(
        tilted(moved(box(0.06, hour % 3 === 0 ? 0.18 : 0.09, 0.04, LAMP), 0, 0.54), 'z', hour * 30),
        0,
        1.2,
        0.64,
      ),
    ),
    moved(tilted(box(0.07, 0.5, 0.05, LAMP), 'z', -50), 0, 1.2, 0.66),
    moved(tilted(box(0.08, 0.36, 0.05, LAMP), 'z', 40), 0, 1.2, 0.66),
  ],
  'request-gate': () => [
    box(2.3, 0.12, 0.9, BODY),
    ...[-0.8, 0.8].flatMap((x) => [
      moved(box(0.4, 0.16, 0.5, DARK), x, 0.12),
      moved(box(0.26, 1.6, 0.34, LIGHT), x, 0.28),
    ]),
    moved(box(2.1, 0.16, 0.3, BODY), 0, 1.46),
    moved(box(2.6, 0.2, 0.5, LIGHT), 0, 1.86),
    moved(box(2.3, 0.1, 0.4, DARK), 0, 2.06),
    moved(box(0.3, 0.24, 0.3, LAMP), 0, 1.62),
    ...[0, 1, 2, 3].map((row) => moved(box(1.3, 0.04, 0.04, LAMP), 0, 0.34 + row * 0.28)),
  ],
  'task-foundry': () => [
    box(2.3, 0.1, 1.6, DARK),
    moved(box(2.1, 0.86, 1.4, BODY), 0, 0.1),
    ...[-0.7, 0, 0.7].map((x) =>
      moved(tilted(box(0.74, 0.12, 1.36, { ...LIGHT, bevel: 0.02 }), 'z', 30), x + 0.02, 1.1),
    ),
    ...[-0.7, 0, 0.7].map((x) => moved(box(0.42, 0.34, 0.05, LAMP), x, 0.42, 0.7)),
    ...[-0.62, 0.1].flatMap((x, i) => [
      moved(
        turned(
          [
            [0.2, 0],
            [0.14, 1.5 - i * 0.3],
            [0, 1.5 - i * 0.3],
          ],
          BODY,
        ),
        x,
        0.9,
        -0.4,
      ),
      moved(ring(0.15, 0.04, LAMP), x, 2.3 - i * 0.3, -0.4),
    ]),
    moved(box(0.5, 0.5, 0.05, DARK), 0, 0.1, 0.7),
  ],
  'agent-tavik': () => [
    turned(
      [
        [0, 0],
        [0.62, 0],
        [0.62, 0.08],
        [0.4, 0.14],
        [0, 0.14],
      ],
      BODY,
    ),
    turned(
      [
        [0, 0.2],
        [0.34, 0.24],
        [0.56, 0.62],
        [0.5, 0.98],
        [0, 1.04],
      ],
      BODY,
    ),
    moved(tilted(ring(0.16, 0.04, LAMP), 'x', 80), 0, 0.68, 0.52),
    rod(0.12, 1.2, DARK),
    moved(box(1.3, 0.9, 0.95, { ...LIGHT, round: 0.28, bevel: 0.12 }), 0, 1.12),
    moved(box(1.04, 0.46, 0.08, { ...DARK, bevel: 0.03 }), 0, 1.34, 0.45),
    ...[-0.26, 0.26].map((x) => moved(box(0.18, 0.24, 0.05, LAMP), x, 1.45, 0.5)),
    ...[-0.72, 0.72].map((x) => moved(tilted(rod(0.17, 0.12, BODY), 'z', 90), x + 0.06, 1.56)),
    moved(rod(0.03, 0.34, LIGHT), 0, 2),
    moved(ball(0.09, LAMP), 0, 2.4),
    ...[-0.72, 0.72].map((x) => moved(ball(0.16, LIGHT), x, 0.68)),
  ],
  'remote-anchor': () => [
    turned(
      [
        [0, 0],
        [1.1, 0],
        [1.1, 0.1],
        [0.95, 0.18],
        [0, 0.18],
      ],
      { sides: 8, ...BODY },
    ),
    ...[0, 120, 240].map((angle) =>
      tilted(moved(tilted(rod(0.06, 1.35, LIGHT), 'z', 30), 0.78, 0.16), 'y', angle + 30),
    ),
    moved(ball(0.17, LIGHT), 0, 1.36),
    moved(
      tilted(
        turned(
          [
            [0, 0],
            [0.4, 0.08],
            [0.82, 0.34],
            [0.78, 0.38],
            [0.38, 0.13],
            [0, 0.06],
          ],
          LIGHT,
        ),
        'x',
        48,
      ),
      0,
      1.46,
      0.06,
    ),
    moved(tilted(rod(0.03, 0.56, BODY), 'x', 48), 0, 1.5, 0.1),
    moved(ball(0.1, LAMP), 0, 1.9, 0.55),
    moved(ring(0.66, 0.035, LAMP), 0, 0.24),
  ],
  'mac-mini': () => [
    box(1.7, 0.05, 1.7, { ...DARK, round: 0.4 }),
    moved(box(2, 0.72, 2, { ...LIGHT, round: 0.46, bevel: 0.05 }), 0, 0.05),
    ...[-0.5, -0.28].map((x) => moved(box(0.12, 0.05, 0.04, DARK), x, 0.3, 0.99)),
    moved(ball(0.035, LAMP), 0.56, 0.32, 1),
    moved(
      turned(
        [
          [0.3, 0],
          [0.3, 0.012],
          [0, 0.012],
        ],
        { tone: 0.35 },
      ),
      0,
      0.77,
    ),
  ],
  'mac-studio': () => [
    box(1.7, 0.06, 1.7, { ...DARK, round: 0.4 }),
    moved(box(2, 1.16, 2, { ...LIGHT, round: 0.42, bevel: 0.05 }), 0, 0.06),
    ...[-0.56, -0.34].map((x) => moved(box(0.13, 0.05, 0.04, DARK), x, 0.34, 0.99)),
    moved(box(0.4, 0.045, 0.04, DARK), 0.06, 0.34, 0.99),
    moved(ball(0.04, LAMP), 0.58, 0.36, 1),
    moved(
      turned(
        [
          [0.34, 0],
          [0.34, 0.012],
          [0, 0.012],
        ],
        { tone: 0.35 },
      ),
      0,
      1.22,
    ),
  ],
  'macbook-pro': () => [
    box(2.3, 0.1, 1.56, { ...LIGHT, round: 0.14, bevel: 0.02 }),
    moved(box(1.96, 0.012, 0.66, { ...DARK, bevel: 0.004 }), 0, 0.1, -0.2),
    ...[0, 1, 2, 3].map((row) =>
      moved(box(1.86, 0.02, 0.1, { ...BODY, bevel: 0.005 }), 0, 0.105, -0.44 + row * 0.16),
    ),
    moved(box(0.8, 0.01, 0.42, { tone: 0.7, bevel: 0.003 }), 0, 0.1, 0.46),
    moved(tilted(box(2.3, 1.5, 0.06, { ...LIGHT, bevel: 0.02 }), 'x', -14), 0, 0.1, -0.76),
    moved(tilted(box(2.16, 1.36, 0.02, { ...SCREEN, bevel: 0.005 }), 'x', -14), 0, 0.18, -0.74),
    ...[1.2, 0.7, 0.95].map((width, row) =>
      moved(
        tilted(moved(box(width, 0.08, 0.02, LAMP), width / 2 - 0.86, 1.04 - row * 0.22), 'x', -14),
        0,
        0.18,
        -0.71,
      ),
    ),
  ],
}

/** Of one size, around the origin. */
export const machineMesh = (model: FleetMachineModel): Mesh => fitted(PARTS[model]().flat(), SIZE)
