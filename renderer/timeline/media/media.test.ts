/*
 * Tests the timeline's media helpers: rewriting and collecting links in Markdown, addressing files
 * of a project, keeping a media source alive, and the gestures of the image viewer. Tables of
 * inputs and expected results cover the text and path functions. The media source runs on fake
 * timers with mocked callbacks, and the gestures get fixed measurements, so neither needs a host
 * or a page.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { chatMediaRequest } from './chatMediaRequest.ts'
import type { ChatMediaSource } from './chatMediaSource.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { collectThreadMedia, type MediaOptions } from './collection/collectThreadMedia.ts'
import { scanMarkdownLinks } from './collection/scanMarkdownLinks.ts'
import { keepMediaSourceAlive } from './keepMediaSourceAlive.ts'
import { LightboxGestures } from './lightbox/LightboxGestures.ts'
import { rewriteMarkdownMediaLinks } from './localMediaUrls.ts'

// Paths that start with `images/` try the extra roots first, others the project. `../b` climbs
// from `/p` to the top before it adds `b`. `a.png?raw=true` loses its query, but `what?.png` is
// itself an image name, so its question mark is kept and encoded.
it.each([
  ['![a](docs/a%20b.png "T")', '![a](<quorvane-local://local/p/docs/a%20b.png> "T")'],
  ['![a](copy (1).png)', '![a](<quorvane-local://local/p/copy%20(1).png>)'],
  ['![a](images/a.png)', '![a](<quorvane-local://local/own/images/a.png>)'],
  ['[a](file:///tmp/a.zip)', '[a](<quorvane-local://local/tmp/a.zip>)'],
  ['![a](../b/./a.png?raw=true)', '![a](<quorvane-local://local/b/a.png>)'],
  ['![a](what?.png)', '![a](<quorvane-local://local/p/what%3F.png>)'],
])('rewrites the link to a local file %s as %s', (text, rewritten) => {
  expect(rewriteMarkdownMediaLinks(text, { projectRoot: '/p/', extraRoots: ['/own'] })).toBe(rewritten)
})

// The second text has all three forms of code: inline, indented, and a fence that is never closed
// and so runs to the end.
it.each([
  ['links to the web', '[b](https://a.dev/b.zip)'],
  ['links in code', '`![a](a.png)`\n\n    [b](b.zip)\n~~~\n![c](c.png)'],
])('does not rewrite %s', (_name, text) => {
  expect(rewriteMarkdownMediaLinks(text, { projectRoot: '/p/', extraRoots: ['/own'] })).toBe(text)
})

// The reference `[a][r]` gets its address from the definition at the end. A `source` counts only
// inside a `video`, and `&amp;` is decoded.
it('finds the visible links and media in a text, but none in comments or code', () => {
  const text =
    '[a][r] <source src=no> <video><source src="b?c&amp;d"></video> <!-- <img src=no> --> `![](no)`\n\n[r]: /a'
  expect(scanMarkdownLinks(text).map(({ kind, href }) => `${kind} ${href}`)).toEqual([
    'link /a',
    'video b?c&d',
  ])
})

/**
 * Wraps the text in the few fields of a finished assistant message that the collector is given
 * here. Images come before videos in the result, whatever their order in the text.
 */
function collectedFrom(text: string) {
  const item = {
    type: 'assistant_message',
    state: 'completed',
    payload: {},
    streams: { assistant_text: text },
  }
  const options = { projectRoot: '/p/' } as MediaOptions
  const { images, videos } = collectThreadMedia([item as unknown as RuntimeItem], options, new Set())
  return [...images, ...videos].map(({ src }) => src)
}

// Markup alone is enough to recognise an image or a video, as these addresses have no extension.
// The plain link counts as a video because of its extension, despite the capitals and the query.
it.each([
  ['![The oven][1]\n\n[1]: https://a.dev/oven', 'https://a.dev/oven'],
  ['<IMG src="https://a.dev/oven">', 'https://a.dev/oven'],
  ['[How it rises](https://a.dev/dough.MP4?t=3)', 'https://a.dev/dough.MP4?t=3'],
  ['<video src="https://a.dev/dough"></video>', 'https://a.dev/dough'],
])('collects the image or video in the answer %j: %s', (text, address) => {
  expect(collectedFrom(text)).toEqual([address])
})

it('collects neither links to code nor images that are quoted as code', () => {
  expect(collectedFrom('[The oven](src/oven.ts) and `![](no.png)`')).toEqual([])
})

// Windows paths match regardless of case and slash direction, POSIX paths only exactly.
// `/shopping` merely begins with the same letters as `/shop`, so it is outside the project.
it.each([
  [{ kind: 'windows', path: 'C:\\Shop' }, 'c:/shop/A.png', 'project A.png'],
  [{ kind: 'posix', path: '/shop' }, '/Shop/a.png', 'external /Shop/a.png'],
  [{ kind: 'posix', path: '/shop' }, '/shopping/a.png', 'external /shopping/a.png'],
  [{ kind: 'posix', path: '/' }, '/a/./b.png', 'project a/b.png'],
])('for a project in %j, requests the file %s as %s', (location, file, asked) => {
  const { access, path } = chatMediaRequest(location as ProjectLocation, file)
  expect(`${access} ${path}`).toBe(asked)
})

describe('a media source', () => {
  afterEach(() => void vi.useRealTimers())
  const inAMinute = () => new Date(Date.now() + 60_000).toISOString()
  // The source starts with ticket `a` and expires after a minute. Renewals that return `a` extend
  // it, while those that return another ticket count as failed.
  function keep(ticketOfRenewals: string) {
    vi.useFakeTimers()
    const renew = vi.fn(async () => ({ ticket: ticketOfRenewals, expiresAt: inAMinute() }))
    const [release, onChange] = [vi.fn(async () => undefined), vi.fn()]
    const source = { ticket: 'a', expiresAt: inAMinute(), renew, release } as unknown as ChatMediaSource
    return {
      renew,
      release,
      onChange,
      stop: keepMediaSourceAlive(async () => source, { onChange, onEnd: vi.fn() }),
    }
  }

  // Ten minutes are ten times the source's lifetime, so it lasts only if renewals keep succeeding.
  it('is kept while it is renewed in time', async () => {
    const { release } = keep('a')
    await vi.advanceTimersByTimeAsync(600_000)
    expect(release).not.toHaveBeenCalled()
  })

  it('fails when it expires after all attempts to renew it have failed', async () => {
    const { renew, onChange } = keep('another')
    await vi.advanceTimersByTimeAsync(60_000)
    expect(renew).toHaveBeenCalledTimes(3)
    expect(onChange).toHaveBeenLastCalledWith({ failed: true })
  })

  // `stop` runs before the promise of the source has settled. Advancing by 0 ms lets it settle.
  it('is released if it arrives after the viewer was closed', async () => {
    const { stop, release, onChange } = keep('a')
    stop()
    await vi.advanceTimersByTimeAsync(0)
    expect([release.mock.calls.length, onChange.mock.calls.length]).toEqual([1, 0])
  })
})

describe('gestures in the image viewer', () => {
  const box = { width: 400, height: 400 }
  const create = (image = box, naturalWidth = 400) =>
    new LightboxGestures({ measure: () => ({ stage: box, image, naturalWidth }), onChange: () => undefined })

  // Moving left gives 1 and moving right -1, from 48 pixels on. In the last row the finger moves
  // far enough, but almost as much vertically as horizontally.
  it.each([
    [-48, 5, 1],
    [48, 5, -1],
    [-47, 0, 0],
    [-60, 55, 0],
  ])('a swipe by (%i, %i) pixels moves on by %i images', (x, y, step) => {
    const gestures = create()
    gestures.down(1, { x: 0, y: 0 }, true)
    gestures.move(1, { x, y }, true)
    expect(gestures.up(1)).toBe(step)
  })

  // The fingers move from 50 to 100 pixels apart, which doubles the scale. The image is then 800
  // wide in a stage of 400 and extends 200 beyond each side, so the drag by 900 stops at 200.
  it('dragging an enlarged image moves it up to its edge, and does not open the next image', () => {
    const gestures = create()
    gestures.down(1, { x: 0, y: 0 }, true)
    gestures.down(2, { x: 50, y: 0 }, true)
    gestures.move(2, { x: 100, y: 0 }, true)
    gestures.up(2)
    gestures.move(1, { x: 900, y: 0 }, true)
    expect(gestures.transform).toMatchObject({ scale: 2, pan: { x: 200, y: 0 } })
    expect([gestures.up(1), gestures.takeSwallowedClick()]).toEqual([0, true])
  })

  // The screenshot is shown 40 wide but is 1200 wide by nature, so it takes a scale of 30 to see
  // it at full size. For the photo that would be 3, which lies within its usual range of 2 to 4.
  it.each([
    ['a photo', box, 2, 4],
    ['a tall screenshot', { width: 40, height: 400 }, 30, 30],
  ])(
    'a double click enlarges %s $2 times, and zooming $3 times at most',
    (_name, image, atDoubleClick, largest) => {
      const gestures = create(image, 1200)
      gestures.toggle({ x: 0, y: 0 })
      expect(gestures.transform.scale).toBe(atDoubleClick)
      gestures.zoomTo(99, false)
      expect(gestures.transform).toMatchObject({ scale: largest, isLargest: true })
    },
  )
})
