/*
 * Turns thread events into the state of one tray icon. Events change a map of threads that are in
 * a turn, and the counts from this map give the tooltip, the picture and the attention flag. Both
 * pictures are drawn once at the start, so an event never waits for drawing.
 */
import type { HostContext } from '../../host/hostContext.ts'
import { isTurnActiveStatus } from '../../renderer/contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../renderer/contracts/records/threads/threadStatus.ts'
import { createStatusItem, type Picture } from './statusItem.ts'

type Options = {
  host: Pick<HostContext, 'events' | 'signals'>
  /** The address of the client, from which the icon's picture is loaded. */
  origin: string
  open(): void
  quit(): void
}

export type TrayIcon = { isShown(): boolean; close(): void }

const SIZES = [24, 48]
/** The colour of the dot, which means that an agent is waiting for the user. */
const DOT = '#ef7722'

/**
 * Shows an icon next to the clock, which indicates whether agents are working or waiting, even while no
 * window is open.
 */
export async function showTrayIcon({ host, origin, open, quit }: Options): Promise<TrayIcon | undefined> {
  const item = await createStatusItem(
    [
      { label: 'Open Quorvane', onPress: open },
      { label: 'Quit', onPress: quit },
    ],
    open,
  )
  if (!item) return undefined
  const icon = await (await fetch(new URL('/icons/icon-192.png', origin))).arrayBuffer()
  const [calm, calling] = await Promise.all([drawIcon(icon, false), drawIcon(icon, true)])
  // Holds only threads in an active turn. Others are deleted, so the size minus the waiting ones
  // is the number at work.
  const states = new Map<string, 'working' | 'waiting'>()
  let shown: string | undefined

  function update(): void {
    const waiting = [...states.values()].filter((state) => state === 'waiting').length
    const tooltip = describe(waiting, states.size - waiting)
    // The text contains both counts, so an equal text also means an equal picture and flag.
    // `shown` starts undefined, which lets the first call through.
    if (tooltip === shown) return
    shown = tooltip
    item!.set({ pictures: waiting > 0 ? calling : calm, tooltip, needsAttention: waiting > 0 })
  }

  const forget = (threadId: string) => {
    states.delete(threadId)
    update()
  }
  const stops = [
    host.events.subscribe(({ event }) => {
      if (event.type === 'thread-exited') return forget(event.threadId)
      if (event.type !== 'thread-state') return
      if (!isTurnActiveStatus(event.status)) return forget(event.threadId)
      states.set(event.threadId, isActiveThreadStatus(event.status) ? 'working' : 'waiting')
      update()
    }),
    host.signals.onThreadRemoved(forget),
  ]
  update()
  return {
    isShown: item.isShown,
    close() {
      // Stop listening first, so that no later event updates a closed item.
      for (const stop of stops) stop()
      item.close()
    },
  }
}

function describe(waiting: number, working: number): string {
  const agents = (count: number) => (count === 1 ? '1 agent' : `${count} agents`)
  const parts = [
    waiting > 0 && `${agents(waiting)} waiting for you`,
    working > 0 && `${agents(working)} at work`,
  ]
  return parts.filter(Boolean).join(', ') || 'No agent at work'
}

async function drawIcon(icon: ArrayBuffer, hasDot: boolean): Promise<Picture[]> {
  const { default: sharp } = await import('sharp')
  return Promise.all(
    SIZES.map(async (size) => {
      // For size 24 the radius is 5 and the centre 19, so the dot touches the right and bottom
      // edges without being cut off.
      const radius = Math.round(size / 5)
      const dot = `<svg width="${size}" height="${size}"><circle cx="${size - radius}" cy="${size - radius}" r="${radius}" fill="${DOT}"/></svg>`
      const small = sharp(Buffer.from(icon)).resize(size)
      const drawn = hasDot ? small.composite([{ input: Buffer.from(dot) }]) : small
      // The loop below relies on four bytes per pixel, even if the icon has no alpha channel.
      const argb = await drawn.ensureAlpha().raw().toBuffer()
      for (let pixel = 0; pixel < argb.length; pixel += 4)
        argb.writeUInt32BE(toArgb(argb.readUInt32BE(pixel)), pixel)
      return { size, argb }
    }),
  )
}

/**
 * Moves alpha from the last byte to the first: 0x11223344 becomes 0x44112233. Shifting can give a
 * negative number, which `writeUInt32BE` rejects, so `>>> 0` makes it unsigned.
 */
const toArgb = (rgba: number) => ((rgba >>> 8) | (rgba << 24)) >>> 0
