import { readFileSync, writeFileSync } from 'node:fs'
import * as z from 'zod'
import type { WindowKind } from '../../renderer/contracts/shell/windows.ts'

const BoundsSchema = z.object({
  left: z.int().optional(),
  top: z.int().optional(),
  width: z.int().min(200),
  height: z.int().min(150),
  isMaximized: z.boolean().optional(),
})
export type Bounds = z.infer<typeof BoundsSchema>

/** The bounds in the browser's format. */
export type LiveBounds = Required<Omit<Bounds, 'isMaximized'>> & { windowState: string }

const FIRST_BOUNDS: Record<WindowKind, Bounds> = {
  main: { width: 1280, height: 840 },
  thread: { width: 860, height: 820 },
  sideChat: { width: 520, height: 720 },
  quickComposer: { width: 720, height: 420 },
  browser: { width: 1180, height: 860 },
}

export type SavedBounds = ReturnType<typeof openSavedBounds>

/** Stores where the last window of each kind was. */
export function openSavedBounds(file: string) {
  const saved = { ...FIRST_BOUNDS, ...readBounds(file) }
  return {
    of: (kind: WindowKind): Bounds => saved[kind],
    save(kind: WindowKind, { windowState, left, top, width, height }: LiveBounds): void {
      if (windowState !== 'normal' && windowState !== 'maximized') return
      // A maximized window gets its saved size again when it is no longer maximized, so keep that size. Keep
      // the saved position, too, if it is on the same screen.
      const { left: x = NaN, top: y = NaN } = saved[kind]
      const isThere = x >= left && x < left + width && y >= top && y < top + height
      const next =
        windowState === 'normal'
          ? { left, top, width, height }
          : { ...saved[kind], ...(!isThere && { left, top }), isMaximized: true }
      if (JSON.stringify(next) === JSON.stringify(saved[kind])) return
      saved[kind] = next
      writeFileSync(file, JSON.stringify(saved))
    },
  }
}

function readBounds(file: string): Record<string, Bounds> {
  try {
    return z.record(z.string(), BoundsSchema).parse(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return {}
  }
}
