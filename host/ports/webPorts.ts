import { answersHttp } from './answersHttp.ts'
import { type ListeningPort, listListeningPorts } from './listeningPorts.ts'

const EVERYWHERE = new Set(['0.0.0.0', '::'])
const isLoopback = (address: string) => address === '::1' || address.startsWith('127.')

export type WebPort = ListeningPort & { url?: string }

/** Whether this machine's own browser reaches the port as `localhost`. */
export const isLocal = ({ address }: ListeningPort) => EVERYWHERE.has(address) || isLoopback(address)

/** Returns a function that lists all listening ports. Only ports that serve web pages have a `url`. */
export function createWebPorts(): () => Promise<WebPort[]> {
  // Caches whether each port serves web pages. A program is asked only until it has answered, because an
  // unexpected request can disturb it.
  let known = new Map<string, boolean>()
  return async () => {
    const ports = await listListeningPorts()
    const answers = new Map<string, boolean>()
    const found = await Promise.all(
      ports.map(async (port): Promise<WebPort> => {
        const key = `${port.address} ${port.port} ${port.pid} ${port.processStartedAt}`
        const host = EVERYWHERE.has(port.address) ? 'localhost' : port.address
        const answer = known.get(key) ?? (await answersHttp(host, port.port))
        if (answer !== undefined) answers.set(key, answer)
        return answer ? { ...port, url: webAddress(port) } : port
      }),
    )
    known = answers
    return found
  }
}

function webAddress(listening: ListeningPort): string {
  const { address, port } = listening
  if (isLocal(listening)) return `http://localhost:${port}/`
  return `http://${address.includes(':') ? `[${address}]` : address}:${port}/`
}
