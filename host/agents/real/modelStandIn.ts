import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import { DIALECTS, type Move } from './modelDialects.ts'

/**
 * A fake model service on localhost. Prompts contain cues: words that each stand for prepared moves. The
 * service makes the moves of the latest cue in the conversation, and then says that it's done.
 */
export type ModelStandIn = {
  address: string
  /**
   * Returns a word that makes the fake model take these steps when a prompt contains it. The model calls
   * tools even if the agent hasn't offered them.
   */
  cue(name: string, ...moves: Move[]): string
  /** Returns the requests whose latest cue was this one, the oldest first. */
  requests(name: string): { conversation: string; tools: string[] }[]
  close(): void
}

const CUE = /cue-([a-z]+)/g
const JSON_TYPE = { 'content-type': 'application/json' }
const TOOL_RESULT = /"type":"tool_result"|"role":"tool"|"type":"function_call_output"|"functionResponse"/g

export async function startModelStandIn(): Promise<ModelStandIn> {
  const moves = new Map<string, Move[]>()
  const asked: { name: string | undefined; conversation: string; tools: string[] }[] = []

  function decide(body: Record<string, unknown>): Move {
    const conversation = JSON.stringify(body.messages ?? body.input ?? body.contents)
    const cue = [...conversation.matchAll(CUE)].at(-1)
    const name = cue?.[1]
    asked.push({ name, conversation, tools: toolNames(body.tools) })
    const done = [...conversation.slice(cue?.index).matchAll(TOOL_RESULT)].length
    return moves.get(name ?? '')?.[done] ?? { text: `Done with ${name}.` }
  }

  const server = createServer((request, response) => {
    void text(request).then((body) => {
      const dialect = DIALECTS.find(({ path }) => path.test(request.url!.split('?')[0]!))
      if (!dialect || request.method !== 'POST') return response.writeHead(404).end('{}')
      const move = decide(JSON.parse(body) as Record<string, unknown>)
      if (move === 'silence') return undefined
      if ('error' in move) {
        const error = { type: 'invalid_request_error', message: move.error }
        return response.writeHead(move.status, JSON_TYPE).end(JSON.stringify({ type: 'error', error }))
      }
      response.writeHead(200, { 'content-type': 'text/event-stream', ...dialect.headers })
      for (const event of dialect.events(move)) {
        response.write(
          `${'type' in event ? `event: ${String(event.type)}\n` : ''}data: ${JSON.stringify(event)}\n\n`,
        )
      }
      return response.end(dialect.last && `data: ${dialect.last}\n\n`)
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    cue(name, ...next) {
      moves.set(name, next)
      return `cue-${name}`
    },
    requests: (name) => asked.filter((request) => request.name === name),
    close: () => server.close().closeAllConnections(),
  }
}

function toolNames(tools: unknown): string[] {
  if (Array.isArray(tools)) return tools.flatMap(toolNames)
  if (!isRecord(tools)) return []
  const inner = tools.function ?? tools.functionDeclarations ?? tools.tools
  return inner ? toolNames(inner) : [tools.name ?? tools.type].filter((name) => typeof name === 'string')
}
