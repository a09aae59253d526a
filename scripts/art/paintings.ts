/*
 * Builds pictures out of arithmetic: a builder takes colours and a seed and gives back a function
 * that tells the colour of one point. Random numbers are drawn once, while the builder runs; the
 * function it returns is then asked point by point and changes no state of its own. Height runs
 * from 0 at the top to 1 at the bottom, and x on the same scale to about 1.78. Pictures are laid
 * down from back to front, so the order of the loops decides what covers what. The record at the
 * end names the finished pictures, while the cloud builder is also exported, as its clouds can be
 * shifted for a moving sky.
 */
import type { Color, Painting } from './canvas'
import { add, clamp01, clouds, dice, hex, mix, ramp, scale, smooth } from './canvas'

/**
 * Wide ribbons that lie over one another like sheets of silk, each lit along its upper edge and sinking into shadow
 * under the next.
 */
function ribbons(options: {
  seed: number
  sky: string[]
  /** One colour ramp for each ribbon, from its lit edge into its depth. */
  sheets: string[][]
  /** Height of the first edge and the distance between edges, as shares of the picture. */
  from?: number
  spacing?: number
  /**
   * Change in height for one unit of x. As y grows downwards, a negative slope lets the ribbons
   * rise to the right.
   */
  slope?: number
  wave?: number
  shadow?: number
  /** What the shade between two sheets sinks towards. */
  shade?: string
  glow?: string
}): Painting {
  const { seed, from = 0.28, spacing = 0.15, slope = -0.16, wave = 0.13, shadow = 0.45 } = options
  // Each ribbon takes six draws in a fixed order, so another draw in between would reshape the
  // ribbons after it. Two pictures with the same seed, number of sheets and measures differ in
  // their colours only.
  const random = dice(seed)
  const sky = options.sky.map(hex)
  const glow = options.glow ? hex(options.glow) : null
  const shade = hex(options.shade ?? '#0c1c3c')
  const drift = clouds(seed, 2)
  const sheets = options.sheets.map((colors, index) => {
    // A slow, high wave and a quicker one of less than a third of its height. With a wave of 0.13
    // the first swings by 0.091 to 0.169.
    const waves = [1, 2.3].map((pace, layer) => ({
      pace: pace * (0.75 + random() * 0.5) * 1.9,
      phase: random() * 2 * Math.PI,
      height: (wave * (0.7 + random() * 0.6)) / (1 + layer * 2.4),
    }))
    return {
      colors: colors.map(hex),
      // The slope turns about x = 0.89, the middle of the picture. There the third ribbon of the
      // defaults lies at 0.28 + 2 * 0.15 = 0.58, before its waves are added.
      edge: (x: number) =>
        from + index * spacing + slope * (x - 0.89) + waves.reduce((sum, { pace, phase, height }) => sum + height * Math.sin(x * pace + phase), 0),
    }
  })

  return (x, y) => {
    let color = ramp(sky, y * 0.9 + 0.1 * x + 0.1 * drift(x * 0.8, y * 0.8))
    // The order matters: each sheet first darkens what is painted so far above its edge, then
    // covers what lies below it.
    for (const { colors, edge } of sheets) {
      const at = edge(x)
      // The steepness turns the gap measured straight down into one measured across the edge. At
      // 0.75 the root is 1.25, so a gap of 0.05 counts as 0.04; without it, shadow and rim would
      // widen where the ribbon is steep.
      const steep = (edge(x + 0.002) - at) / 0.002
      // Distance from the edge, positive inside the ribbon.
      const inside = (y - at) / Math.sqrt(1 + steep * steep)
      // The shadow loses about two thirds of its strength every 0.05, and the second factor brings
      // it to nothing 0.25 away, so no faint rest is left further up.
      if (inside < 0) color = mix(color, shade, shadow * Math.exp(inside / 0.05) * smooth(-0.25, 0, inside))
      else {
        // Adding the edge's height to the noise position makes the sheen differ from ribbon to
        // ribbon.
        const sheen = drift(x * 1.1 + at, inside * 2.2) * 0.12
        const own = ramp(colors, inside * 1.9 + sheen + 0.1 * x - 0.05)
        const rim = Math.exp(-inside / 0.012) * 0.35
        const lit = add(own, scale(colors[0]!, rim))
        // Blending over the first 0.0016 softens the edge; a hard switch would leave stairs along
        // it.
        color = mix(color, lit, smooth(0, 0.0016, inside))
      }
    }
    // The glow comes last and so lies over the ribbons too. The square applies to the clamped part
    // alone: halfway out, at 0.55, the strength is 0.16 * 0.25 = 0.04, and beyond 1.1 it is zero.
    return glow ? add(color, scale(glow, 0.16 * clamp01(1 - Math.hypot(x - 1.35, y - 0.1) / 1.1) ** 2)) : color
  }
}

/** Cloth in soft light: noise folded into itself, lit from the upper left. */
function silk(options: {
  seed: number
  colors: string[]
  /** Folds across the picture's height. */
  folds?: number
  /** How much the cloth is twisted. */
  twist?: number
  shine?: number
  /** Stretches the folds along a direction, in radians. */
  along?: number
  stretch?: number
}): Painting {
  const { seed, folds = 1.5, twist = 1.4, shine = 0.5, along = -0.5, stretch = 2 } = options
  const colors = options.colors.map(hex)
  const [a, b, c] = [clouds(seed, 2), clouds(seed + 7, 2), clouds(seed + 13, 2, 1.9, 0.3)]
  const cos = Math.cos(along)
  const sin = Math.sin(along)
  // Two noises move the position at which the third is read, and that bends straight folds into
  // twisted ones. A twist of 0 would leave the third noise as it is.
  const height = (x: number, y: number) => {
    // Turned into the direction of the folds. Only this axis is divided by the stretch, so at 2
    // the noise changes half as fast along it as across it.
    const u = ((x * cos + y * sin) / stretch) * folds
    const v = (y * cos - x * sin) * folds
    const turnX = a(u, v) * twist
    const turnY = b(u + 3.1, v + 1.7) * twist
    return c(u + turnX, v + turnY)
  }
  // Slopes are taken from two neighbours this far away, so a point costs three full heights. A
  // larger step would blur fine folds.
  const step = 0.004
  return (x, y) => {
    const here = height(x, y)
    const slopeX = (height(x + step, y) - here) / step
    const slopeY = (height(x, y + step) - here) / step
    const up = 1 / Math.sqrt(1 + 0.12 * (slopeX * slopeX + slopeY * slopeY))
    // Level cloth has slopes of 0 and gets 0.55 + 0.45 = 1. The share of 0.45 does not depend on
    // the folds and keeps steep places from going black.
    const light = (0.55 + 0.16 * (slopeX * -0.6 + slopeY * -0.8)) * up + 0.45
    const color = ramp(colors, 0.5 + here * 0.62 + (x * 0.25 - y * 0.15) * 0.5)
    // Only light above 0.86 gleams. Level cloth with a shine of 0.5 gets 0.14 squared * 1.5, about
    // 0.03.
    const gleam = Math.max(0, light - 0.86) ** 2 * shine * 3
    return add(scale(color, clamp01(light) * 1.08), scale([1, 0.98, 0.95], gleam))
  }
}

/** Ridges behind ridges, each paler for the haze between. */
function ridges(options: {
  seed: number
  sky: string[]
  near: string
  haze: string
  count?: number
  from?: number
  /** 0 is dunes, 1 is mountains. */
  rough?: number
  /**
   * A size of 0 leaves out the disc and keeps the glow.
   */
  sun?: { x: number; y: number; color: string; size: number }
  stars?: boolean
}): Painting {
  const { seed, count = 6, from = 0.42, rough = 0.5, sun } = options
  const sky = options.sky.map(hex)
  const near = hex(options.near)
  const haze = hex(options.haze)
  const sunColor = sun && hex(sun.color)
  const air = clouds(seed + 99, 4)
  const random = dice(seed)
  const layers = Array.from({ length: count }, (_, index) => {
    // Runs from 0 for the farthest ridge to 1 for the nearest. The count has to be at least 2, as
    // count - 1 is the divisor.
    const share = index / (count - 1)
    const shape = clouds(seed + index * 5, rough > 0.3 ? 5 : 2, 2.1, 0.3 + rough * 0.22)
    const shift = random() * 20
    // Far ridges read the noise at up to 2.7 times the pace and near ones at 1.1, so distant hills
    // look smaller.
    const size = 1.1 + (1 - share) * 1.6
    const height = (0.05 + share * 0.13) * (0.7 + rough * 0.7)
    const broad = clouds(seed + index * 5, 2, 2.1, 0.3)
    return {
      share,
      // The farthest ridge starts from the given height, the nearest from 0.94, and the power
      // crowds the far ones together. With 6 ridges from 0.42, the fourth has a share of 0.6 and
      // starts at about 0.69, before the noise moves it.
      edge: (x: number) => from + share ** 1.25 * (0.94 - from) - height * (0.5 + shape(x * size + shift, index * 3.3)),
      /** Noise over the slope, so that the light falls on it in patches. */
      slope: (x: number, y: number) => broad(x * size * 1.6 + shift - y * 1.1, index * 3.3 + y * 3.2),
    }
  })
  // Drawn after the shifts of the ridges, so the same seed gives the same ridges with or without
  // stars. Some stars fall below the skyline, where the ridges cover them.
  const points = options.stars ? Array.from({ length: 420 }, () => [random() * 1.78, random() * from * 1.2, random()] as const) : []
  return (x, y) => {
    let color = ramp(sky, clamp01(y / (from + 0.12)))
    // Reading the noise faster in y than in x pulls the wisps out sideways. The last factor keeps
    // the top of the sky clear.
    const wisp = smooth(0.05, 0.6, air(x * 1.2, y * 5)) * 0.22 * smooth(0, 0.3, y)
    color = mix(color, haze, wisp)
    for (const [sx, sy, bright] of points) {
      // The squared distance spares a root for each of the 420 stars. At the limit of 6e-6 the
      // light has fallen to exp(-12), so the cut cannot be seen.
      const far = (x - sx) ** 2 + (y - sy) ** 2
      if (far < 6e-6) color = add(color, scale([0.9, 0.93, 1], bright * Math.exp(-far / 5e-7)))
    }
    if (sun && sunColor) {
      const far = Math.hypot(x - sun.x, y - sun.y)
      // The sun is added before the ridges, which therefore hide whatever part of it lies behind
      // them.
      color = add(color, scale(sunColor, 0.55 * Math.exp(-far / 0.28) + (sun.size > 0 ? smooth(sun.size + 0.002, sun.size - 0.002, far) : 0)))
    }
    for (const { share, edge, slope } of layers) {
      const at = edge(x)
      // Goes on rather than stopping, because the noise can lift a nearer ridge above a farther
      // one.
      if (y < at) continue
      const deep = y - at
      const own = mix(haze, near, 0.12 + share * 0.88)
      // Mist gathers at the foot of each ridge, light on the side turned to it.
      const misty = mix(own, haze, clamp01(deep * 2.6) * (1 - share) * 0.75)
      // The noise changes the light by up to its full weight on the nearest ridge and by 0.35 of
      // it on the farthest. The last part brightens the crest by a tenth and fades within a few
      // hundredths.
      const lit = scale(misty, 1 + 0.32 * slope(x, y) * (0.35 + share * 0.65) + 0.1 * Math.exp(-deep / 0.01))
      color = mix(color, lit, smooth(0, 0.0014, deep))
    }
    return color
  }
}

/** Large soft lights that run into one another. */
function lights(options: { base: string; spots: [x: number, y: number, size: number, color: string][]; seed: number; drift?: number }): Painting {
  const base = hex(options.base)
  const spots = options.spots.map(([x, y, size, color]) => ({ x, y, size, color: hex(color) }))
  const [a, b] = [clouds(options.seed, 2), clouds(options.seed + 3, 2)]
  const drift = options.drift ?? 0.22
  return (x, y) => {
    // Both shifts are read at the unmoved point, and all spots are measured from the same shifted
    // one, so they bend together.
    const px = x + a(x * 0.9, y * 0.9) * drift
    const py = y + b(x * 0.9, y * 0.9) * drift
    let color = base
    for (const spot of spots) {
      const far = Math.hypot(px - spot.x, py - spot.y) / spot.size
      // In its centre a spot replaces everything painted before it, so later spots win where they
      // overlap. At one size away it still gives exp(-2.2), about 0.11.
      color = mix(color, spot.color, Math.exp(-far * far * 2.2))
    }
    return color
  }
}

/** Panes of frosted glass before lights and coloured balls. */
function glass(options: {
  behind: Painting
  balls: [x: number, y: number, radius: number, light: string, dark: string][]
  /**
   * x and y are the centre of the pane, and the turn is in radians.
   */
  panes: [x: number, y: number, width: number, height: number, turn: number][]
}): Painting {
  const balls = options.balls.map(([x, y, radius, light, dark]) => ({ x, y, radius, light: hex(light), dark: hex(dark) }))
  /** @param frost how far the glass spreads what lies behind it */
  const scene = (x: number, y: number, frost: number) => {
    let color = options.behind(x, y)
    for (const ball of balls) {
      const far = Math.hypot(x - ball.x, y - ball.y) / ball.radius
      // Distances here count in radii, so dividing by the radius gives large and small balls an
      // equally wide blur. Behind one pane, a ball of radius 0.2 gets 0.02 + 0.375 = 0.395 and
      // fades from 0.605 to 1.395 radii.
      const soft = 0.004 / ball.radius + frost / ball.radius
      const shade = clamp01(0.5 + ((x - ball.x) * 0.55 + (y - ball.y) * 0.75) / ball.radius / 2)
      // The shadow lies a little to the lower right. The fourth power keeps it even in the middle
      // and lets it drop quickly at the rim.
      const shadow = Math.exp(-((Math.hypot(x - ball.x - 0.03, y - ball.y - 0.06) / ball.radius) ** 4)) * 0.18
      color = scale(color, 1 - shadow)
      // The limits are given from outside to inside, so the ball is full within its edge and gone
      // beyond it.
      color = mix(color, mix(ball.light, ball.dark, shade), smooth(1 + soft, 1 - soft, far))
    }
    return color
  }
  return (x, y) => {
    let color = scene(x, y, 0)
    // Grows with each pane that covers the point, so where two overlap the balls are spread by
    // 0.15 instead of 0.075.
    let frost = 0
    for (const [px, py, width, height, turn] of options.panes) {
      // Turns the point into the pane's own axes, so that the rest can treat the pane as upright.
      const dx = (x - px) * Math.cos(turn) + (y - py) * Math.sin(turn)
      const dy = (y - py) * Math.cos(turn) - (x - px) * Math.sin(turn)
      const round = 0.05
      const qx = Math.abs(dx) - width / 2 + round
      const qy = Math.abs(dy) - height / 2 + round
      // Distance to the rounded outline, negative inside. In the centre of a pane of 0.86 by 0.5,
      // qx is -0.38 and qy is -0.2, which gives -0.2 - 0.05 = -0.25, the way to the nearest side.
      const outside = Math.hypot(Math.max(qx, 0), Math.max(qy, 0)) + Math.min(Math.max(qx, qy), 0) - round
      if (outside > 0) {
        color = scale(color, 1 - 0.16 * Math.exp(-outside / 0.03))
        continue
      }
      frost += 0.075
      // The scene is painted anew with the frost gathered so far, since a finished colour could
      // not be blurred afterwards. The upper pane therefore replaces the colour of a lower one
      // instead of tinting it.
      const pane = mix(scene(x, y, frost), [1, 1, 1], 0.16 + 0.12 * clamp01(0.5 - (dx + dy) * 1.2))
      const rim = Math.exp(outside / 0.0022) * 0.5 * clamp01(0.6 - dx - dy)
      color = mix(color, add(pane, [rim, rim, rim]), smooth(0, -0.0014, outside))
    }
    return color
  }
}

/** Sheets of paper cut out in steps, the lowest in the middle. */
function terraces(seed: number, colors: string[], steps: number): Painting {
  const ground = clouds(seed, 3, 2, 0.4)
  const shades = colors.map(hex)
  const level = (x: number, y: number) => (0.5 + ground(x * 0.8, y * 0.8) * 0.8 + (x - 0.89) * 0.12) * steps
  // How far the point has climbed within its sheet, from 0 up to but not including 1. Rounding
  // down keeps this true for negative levels: -0.3 gives 0.7.
  const edge = (at: number) => at - Math.floor(at)
  return (x, y) => {
    const here = level(x, y)
    const step = Math.floor(here)
    // Levels beyond either end take the first or last shade. Needs at least two steps, as steps -
    // 1 is the divisor.
    const color = ramp(shades, clamp01(step / (steps - 1)))
    const steep = Math.hypot(level(x + 0.002, y) - here, level(x, y + 0.002) - here) / 0.002
    // The next sheet lies higher towards the lower right and throws its shadow here.
    const shaded = Math.floor(level(x + 0.011, y + 0.02)) > step ? 1 : 0
    // Levels still to climb, divided by levels per unit of distance: at 3.75 with a steepness of
    // 5, the next sheet is about 0.05 away. The least value of 0.6 prevents a division by zero on
    // flat ground.
    const toEdge = (1 - edge(here)) / Math.max(0.6, steep)
    const shadow = 0.42 * Math.exp(-toEdge / 0.018) * (0.45 + 0.55 * shaded)
    // The same measure back to the sheet's own lower edge, where the cut paper catches a thin line
    // of light.
    const rim = 0.2 * Math.exp(-(edge(here) / Math.max(0.6, steep)) / 0.0018)
    return add(scale(color, 1 - shadow), [rim, rim, rim])
  }
}

/** A town at dusk, its towers fading into the haze. */
function city(seed: number): Painting {
  const sky = ['#1b2450', '#3c3f7d', '#8a5f93', '#e58f7e', '#ffc98f'].map(hex)
  const haze = hex('#d98b86')
  const near = hex('#11142d')
  const window = hex('#ffd48a')
  const air = clouds(seed + 40, 4)
  const layers = Array.from({ length: 5 }, (_, layer) => {
    // Each row has its own dice, so a change to the towers of one leaves the others as they are.
    const random = dice(seed + layer * 17)
    const towers: { from: number; to: number; top: number; spire: boolean; lamp: number }[] = []
    // The loop advances at its end, by the tower's width and a gap. It starts left of the picture
    // and ends beyond its right side, so the town has no bare borders.
    for (let x = -0.05; x < 1.85; ) {
      const width = (0.028 + random() * 0.045) * (0.7 + layer * 0.22)
      const middle = Math.exp(-(((x - 0.95) / 0.55) ** 2))
      // A smaller value is a taller tower. Towers near x = 0.95 may grow higher, and nearer rows
      // start lower down.
      const top = 0.86 - (0.08 + random() * 0.2 + middle * 0.2 * random()) * (1.1 - layer * 0.12) + layer * 0.035
      towers.push({ from: x, to: x + width, top, spire: random() > 0.86, lamp: random() })
      x += width + random() * 0.012
    }
    return towers
  })
  return (x, y) => {
    let color = ramp(sky, clamp01(y / 0.82 + air(x * 0.9, y * 4) * 0.07))
    color = add(color, scale(hex('#ffb37a'), 0.3 * Math.exp(-Math.hypot(x - 1.2, (y - 0.72) * 1.4) / 0.3)))
    layers.forEach((towers, layer) => {
      const share = (layer + 1) / layers.length
      const tower = towers.find(({ from, to }) => x >= from && x < to)
      const centre = tower ? (tower.from + tower.to) / 2 : 0
      const inSpire = tower?.spire && Math.abs(x - centre) < 0.0016 && y > tower.top - 0.06
      // Leaves only this row, so the next one is still painted. Below the ground line, at 0.85 for
      // the farthest row and 0.93 for the nearest, the gaps between towers are filled too.
      if (!(y > 0.93 - (1 - share) * 0.1 || (tower && (y > tower.top || inSpire)))) return
      const body = mix(haze, near, 0.18 + share * 0.78)
      color = mix(body, haze, clamp01((y - 0.55) * 1.5) * (1 - share) * 0.8)
      if (!tower || layer < 2 || y < tower.top + 0.012 || inSpire) return
      const column = Math.floor((x - tower.from) / 0.0065)
      const row = Math.floor((y - tower.top) / 0.0115)
      const inPane = ((x - tower.from) / 0.0065) % 1 > 0.35 && ((y - tower.top) / 0.0115) % 1 > 0.45
      // Worked out from column, row and the tower's own number, so every point of a window gets
      // the same answer without a stored list. A little more than a quarter of the windows light
      // up.
      const lit = Math.abs(Math.sin((column * 12.9898 + row * 78.233 + tower.lamp * 999) * 43.7585)) > 0.9
      if (inPane && lit) color = mix(color, window, 0.3 + share * 0.35)
    })
    return color
  }
}

/** A sky of heaped clouds, lit from below the horizon. */
export function cloudscape(seed: number, colors: { sky: string[]; light: string; shade: string }, amount = 0.5): (x: number, y: number, drift?: number) => Color {
  const sky = colors.sky.map(hex)
  const light = hex(colors.light)
  const shade = hex(colors.shade)
  const [shape, warp] = [clouds(seed, 6, 2.05, 0.52), clouds(seed + 5, 3)]
  const thickness = (x: number, y: number) => {
    const bent = warp(x * 1.1, y * 1.5) * 0.32
    // A larger amount thickens the clouds everywhere, and the last part thickens them towards the
    // horizon.
    return shape(x * 1.25 + bent, y * 2.3 + bent) + amount - 0.62 + y * 0.16
  }
  return (x, y, drift = 0) => {
    // Only the clouds are shifted; the sky's colours depend on y alone and stand still. A growing
    // drift moves the clouds to the left.
    const px = x + drift
    const here = thickness(px, y)
    const cover = smooth(-0.02, 0.3, here)
    // Bright where the cloud thins towards the light, dim in its depth.
    const relief = (here - thickness(px + 0.035, y - 0.05)) * 2.2
    const lit = clamp01(0.62 + relief - here * 0.75)
    return mix(ramp(sky, y), mix(shade, light, smooth(0, 1, lit)), cover * 0.93)
  }
}

/**
 * The keys also serve as file names and as the names accepted on the command line, so renaming one
 * renames its picture. Light and dark partners such as the two of Tahoe share seed and measures;
 * change these in both, or their shapes part.
 */
export const paintings: Record<string, Painting> = {
  'tahoe-light': ribbons({
    seed: 12,
    sky: ['#dff1fb', '#b9def3', '#8cc6ea'],
    sheets: [
      ['#f4fbff', '#a9d9f2', '#62b0e2', '#3c8fd0'],
      ['#d9f3f5', '#7fcbe0', '#3f9fd0', '#2a74b8'],
      ['#c4f0ea', '#5fbfd0', '#2c86bf', '#1f5ca4'],
      ['#a5e4e4', '#3f9ec6', '#1f62a8', '#173f86'],
    ],
    glow: '#fff3dc',
    shade: '#2f7fc0',
  }),
  'tahoe-dark': ribbons({
    seed: 12,
    sky: ['#0a1530', '#0f2147', '#16305f'],
    sheets: [
      ['#3f6fae', '#1d4482', '#102b5c', '#0a1b3f'],
      ['#3c8fb4', '#1a557f', '#0f3259', '#091d3a'],
      ['#43aab0', '#1a6579', '#0d3a55', '#071f36'],
      ['#57bdb4', '#1c6f7c', '#0d3d55', '#061c30'],
    ],
    glow: '#3f6fd8',
    shade: '#040a1c',
  }),
  'midnight-8': silk({ seed: 8, colors: ['#04060f', '#0a1130', '#14265f', '#2d4ca8', '#0b1538'], folds: 1, twist: 1.25, shine: 0.12 }),
  'ipad-17-dark': ribbons({
    seed: 31,
    sky: ['#130a1e', '#2b1238', '#46184a'],
    sheets: [
      ['#b0486f', '#6b2458', '#36123d', '#1a0a26'],
      ['#e06a5c', '#93324f', '#4a163b', '#1f0a24'],
      ['#f3a35c', '#c04c4c', '#66203d', '#290c26'],
    ],
    spacing: 0.2,
    slope: 0.22,
    wave: 0.16,
    shade: '#0c0512',
  }),
  'ipad-17-light': ribbons({
    seed: 31,
    sky: ['#fdeee6', '#fbd9d3', '#f6bfca'],
    sheets: [
      ['#fff4ec', '#fbc4bd', '#ee93a8', '#d970a0'],
      ['#ffe9d6', '#fcb59c', '#f1838a', '#d6608f'],
      ['#fff0cf', '#ffc98a', '#f8937a', '#e0647f'],
    ],
    spacing: 0.2,
    slope: 0.22,
    wave: 0.16,
    shade: '#c2577f',
  }),
  'sequoia-blue': ridges({ seed: 17, sky: ['#2a5fa8', '#6ea5d8', '#cfe4f3'], near: '#0d2a4d', haze: '#b4d2ea', rough: 0.85, from: 0.36, count: 7 }),
  'sequoia-blue-orange': ridges({
    seed: 23, sky: ['#1f3f78', '#6d7fb0', '#f3b08a', '#ffd9a8'], near: '#101d3c', haze: '#f0b394', rough: 0.85, from: 0.42, count: 7,
    sun: { x: 1.18, y: 0.4, color: '#ffb070', size: 0 },
  }),
  ventura: ribbons({
    seed: 47,
    sky: ['#2c6fb5', '#5aa0d0', '#a8d0de'],
    sheets: [
      ['#ffe3a8', '#ffb45a', '#f0813a', '#c4522f'],
      ['#ffd28a', '#fa9440', '#dd5a30', '#a3342c'],
      ['#ffbf70', '#ee7430', '#c23f2c', '#7d2230'],
      ['#ffa858', '#dc5a2c', '#9c2b2c', '#571630'],
    ],
    from: 0.2,
    spacing: 0.19,
    slope: 0.3,
    wave: 0.17,
    shade: '#5a1c2c',
  }),
  'sonoma-clouds': (() => {
    // Built once, outside the function for single points, which passes on x and y only and so
    // leaves the drift at 0.
    const sky = cloudscape(52, { sky: ['#4b7fc6', '#8fb6e4', '#f4d9d0', '#ffe9cf'], light: '#fffaf2', shade: '#9fb2d6' }, 0.6)
    return (x, y) => sky(x, y)
  })(),
  'sonoma-light': ridges({
    seed: 61, sky: ['#9fd0ee', '#d5ecf7', '#fdf3dd'], near: '#3f7f4d', haze: '#dceed2', rough: 0.08, from: 0.4, count: 6,
    sun: { x: 0.5, y: 0.3, color: '#fff0c4', size: 0 },
  }),
  'sonoma-dark': ridges({ seed: 61, sky: ['#070b1e', '#13204a', '#34477f'], near: '#060d17', haze: '#3b5286', rough: 0.08, from: 0.4, count: 6, stars: true }),
  'glassmorphism-3': glass({
    behind: lights({ seed: 3, base: '#dfe6ff', spots: [[0.2, 0.2, 0.7, '#c7b8ff'], [1.6, 0.9, 0.8, '#9fdcff'], [1.5, 0.1, 0.6, '#ffd6ec']] }),
    balls: [[0.56, 0.36, 0.2, '#ff9fc8', '#e0408f'], [1.27, 0.66, 0.24, '#8fb4ff', '#3a55e8'], [1.36, 0.2, 0.085, '#ffe29a', '#ff9d4a']],
    panes: [[0.9, 0.52, 0.86, 0.5, -0.12]],
  }),
  'glassmorphism-4': glass({
    behind: lights({ seed: 9, base: '#0e1030', spots: [[0.2, 0.9, 0.8, '#2a1a6e'], [1.5, 0.2, 0.8, '#0d4f7c'], [0.9, 0.5, 0.6, '#3a1f7a']] }),
    balls: [[0.45, 0.62, 0.21, '#7af0d8', '#0a8f9e'], [1.3, 0.36, 0.25, '#c58bff', '#5a1fd0'], [0.92, 0.16, 0.08, '#ff9fb0', '#e8386a']],
    panes: [[0.72, 0.5, 0.56, 0.62, 0.14], [1.14, 0.56, 0.56, 0.56, -0.1]],
  }),
  'energy-19': silk({ seed: 19, colors: ['#1c0a4a', '#5a1bb0', '#c42f9a', '#ff6f61', '#ffb25a', '#8a22a6'], folds: 0.95, twist: 1.25, shine: 0.35, stretch: 1.9, along: -0.6 }),
  wallpaper3: lights({ seed: 33, base: '#fbe9dd', spots: [[0.15, 0.1, 0.7, '#ffd0a8'], [1.6, 0.15, 0.8, '#f7b2c4'], [0.9, 1, 0.9, '#b7a4e8'], [1.7, 0.95, 0.6, '#8fb3f0'], [0.3, 0.75, 0.45, '#ffe6b8']], drift: 0.4 }),
  wallpaper4: lights({ seed: 44, base: '#062a30', spots: [[0.2, 0.95, 0.8, '#0b5c55'], [1.5, 0.1, 0.9, '#0d3a66'], [0.95, 0.35, 0.45, '#2fae8a'], [1.4, 0.75, 0.5, '#136f8f'], [0.45, 0.2, 0.35, '#7fe0b0']], drift: 0.5 }),
  cityscape: city(5),
  levels: terraces(77, ['#1b1748', '#35246f', '#643494', '#a2479c', '#dc6a92', '#f79a86', '#ffd0a0'], 9),
  wallpaper10: silk({ seed: 102, colors: ['#f6f3ee', '#e6ddd2', '#cfc2b4', '#f9f6f1', '#ddd1c4'], folds: 1.2, twist: 1.2, shine: 0.5, along: 0.4 }),
  'ventura-dark': ribbons({
    seed: 47,
    sky: ['#060a18', '#0c1730', '#15284a'],
    sheets: [
      ['#c4713a', '#8a3f2c', '#4e2030', '#241126'],
      ['#b85a30', '#78302a', '#40182c', '#1c0c20'],
      ['#a84a2c', '#682528', '#361428', '#170a1c'],
      ['#9a3f2c', '#581d28', '#2b1024', '#120818'],
    ],
    from: 0.2,
    spacing: 0.19,
    slope: 0.3,
    wave: 0.17,
    shade: '#05040c',
  }),
  'sonoma-evening': ridges({
    seed: 68, sky: ['#2c2a63', '#7a4d8f', '#e8828a', '#ffc59a'], near: '#241a3d', haze: '#e79a94', rough: 0.1, from: 0.46, count: 6,
    sun: { x: 0.62, y: 0.43, color: '#ffc08a', size: 0.045 },
  }),
  'sonoma-horizon': ridges({
    seed: 71, sky: ['#5fa8dc', '#b9dcf0', '#ffe9cf'], near: '#a8623a', haze: '#fbe0c2', rough: 0.02, from: 0.5, count: 5,
    sun: { x: 1.3, y: 0.42, color: '#fff2d0', size: 0 },
  }),
  'iridescent-9': silk({ seed: 90, colors: ['#a6d4ff', '#c4b6ff', '#f3b6e4', '#ffd0c0', '#c9f2e6', '#a9c6ff', '#d9b8ff'], folds: 1, twist: 1.2, shine: 0.6, stretch: 1.9, along: 0.5 }),
  'energy-17': silk({ seed: 17, colors: ['#04202f', '#06566f', '#0fa59b', '#7fdc9a', '#0d8396', '#053a52'], folds: 0.95, twist: 1.25, shine: 0.3, stretch: 2, along: 0.6 }),
}
