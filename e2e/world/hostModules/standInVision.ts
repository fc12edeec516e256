import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { CreateHostModule } from '../../../host/hostModule.ts'
import { get } from '../../../host/http/route.ts'

const FRAME_MS = 400
const TOOLS = ['left_click', 'type_text', 'scroll', 'press_key']

/** An agent that works on a screen, which the real host has no tools for. It sees two pictures in turn. */
export const createStandInVision: CreateHostModule = () => {
  const folder = process.env.STAND_IN_DEVICES!
  const pictures = ['still.jpg', 'other.jpg'].map(
    (name) => `data:image/jpeg;base64,${readFileSync(join(folder, name)).toString('base64')}`,
  )
  const timers = new Map<string, NodeJS.Timeout>()
  const look = (step: number) => ({
    source: 'computer',
    toolName: TOOLS[step % TOOLS.length]!,
    status: 'running',
    image: pictures[step % pictures.length]!,
    streamVersion: 1,
  })
  return {
    capabilities: { agentVision: { versions: [1] } },
    routes: [
      get('/api/threads/:threadId/agent-vision', 'session:read', ({ query }) => {
        const { image, ...seen } = look(0)
        return query.get('preview') === '1' ? { ...seen, image } : seen
      }),
    ],
    socketMessages: [
      {
        type: 'agent-vision-watch',
        scope: 'session:read',
        handle(socket, { watchId }) {
          let step = 0
          const tell = () => socket.send({ type: 'agent-vision-frame', watchId, ...look((step += 1)) })
          timers.set(watchId, setInterval(tell, FRAME_MS))
        },
      },
      {
        type: 'agent-vision-unwatch',
        scope: 'session:read',
        handle: (_socket, { watchId }) => clearInterval(timers.get(watchId)),
      },
    ],
    close: () => timers.forEach((timer) => clearInterval(timer)),
  }
}
