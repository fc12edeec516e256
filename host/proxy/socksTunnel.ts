/*
 * Connects to a SOCKS 5 proxy and negotiates until the returned socket carries the site's own
 * bytes. The steps must run in this order: greeting, password if the proxy asks for one, request,
 * answer. They share one reader that takes exactly the bytes each step expects, since anything
 * beyond the answer belongs to the caller.
 */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'

const VERSION = 5
const WITHOUT_ACCOUNT = 0
const WITH_PASSWORD = 2
const NAME = 3
/**
 * A kind that isn't listed begins with a byte that gives its length. An answer of kind 1 thus ends
 * after 4 + 2 bytes, one of kind 3 with a 9-byte name after 1 + 9 + 2.
 */
const ADDRESS_LENGTHS: Record<number, number> = { 1: 4, 4: 16 }

/** Opens a connection through a SOCKS proxy, which resolves the name itself. */
export async function openSocksTunnel(proxy: URL, hostname: string, port: number): Promise<Socket> {
  const socket = connect({ host: proxy.hostname.replace(/^\[|\]$/g, ''), port: Number(proxy.port) || 1080 })
  try {
    await once(socket, 'connect')
    await askFor(socket, proxy, hostname, port)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}

async function askFor(socket: Socket, proxy: URL, hostname: string, port: number): Promise<void> {
  const closed = new AbortController()
  const close = () => closed.abort()
  socket.once('close', close)
  // `socket.read` returns null until enough bytes have arrived, and may return fewer once the
  // stream has ended, hence the comparison of lengths.
  const read = async (length: number): Promise<Buffer> => {
    for (;;) {
      const bytes = socket.read(length) as Buffer | null
      if (bytes?.length === length) return bytes
      await once(socket, 'readable', { signal: closed.signal }).catch((error: unknown) => {
        throw closed.signal.aborted ? new Error(`The proxy ${proxy.host} closed the connection.`) : error
      })
    }
  }

  const [username, password] = [proxy.username, proxy.password].map((part) => sized(decodeURIComponent(part)))
  const ways = proxy.username ? [WITHOUT_ACCOUNT, WITH_PASSWORD] : [WITHOUT_ACCOUNT]
  socket.write(Buffer.from([VERSION, ways.length, ...ways]))
  const [version, way] = await read(2)
  if (version !== VERSION) throw new Error(`The proxy ${proxy.host} doesn't support SOCKS 5.`)
  if (way === WITH_PASSWORD) {
    socket.write(Buffer.from([1, ...username!, ...password!]))
    if ((await read(2))[1] !== 0) throw new Error(`The proxy ${proxy.host} refused the password.`)
  } else if (way !== WITHOUT_ACCOUNT)
    throw new Error(
      `The proxy ${proxy.host} requires an authentication method that Quorvane doesn't support.`,
    )

  // The port takes two bytes, the higher one first: 443 becomes 1 and 187.
  socket.write(Buffer.from([VERSION, 1, 0, NAME, ...sized(hostname), port >> 8, port & 0xff]))
  const [, failure, , kind = 0] = await read(4)
  if (failure !== 0) throw new Error(`The proxy ${proxy.host} couldn't reach ${hostname} (${failure}).`)
  // The proxy's answer ends with the address from which it connects. Skip that, because the site's data
  // follows.
  await read((ADDRESS_LENGTHS[kind] ?? (await read(1))[0]!) + 2)
  socket.off('close', close)
}

const sized = (text: string): number[] => {
  const bytes = Buffer.from(text)
  return [bytes.length, ...bytes]
}
