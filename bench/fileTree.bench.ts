/*
 * Seeds one folder with empty files, opens it in the file tree and times the press until its first
 * file shows. A loop in the page then probes every animation frame for missing rows while the
 * mouse wheel turns.
 */
import { withApp } from '../e2e/harness/withApp.ts'
import { openThreadTool, treeRow } from '../e2e/steps/files.ts'
import type { World } from '../e2e/world/world.ts'

/* Measures a folder of 20,000 files in the file tree: how soon it opens, and whether scrolling shows gaps. */

const FILES = 20_000

const seed = ({ projects }: World) =>
  projects.bakery.write(
    Object.fromEntries(Array.from({ length: FILES }, (_, index) => [`orders/${index}.txt`, ''])),
  )

await withApp('browser', { seed }, async (app) => {
  const { page } = app
  await app.openThread(app.world.threads.finished)
  await openThreadTool(app, 'Files')
  // Hovering first keeps the pointer's move to the row out of the measured time.
  await treeRow(app, 'orders').hover()
  const start = performance.now()
  await app.press(treeRow(app, 'orders'))
  await treeRow(app, '0.txt').waitFor()
  console.log(`press to the rows of ${FILES} files: ${(performance.now() - start).toFixed(0)} ms`)

  // The handle refers to the live `seen` object, which the loop keeps updating. `jsonValue` copies
  // its counts once the wheel has stopped.
  const watch = await page.getByRole('tree').evaluateHandle((tree) => {
    const seen = { frames: 0, blank: 0, longestMs: 0 }
    let last = performance.now()
    requestAnimationFrame(function look() {
      const x = tree.getBoundingClientRect().left + 40
      const hasRowAt = (y: number) => document.elementFromPoint(x, y)?.closest('[role=treeitem]')
      // A frame counts as blank if either probe, at a quarter or at nine tenths of the window's
      // height, finds no row.
      if (!hasRowAt(innerHeight * 0.25) || !hasRowAt(innerHeight * 0.9)) seen.blank += 1
      seen.frames += 1
      seen.longestMs = Math.max(seen.longestMs, Math.round(performance.now() - last))
      last = performance.now()
      requestAnimationFrame(look)
    })
    return seen
  })
  for (let turn = 0; turn < 200; turn += 1) await page.mouse.wheel(0, 1200)
  console.log('while the wheel spins (no blank frame):', await watch.jsonValue())
})
