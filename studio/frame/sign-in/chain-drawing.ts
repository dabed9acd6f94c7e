import { reactive } from 'vue'

// Chains of coloured dots grow from left to right behind the sign-in card; the oldest fade away.

export const CHAIN_COLORS = [
  '#9333ea',
  '#f59e0b',
  '#38bdf8',
  '#ef4444',
  '#22d3ee',
  '#2dd4bf',
  '#c026d3',
  '#a855f7',
  '#ec4899',
  '#2563eb',
] as const
export const CHAIN_STEP = 340
export const CHAINS_KEPT = 3
export const CONNECTION_COLOR = '#22c55e'

interface Point {
  x: number
  y: number
}
interface Chain {
  chainId: number
  color: string
  opacity: number
}
interface ChainNode extends Chain, Point {
  id: number
  visible: boolean
  fading: boolean
}
interface ChainLine extends Chain {
  id: number
  path: string
  fading: boolean
}

const CURVE_FRAMES = 26
const CONNECTION_FRAMES = 40

const between = (a: Point, b: Point, t: number): Point => ({ x: a.x + (b.x - a.x) * t, y: a.y + (b.y - a.y) * t })
const cubic = (from: Point, c1: Point, c2: Point, to: Point): string =>
  `M${from.x} ${from.y}C${c1.x} ${c1.y} ${c2.x} ${c2.y} ${to.x} ${to.y}`

/** The part of a cubic curve from its start to the point at `t`, by subdivision. */
export function curvePart(p0: Point, p1: Point, p2: Point, p3: Point, t: number): [Point, Point, Point, Point] {
  const a = between(p0, p1, t)
  const b = between(p1, p2, t)
  const c = between(p2, p3, t)
  const ab = between(a, b, t)
  const bc = between(b, c, t)
  return [p0, a, ab, between(ab, bc, t)]
}

export function createChainDrawing(random: () => number = Math.random) {
  const svgWidth = 1920
  const svgHeight = 1080
  const drawing = reactive({
    nodes: [] as ChainNode[],
    lines: [] as ChainLine[],
    connectionLine: {
      visible: false,
      startX: -10,
      startY: 120,
      endX: -10,
      endY: 120,
      path: '',
      dotOpacity: 0,
      lineOpacity: 0,
      showEndDot: false,
    },
  })
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let connectionTimer: ReturnType<typeof setTimeout> | undefined
  let connectionAnimationShown = false
  let nextId = 0

  const getId = () => ++nextId

  function later(ms: number, step: () => void): ReturnType<typeof setTimeout> {
    const timer = setTimeout(() => {
      timers.delete(timer)
      step()
    }, ms)
    timers.add(timer)
    return timer
  }

  function initializeAnimation(): void {
    later(400, startNewChain)
    later(2600, startNewChain)
  }

  function startNewChain(): void {
    const chain = {
      chainId: getId(),
      color: CHAIN_COLORS[Math.floor(random() * CHAIN_COLORS.length)]!,
      opacity: 0.34 + random() * 0.16,
    }
    const count = 4 + Math.floor(random() * 3)
    const first = createNode(chain, {
      x: 70 + random() * Math.max(40, svgWidth - (count - 1) * CHAIN_STEP - 140),
      y: 90 + random() * Math.max(80, svgHeight - 260),
    })
    revealNode(first)
    growChain(first, count - 1)
  }

  function growChain(from: ChainNode, remaining: number): void {
    if (remaining <= 0) {
      retireOldChains()
      later(1200 + random() * 2000, startNewChain)
      return
    }
    later(420, () => {
      const next = createNode(from, {
        x: from.x + 200 + random() * (CHAIN_STEP - 200),
        y: Math.min(svgHeight - 90, Math.max(70, from.y + random() * 300 - 150)),
      })
      animateLine(from, next, () => {
        revealNode(next)
        growChain(next, remaining - 1)
      })
    })
  }

  function animateLine(from: ChainNode, to: ChainNode, complete: () => void): void {
    const bend = Math.max(70, 0.55 * Math.abs(to.x - from.x))
    const { chainId, color, opacity } = from
    drawing.lines.push({ id: getId(), chainId, color, opacity: 0.9 * opacity, path: '', fading: false })
    const line = drawing.lines.at(-1)!
    const frame = (k: number): void => {
      const eased = 1 - (1 - k / CURVE_FRAMES) ** 3
      line.path = cubic(...curvePart(from, { x: from.x + bend, y: from.y }, { x: to.x - bend, y: to.y }, to, eased))
      if (k === CURVE_FRAMES) complete()
      else later(16, () => frame(k + 1))
    }
    later(16, () => frame(1))
  }

  function retireOldChains(): void {
    const chains = [...new Set(drawing.nodes.map(({ chainId }) => chainId))]
    const old = new Set(chains.slice(0, -CHAINS_KEPT))
    if (old.size === 0) return
    for (const part of [...drawing.nodes, ...drawing.lines]) if (old.has(part.chainId)) part.fading = true
    later(1400, () => {
      drawing.nodes = drawing.nodes.filter(({ fading }) => !fading)
      drawing.lines = drawing.lines.filter(({ fading }) => !fading)
    })
  }

  function createNode({ chainId, color, opacity }: Chain, { x, y }: Point): ChainNode {
    drawing.nodes.push({ id: getId(), chainId, color, opacity, x, y, visible: false, fading: false })
    return drawing.nodes.at(-1)!
  }

  function revealNode(node: ChainNode): void {
    later(20, () => (node.visible = true))
  }

  /** Sweeps a green line across the screen when the typed host answers, once until the next reset. */
  function animateConnectionLine(): void {
    if (connectionAnimationShown) return
    connectionAnimationShown = true
    const line = drawing.connectionLine
    const start = { x: -10, y: 120 }
    const end = { x: svgWidth + 100, y: 120 }
    const c1 = { x: start.x + 0.3 * (end.x - start.x), y: 180 }
    const c2 = { x: start.x + 0.7 * (end.x - start.x), y: 80 }
    Object.assign(line, {
      visible: true,
      endX: start.x,
      endY: start.y,
      dotOpacity: 0,
      lineOpacity: 0,
      showEndDot: false,
    })
    line.path = cubic(start, start, start, start)

    const sweep = (k: number): void => {
      const share = k / CONNECTION_FRAMES
      const point = curvePart(start, c1, c2, end, share)[3]
      line.lineOpacity = 0.8
      line.endX = point.x
      line.endY = point.y
      line.path = cubic(start, between(start, c1, share), between(start, c2, share), point)
      if (k === CONNECTION_FRAMES) line.showEndDot = true
      else connectionTimer = later(20, () => sweep(k + 1))
    }
    const fadeIn = (): void => {
      line.dotOpacity = Math.min(1, line.dotOpacity + 0.1)
      connectionTimer = line.dotOpacity < 1 ? later(30, fadeIn) : later(20, () => sweep(1))
    }
    connectionTimer = later(30, fadeIn)
  }

  function resetConnectionLine(): void {
    clearTimeout(connectionTimer)
    connectionAnimationShown = false
    drawing.connectionLine.visible = drawing.connectionLine.showEndDot = false
  }

  function stop(): void {
    timers.forEach(clearTimeout)
    timers.clear()
  }

  return { drawing, svgWidth, svgHeight, initializeAnimation, animateConnectionLine, resetConnectionLine, stop }
}
