import type { ChildProcess } from 'node:child_process'
import type { WebSocket } from 'ws'
import {
  PREVIEW_TAGS,
  PreviewCreditSchema,
  PreviewInputFrameSchema,
  PreviewInputSchema,
} from '../../renderer/contracts/wire/devicePreview.ts'
import { endGroup } from '../processGroup.ts'
import { createLiveInput, type ScreenSize } from './liveInput.ts'
import { createVideoRecords, previewRecord } from './videoRecords.ts'

export type LiveDevice = {
  /** Starts `adb` for this device. Its input and output are pipes. */
  start(args: readonly string[]): ChildProcess
  run(line: string): Promise<string>
}

/**
 * The command that records the screen. Android ends it after three minutes, or earlier if it can't record at
 * all.
 */
const RECORD = 'screenrecord --output-format=h264 --bit-rate 6000000 -'
/** Tells viewers not to rotate the picture, because the recording already shows a rotated device upright. */
const UPRIGHT = Buffer.from('{"orientation":"portrait"}')
/** A picture arrives in several parts. After a pause of this length, it is complete. */
const QUIET_MS = 30
const SIZE_EVERY_MS = 2000
/**
 * After a picture was lost, a new recording starts only when the viewer can take this many packets. With
 * fewer, the next pictures would be lost as well.
 */
const ROOM_PACKETS = 32

/**
 * Shows a device's screen to one viewer, and carries out the viewer's input. The viewer reports how much more
 * data it can take, and the host never sends more than that.
 */
export function showLiveScreen(socket: WebSocket, device: LiveDevice, takesInput: boolean): void {
  const credit = { bytes: 0, packets: 0 }
  let recording: ChildProcess | undefined
  /**
   * Whether a picture of the video was lost. Each picture depends on those before it, so only a new recording
   * helps then.
   */
  let hasLost = false
  let epoch = 0
  let size: ScreenSize | undefined
  let play: ReturnType<typeof createLiveInput> | undefined
  const shell = takesInput ? device.start(['shell']) : undefined
  let followsFingers = false

  function send(record: Buffer): boolean {
    if (credit.packets < 1 || credit.bytes < record.length) return false
    credit.packets -= 1
    credit.bytes -= record.length
    socket.send(record)
    return true
  }

  function record(): void {
    // This function is called when the viewer can take more data, and when the screen's size is known.
    // Whichever comes last starts the recording.
    if (socket.readyState !== socket.OPEN || !size || credit.packets < 1) return
    send(previewRecord(PREVIEW_TAGS.screen, UPRIGHT))
    const last = recording
    hasLost = false
    let hasPicture = false
    const records = createVideoRecords((tag, bytes) => {
      if (hasLost) return
      hasPicture ||= tag === PREVIEW_TAGS.keyFrame
      hasLost = !send(bytes)
    })
    const child = device.start(['exec-out', RECORD])
    recording = child
    if (last) endGroup(last)
    const quiet = setTimeout(() => records.flush(), QUIET_MS)
    child.stdout!.on('data', (bytes: Buffer) => {
      records.push(bytes)
      quiet.refresh()
    })
    child.once('close', () => {
      clearTimeout(quiet)
      if (recording !== child) return
      if (hasPicture) record()
      else socket.close(1011, "The device isn't sending images.")
    })
  }

  /**
   * Reads the screen's size. If the device was rotated, starts a new recording, because the screen has
   * another size, and input for the old one no longer fits.
   */
  async function measure(): Promise<void> {
    const now = parseScreenSize(await device.run('dumpsys window displays'))
    if (!now || (now.width === size?.width && now.height === size.height)) return
    size = now
    epoch += 1
    play = createLiveInput((line) => shell?.stdin?.write(`${line}\n`), now, followsFingers)
    socket.send(JSON.stringify({ type: 'device-preview-geometry', epoch }))
    record()
  }

  function take(message: unknown): void {
    const granted = PreviewCreditSchema.safeParse(message).data
    if (granted) {
      credit.bytes += granted.bytes
      credit.packets += granted.packets
      if (!recording || (hasLost && credit.packets >= ROOM_PACKETS)) record()
      return
    }
    const frame = PreviewInputFrameSchema.parse(message)
    if (frame.epoch !== epoch) return
    const input = PreviewInputSchema.parse(JSON.parse(frame.data))
    if (input.type === 'reset-video') record()
    else if (takesInput) play?.(input)
  }

  shell?.stdin?.on('error', () => socket.close())
  shell?.stdout?.resume()
  const measuring = setInterval(() => void measure().catch(() => undefined), SIZE_EVERY_MS)
  socket.once('close', () => {
    clearInterval(measuring)
    const running = recording
    recording = undefined
    for (const child of [running, shell]) if (child) endGroup(child)
  })
  socket.on('message', (data) => {
    try {
      take(JSON.parse((data as Buffer).toString('utf8')))
    } catch {
      socket.close(1007, "This isn't a message from a viewer.")
    }
  })
  const begin = async () => {
    if (takesInput) followsFingers = /motionevent/.test(await device.run('input 2>&1'))
    await measure()
  }
  begin().catch(() => socket.close(1011, "The device isn't responding."))
}

/** Returns the size of the device's first display in its current orientation. */
export function parseScreenSize(displays: string): ScreenSize | undefined {
  const [, width, height] = /\bcur=(\d+)x(\d+)/.exec(displays) ?? []
  return width && height ? { width: Number(width), height: Number(height) } : undefined
}
