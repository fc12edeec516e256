/*
 * Tests the device routes, the agent's tools and the live preview through a running test host and
 * a real adb program. Each of the tests that need adb starts its own server, connects a simulated
 * device, and then compares the shell lines which that device has recorded. They are skipped on
 * machines without adb. The last two tests need no device: one checks the inventory without adb,
 * the other the text made from a screen's XML.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { findProgram } from '../../bin/programs.mjs'
import type {
  DeviceInventory,
  DevicePreview,
  DeviceSession,
} from '../../renderer/contracts/records/hosts/device.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startStandInDevice } from '../testing/startStandInDevice.ts'
import { startTestHost } from '../testing/startTestHost.ts'
import { describeScreen } from './describeScreen.ts'

/**
 * Looked up once while the file loads, because skipIf needs the answer before any test runs.
 */
const adb = findProgram('adb')

/**
 * The start of a screenshot of 1000 × 2000 pixels. It needs no content, because the host only reads the size.
 */
const PICTURE = Buffer.alloc(64)
// These are the first four bytes of the PNG signature. In a PNG, the width is at byte 16 and the
// height at byte 20, both big-endian.
PICTURE.writeUInt32BE(0x89504e47, 0)
PICTURE.writeUInt32BE(1000, 16)
PICTURE.writeUInt32BE(2000, 20)

/**
 * Listening on port 0 makes the system choose a free port. The server is closed before the number
 * is returned, so that adb can listen on it.
 */
async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  await new Promise((resolve) => server.close(resolve))
  return port
}

/** Starts a separate `adb` server, because the machine's own may be connected to real devices. */
async function startAdb(program: string): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'quorvane-adb-'))
  const port = String(await freePort())
  // Remembers the old values before they are overwritten, since process.env is shared by
  // everything in this process.
  const before = { HOME: process.env.HOME, ANDROID_ADB_SERVER_PORT: process.env.ANDROID_ADB_SERVER_PORT }
  Object.assign(process.env, { HOME: home, ANDROID_ADB_SERVER_PORT: port })
  // With nodaemon, the server stays the child process itself, so killing this child ends it.
  const server = spawn(program, ['-P', port, 'nodaemon', 'server'], { stdio: 'ignore' })
  onTestFinished(async () => {
    for (const [name, value] of Object.entries(before)) {
      // Assigning undefined would store the text "undefined", so a variable that wasn't set before
      // has to be deleted.
      if (value === undefined) delete process.env[name]
      else process.env[name] = value
    }
    // The listener is added before the kill so that the exit can't be missed. The home directory
    // is removed only once the server has ended and can't write to it any more.
    const ended = new Promise((resolve) => server.once('exit', resolve))
    server.kill('SIGKILL')
    await ended
    rmSync(home, { recursive: true, force: true })
  })
}

it.skipIf(!adb)(
  "lets a thread see and control a device, and escapes typed text for the device's shell",
  async () => {
    await startAdb(adb!)
    // Answers by the command: the picture for screencap, an exception's text for a line with "ü",
    // otherwise nothing. The exception plays a device whose input program can't type that letter.
    const device = await startStandInDevice((line) =>
      line.startsWith('screencap') ? PICTURE : line.includes('ü') ? 'java.lang.NullPointerException\n' : '',
    )
    onTestFinished(device.close)
    // Tries again until it works, because spawn returns before the server is ready to accept
    // commands.
    await expect.poll(() => execFileSync(adb!, ['connect', device.address]).toString()).toMatch(/connected/)
    const host = await startTestHost({ agentPath: [dirname(adb!), process.env.PATH].join(delimiter) })

    await expect
      .poll(() => host.client.get<DeviceInventory>('/api/devices'))
      .toMatchObject({ devices: [{ id: device.address, state: 'running' }] })
    // The generation of the inventory has to be sent along when a session is opened, so the
    // inventory is read first.
    const { generation } = await host.client.get<DeviceInventory>('/api/devices')
    const attach = (access: string) =>
      host.client.post<DeviceSession>('/api/threads/t1/devices', {
        version: 1,
        generation,
        deviceId: device.address,
        access,
        agentAccess: 'none',
      })
    const session = await attach('control')
    const base = `/api/threads/t1/devices/${session.id}`
    const act = (action: object) => host.client.post(`${base}/actions`, action)

    // A tap names the frame it refers to, so a frame is taken before it.
    const frame = await host.client.get<{ id: string }>(`${base}/frame`)
    await act({ kind: 'tap', frameId: frame.id, x: 0.5, y: 0.25 })
    await act({ kind: 'text', text: "it's a; reboot" })
    await act({ kind: 'text', text: '5%steep' })
    await expect(act({ kind: 'text', text: 'Grüße' })).rejects.toMatchObject({ code: 'not_on_keyboard' })
    // The refused text did reach the device's shell, so its line is removed before the last four
    // lines are compared.
    device.ran.pop()
    await act({
      kind: 'control',
      version: 1,
      control: { type: 'openUrl', url: 'https://a.example/?a=1&b=$(id)' },
    })
    // The tap is at 0.5 × 1000 = 500 and 0.25 × 2000 = 500. Spaces are typed as %s, so "5%steep"
    // is split after the percent sign, or its own "%s" would become a space. Single quotes keep
    // the semicolon, & and $(id) from being interpreted by the shell.
    expect(device.ran.slice(-4)).toEqual([
      'input tap 500 500',
      String.raw`input text 'it'\''s%sa;%sreboot'`,
      "input text '5%' && input text 'steep'",
      "am start -a android.intent.action.VIEW -d 'https://a.example/?a=1&b=$(id)'",
    ])

    // A second session on the same device. Its access differs from the first one's, which shows
    // that the right to act belongs to the session and not to the device.
    const viewer = await attach('view')
    const looked = host.client.post(`/api/threads/t1/devices/${viewer.id}/actions`, {
      kind: 'key',
      key: 'home',
    })
    await expect(looked).rejects.toMatchObject({ status: 403 })
    // The session is gone after this, so the next action gets 404 rather than 403.
    await host.client.post(`${base}/detach`)
    await expect(act({ kind: 'key', key: 'home' })).rejects.toMatchObject({ status: 404 })

    // The viewer session was never detached. It fails because its device has disappeared.
    execFileSync(adb!, ['disconnect', device.address])
    await expect(host.client.get(`/api/threads/t1/devices/${viewer.id}/frame`)).rejects.toMatchObject({
      status: 404,
      message: 'This device is no longer connected.',
    })
  },
)

it.skipIf(!adb)('lets an agent control a device, unless the user allows only viewing', async () => {
  await startAdb(adb!)
  // The centre of the button is (400 + 600) / 2 = 500 of 1000 and (900 + 1100) / 2 = 1000 of 2000,
  // so device_text should tell 0.500 0.500.
  const screen = `<hierarchy><node class="Frame" text="" bounds="[0,0][1000,2000]">
      <node class="Button" text="Order" clickable="true" bounds="[400,900][600,1100]" /></node></hierarchy>`
  const device = await startStandInDevice((line) =>
    line.startsWith('screencap') ? PICTURE : line.startsWith('uiautomator') ? screen : '',
  )
  onTestFinished(device.close)
  await expect.poll(() => execFileSync(adb!, ['connect', device.address]).toString()).toMatch(/connected/)
  const host = await startTestHost({ agentPath: [dirname(adb!), process.env.PATH].join(delimiter) })
  const call = (tool: string, input: object = {}) => ({ mcp: 'quorvane', tool, input: { ...input } })
  const run = (step: string, input: object) => call('quorvane_run', { step, input })
  // The order matters: the first tap comes before device_open and must be refused, the second has
  // a y above 1, and the third is valid. Errors don't end the script, so there is one answer for
  // each call.
  const thread = await driveThread(
    host.client,
    script(
      call('list_devices'),
      call('quorvane_discover'),
      run('device_tap', { x: 0.5, y: 0.5 }),
      run('device_open', { device: device.address }),
      call('quorvane_read', { step: 'device_text' }),
      run('device_tap', { x: 0.5, y: 2 }),
      run('device_tap', { x: 0.5, y: 0.5 }),
      call('quorvane_read', { step: 'device_picture' }),
    ),
  )
  const answers = async () =>
    (await thread.history()).runtimeItems
      .filter(({ type }) => type === 'assistant_message')
      .map(({ streams }) => streams.assistant_text)
  await thread.until('finished')
  // The answers stand in the order of the calls. The pattern for quorvane_discover has the s flag
  // because the description covers several lines.
  expect(await answers()).toEqual([
    expect.stringContaining(`(${device.address}): running`),
    expect.stringMatching(/device_text.*device_control.*launchApp/s),
    expect.stringContaining('Open it with device_open'),
    'Done.',
    expect.stringContaining('Button "Order" (clickable) at 0.500 0.500'),
    expect.stringContaining('<=1'),
    'Done.',
    '[image]',
  ])
  expect(device.ran).toContain('input tap 500 1000')

  const path = `/api/threads/${thread.threadId}/devices`
  // The session that the agent opened hasn't been shown to the user yet, so the first adopt
  // returns it. That marks it as shown, and the second finds nothing.
  const { session } = await host.client.post<{ session: DeviceSession }>(`${path}/adopt`)
  expect(session).toMatchObject({ access: 'control', device: { id: device.address } })
  await expect(host.client.post(`${path}/adopt`)).resolves.toEqual({})
  await host.client.post(`${path}/${session.id}/detach`)
  const { generation } = await host.client.get<DeviceInventory>('/api/devices')
  // The user's own access is control, but the agent's is view. The key press must be refused
  // because of the latter.
  await host.client.post(path, {
    version: 1,
    generation,
    deviceId: device.address,
    access: 'control',
    agentAccess: 'view',
  })
  await thread.send(
    script(run('device_open', { device: device.address }), run('device_key', { key: 'home' })),
  )
  // Polls, because the answers of the second message arrive some time after it has been sent.
  await expect.poll(async () => (await answers()).at(-1)).toContain('lets you only look')
})

it.skipIf(!adb)(
  "streams a device's screen, and passes on the touches of a user who may control it",
  async () => {
    await startAdb(adb!)
    const picture = Buffer.from('0000000167420a1e0000000168ce0000000165880102', 'hex')
    // The answer to "input 2>&1" mentions motionevent, so the host sends single movements instead
    // of whole gestures. Other lines get the screen's size.
    const device = await startStandInDevice((line) => {
      if (line.startsWith('screenrecord')) return picture
      return line === 'input 2>&1' ? 'motionevent' : 'cur=1000x2000'
    })
    onTestFinished(device.close)
    await expect.poll(() => execFileSync(adb!, ['connect', device.address]).toString()).toMatch(/connected/)
    const host = await startTestHost({ agentPath: [dirname(adb!), process.env.PATH].join(delimiter) })
    const { generation } = await host.client.get<DeviceInventory>('/api/devices')
    const session = await host.client.post<DeviceSession>('/api/threads/t1/devices', {
      version: 1,
      generation,
      deviceId: device.address,
      access: 'control',
      agentAccess: 'none',
    })
    const path = `/api/threads/t1/devices/${session.id}/preview`
    const { id: previewId } = await host.client.post<DevicePreview>(path)
    const { ticket } = await host.client.post<{ ticket: string }>(`${path}/websocket-ticket`, { previewId })
    const address = `${host.address.replace('http', 'ws')}${path}/vendor/serve-emu/ws?ticket=${ticket}`
    const socket = new WebSocket(address)
    onTestFinished(() => socket.terminate())
    const got: string[] = []
    // The first four bytes of a binary record hold its length, so byte 4 is its tag. Text messages
    // are kept as they are.
    socket.on('message', (data: Buffer, isBinary) => got.push(isBinary ? `record ${data[4]}` : String(data)))
    socket.once('open', () =>
      socket.send(JSON.stringify({ type: 'device-preview-credit', version: 1, bytes: 1e6, packets: 64 })),
    )
    const geometry = '{"type":"device-preview-geometry","epoch":1}'
    // The host must send the first picture without waiting for a second one, because the screen doesn't change.
    await expect
      .poll(() => got)
      .toEqual(expect.arrayContaining(['record 1', 'record 2', 'record 3', geometry]))

    const touch = (epoch: number, points: object[]) => {
      const data = JSON.stringify({ type: 'touch', points })
      socket.send(JSON.stringify({ version: 1, epoch, binary: false, data }))
    }
    // The geometry message announced epoch 1, so this touch with epoch 0 must be dropped.
    // Otherwise a line with 900 1800 would appear below.
    touch(0, [{ x: 0.9, y: 0.9 }])
    touch(1, [{ x: 0.5, y: 0.5 }])
    // No points means that the finger was lifted. The UP line therefore repeats the last position,
    // 500 1000.
    touch(1, [])
    await expect
      .poll(() => device.ran.filter((line) => line.startsWith('input motionevent')))
      .toEqual(['input motionevent DOWN 500 1000', 'input motionevent UP 500 1000'])
    // A ticket is valid only once.
    const [refused] = await once(new WebSocket(address), 'error')
    expect(refused).toBeInstanceOf(Error)
    // Starts to listen before the request, since the socket may close before the response arrives.
    const closed = once(socket, 'close')
    await host.client.post(`${path}/close`, { previewId })
    await closed
  },
)

it('reports that the Android SDK is missing when there is no adb', async () => {
  // No agentPath is given here, unlike in the tests above. The request must still succeed, with an
  // empty list and a status that clients can show.
  const host = await startTestHost()
  await expect(host.client.get('/api/devices')).resolves.toMatchObject({
    platforms: [{ platform: 'android', status: 'missing_sdk' }, { platform: 'ios' }],
    devices: [],
  })
})

it('describes a screen by its texts and its clickable elements', () => {
  const xml = `<?xml version='1.0'?><hierarchy rotation="0"><node class="android.widget.FrameLayout" text="">
    <node class="android.widget.TextView" text="Cart &amp; more" /><node class="android.view.View">
    <node class="android.widget.Button" text="" content-desc="Pay" clickable="true" /></node></node></hierarchy>
    UI hierchary dumped to: /dev/tty`
  // Nodes with neither text nor description are left out, the description replaces an empty text,
  // and class names lose their package. The line that uiautomator prints after the XML is ignored.
  expect(describeScreen(xml)).toBe('TextView "Cart & more"\nButton "Pay" (clickable)')
})
