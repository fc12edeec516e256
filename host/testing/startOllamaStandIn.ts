import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'

type Asked = { model: string; from?: string; parameters?: { num_ctx: number } }

/**
 * Starts a server that imitates Ollama with these models. It can download every model except `unknown…`. A
 * download of `endless…` stays at 40 percent.
 */
export async function startOllamaStandIn(models: Record<string, object> = {}) {
  const created: Asked[] = []
  let downloads = 0
  const server = createServer((request, response) => {
    // Refuse requests without a body: every Quorvane host on this machine sends some to local ports, to look
    // for web pages.
    if (request.method !== 'POST') return void response.writeHead(405).end()
    const say = (report: object) => response.write(`${JSON.stringify(report)}\n`)
    function pull(model: string) {
      downloads += 1
      response.once('close', () => (downloads -= 1))
      say({ status: 'pulling manifest' })
      if (model.startsWith('unknown')) return say({ error: 'pull model manifest: file does not exist' })
      say({ status: 'pulling weights', total: 1000, completed: 400 })
      if (model.startsWith('endless')) return undefined
      say({ status: 'pulling weights', total: 1000, completed: 1000 })
      models[model] = {}
      return say({ status: 'success' })
    }
    void (json(request) as Promise<Asked>).then((asked) => {
      const { model, parameters } = asked
      if (request.url === '/api/pull') pull(model)
      else if (request.url === '/api/create') {
        created.push(asked)
        models[model] = { parameters: `stop    "<end>"\nnum_ctx      ${parameters?.num_ctx}` }
        say({ status: 'success' })
      } else if (models[model]) say({ capabilities: ['completion', 'tools'], ...models[model] })
      else response.writeHead(404)
      if (!model.startsWith('endless')) response.end()
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  server.unref()
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    created,
    runningDownloads: () => downloads,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
