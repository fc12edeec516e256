import { createServer, type Socket } from 'node:net'
import type { AddressInfo } from 'node:net'

const HEADER_BYTES = 24
const COMMANDS = {
  connect: 0x4e584e43,
  open: 0x4e45504f,
  okay: 0x59414b4f,
  write: 0x45545257,
  close: 0x45534c43,
}

/**
 * Starts a server that imitates an Android device for the real `adb`. It answers shell commands with the
 * output that `answer` returns. `ran` contains the commands exactly as they arrived, even those typed into an
 * open shell. A screen recording continues until `adb` closes it.
 */
export async function startStandInDevice(answer: (line: string) => Buffer | string) {
  const ran: string[] = []
  const server = createServer((socket) => {
    let waiting = Buffer.alloc(0)
    let lastId = 0
    let typed = ''
    socket.on('error', () => socket.destroy())
    socket.on('data', (data) => {
      waiting = Buffer.concat([waiting, data])
      while (waiting.length >= HEADER_BYTES) {
        const length = waiting.readUInt32LE(12)
        if (waiting.length < HEADER_BYTES + length) return
        const [command, sender, receiver] = [0, 4, 8].map((at) => waiting.readUInt32LE(at)) as [
          number,
          number,
          number,
        ]
        const payload = waiting.subarray(HEADER_BYTES, HEADER_BYTES + length)
        waiting = waiting.subarray(HEADER_BYTES + length)
        if (command === COMMANDS.connect) {
          send(
            socket,
            COMMANDS.connect,
            0x01000000,
            256 * 1024,
            Buffer.from('device::ro.product.model=Pixel_8;\0'),
          )
        } else if (command === COMMANDS.write) {
          typed += payload.toString('utf8')
          const lines = typed.split('\n')
          typed = lines.pop()!
          ran.push(...lines)
          send(socket, COMMANDS.okay, receiver, sender)
        } else if (command === COMMANDS.open) {
          lastId += 1
          const line = payload
            .toString('utf8')
            .replace(/\0$/, '')
            .replace(/^(?:shell|exec):/, '')
          if (line) ran.push(line)
          send(socket, COMMANDS.okay, lastId, sender)
          const told = Buffer.from(answer(line))
          if (told.length > 0) send(socket, COMMANDS.write, lastId, sender, told)
          if (line && !line.startsWith('screenrecord')) send(socket, COMMANDS.close, lastId, sender)
        }
      }
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    ran,
    close: () => void server.close(),
  }
}

function send(socket: Socket, command: number, from: number, to: number, payload = Buffer.alloc(0)): void {
  const header = Buffer.alloc(HEADER_BYTES)
  const sum = payload.reduce((total, byte) => total + byte, 0)
  for (const [index, value] of [command, from, to, payload.length, sum, ~command >>> 0].entries()) {
    header.writeUInt32LE(value >>> 0, index * 4)
  }
  socket.write(Buffer.concat([header, payload]))
}
