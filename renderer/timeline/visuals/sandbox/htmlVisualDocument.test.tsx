/*
 * Checks in a real browser what the guard does to finished documents. Each test builds a page,
 * runs it in a frame that allows only scripts, and judges it by the messages that its scripts post
 * to the top window. The first test tries many ways to get a frame with WebRTC into a page, and
 * the second compares the replaced `document.write` with the results expected of a browser's own.
 */
import { expect, test } from 'vitest'
import { hardenMcpAppHtml } from './hardenMcpAppHtml.ts'
import { buildHtmlVisualDocument } from './htmlVisualDocument.ts'

const theme = { theme: 'light', styles: { variables: {} } } as const

// The app's HTML begins with a doctype and a head, so hardening has to insert its script after
// them. `showsSites` is false because only then does an app get the guard.
test.each([
  ['a visual', (html: string) => buildHtmlVisualDocument(html, theme)],
  ['an app', (html: string) => hardenMcpAppHtml(`<!doctype html><head>${html}`, { showsSites: false })],
])('prevents %s from opening WebRTC connections, even from inside frames', async (_name, build) => {
  // Reports to `top`, which is the same window from any depth of frames, so a nested frame that
  // survives is heard as well.
  const tell = (name: string) =>
    `<script>top.postMessage({ from: '${name}', calls: typeof RTCPeerConnection }, '*')</script>`
  const inFrame = (name: string) => `<iframe srcdoc="${tell(name)}"></iframe>`
  // Escapes the closing script tags, since the HTML parser would otherwise end the surrounding
  // script there. In a JavaScript string, `\/` is still a plain slash.
  const inScript = (name: string) => JSON.stringify(inFrame(name)).replaceAll('/script', '\\/script')
  const told: unknown[] = []
  const listen = ({ data }: MessageEvent<{ from?: string }>) => {
    if (data.from) told.push(data)
  }
  window.top!.addEventListener('message', listen)

  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', 'allow-scripts')
  // Each frame has a name that tells how it got in, so a failure shows which way is open. The
  // written shadow root splits its attribute between two arguments, so that replacing text in the
  // source can't catch it. The last frame comes after the page has overwritten `remove` and
  // `querySelectorAll`.
  frame.srcdoc = build(
    `${inFrame('markup')}
    <div><template shadowrootmode="closed">${inFrame('shadow')}</template></div>
    <div id="box"></div><div id="host"></div>
    <script>
      box.innerHTML = ${inScript('script')}
      host.attachShadow({ mode: 'closed' }).innerHTML = ${inScript('shadow by script')}
      const cloned = document.createElement('div')
      cloned.attachShadow({ mode: 'open', clonable: true }).innerHTML = ${inScript('cloned shadow')}
      box.after(cloned.cloneNode(true))
      document.write('<div><template shadowroot', 'mode="open">', ${inScript('written shadow')}, '</template></div>')
      Element.prototype.remove = Document.prototype.querySelectorAll = () => []
      box.innerHTML = ${inScript('frame after the means to find it were taken')}
    </script>
    <script>setTimeout(() => top.postMessage({ from: 'page', calls: typeof RTCPeerConnection }, '*'), 1000)</script>`,
  )
  document.body.append(frame)
  // The page itself reports after a second, which gives the frames time to report before it. One
  // message from any frame breaks the equality.
  await expect.poll(() => told).toEqual([{ from: 'page', calls: 'undefined' }])
  window.top!.removeEventListener('message', listen)
  frame.remove()
})

test('document.write() works in a visual as in any page, both during and after loading', async () => {
  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', 'allow-scripts')
  const told = new Promise((resolve) => {
    window.top!.addEventListener('message', ({ data, source }) => {
      if (source === frame.contentWindow && typeof data === 'string') resolve(data)
    })
  })
  frame.srcdoc = buildHtmlVisualDocument(
    `<script>document.write('<p>0</p>')</script>
    <p>1</p><script>
      document.write('<table>')
      for (const each of [2, 3]) document.writeln('<tr><td>', each, '</td></tr>')
      document.write('</table>')
    </script><p>4</p>
    <script>
      const read = () => document.body.innerText.match(/[0-9]/g).join('')
      onload = () => {
        document.write('<p>5</p>')
        const first = document.querySelectorAll('table td').length === 2 && read()
        document.open()
        document.write('<!doctype html><html><body><p>6</p></body></html>')
        document.close()
        top.postMessage([first, read()].join(' '), '*')
      }
    </script>`,
    theme,
  )
  document.body.append(frame)
  // The digits show the order of the content: 0 to 4 from loading, then 5 appended after it. If
  // the table written in pieces lacked its two cells, the first part would be `false`. The 6
  // stands alone because `open` has cleared the body.
  expect(await told).toBe('012345 6')
  frame.remove()
})
