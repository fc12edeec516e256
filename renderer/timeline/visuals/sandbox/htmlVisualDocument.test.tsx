import { expect, test } from 'vitest'
import { hardenMcpAppHtml } from './hardenMcpAppHtml.ts'
import { buildHtmlVisualDocument } from './htmlVisualDocument.ts'

const theme = { theme: 'light', styles: { variables: {} } } as const

test.each([
  ['a visual', (html: string) => buildHtmlVisualDocument(html, theme)],
  ['an app', (html: string) => hardenMcpAppHtml(`<!doctype html><head>${html}`, { showsSites: false })],
])('leaves %s no way to call another browser, by frames neither', async (_name, build) => {
  const tell = (name: string) =>
    `<script>top.postMessage({ from: '${name}', calls: typeof RTCPeerConnection }, '*')</script>`
  const inFrame = (name: string) => `<iframe srcdoc="${tell(name)}"></iframe>`
  const inScript = (name: string) => JSON.stringify(inFrame(name)).replaceAll('/script', '\\/script')
  const told: unknown[] = []
  const listen = ({ data }: MessageEvent<{ from?: string }>) => {
    if (data.from) told.push(data)
  }
  window.top!.addEventListener('message', listen)

  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', 'allow-scripts')
  frame.srcdoc = build(
    `${inFrame('markup')}
    <div><template shadowrootmode="closed">${inFrame('shadow')}</template></div>
    <div id="box"></div><div id="host"></div>
    <script>
      box.innerHTML = ${inScript('script')}
      host.attachShadow({ mode: 'closed' }).innerHTML = ${inScript('shadow by script')}
    </script>
    <script>setTimeout(() => top.postMessage({ from: 'page', calls: typeof RTCPeerConnection }, '*'), 1000)</script>`,
  )
  document.body.append(frame)
  await expect.poll(() => told).toEqual([{ from: 'page', calls: 'undefined' }])
  window.top!.removeEventListener('message', listen)
  frame.remove()
})
