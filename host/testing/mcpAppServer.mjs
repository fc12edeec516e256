#!/usr/bin/env node
// An MCP server whose tool "show-dough" has a user interface. Its button calls another tool.
import { McpServer } from '@modelcontextprotocol/server'
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio'

/**
 * Connects the tool to its page: `show-dough` names this address, and the resource below has to be
 * registered under the same one.
 */
const URI = 'ui://dough/clock'
/**
 * The page exchanges JSON-RPC messages with its parent window. `ask` stores a resolver under the
 * request's id, and the reply with that id calls it, even for an error, which is why the button
 * can show `message`. Requests from the parent get an empty result, so that it doesn't wait
 * forever. The notifications at the end are sent only once `ui/initialize` is answered.
 */
const PAGE = `<!doctype html>
<meta name="color-scheme" content="light dark"><style>body{font:14px system-ui;margin:12px}button{font:inherit}</style>
<p id="what">…</p><button>How warm is it?</button><p id="answer"></p>
<script>
let next = 1
const waiting = new Map()
const send = (message) => parent.postMessage({ jsonrpc: '2.0', ...message }, '*')
const ask = (method, params) => new Promise((resolve) => {
  waiting.set(next, resolve)
  send({ id: next++, method, params })
})
const show = (id, text) => (document.getElementById(id).textContent = text)
addEventListener('message', ({ data }) => {
  if (waiting.has(data.id) && !data.method) waiting.get(data.id)(data.result ?? data.error)
  else if (data.method === 'ui/notifications/tool-input') show('what', 'Dough for ' + data.params.arguments.loaves + ' loaves')
  else if (data.id !== undefined) send({ id: data.id, result: {} })
})
document.querySelector('button').onclick = async () => {
  const { content, message } = await ask('tools/call', { name: 'measure', arguments: {} })
  show('answer', content ? content[0].text : message)
  await ask('ui/update-model-context', { content: [{ type: 'text', text: 'The user has looked at the warmth.' }] })
}
ask('ui/initialize', {
  protocolVersion: '2026-01-26', appInfo: { name: 'dough', version: '1.0.0' }, appCapabilities: {},
}).then(() => {
  send({ method: 'ui/notifications/initialized' })
  send({ method: 'ui/notifications/size-changed', params: { height: 140 } })
})
</script>`

const server = new McpServer({ name: 'dough', version: '1.0.0' })
server.registerTool(
  'show-dough',
  { description: 'Shows how the dough is doing.', _meta: { ui: { resourceUri: URI } } },
  () => ({ content: [{ type: 'text', text: 'It rises.' }] }),
)
// The visibility `app` offers this tool to the page instead of the model. The button calls it by
// this name and shows the first text.
server.registerTool(
  'measure',
  { description: 'Measures the warmth.', _meta: { ui: { visibility: ['app'] } } },
  () => ({ content: [{ type: 'text', text: '27 °C' }] }),
)
server.registerResource('dough', URI, { mimeType: 'text/html;profile=mcp-app' }, () => ({
  contents: [{ uri: URI, mimeType: 'text/html;profile=mcp-app', text: PAGE }],
}))
// Comes last, so the tools and the page exist before a client asks. Standard output now carries
// the protocol, so nothing else may be printed there.
await server.connect(new StdioServerTransport())
